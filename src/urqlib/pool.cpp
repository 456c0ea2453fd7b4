#include "urqlib/pool.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "netlib/base/bytes/endian.h"
#include "platform/clock/times.h"
#include "platform/errors.h"
#include "platform/threads/thread.h"
#include "platform/threads/thread_slots.h"
#include "urqlib/worker.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kMostWorkers = 512;

struct RequestStatus {
  enum : int {
    kHandlerThrew = 574,  // ends the worker; its request fails in the driver
  };
};

// How the driver says that the storage is gone, or that there was no request in time: drivers differ.
struct Refusal {
  enum : int {
    kCancelled = 1223,
    kNoMoreThreads = 565,
    kCannotWait = 554,
    kNothingCame = 121,
    kNoRequest = 3050,
  };
};
bool IsQuietEnd(int error) {
  return error == SystemError::kOperationAborted || error == Refusal::kNoMoreThreads ||
         error == Refusal::kCannotWait;
}
bool IsQuietRefusal(int error) {
  return error == Refusal::kCancelled || error == Refusal::kNoMoreThreads;
}
bool IsNothingInTime(int error) {
  return error == Refusal::kNoRequest || error == Refusal::kNothingCame;
}

// One thread may own several pools: the worker is the current one only while its own pool runs something.
class AsCurrentWorker {
 public:
  explicit AsCurrentWorker(UrqWorker* worker) : outer_(CurrentWorker()) { SetCurrentWorker(worker); }
  ~AsCurrentWorker() { SetCurrentWorker(outer_); }

 private:
  UrqWorker* const outer_;
};

uint32_t CountOr(uint32_t count, uint32_t otherwise) {
  return count ? count : otherwise;
}

}  // namespace

class UrqWorkerPool {
 public:
  explicit UrqWorkerPool(const UrqPoolOptions& options) : options_(options) {
    uint32_t processors = std::max(std::thread::hardware_concurrency(), 1u);
    most_ = std::min({CountOr(options.maximum, kMostWorkers), 64 * processors, kMostWorkers});
    options_.maximum = std::min(CountOr(options.maximum, 4 * processors), most_);
    options_.minimum = std::min(CountOr(options.minimum, std::max(4u, processors)), options_.maximum);
  }

  bool Start(platform::DeviceHandle device, UrqService& service);
  void Stop();
  bool Dispatch(uint32_t milliseconds, uint32_t count);

  bool IsCallerDriven() const { return options_.mode == UrqMode::kCallerDriven; }

  bool IsStarted();

 private:
  bool StartOwnThreads();
  bool AddWorker();
  bool NeedsWorker() const;
  bool MayStandStill() const;
  void GrowWhenBusy();
  void WatchForStandstill();
  void RunWorker();
  int Register(UrqWorker& worker);
  bool AwaitNextTry(int refusal);
  void ServeRequests(UrqWorker& worker);
  bool Fetch(UrqWorker& worker, size_t block_size);
  bool Serve(UrqWorker& worker);
  void EndWorker();

  bool InitializeOwner();
  bool DispatchLoop(uint32_t milliseconds, uint32_t count);
  void EndOwner();
  void CloseDevice();

  UrqPoolOptions options_;
  uint32_t most_;  // more than the maximum, unless that was asked for: see WatchForStandstill()
  UrqService* service_ = nullptr;
  std::atomic<uint64_t> served_{0};
  std::atomic<uint32_t> busy_{0};
  std::atomic<uint32_t> live_{0};        // workers that have not begun to end; changed with the lock held
  std::atomic<bool> is_watched_{false};  // likewise

  std::mutex mutex_;  // guards all below; never held while the service runs
  std::condition_variable changed_;
  platform::DeviceHandle device_ = platform::kNoDevice;
  std::vector<std::unique_ptr<platform::Thread>> threads_;
  std::unique_ptr<platform::Thread> watcher_;
  bool stopping_ = false;
  uint32_t starting_ = 0;    // workers that the driver has not answered yet
  uint32_t registered_ = 0;  // workers that it has taken, ever
  int refusal_ = 0;          // why the last one didn't start; 0 when it did
  uint32_t serving_ = 0;     // of these, the ones that have not begun to end
  uint32_t present_ = 0;     // … and the ones that are not through with their end
  bool last_is_ending_ = false;

