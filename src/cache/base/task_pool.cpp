#include "cache/base/task_pool.h"

#include <algorithm>
#include <cassert>

#include "cache/base/without_throwing.h"
#include "platform/errors.h"
#include "platform/threads/sleep.h"
#include "platform/threads/thread.h"

namespace tarn {

namespace {

constexpr size_t kPlaces = 16;  // for each kind of a cache's background tasks
// With more tasks than that in the process a cache gets no further place but the first ones: the system's threads have to suffice for
// hundreds of caches whose backends hang.
constexpr size_t kManyTasks = 256, kFewPlaces = 2;
constexpr size_t kIdleThreads = 16;  // that stay
constexpr uint64_t kNextTry = 1000;  // milliseconds, when the system had no thread or memory

thread_local PoolTask* current_task = nullptr;

}  // namespace

// Tokens

void CancelToken::Signal() {
  std::lock_guard lock(mutex_);
  is_cancelled_ = true;
  changed_.notify_all();
}

void CancelToken::Cancel() {
  Signal();
  TaskPool::Instance().DropTasksOf(*this);
}

bool CancelToken::Wait(uint64_t milliseconds) {
  assert(HeldCacheLocks() == 0);
  std::unique_lock lock(mutex_);
  return platform::WaitUntilTick(changed_, lock, platform::TickAfter(milliseconds),
                                 [this] { return is_cancelled_.load(); });
}

// Starting

TaskPool& TaskPool::Instance() {
  static TaskPool& pool = *new TaskPool;  // its threads may outlive everything else
  return pool;
}

int TaskPool::StartTask(const TaskPtr& task, uint64_t delay) {
  CacheLock lock(mutex_);
  if (task->state_ != State::kNew)
    return task->state_ < State::kRunning ? 0 : int{CacheError::kInvalidContext};
  if (is_ending_ || task->token_->IsCancelled()) {
    End(*task, CacheError::kCancelled);
    return CacheError::kInvalidContext;
  }
  CacheLog(LogLevel::kDetails, "Starting task %016X", reinterpret_cast<uintptr_t>(task.get()));
  LogCounts("Starting task threads total: %d, busy: %d, pool size: %d");
  std::vector<PoolTask*>& tasks = task->token_->tasks_;
  return WithoutThrowing([&] {
    tasks.reserve(tasks.size() + 1);
    const int error = delay > 0 ? Delay(task, platform::TickAfter(delay)) : Queue(task);
    if (error == 0) tasks.push_back(task.get());
    return error;
  });
}

int TaskPool::Delay(const TaskPtr& task, uint64_t due) {
  if (!has_timekeeper_) {
    if (!platform::RunOnThreadOfItsOwn([this] { KeepTime(); })) return platform::GetLastError();
    has_timekeeper_ = true;
  }
  delayed_.emplace(due, task);
  task->due_ = due;
  task->state_ = State::kDelayed;
  if (delayed_.begin()->first == due) due_changed_.notify_all();
  return 0;
}

int TaskPool::Queue(const TaskPtr& task) {
  if (HasPlaceFor(*task)) return Launch(task);
  places_[task->places_].queue.push_back(task);
  task->state_ = State::kQueued;
  return 0;
}

int TaskPool::Launch(const TaskPtr& task) {
  const int error = WithoutThrowing([&] {
    if (free_threads_ == ready_.size()) {
      running_.reserve(threads_ + 1);
      if (!platform::RunOnThreadOfItsOwn([this] { WorkUntilIdle(); })) return platform::GetLastError();
      ++threads_;
      ++free_threads_;
    }
    ready_.push_back(task);
    return 0;
  });
  if (error != 0) return error;
  task->state_ = State::kReady;
  task->has_place_ = task->needs_place_;
  if (task->has_place_) ++places_taken_, ++places_.at(task->places_).taken;
  has_work_.notify_one();
  return 0;
}

void TaskPool::Hasten(PoolTask& task, uint64_t delay) {
  CacheLock lock(mutex_);
  const uint64_t due = platform::TickAfter(delay);
  if (task.state_ != State::kDelayed || task.due_ <= due) return;
  SetDue(task, due);
  due_changed_.notify_all();
}

// The one thread on which all delayed tasks wait; there is none without them.
void TaskPool::KeepTime() {
  CacheLock lock(mutex_);
  while (!delayed_.empty() && !is_ending_) {
    const uint64_t due = delayed_.begin()->first;
    auto is_changed = [&] { return is_ending_ || delayed_.empty() || delayed_.begin()->first != due; };
    if (lock.WaitUntil(due_changed_, due, is_changed)) continue;
    const auto first = delayed_.begin();
    if (WithoutThrowing([&] { return Queue(first->second); }) == 0)
      delayed_.erase(first);
    else
      SetDue(*first->second, platform::TickAfter(kNextTry));
  }
  has_timekeeper_ = false;
}

// Working

void TaskPool::WorkUntilIdle() {
  TaskPtr task = TakeTask(true);
  while (task != nullptr) {
    Run(*task);
    task = TakeTask(false);
  }
}

// Only in here a thread counts as free: handlers of `Log` run on it before and after, and may wait for other tasks.
TaskPool::TaskPtr TaskPool::TakeTask(bool is_new_thread) {
  CacheLock lock(mutex_);
  if (!is_new_thread) ++free_threads_;
  FillPlaces();
  lock.Wait(has_work_, [this] { return is_ending_ || !ready_.empty() || free_threads_ > kIdleThreads; });
  --free_threads_;
  if (is_ending_ || ready_.empty()) {
    --threads_;
    LogCounts("task thread method too many worker threads, threads total: %d, busy: %d, pool size: %d");
    return nullptr;
  }
  TaskPtr task = std::move(ready_.front());
  ready_.pop_front();
  task->state_ = State::kRunning;
  running_.push_back(task);
  if (is_new_thread) LogCounts("Task thread method begin, threads total: %d, busy: %d");
  CacheLog(LogLevel::kDetails, "Task thread method task found %016X",
           reinterpret_cast<uintptr_t>(task.get()));
  return task;
}

void TaskPool::Run(PoolTask& task) {
  current_task = &task;
  const int result = WithoutThrowing([&task] {
    const PoolTask::Work work = std::exchange(task.work_, nullptr);
    return work(*task.token_);
  });
  current_task = nullptr;
  CacheLock lock(mutex_);
  std::erase_if(running_, [&](const TaskPtr& running) { return running.get() == &task; });
  End(task, result);
  LogCounts("task thread method task completed, threads total: %d, busy: %d");
}

void TaskPool::End(PoolTask& task, int result) {
  std::erase(task.token_->tasks_, &task);
  task.state_ = State::kEnded;
  task.result_ = result;
  task.ended_.notify_all();
  GiveBackPlace(task);
}

bool TaskPool::HasPlaceFor(const PoolTask& task) {
  return !task.needs_place_ ||
         places_[task.places_].taken < (places_taken_ < kManyTasks ? kPlaces : kFewPlaces);
}

void TaskPool::GiveBackPlace(PoolTask& task) {
  if (std::exchange(task.has_place_, false)) --places_taken_, --places_.at(task.places_).taken;
}

void TaskPool::FillPlaces() {
  for (auto& [owner, places] : places_)
    while (!places.queue.empty() && HasPlaceFor(*places.queue.front())) {
      if (Launch(places.queue.front()) != 0) return;  // the next task that ends has a thread for it
      places.queue.pop_front();
    }
  std::erase_if(places_,
                [](const auto& entry) { return entry.second.taken == 0 && entry.second.queue.empty(); });
}

void TaskPool::LogCounts(const char* format) {
  CacheLog(LogLevel::kDetails, format, threads_, threads_ - free_threads_, kPlaces);
}

// Waiting and cancelling

int PoolTask::Wait() {
  return TaskPool::Instance().WaitFor(*this);
}

void TaskPool::Hurry(PoolTask& task) {
  CacheLock lock(mutex_);
  MoveUp(task);
}

void TaskPool::MoveUp(PoolTask& task) {
  task.needs_place_ = false;
  if (task.state_ == State::kQueued) {
    std::deque<TaskPtr>& queue = places_.at(task.places_).queue;
    const auto place = std::ranges::find(queue, &task, [](const TaskPtr& queued) { return queued.get(); });
    if (Launch(*place) == 0)
      queue.erase(place);
    else
      std::rotate(queue.begin(), place, std::next(place));  // it is the next
  }
  GiveBackPlace(task);
  FillPlaces();
}

int TaskPool::WaitFor(PoolTask& task) {
  assert(&task != current_task);
  CacheLock lock(mutex_);
  assert(task.state_ != State::kNew);
  MoveUp(task);
  lock.Wait(task.ended_, [&] { return task.state_ == State::kEnded || is_ending_; });
  return task.state_ == State::kEnded ? task.result_ : int{CacheError::kCancelled};
}

std::multimap<uint64_t, TaskPool::TaskPtr>::iterator TaskPool::FindDelayed(const PoolTask& task) {
  const auto [first, last] = delayed_.equal_range(task.due_);
  return std::find_if(first, last, [&](const auto& entry) { return entry.second.get() == &task; });
}

void TaskPool::SetDue(PoolTask& task, uint64_t due) {
  auto entry = delayed_.extract(FindDelayed(task));
  entry.key() = task.due_ = due;
  delayed_.insert(std::move(entry));
}

TaskPool::TaskPtr TaskPool::Remove(PoolTask& task) {
  if (task.state_ == State::kDelayed) return std::move(delayed_.extract(FindDelayed(task)).mapped());
  auto& tasks = task.state_ == State::kQueued ? places_.at(task.places_).queue : ready_;
  const auto found = std::ranges::find_if(tasks, [&](const TaskPtr& other) { return other.get() == &task; });
  TaskPtr removed = std::move(*found);
  tasks.erase(found);
  return removed;
}

void TaskPool::DropTasksOf(CancelToken& token) {
  while (const TaskPtr dropped = DropTaskOf(token))
    dropped->work_ = nullptr;  // may end a file: not under the lock
}

// Null when none is left that has not begun.
TaskPool::TaskPtr TaskPool::DropTaskOf(CancelToken& token) {
  CacheLock lock(mutex_);
  const auto found =
      std::ranges::find_if(token.tasks_, [](const PoolTask* task) { return task->state_ < State::kRunning; });
  if (found == token.tasks_.end()) return FillPlaces(), nullptr;
  TaskPtr task = Remove(**found);
  End(*task, CacheError::kCancelled);
  return task;
}

// The process's end

void PoolTask::NoteEvent(bool is_in_event) {
  if (current_task != nullptr) current_task->is_in_event_ = is_in_event;
}

void TaskPool::End() {
  constexpr int kTries = 200, kPause = 10;
  if (platform::GetCurrentProcessId() != process_id_)
    return;  // a forked child, which has none of the threads
  {
    CacheLock lock(mutex_);
    is_ending_ = true;
    has_work_.notify_all();
    due_changed_.notify_all();
    for (const TaskPtr& task : running_) task->token_->Signal();
  }
  if (IsQuiet()) return;
  for (int i = 0; i < kTries && !IsQuiet(); ++i) platform::Sleep(kPause);
  platform::Sleep(kPause);  // the last one may still be on its way out of the library
}

bool TaskPool::IsEnding() {
  CacheLock lock(mutex_);
  return is_ending_;
}

bool TaskPool::IsQuiet() {
  CacheLock lock(mutex_);
  auto in_events =
      std::ranges::count_if(running_, [](const TaskPtr& task) { return task->is_in_event_.load(); });
  return !has_timekeeper_ && threads_ == static_cast<size_t>(in_events);
}

}  // namespace tarn
