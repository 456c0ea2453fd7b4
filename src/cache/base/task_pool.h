// The threads on which open caches work in the background: one pool for the process.
//
//   auto token = std::make_shared<CancelToken>();
//   auto task = std::make_shared<PoolTask>(TaskKind::kWriteBack, token, [file](CancelToken& cancelled) { … return 0; }, &cache);
//   if (int error = TaskPool::Instance().StartTask(task, 30'000)) …        // begins in 30 seconds
//   …
//   token->Cancel();
//   int result = task->Wait();                                              // kCancelled if it had not begun
//
// A task that is cancelled before it begins never runs. One that runs looks at its token, and by convention returns
// kCancelled. What its function holds (a std::shared_ptr<CachedFile>) is gone before anybody hears of the end. Any thread
// may call anything here; starting and cancelling also under a cache's locks.
#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "cache/base/errors.h"
#include "cache/base/locks.h"
#include "platform/system/process.h"

namespace tarn {

class PoolTask;

// Stops the tasks that were made with it, once and for all.
class CancelToken {
 public:
  void Cancel();
  bool IsCancelled() const { return is_cancelled_; }

  // A task's pause: true as soon as it is cancelled, false after that time of the platform's clock.
  bool Wait(uint64_t milliseconds);

 private:
  friend class TaskPool;
  void Signal();

  std::mutex mutex_;
  std::condition_variable changed_;
  std::atomic<bool> is_cancelled_{false};  // set under the mutex
  std::vector<PoolTask*> tasks_;           // that were started and haven't ended; guarded by the pool
};

enum class TaskKind {
  kAtOnce,  // gets a thread however many are busy: the control task, saving, whatever somebody waits for
  // Of each of these a cache has up to 16 that run at a time, whatever hangs in others: fewer, but never none, while hundreds run in
  // the process.
  kWriteBack,
  kPrefetch,
};

class PoolTask {
 public:
  using Work = std::function<int(CancelToken&)>;

  // `cache` only tells whose places count.
  PoolTask(TaskKind kind, std::shared_ptr<CancelToken> token, Work work, const void* cache = nullptr)
      : places_(cache, kind),
        token_(std::move(token)),
        work_(std::move(work)),
        needs_place_(kind != TaskKind::kAtOnce) {}

  // Until it has ended; the result is that of its function. Once it is due it needn't queue any more. Not for a task
  // that was never started, nor for the one that calls.
  int Wait();

  // The task that the calling thread runs is in the application's code, or has left it. For event_scope.cpp.
  static void NoteEvent(bool is_in_event);

 private:
  friend class TaskPool;
  enum class State { kNew, kDelayed, kQueued, kReady, kRunning, kEnded };

  // All but the atomic is guarded by the pool, and work_ the runner's while it runs.
  const std::pair<const void*, TaskKind> places_;
  const std::shared_ptr<CancelToken> token_;
  Work work_;
  bool needs_place_;  // until somebody waits for it
  State state_ = State::kNew;
  uint64_t due_ = 0;  // tick
  bool has_place_ = false;
  int result_ = 0;
  std::condition_variable ended_;
  std::atomic<bool> is_in_event_{false};
};

class TaskPool {
 public:
  using TaskPtr = std::shared_ptr<PoolTask>;

  static TaskPool& Instance();

  // kInvalidContext for a task that has run or is cancelled. An error of the system, which has no thread or memory left,
  // leaves the task as it was: it can be started again. One that is waiting for its turn stays as it is.
  [[nodiscard]] int StartTask(const TaskPtr& task, uint64_t delay = 0);  // milliseconds

  // A delayed task begins after that time at the latest.
  void Hasten(PoolTask& task, uint64_t delay);

  // Somebody waits for what the task does: once it is due it needn't queue any more.
  void Hurry(PoolTask& task);

  // The process ends, or the library is unloaded: tasks are cancelled, none begins any more. Waits a moment for those that
  // run outside the application's code. Nothing is freed that a thread could still use.
  void End();
  bool IsEnding();

 private:
  friend class CancelToken;
  friend class PoolTask;
  using State = PoolTask::State;
  struct Places {
    size_t taken = 0;
    std::deque<TaskPtr> queue;  // wait for one
  };

  int WaitFor(PoolTask& task);
  void DropTasksOf(CancelToken& token);
  TaskPtr DropTaskOf(CancelToken& token);

  // With the mutex held. What a task waits in is left only when it has its next place: memory may run out on the way.
  [[nodiscard]] int Delay(const TaskPtr& task, uint64_t due);
  [[nodiscard]] int Queue(const TaskPtr& task);
  [[nodiscard]] int Launch(const TaskPtr& task);
  std::multimap<uint64_t, TaskPtr>::iterator FindDelayed(const PoolTask& task);
  void SetDue(PoolTask& task, uint64_t due);  // of a delayed one
  TaskPtr Remove(PoolTask& task);             // one that has not begun
  void End(PoolTask& task, int result);
  void MoveUp(PoolTask& task);
  bool HasPlaceFor(const PoolTask& task);
  void GiveBackPlace(PoolTask& task);
  void FillPlaces();
  void LogCounts(const char* format);

  void KeepTime();
  void WorkUntilIdle();
  TaskPtr TakeTask(bool is_new_thread);
  void Run(PoolTask& task);
  bool IsQuiet();

  const uint32_t process_id_ = platform::GetCurrentProcessId();

  CacheMutex mutex_{LockPlace::kLast};  // guards all below
  std::condition_variable has_work_;    // for idle threads
  std::condition_variable due_changed_;
  std::multimap<uint64_t, TaskPtr> delayed_;                   // by due tick
  std::map<std::pair<const void*, TaskKind>, Places> places_;  // of the caches that use some
  std::deque<TaskPtr> ready_;                                  // each has a free thread that comes for it
  std::vector<TaskPtr> running_;                               // has room for one on each thread
  size_t threads_ = 0;
  size_t free_threads_ = 0;  // never fewer than ready_
  size_t places_taken_ = 0;  // of all caches
  bool has_timekeeper_ = false;
  bool is_ending_ = false;
};

}  // namespace tarn