  // Of a caller-driven pool; the owner's thread alone touches the worker.
  std::unique_ptr<UrqWorker> owner_worker_;
  bool owner_is_initialized_ = false;
  bool owner_has_ended_ = false;  // guarded by mutex_
};

bool UrqWorkerPool::Start(platform::DeviceHandle device, UrqService& service) {
  service_ = &service;
  device_ = device;
  if (IsCallerDriven()) {
    owner_worker_ = std::make_unique<UrqWorker>(*this);
    if (owner_worker_->Register(device, options_.owner_thread_id)) return true;
    DsLogCallFailure("DeviceIoControl");
    owner_worker_.reset();
  } else if (StartOwnThreads()) {
    return true;
  }
  int error = platform::GetLastError();
  CloseDevice();
  platform::SetLastError(error);
  return false;
}

bool UrqWorkerPool::IsStarted() {
  std::lock_guard lock(mutex_);
  return device_ != platform::kNoDevice;
}

bool UrqWorkerPool::StartOwnThreads() {
  if (!platform::DeviceIoControl(device_, UrqControl::kStartPool, &options_.minimum,
                                 sizeof options_.minimum)) {
    DsLogCallFailure("DeviceIoControl");
    return false;
  }
  std::unique_lock lock(mutex_);
  for (uint32_t i = 0; i < options_.minimum; ++i)
    if (!AddWorker()) break;
  changed_.wait(lock, [this] { return starting_ == 0; });
  if (registered_ > 0) return true;
  auto refused = std::move(threads_);
  const int refusal = refusal_;
  lock.unlock();
  refused.clear();
  DsLogWrite(platform::EventType::kError, "All worker threads have failed to register, terminate the worker");
  return Fail(refusal);
}

// With the lock held, which the new thread waits for.
bool UrqWorkerPool::AddWorker() try {
  threads_.reserve(threads_.size() + 1);
  auto thread = platform::Thread::Start(options_.stack_size, [this] { RunWorker(); });
  if (thread == nullptr) {
    refusal_ = platform::GetLastError();
    DsLogCallFailure("CreateThread");
    return false;
  }
  ++starting_;
  ++live_;
  threads_.push_back(std::move(thread));
  return true;
} catch (const std::bad_alloc&) {
  refusal_ = SystemError::kNotEnoughMemory;
  return false;
}

bool UrqWorkerPool::NeedsWorker() const {
  return live_ < options_.minimum || (busy_ >= live_ && live_ < options_.maximum);
}

bool UrqWorkerPool::MayStandStill() const {
  return busy_ >= live_ && live_ < most_;
}

void UrqWorkerPool::GrowWhenBusy() try {
  if (!NeedsWorker() && (is_watched_ || !MayStandStill())) return;
  std::lock_guard lock(mutex_);
  if (stopping_) return;
  if (NeedsWorker()) {
    AddWorker();
  } else if (!is_watched_ && MayStandStill()) {
    watcher_ = platform::Thread::Start(0, [this] { WatchForStandstill(); });  // the last one has ended
    is_watched_ = watcher_ != nullptr;
  }
} catch (const std::bad_alloc&) {  // who is busy next tries again
}

// All may be in handlers that look into their own volume, and wait for a thread that answers. There may be many more of these
// requests, which come first.
void UrqWorkerPool::WatchForStandstill() {
  constexpr auto kBetweenLooks = std::chrono::milliseconds(250);
  std::unique_lock lock(mutex_);
  for (uint64_t last = served_;; last = served_) {
    is_watched_ = false;  // who becomes the last one from here on begins anew, or is seen now
    if (!MayStandStill()) return;
    is_watched_ = true;
    if (changed_.wait_for(lock, kBetweenLooks, [this] { return stopping_; })) return;
    if (served_ != last || !MayStandStill()) continue;
    for (uint32_t more = live_ / 4 + 1; more > 0 && live_ < most_; --more) AddWorker();
  }
}

void UrqWorkerPool::RunWorker() {
  UrqWorker worker(*this);
  while (int refusal = Register(worker))
    if (!AwaitNextTry(refusal)) return;
  AsCurrentWorker current(&worker);
  ServeRequests(worker);
  EndWorker();
}

