#include "platform/driver/channel/request_channel.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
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
thread_local const RequestChannel* fetching = nullptr;  // this thread looks for a request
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

// One for each processor, as in the library's pool: more than these are spare.
size_t UsualWorkers() {
  static const size_t count = std::max(std::thread::hardware_concurrency(), 4u);
  return count;
}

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
  std::shared_ptr<Worker> worker;
  const int error = channel_->Register(&worker);
  return error ? error : call.Answer(AddDevice(std::move(worker)));
}

int RequestChannel::Start() {
  more_is_due_ = KeptDescriptor(eventfd(1, EFD_CLOEXEC | EFD_NONBLOCK));
  if (more_is_due_ < 0) return ErrorFromErrno(errno);
  if (time_limit_.count() > 0) clock_ = Thread::Start(0, [this] { WatchTime(); });
  return time_limit_.count() > 0 && clock_ == nullptr ? GetLastError() : 0;
}

RequestChannel::~RequestChannel() {
  End();
  clock_.reset();
  if (more_is_due_ >= 0) close(more_is_due_);
}

std::shared_ptr<Device> RequestChannel::OpenPoolDevice(std::function<void()> closed) {
  return std::make_shared<PoolDevice>(shared_from_this(), std::move(closed));
}

int RequestChannel::Register(std::shared_ptr<Worker>* worker) {
  auto added = std::make_shared<Worker>(shared_from_this());
  if (added->calls_ < 0) return ErrorFromErrno(errno);
  std::lock_guard lock(mutex_);
  if (has_ended_) return SystemError::kOperationAborted;
  for (const SourcePtr& source : sources_)
    if (int error = LetHear(*added, *source)) return error;
  added->is_spare_ = workers_.size() >= UsualWorkers();
  workers_.push_back(added.get());
  sleepers_.reserve(workers_.size());  // who is about to sleep can't do without
  *worker = std::move(added);
  return 0;
}

bool RequestChannel::IsServedByThisThread() const {
  return served_by_this_thread == this;
}

bool RequestChannel::IsInTurn(uint32_t thread, const Turn& turn) {
  std::lock_guard lock(mutex_);
  for (size_t i = 0; i < workers_.size(); ++i) {
    const auto handles = [&](const Worker* worker) { return worker->thread_ == thread; };
    const auto found = std::ranges::find_if(workers_, handles);
    if (found == workers_.end()) return false;
    std::lock_guard its_lock((*found)->mutex_);
    const Request* request = (*found)->request_;
    if (request == nullptr || request->call_ == nullptr) return false;
    if (request->call_->turn == &turn) return true;
    thread = request->call_->originator.thread;
  }
  return false;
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
  ++queue_->due;
  // Written without the lock, or the worker would have to wait once more. The request may be served before that, and the
  // volume be gone.
  std::shared_ptr<RequestChannel> self = shared_from_this();
  lock.unlock();
  eventfd_write(more_is_due_, 1);
  return true;
}

int RequestChannel::Fetch(Worker& worker, std::span<uint8_t> block) {
  if (block.size() < Block::kSize) return SystemError::kInvalidParameter;
  served_by_this_thread = nullptr;
  fetching = this;
  worker.thread_ = CurrentOriginator().thread;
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
  for (bool has_just_come = true; kept == nullptr; has_just_come = false) {
    std::unique_lock lock(mutex_);
    const bool is_over = has_ended_ || worker.has_left_;
    const SourcePtr source = is_over ? nullptr : TakeDue(has_just_come);
    const bool listens = !is_over && source == nullptr;
    if (listens && !has_deadline && CanSleep(worker)) {
      sleepers_.push_back(&worker);
      worker.called_.wait(lock);
      std::erase(sleepers_, &worker);
      continue;
    }
    if (listens)
      ++listeners_;
    else
      CallSpare();
    if (source == queue_) {
      kept = std::exchange(first_, first_->next_);
      if (first_ == nullptr) end_ = &first_;
    }
    const bool is_more_due =
        std::ranges::any_of(sources_, [](const SourcePtr& other) { return other->due > 0; });
    lock.unlock();
    if (is_more_due) eventfd_write(more_is_due_, 1);
    if (is_over) return SystemError::kOperationAborted;
    if (listens && !Listen(worker, has_deadline ? &deadline : nullptr)) return kNothingCame;
    if (source != nullptr && source != queue_) ReceiveFrom(source);
  }
  std::lock_guard its_lock(worker.mutex_);
  if (worker.has_left_) return SystemError::kOperationAborted;
  worker.request_ = std::exchange(kept, nullptr);
  std::memcpy(&block[Block::kRecord], worker.request_->bytes().data(), Field::kRecordSize);
  served_by_this_thread = this;
  return 0;
}

