/*
 * Hands requests to worker threads that fetch them through a device, and carries the results back
 * to the coroutines that sent them. Push appends to a linked queue. A worker's Fetch first returns
 * the result of its previous request and resumes that sender, then waits for the next one. The
 * mutex guards the queue, the workers and what they have in hand; senders are resumed without it,
 * as they may push again on the same thread. Leave and End fail requests that nobody will serve,
 * and a clock thread abandons calls that take too long.
 */
#include "platform/driver/request_channel.h"

#include <algorithm>

#include "platform/driver/request_log.h"
#include "platform/driver/task.h"
#include "platform/driver/worker.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

// The block that a worker sends to and fro. A thread that serves only now and then adds how long it can wait.
struct Block {
  // Offsets in bytes. The record has to fit in the 152 bytes between kRecord and kSize.
  enum : uint32_t {
    kStatus = 0,
    kRecord = 8,
    kSize = 160,
    kLastCall = 160,
    kTimeLeft = 168,
    kLongSize = 176
  };
};

struct Code {
  enum : uint32_t { kRegister = 0x222000, kStart = 0x222018 };
};

// Set while the thread works on a request from this channel, and cleared when it comes back for
// the next.
thread_local const RequestChannel* served_by_this_thread = nullptr;
thread_local const RequestChannel* fetching = nullptr;  // this thread looks at the queue before it sleeps

class PoolDevice : public DriverDevice {
 public:
  explicit PoolDevice(std::shared_ptr<RequestChannel> channel) : channel_(std::move(channel)) {}

  void OnClose() override { channel_->End(); }

 protected:
  int Control(ControlCall& call) override;

 private:
  const std::shared_ptr<RequestChannel> channel_;
};

// Callers must have checked for the long block. A negative time counts as no wait at all.
int64_t TimeLeft(std::span<const uint8_t> block) {
  int64_t milliseconds;
  std::memcpy(&milliseconds, &block[Block::kTimeLeft], sizeof milliseconds);
  return std::max<int64_t>(milliseconds, 0);
}

}  // namespace

int PoolDevice::Control(ControlCall& call) {
  if (call.code == Code::kStart) return 0;
  if (call.code != Code::kRegister) return SystemError::kInvalidFunction;
  // Checked before registering, so that no worker is added whose handle cannot be returned.
  if (call.output.size() < sizeof(DeviceHandle)) return SystemError::kInvalidParameter;
  auto worker = channel_->Register();
  return worker ? call.Answer(AddDevice(std::move(worker))) : SystemError::kOperationAborted;
}

RequestChannel::RequestChannel(std::chrono::milliseconds time_limit) : time_limit_(time_limit) {
  if (time_limit.count() > 0) clock_ = std::thread([this] { WatchTime(); });
}

RequestChannel::~RequestChannel() {
  // Must come before the join, since the clock thread runs until the channel has ended.
  End();
  if (clock_.joinable()) clock_.join();
}

std::shared_ptr<Device> RequestChannel::OpenPoolDevice() {
  return std::make_shared<PoolDevice>(shared_from_this());
}

std::shared_ptr<Worker> RequestChannel::Register() {
  auto worker = std::make_shared<Worker>(shared_from_this());
  std::lock_guard lock(mutex_);
  if (has_ended_) return nullptr;
  // A bare pointer, which Leave must take out before the worker is gone.
  workers_.push_back(worker.get());
  return worker;
}

bool RequestChannel::IsServedByThisThread() const {
  return served_by_this_thread == this;
}

// False means that the request was not queued and its sender will not be resumed; the status is
// set already.
bool RequestChannel::Push(Request& request) {
  std::lock_guard lock(mutex_);
  if (has_ended_ || workers_.empty()) {
    request.status_ = SystemError::kOperationAborted;
    return false;
  }
  if (time_limit_.count() > 0) request.deadline_ = std::chrono::steady_clock::now() + time_limit_;
  request.next_ = nullptr;
  *end_ = &request;
  // end_ points to the link that the next request goes into: first_ when the queue is empty,
  // otherwise next_ of the last one.
  end_ = &request.next_;
  // A worker that sends takes the request itself, and wakes another when there are more.
  if (idle_workers_ > 0 && fetching != this) has_work_.notify_one();
  return true;
}

int RequestChannel::Fetch(Worker& worker, std::span<uint8_t> block) {
  if (block.size() < Block::kSize) return SystemError::kInvalidParameter;
  served_by_this_thread = nullptr;
  fetching = this;
  Request* served;
  {
    std::lock_guard lock(mutex_);
    // Taken under the lock, because End and WatchTime look at it from other threads.
    served = std::exchange(worker.request_, nullptr);
  }
  if (served != nullptr) {
    // Status and record must be copied and logged before the sender resumes, for the request may
    // be gone afterwards.
    std::memcpy(&served->status_, &block[Block::kStatus], sizeof served->status_);
    std::memcpy(served->bytes().data(), &block[Block::kRecord], Field::kRecordSize);
    LogRequest(*served, served->status_);
    Resume(served->sender_);
  }
  bool is_last_call = block.size() >= Block::kLongSize && block[Block::kLastCall] != 0;
  int error = is_last_call ? 0 : AwaitRequest(worker, block);
  fetching = nullptr;
  return error;
}