int UrqWorkerPool::Register(UrqWorker& worker) {
  platform::DeviceHandle device;
  {
    std::lock_guard lock(mutex_);
    device = device_;
  }
  const int refusal = worker.Register(device, platform::GetCurrentThreadId()) ? 0 : platform::GetLastError();
  std::unique_lock lock(mutex_);
  --starting_;
  if (refusal == 0) ++registered_, ++serving_, ++present_;
  const bool is_known = std::exchange(refusal_, refusal) == refusal;
  changed_.notify_all();
  lock.unlock();
  if (!is_known && refusal != 0 && !IsQuietRefusal(refusal)) DsLogCallFailure("DeviceIoControl", refusal);
  return refusal;
}

// All others may be waiting for what this worker is to serve: it doesn't give up while the process has too many files open. While
// one is free, it leaves the next file to the application.
bool UrqWorkerPool::AwaitNextTry(int refusal) {
  constexpr auto kBetweenTries = std::chrono::milliseconds(100);
  const bool is_final = IsQuietEnd(refusal) || IsQuietRefusal(refusal);
  std::unique_lock lock(mutex_);
  auto is_over = [this] { return stopping_ || serving_ == 0; };
  do {
    if (is_final || changed_.wait_for(lock, kBetweenTries, is_over)) return --live_, false;
  } while (busy_ < serving_);
  ++starting_;
  return true;
}

void UrqWorkerPool::ServeRequests(UrqWorker& worker) {
  if (int error = service_->ThreadInitializing()) return DsLogCallFailure("pfnThreadInitializing", error);
  while (Fetch(worker, UrqBlock::kSize)) {
    ++busy_;
    GrowWhenBusy();
    bool goes_on = Serve(worker);
    ++served_;
    --busy_;
    if (!goes_on) return;
  }
}

bool UrqWorkerPool::Fetch(UrqWorker& worker, size_t block_size) {
  if (worker.Fetch(block_size)) return true;
  int error = platform::GetLastError();
  if (!IsQuietEnd(error) && !(IsCallerDriven() && IsNothingInTime(error)))
    DsLogCallFailure("DeviceIoControl");
  return false;
}

// Leaves the status for the next fetch. False when the worker must not go on.
bool UrqWorkerPool::Serve(UrqWorker& worker) {
  int status;
  try {
    status = service_->HandleRequest(worker.Record());
  } catch (const std::bad_alloc&) {  // costs the request, not its thread: there may be no other
    status = SystemError::kNotEnoughMemory;
  } catch (...) {
    status = RequestStatus::kHandlerThrew;
  }
  worker.SetStatus(status);
  if (status != SystemError::kInternalError && status != RequestStatus::kHandlerThrew) return true;
  uint16_t type = LoadLittle<uint16_t>(worker.Record()), subtype = LoadLittle<uint16_t>(worker.Record() + 2);
  DsLogWrite(platform::EventType::kError, DsLogFormat("%d, %d, %d", status, type, subtype));
  platform::SetLastError(status);
  return status != RequestStatus::kHandlerThrew;
}

void UrqWorkerPool::EndWorker() {
  std::unique_lock lock(mutex_);
  --live_;
  --serving_;
  changed_.notify_all();
  changed_.wait(lock, [this] { return serving_ > 0 || starting_ == 0; });  // a new one may still come
  bool is_last = serving_ == 0 && !last_is_ending_;
  if (is_last) {
    last_is_ending_ = true;
    changed_.wait(lock, [this] { return present_ == 1; });  // until the others are through
  }
  lock.unlock();
  if (is_last)
    service_->LastThreadTerminating();
  else
    service_->ThreadTerminating();
  lock.lock();
  --present_;
  changed_.notify_all();
}

void UrqWorkerPool::CloseDevice() {
  platform::DeviceHandle device;
  {
    std::lock_guard lock(mutex_);
    device = std::exchange(device_, platform::kNoDevice);
  }
  platform::CloseDevice(device);
}

