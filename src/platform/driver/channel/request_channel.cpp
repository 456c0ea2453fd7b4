#include "platform/driver/channel/request_channel.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <thread>

#include "platform/driver/channel/request_log.h"
#include "platform/driver/channel/worker.h"
#include "platform/driver/tasks/task.h"
#include "platform/errors.h"
#include "platform/files/kept_descriptor.h"

namespace tarn::platform::driver {

namespace {

// The block that a worker sends to and fro. A thread that serves only now and then adds how long it can wait.
struct Block {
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

thread_local const RequestChannel* served_by_this_thread = nullptr;
thread_local const RequestChannel* fetching = nullptr;  // this thread looks at the queue before it sleeps
thread_local Request* kept =
    nullptr;  // sent while it fetches: it serves this one next, and wakes nobody for it

class PoolDevice : public DriverDevice {
 public:
  PoolDevice(std::shared_ptr<RequestChannel> channel, std::function<void()> closed)
      : channel_(std::move(channel)), closed_(std::move(closed)) {}

  void OnClose() override { closed_(); }

 protected:
  int Control(ControlCall& call) override;

 private:
  const std::shared_ptr<RequestChannel> channel_;
  const std::function<void()> closed_;
};

std::chrono::milliseconds TimeLeft(std::span<const uint8_t> block) {
  constexpr int64_t kLongest = 1000LL * 3600 * 24 * 365;
  int64_t milliseconds;
  std::memcpy(&milliseconds, &block[Block::kTimeLeft], sizeof milliseconds);
  return std::chrono::milliseconds(std::clamp<int64_t>(milliseconds, 0, kLongest));
}

}  // namespace

int PoolDevice::Control(ControlCall& call) {
  if (call.code == Code::kStart) return 0;
  if (call.code != Code::kRegister) return SystemError::kInvalidFunction;
  if (call.output.size() < sizeof(DeviceHandle)) return SystemError::kInvalidParameter;
  auto worker = channel_->Register();
  return worker ? call.Answer(AddDevice(std::move(worker))) : SystemError::kOperationAborted;
}

int RequestChannel::Start() {
  if (time_limit_.count() > 0) clock_ = Thread::Start(0, [this] { WatchTime(); });
  return time_limit_.count() > 0 && clock_ == nullptr ? GetLastError() : 0;
}

RequestChannel::~RequestChannel() {
  End();
  clock_.reset();
  if (wake_up_ >= 0) close(wake_up_);
}

std::shared_ptr<Device> RequestChannel::OpenPoolDevice(std::function<void()> closed) {
  return std::make_shared<PoolDevice>(shared_from_this(), std::move(closed));
}

std::shared_ptr<Worker> RequestChannel::Register() {
  auto worker = std::make_shared<Worker>(shared_from_this());
  std::lock_guard lock(mutex_);
  if (has_ended_) return nullptr;
  workers_.push_back(worker.get());
  return worker;
}

bool RequestChannel::IsServedByThisThread() const {
  return served_by_this_thread == this;
}

bool RequestChannel::Push(Request& request) {
  if (fetching == this && kept == nullptr) {
    if (time_limit_.count() > 0) request.deadline_ = std::chrono::steady_clock::now() + time_limit_;
    request.next_ = nullptr;
    kept = &request;
    return true;
  }
  std::unique_lock lock(mutex_);
  if (has_ended_ || workers_.empty()) {
    request.status_ = SystemError::kOperationAborted;
    return false;
  }
  if (time_limit_.count() > 0) request.deadline_ = std::chrono::steady_clock::now() + time_limit_;
  request.next_ = nullptr;
  *end_ = &request;
  end_ = &request.next_;
  if (idle_workers_ == 0 || is_polling_) {
    WakeOne();
    return true;
  }
  // Woken without the lock, or the worker would have to wait once more. The request may be served before that, and the
  // volume be gone.
  std::shared_ptr<RequestChannel> self = shared_from_this();
  lock.unlock();
  has_work_.notify_one();
  return true;
}

int RequestChannel::Fetch(Worker& worker, std::span<uint8_t> block) {
  if (block.size() < Block::kSize) return SystemError::kInvalidParameter;
  served_by_this_thread = nullptr;
  fetching = this;
  Request* served;
  {
    std::lock_guard lock(worker.mutex_);
    served = std::exchange(worker.request_, nullptr);
  }
  if (served != nullptr) {
    std::memcpy(&served->status_, &block[Block::kStatus], sizeof served->status_);
    std::memcpy(served->bytes().data(), &block[Block::kRecord], Field::kRecordSize);
    LogRequest(*served, served->status_);
    Resume(served->sender_);
  }
  bool is_last_call = block.size() >= Block::kLongSize && block[Block::kLastCall] != 0;
  int error = is_last_call ? 0 : AwaitRequest(worker, block);
  fetching = nullptr;
  // This thread won't come back for it.
  if (Request* left = std::exchange(kept, nullptr); left != nullptr && !Push(*left)) Resume(left->sender_);
  return error;
}

int RequestChannel::AwaitRequest(Worker& worker, std::span<uint8_t> block) {
  constexpr int kNothingCame = 121;
  bool has_deadline = block.size() >= Block::kLongSize;
  TimePoint deadline = has_deadline ? std::chrono::steady_clock::now() + TimeLeft(block) : TimePoint();
  std::unique_lock lock(mutex_, std::defer_lock);
  while (kept == nullptr) {
    if (!lock.owns_lock()) lock.lock();
    if (has_ended_ || worker.has_left_) return SystemError::kOperationAborted;
    if (first_ != nullptr) {
      kept = std::exchange(first_, first_->next_);
      if (first_ == nullptr) end_ = &first_;
      if (first_ != nullptr || idle_workers_ == 0) WakeOne();
    } else if (SourcePtr source = has_deadline ? nullptr : SourceInNeed()) {
      ServeSource(std::move(source), lock);
    } else if (!WaitAtQueue(lock, has_deadline ? &deadline : nullptr)) {
      return kNothingCame;
    }
  }
  std::lock_guard its_lock(worker.mutex_);
  if (worker.has_left_) return SystemError::kOperationAborted;
  worker.request_ = std::exchange(kept, nullptr);
  std::memcpy(&block[Block::kRecord], worker.request_->bytes().data(), Field::kRecordSize);
  served_by_this_thread = this;
  return 0;
}

bool RequestChannel::WaitAtQueue(std::unique_lock<std::mutex>& lock, const TimePoint* deadline) {
  // A source where nobody waits is this worker's as well.
  std::vector<pollfd> lonely;
  std::vector<const RequestSource*> lonely_sources;
  try {
    for (const SourcePtr& source : sources_) {
      if (source->readers > 0) continue;
      lonely.push_back({source->source->descriptor(), POLLIN, 0});
      lonely_sources.push_back(source->source.get());
    }
    lonely.push_back({wake_up_, POLLIN, 0});
  } catch (const std::bad_alloc&) {  // it looks again in a moment
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return true;
  }
  ++idle_workers_;
  bool in_time = true;
  if (lonely_sources.empty()) {
    auto is_over = [&, seen = source_changes_] {
      return first_ != nullptr || has_ended_ || source_changes_ != seen;
    };
    if (deadline != nullptr)
      in_time = has_work_.wait_until(lock, *deadline, is_over);
    else
      has_work_.wait(lock, is_over);
    --idle_workers_;
    return in_time;
  }

  is_polling_ = true;
  lock.unlock();
  int limit = -1;
  if (deadline != nullptr) {
    auto left =
        std::chrono::ceil<std::chrono::milliseconds>(*deadline - std::chrono::steady_clock::now()).count();
    limit = static_cast<int>(std::clamp<int64_t>(left, 0, INT_MAX));
  }
  int ready = poll(lonely.data(), lonely.size(), limit);
  eventfd_t wake_ups;
  if (lonely.back().revents != 0) eventfd_read(wake_up_, &wake_ups);
  lock.lock();
  is_polling_ = false;
  --idle_workers_;
  if (ready == 0 && first_ == nullptr) return false;
  for (size_t i = 0; i < lonely_sources.size() && first_ == nullptr && !has_ended_; ++i) {
    if (lonely[i].revents == 0) continue;
    // Another worker may wait there by now; this one would then be missed at the queue.
    SourcePtr source = Find(*lonely_sources[i]);
    if (source == nullptr || source->readers > 0) continue;
    ServeSource(std::move(source), lock);
    break;
  }
  return true;
}

RequestChannel::SourcePtr RequestChannel::SourceInNeed() {
  if (sources_.empty()) return nullptr;
  // Programs inside the process need somebody at the queue; two, so that one doesn't wait for the other.
  constexpr size_t kMany = 4;
  const int needed = workers_.size() >= kMany ? 2 : 1;
  const SourcePtr& least =
      *std::ranges::min_element(sources_, {}, [](const SourcePtr& source) { return source->readers.load(); });
  if (least->readers == 0) return idle_workers_ >= 1 ? least : nullptr;
  // The kernel wakes who has waited longest: were they many, each would find its processor asleep and its memory forgotten.
  constexpr double kFading = 0.999;
  int busy = static_cast<int>(workers_.size()) - idle_workers_;
  for (const SourcePtr& source : sources_) busy -= source->readers;
  busy_lately_ = std::max<double>(busy, busy_lately_ * kFading);
  return idle_workers_ >= needed && least->readers < busy_lately_ + 1 ? least : nullptr;
}

void RequestChannel::ServeSource(SourcePtr source, std::unique_lock<std::mutex>& lock) {
  if (source->readers++ == 0 && is_polling_) CallToSources();  // that one need not watch it any more
  lock.unlock();
  const bool has_request = source->source->Receive();
  if (--source->readers == 0 || !has_request) {
    lock.lock();
    CallToSources();  // this worker may be away for long
    if (!has_request) std::erase(sources_, source);
    lock.unlock();
  }
  if (has_request) source->source->Serve();
}

RequestChannel::SourcePtr RequestChannel::Find(const RequestSource& source) const {
  auto found =
      std::ranges::find(sources_, &source, [](const SourcePtr& other) { return other->source.get(); });
  return found == sources_.end() ? nullptr : *found;
}

void RequestChannel::AddSource(std::shared_ptr<RequestSource> source) {
  std::lock_guard lock(mutex_);
  if (wake_up_ < 0) wake_up_ = KeptDescriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  sources_.push_back(std::make_shared<Source>(std::move(source)));
  WakeAll();
}

void RequestChannel::RemoveSource(const RequestSource& source) {
  SourcePtr removed;  // ends when nobody holds the lock
  std::lock_guard lock(mutex_);
  removed = Find(source);
  std::erase(sources_, removed);
  WakeAll();
}

int RequestChannel::ReadersOf(const RequestSource& source) {
  std::lock_guard lock(mutex_);
  const SourcePtr found = Find(source);
  return found == nullptr ? 0 : found->readers.load();
}

// Who waits at one source sees neither the queue nor the others.
void RequestChannel::WakeOne() {
  if (idle_workers_ == 0) {
    auto waited = std::ranges::find_if(sources_, [](const SourcePtr& source) { return source->readers > 0; });
    if (waited != sources_.end()) (*waited)->source->Recall();
  } else if (is_polling_) {
    eventfd_write(wake_up_, 1);
  } else {
    has_work_.notify_one();
  }
}

void RequestChannel::CallToSources() {
  ++source_changes_;
  WakeOne();
}

void RequestChannel::WakeAll() {
  ++source_changes_;
  if (is_polling_) eventfd_write(wake_up_, 1);
  has_work_.notify_all();
}

void RequestChannel::Leave(Worker& worker) {
  Request* waiting = nullptr;
  Request* in_hand;
  {
    std::lock_guard lock(mutex_);
    std::lock_guard its_lock(worker.mutex_);
    worker.has_left_ = true;
    in_hand = std::exchange(worker.request_, nullptr);
    std::erase(workers_, &worker);
    if (workers_.empty()) waiting = TakeQueue();
    WakeAll();
  }
  if (served_by_this_thread == this) served_by_this_thread = nullptr;
  if (in_hand != nullptr) {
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
    for (Worker* worker : workers_) {
      std::lock_guard its_lock(worker->mutex_);
      worker->has_left_ = true;
      if (worker->request_ != nullptr && worker->request_->call_ != nullptr)
        worker->request_->call_->Abandon(SystemError::kOperationAborted);
    }
    WakeAll();
    is_over_.notify_all();
  }
  Fail(waiting, SystemError::kOperationAborted);
}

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
  auto interval = std::clamp<std::chrono::milliseconds>(time_limit_ / 10, std::chrono::milliseconds(1),
                                                        std::chrono::milliseconds(500));
  std::unique_lock lock(mutex_);
  while (!is_over_.wait_for(lock, interval, [this] { return has_ended_; })) {
    auto now = std::chrono::steady_clock::now();
    auto check = [now](Request* request) {
      if (request->deadline_ < now && request->call_ != nullptr)
        request->call_->Abandon(SystemError::kTimeout);
    };
    for (Request* request = first_; request != nullptr; request = request->next_) check(request);
    for (Worker* worker : workers_) {
      std::lock_guard its_lock(worker->mutex_);
      if (worker->request_ != nullptr) check(worker->request_);
    }
  }
}

}  // namespace tarn::platform::driver
