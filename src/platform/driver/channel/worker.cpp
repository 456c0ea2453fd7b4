#include "platform/driver/channel/worker.h"

#include <sys/epoll.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <string>

#include "platform/driver/tasks/programs.h"
#include "platform/errors.h"
#include "platform/files/kept_descriptor.h"

namespace tarn::platform::driver {

namespace {

struct Code {
  enum : uint32_t {
    kFetch = 0x222007,
    kOriginatorProgram = 0x222008,
    kOriginatorToken = 0x22200C,
    kResetTime = 0x222010,
    kOriginatorProcess = 0x222014,
    kOriginatorThread = 0x22201C,
    kTokenOfThread = 0x222020,
    kProgramOfProcess = 0x222024,
  };
};

constexpr int kNoRequest = 5023;

// The length in bytes, then the program's path. The length arrives also when the path doesn't fit.
int AnswerProgram(ControlCall& call, uint32_t process) {
  std::u16string name;
  if (int error = ProgramOf(process, &name)) return error;
  auto bytes = static_cast<uint32_t>(name.size() * 2);
  if (int error = call.Answer(bytes)) return error;
  if (call.output.size() - call.returned < bytes) return SystemError::kMoreData;
  return call.Answer(name.data(), bytes);
}

// A descriptor of the process that the library's application closes with close(2).
int AnswerToken(ControlCall& call, uint32_t process) {
  if (call.output.size() < sizeof(uint64_t)) return SystemError::kMoreData;
  long descriptor = process ? syscall(SYS_pidfd_open, process, 0) : -1;
  if (descriptor < 0) return SystemError::kInvalidParameter;
  return call.Answer(static_cast<uint64_t>(descriptor));
}

}  // namespace

Worker::Worker(std::shared_ptr<RequestChannel> channel)
    : channel_(std::move(channel)), calls_(KeptDescriptor(epoll_create1(EPOLL_CLOEXEC))) {}

Worker::~Worker() {
  if (calls_ >= 0) close(calls_);
}

int Worker::Control(ControlCall& call) {
  if (call.code == Code::kFetch) return channel_->Fetch(*this, call.input);
  bool names_subject = call.code == Code::kTokenOfThread || call.code == Code::kProgramOfProcess;
  if (!names_subject && call.code != Code::kResetTime) return AnswerOriginator(call);
  if (call.input.size() < sizeof(uint32_t)) return SystemError::kInvalidParameter;
  if (call.code == Code::kResetTime) return ResetTime(call);
  auto subject = call.Input<uint32_t>();
  return call.code == Code::kTokenOfThread ? AnswerToken(call, ProcessOfThread(subject))
                                           : AnswerProgram(call, subject);
}

int Worker::AnswerOriginator(ControlCall& call) {
  Originator originator;
  if (!FindOriginator(&originator)) return kNoRequest;
  switch (call.code) {
    case Code::kOriginatorProcess:
      return call.Answer(originator.process);
    case Code::kOriginatorThread:
      return call.Answer(originator.thread);
    case Code::kOriginatorProgram:
      return AnswerProgram(call, originator.process);
    case Code::kOriginatorToken:
      return AnswerToken(call, originator.process);
  }
  return SystemError::kInvalidFunction;
}

bool Worker::FindOriginator(Originator* originator) {
  {
    std::lock_guard lock(mutex_);
    if (request_ == nullptr) return false;
    *originator = request_->call_ ? request_->call_->originator : CurrentOriginator();
  }
  *originator = WithProcess(*originator);
  return true;
}

int Worker::ResetTime(const ControlCall& call) {
  std::lock_guard lock(mutex_);
  if (request_ == nullptr) return kNoRequest;
  request_->deadline_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(call.Input<uint32_t>());
  return 0;
}

}  // namespace tarn::platform::driver
