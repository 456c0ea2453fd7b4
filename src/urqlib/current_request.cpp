#include "urqlib/current_request.h"

#include "drvsuplib/misc/log.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "urqlib/worker.h"

namespace tarn {

using platform::SystemError;

namespace {

UrqWorker* Worker() {
  UrqWorker* worker = CurrentWorker();
  if (worker == nullptr) platform::SetLastError(SystemError::kInvalidHandle);
  return worker;
}

bool Ask(uint32_t code, void* input, uint32_t input_size, void* output, uint32_t output_size) {
  UrqWorker* worker = Worker();
  if (worker == nullptr) return false;
  if (platform::DeviceIoControl(worker->device, code, input, input_size, output, output_size)) return true;
  if (platform::GetLastError() != SystemError::kMoreData) DsLogCallFailure("DeviceIoControl");
  return false;
}

// The driver answers the name's length in bytes, then the name.
bool AskForName(uint32_t code, uint32_t* input, std::u16string* name) {
  constexpr uint32_t kUsualBytes = 520, kLengthBytes = 4;
  std::vector<uint8_t> answer(kLengthBytes + kUsualBytes);
  uint32_t input_size = input ? sizeof *input : 0;
  bool answered = Ask(code, input, input_size, answer.data(), static_cast<uint32_t>(answer.size()));
  if (!answered && platform::GetLastError() == SystemError::kMoreData) {
    answer.resize(kLengthBytes + LoadLittle<uint32_t>(answer.data()));
    answered = Ask(code, input, input_size, answer.data(), static_cast<uint32_t>(answer.size()));
  }
  if (!answered) return false;
  size_t bytes = std::min<size_t>(LoadLittle<uint32_t>(answer.data()), answer.size() - kLengthBytes);
  *name = LoadText(answer.data() + kLengthBytes, bytes);
  return true;
}

}  // namespace

bool UrqGetOriginatorProcessId(uint32_t* id) {
  return Ask(UrqControl::kProcessId, nullptr, 0, id, sizeof *id);
}

bool UrqGetOriginatorThreadId(uint32_t* id) {
  return Ask(UrqControl::kThreadId, nullptr, 0, id, sizeof *id);
}

bool UrqGetOriginatorProcessName(std::u16string* name) {
  return AskForName(UrqControl::kProcessName, nullptr, name);
}

bool UrqGetProcessNameByPid(uint32_t process_id, std::u16string* name) {
  return AskForName(UrqControl::kNameOfProcess, &process_id, name);
}

uint64_t UrqGetOriginatorToken() {
  uint64_t token = kNoToken;
  return Ask(UrqControl::kToken, nullptr, 0, &token, sizeof token) ? token : kNoToken;
}

uint64_t UrqGetTokenByTid(uint32_t thread_id) {
  uint64_t token = kNoToken;
  return Ask(UrqControl::kTokenOfThread, &thread_id, sizeof thread_id, &token, sizeof token) ? token
                                                                                             : kNoToken;
}

bool UrqResetTimeout(uint32_t milliseconds) {
  return Ask(UrqControl::kResetTimeout, &milliseconds, sizeof milliseconds, nullptr, 0);
}

uint8_t* UrqThreadBufferAlloc(size_t size) {
  UrqWorker* worker = Worker();
  if (worker == nullptr) return nullptr;
  if (worker->result_buffers.size() == kMostResultBuffers) {
    platform::SetLastError(SystemError::kMoreData);
    return nullptr;
  }
  return worker->result_buffers.emplace_back(std::make_unique<uint8_t[]>(size)).get();
}

void UrqCloseAfterFetch(platform::DeviceHandle handle) {
  if (UrqWorker* worker = Worker())
    worker->handles_to_close.push_back(handle);
  else
    platform::CloseDevice(handle);
}

}  // namespace tarn