void UrqWorkerPool::Stop() {
  bool was_started = IsStarted();
  {
    std::lock_guard lock(mutex_);
    stopping_ = true;  // no thread is added from here on
    changed_.notify_all();
  }
  CloseDevice();  // every fetch fails now
  watcher_.reset();
  threads_.clear();
  if (!IsCallerDriven() || !was_started) return;
  if (platform::GetCurrentThreadId() == options_.owner_thread_id) return EndOwner();
  constexpr auto kBetweenLooks = std::chrono::milliseconds(100);
  std::unique_lock lock(mutex_);  // the owner serves its requests while it waits for us, and notices
  while (!changed_.wait_for(lock, kBetweenLooks, [this] { return owner_has_ended_; })) {
    if (platform::IsThreadRunning(options_.owner_thread_id)) continue;
    lock.unlock();
    return EndOwner();
  }
}

bool UrqWorkerPool::InitializeOwner() {
  if (owner_is_initialized_) return true;
  int error = service_->ThreadInitializing();
  owner_is_initialized_ = error == 0;
  if (error != 0) DsLogCallFailure("pfnThreadInitializing", error);
  platform::SetLastError(error);
  return owner_is_initialized_;
}

void UrqWorkerPool::EndOwner() {
  if (owner_worker_ == nullptr) return;
  {
    AsCurrentWorker current(owner_worker_.get());
    owner_worker_->is_dispatching = true;
    service_->LastThreadTerminating();
  }
  owner_worker_.reset();
  std::lock_guard lock(mutex_);
  owner_has_ended_ = true;
  changed_.notify_all();
}

bool UrqWorkerPool::Dispatch(uint32_t milliseconds, uint32_t count) {
  if (!IsCallerDriven() || platform::GetCurrentThreadId() != options_.owner_thread_id)
    return Fail(DriverError::kNotOwnerThread);
  if (owner_worker_ == nullptr) return Fail(SystemError::kOperationAborted);
  if (std::exchange(owner_worker_->is_dispatching, true)) return Fail(DriverError::kNotOwnerThread);
  AsCurrentWorker current(owner_worker_.get());
  if (InitializeOwner() && DispatchLoop(milliseconds, count)) {
    owner_worker_->is_dispatching = false;
    return true;
  }
  int error = platform::GetLastError();
  EndOwner();
  platform::SetLastError(error);
  return false;
}

bool UrqWorkerPool::DispatchLoop(uint32_t milliseconds, uint32_t count) {
  const uint64_t deadline = platform::GetTickCount64() + milliseconds;
  uint8_t* block = owner_worker_->block.data();
  int64_t left = milliseconds;
  for (bool is_last_call = false;;) {
    block[UrqBlock::kLastCall] = is_last_call;
    StoreLittle(block + UrqBlock::kTimeLeft, is_last_call ? uint64_t{0} : static_cast<uint64_t>(left));
    if (!Fetch(*owner_worker_, UrqBlock::kCallerDrivenSize)) {
      if (!IsNothingInTime(platform::GetLastError())) return false;
      platform::SetLastError(DriverError::kRequestTimedOut);
      return true;
    }
    if (is_last_call) return true;  // the driver has taken the last status and given nothing
    if (!Serve(*owner_worker_)) return false;
    left = static_cast<int64_t>(deadline - platform::GetTickCount64());
    is_last_call = left < 0 || (count > 0 && --count == 0);
  }
}

void UrqWorkerPoolDeleter::operator()(UrqWorkerPool* pool) const {
  pool->Stop();
  delete pool;
}

UrqWorkerPoolPtr UrqCreateWorkerPool(const UrqPoolOptions& options) {
  bool is_possible =
      options.mode == UrqMode::kOwnThreads ||
      (options.mode == UrqMode::kCallerDriven && platform::IsThreadRunning(options.owner_thread_id));
  if (is_possible) return UrqWorkerPoolPtr(new UrqWorkerPool(options));
  platform::SetLastError(SystemError::kInvalidParameter);
  return nullptr;
}

bool UrqStartWorker(UrqWorkerPool& pool, platform::DeviceHandle device, UrqService& service) {
  return pool.Start(device, service);
}

void UrqStopWorkerPool(UrqWorkerPoolPtr pool) {
  pool.reset();
}

bool UrqIsCurrentThreadWorker(const UrqWorkerPool& pool) {
  const UrqWorker* worker = CurrentWorker();
  return worker != nullptr && &worker->pool == &pool;
}

bool UrqLibDispatchRequests(UrqWorkerPool& pool, uint32_t milliseconds, uint32_t count) {
  return pool.Dispatch(milliseconds, count);
}

}  // namespace tarn