RequestChannel::SourcePtr RequestChannel::TakeDue(bool has_just_come) {
  const bool looks = has_just_come && (sources_.size() == 2 || queue_->due > 0);
  auto next = std::ranges::find_if(
      sources_, [&](const SourcePtr& source) { return source->due > 0 || (looks && source != queue_); });
  if (next == sources_.end()) return nullptr;
  if ((*next)->due > 0) --(*next)->due;
  std::rotate(next, next + 1, sources_.end());
  return sources_.back();
}

bool RequestChannel::CanSleep(const Worker& worker) const {
  const bool many_work = workers_.size() > UsualWorkers() + listeners_ + sleepers_.size();
  return worker.is_spare_ && listeners_ > 0 && !many_work;
}

void RequestChannel::CallSpare() {
  if (listeners_ > 0 || sleepers_.empty()) return;
  sleepers_.back()->called_.notify_one();
  sleepers_.pop_back();
}

bool RequestChannel::Listen(const Worker& worker, const TimePoint* deadline) {
  int limit = -1;
  if (deadline != nullptr) {
    auto left =
        std::chrono::ceil<std::chrono::milliseconds>(*deadline - std::chrono::steady_clock::now()).count();
    limit = static_cast<int>(std::clamp<int64_t>(left, 0, INT_MAX));
  }
  std::array<epoll_event, 64> calls;
  const int count = epoll_wait(worker.calls_, calls.data(), calls.size(), limit);
  std::lock_guard lock(mutex_);
  --listeners_;
  if (count == 0) CallSpare();
  if (count <= 0) return count < 0;  // a signal came
  const bool may_be_more = count == static_cast<int>(calls.size());
  for (const SourcePtr& source : sources_) {
    auto is_it = [&](const epoll_event& call) { return call.data.ptr == source.get(); };
    if (source != queue_ && (may_be_more || std::any_of(calls.begin(), calls.begin() + count, is_it)))
      ++source->due;
  }
  return true;
}

void RequestChannel::ReceiveFrom(const SourcePtr& source) {
  using Came = RequestSource::Came;
  const Came came = source->source->Receive();
  if (came == Came::kRequest) source->source->Serve();
  if (came == Came::kEnd) RemoveSource(*source->source);
}

// The kernel wakes the first in its list that waits: when little is to be done that is always the same worker, whose processor is
// awake and has its memory at hand.
int RequestChannel::LetHear(const Worker& worker, const Source& source) const {
  const bool is_queue = source.source == nullptr;
  epoll_event call = {};
  call.events = EPOLLIN | EPOLLEXCLUSIVE | (is_queue ? EPOLLET : 0u);
  call.data.ptr = const_cast<Source*>(&source);
  const int descriptor = is_queue ? more_is_due_ : source.source->descriptor();
  return epoll_ctl(worker.calls_, EPOLL_CTL_ADD, descriptor, &call) == 0
             ? 0
             : int{SystemError::kNoSystemResources};
}

int RequestChannel::AddSource(std::shared_ptr<RequestSource> source) {
  auto added = std::make_shared<Source>(std::move(source));
  std::lock_guard lock(mutex_);
  sources_.push_back(added);
  for (const Worker* worker : workers_)
    if (int error = LetHear(*worker, *added)) return error;
  return 0;
}

void RequestChannel::RemoveSource(const RequestSource& source) {
  SourcePtr removed;  // ends when nobody holds the lock
  std::lock_guard lock(mutex_);
  auto found =
      std::ranges::find(sources_, &source, [](const SourcePtr& other) { return other->source.get(); });
  if (found == sources_.end()) return;
  removed = *found;
  sources_.erase(found);
  for (const Worker* worker : workers_)
    epoll_ctl(worker->calls_, EPOLL_CTL_DEL, source.descriptor(), nullptr);
}

// What is always readable calls once when it is added.
void RequestChannel::CallBack(Worker& worker) const {
  worker.called_.notify_one();
  epoll_ctl(worker.calls_, EPOLL_CTL_DEL, more_is_due_, nullptr);
  LetHear(worker, *queue_);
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
    std::erase(sleepers_, &worker);
    if (workers_.empty()) waiting = TakeQueue();
    CallBack(worker);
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
      CallBack(*worker);
    }
    is_over_.notify_all();
  }
  Fail(waiting, SystemError::kOperationAborted);
}

Request* RequestChannel::TakeQueue() {
  end_ = &first_;
  queue_->due = 0;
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