int RequestChannel::AwaitRequest(Worker& worker, std::span<uint8_t> block) {
  constexpr int kNothingCame = 121;
  std::unique_lock lock(mutex_);
  auto can_go_on = [&] { return first_ != nullptr || has_ended_ || worker.has_left_; };
  if (!can_go_on()) {
    ++idle_workers_;
    if (block.size() >= Block::kLongSize)
      has_work_.wait_for(lock, std::chrono::milliseconds(TimeLeft(block)), can_go_on);
    else
      has_work_.wait(lock, can_go_on);
    --idle_workers_;
  }
  if (has_ended_ || worker.has_left_) return SystemError::kOperationAborted;
  // Reached when the time of a long block ran out with the queue still empty.
  if (first_ == nullptr) return kNothingCame;
  Request* request = std::exchange(first_, first_->next_);
  // An emptied queue must have its end set back to first_, or the next Push would write into a
  // request that has left it.
  if (first_ == nullptr)
    end_ = &first_;
  else if (idle_workers_ > 0)
    has_work_.notify_one();
  worker.request_ = request;
  std::memcpy(&block[Block::kRecord], request->bytes().data(), Field::kRecordSize);
  served_by_this_thread = this;
  return 0;
}

void RequestChannel::Leave(Worker& worker) {
  Request* waiting = nullptr;
  Request* in_hand;
  {
    std::lock_guard lock(mutex_);
    worker.has_left_ = true;
    in_hand = std::exchange(worker.request_, nullptr);
    std::erase(workers_, &worker);
    // With the last worker gone nobody would fetch what is queued, so it fails too.
    if (workers_.empty()) waiting = TakeQueue();
    has_work_.notify_all();
  }
  if (served_by_this_thread == this) served_by_this_thread = nullptr;
  if (in_hand != nullptr) {
    // next_ may still point to a request that was behind it in the queue, and Fail would follow
    // it.
    in_hand->next_ = nullptr;
    Fail(in_hand, SystemError::kInternalError);
  }
  Fail(waiting, SystemError::kOperationAborted);
}

void RequestChannel::End() {
  Request* waiting;
  {
    std::lock_guard lock(mutex_);
    if (std::exchange(has_ended_, true)) return;
    waiting = TakeQueue();
    // A request in hand cannot be failed here, as its worker may still bring a result. Its call is
    // answered now, and the sender resumes when the worker returns or leaves.
    for (Worker* worker : workers_)
      if (worker->request_ != nullptr && worker->request_->call_ != nullptr)
        worker->request_->call_->Abandon(SystemError::kOperationAborted);
    has_work_.notify_all();
    is_over_.notify_all();
  }
  Fail(waiting, SystemError::kOperationAborted);
}

// Needs the mutex held. The caller then owns the whole chain.
Request* RequestChannel::TakeQueue() {
  end_ = &first_;
  return std::exchange(first_, nullptr);
}

void RequestChannel::Fail(Request* requests, int error) {
  while (requests != nullptr) {
    Request* next = requests->next_;  // the request is gone once its sender goes on
    requests->status_ = error;
    LogRequest(*requests, error);
    Resume(requests->sender_);
    requests = next;
  }
}

void RequestChannel::WatchTime() {
  // Looks ten times within the limit, but at intervals of 1 to 500 ms: a limit of 2000 ms gives
  // 200, one of 20,000 gives 500, and one of 5 gives 1.
  auto interval = std::clamp<std::chrono::milliseconds>(time_limit_ / 10, std::chrono::milliseconds(1),
                                                        std::chrono::milliseconds(500));
  std::unique_lock lock(mutex_);
  while (!is_over_.wait_for(lock, interval, [this] { return has_ended_; })) {
    auto now = std::chrono::steady_clock::now();
    auto check = [now](Request* request) {
      // Only the call is answered. The request stays where it is until a worker or the end of the
      // channel settles it, so later rounds may abandon the same call again.
      if (request->deadline_ < now && request->call_ != nullptr)
        request->call_->Abandon(SystemError::kTimeout);
    };
    for (Request* request = first_; request != nullptr; request = request->next_) check(request);
    for (Worker* worker : workers_)
      if (worker->request_ != nullptr) check(worker->request_);
  }
}

}  // namespace tarn::platform::driver
