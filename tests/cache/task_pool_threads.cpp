// The threads behind open caches: who gets one, who waits, and what cancelling does.
#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <filesystem>
#include <functional>
#include <iterator>
#include <latch>
#include <memory>
#include <numeric>
#include <random>
#include <thread>
#include <vector>

#include "cache/base/task_pool.h"
#include "platform/errors.h"
#include "platform/threads/sleep.h"
#include "platform/threads/thread.h"

using namespace tarn;

namespace {

using TaskPtr = TaskPool::TaskPtr;

// Tests hand tasks to the one pool of the process and learn by Wait what became of them: the
// result of the work, or an error if it was cancelled. Start builds a task and requires that the
// pool accepts it, while FullPool blocks all 16 places for background tasks, so that further ones
// have to queue. Latches hold tasks at a known point and a ManualClock decides when delayed ones
// are due. Many works refer to local variables, so a test has to wait for its tasks before these
// go.
TaskPtr Start(TaskKind kind, PoolTask::Work work, uint64_t delay = 0,
              std::shared_ptr<CancelToken> token = std::make_shared<CancelToken>()) {
  auto task = std::make_shared<PoolTask>(kind, std::move(token), std::move(work));
  REQUIRE(TaskPool::Instance().StartTask(task, delay) == 0);
  return task;
}

// Background tasks that hold all places until it ends.
class FullPool {
 public:
  // Returns only when all 16 tasks are running. If they were merely queued, a task started next
  // might still get a place.
  FullPool() {
    for (int i = 0; i < 16; ++i)
      tasks_.push_back(Start(TaskKind::kWriteBack, [this](CancelToken&) {
        taken_.count_down();
        leave_.wait();
        return 0;
      }));
    taken_.wait();
  }
  // The works use this object's latches, so each task has to end before the members are destroyed.
  ~FullPool() {
    leave_.count_down();
    for (const TaskPtr& task : tasks_) task->Wait();
  }

 private:
  std::latch taken_{16}, leave_{1};
  std::vector<TaskPtr> tasks_;
};

}  // namespace

TEST_CASE("a task that somebody needs gets a thread at once, others wait for one of 16 places") {
  std::atomic<bool> has_run{false};
  TaskPtr waiting;
  {
    FullPool full;
    waiting = Start(TaskKind::kWriteBack, [&](CancelToken&) { return has_run = true, 0; });
    // All places are taken, yet this task ends, while the background task started before it still
    // waits.
    CHECK(Start(TaskKind::kAtOnce, [](CancelToken&) { return 7; })->Wait() == 7);
    CHECK_FALSE(has_run);
    // … until somebody begins to wait.
    CHECK(Start(TaskKind::kWriteBack, [](CancelToken&) { return 8; })->Wait() == 8);
    // Waiting for one queued task gave a thread to that one alone, not to the one queued before
    // it.
    CHECK_FALSE(has_run);
  }
  CHECK(waiting->Wait() == 0);
  CHECK(has_run);
}

TEST_CASE("of hundreds of caches whose backends hang each has a thread, but not 16 of them") {
  constexpr size_t kCaches = 100, kTasksOfEach = 20;
  std::array<std::atomic<int>, kCaches> running{};
  std::latch leave{1};
  std::vector<TaskPtr> tasks;
  for (std::atomic<int>& cache : running)
    for (size_t i = 0; i < kTasksOfEach; ++i) {
      // Each work counts itself for its cache and then hangs like a dead backend, so the counters
      // show how many threads each cache holds.
      auto work = [&](CancelToken&) { return ++cache, leave.wait(), 0; };
      // Built without Start, which doesn't pass the last argument: the counter's address, one for
      // each cache, tells the pool whose task it is.
      tasks.push_back(
          std::make_shared<PoolTask>(TaskKind::kWriteBack, std::make_shared<CancelToken>(), work, &cache));
      REQUIRE(TaskPool::Instance().StartTask(tasks.back()) == 0);
    }
  const auto has_none = [&] {
    return std::ranges::any_of(running, [](const auto& count) { return count == 0; });
  };
  // Bounded, so that a cache that never gets a thread leads to a failed check instead of an
  // endless wait.
  for (int i = 0; i < 10'000 && has_none(); ++i) platform::Sleep(1);
  CHECK_FALSE(has_none());
  // With 16 threads for each cache there would be 1600. Fewer than 500 means less than five on
  // average.
  CHECK(std::accumulate(running.begin(), running.end(), 0) < 500);
  leave.count_down();
  for (const TaskPtr& task : tasks) CHECK(task->Wait() == 0);
}

TEST_CASE("tasks may start others and wait for them, however many") {
  // Each level holds its thread while it waits for the next, so 40 of them need more than the 16
  // places. It can end only because a task that is waited for gets a thread regardless. Each level
  // adds 1, so the depth comes back as the result.
  std::function<int(int)> nest = [&](int depth) -> int {
    if (depth == 0) return 0;
    return 1 + Start(TaskKind::kWriteBack, [&, depth](CancelToken&) { return nest(depth - 1); })->Wait();
  };
  CHECK(nest(40) == 40);
  // Of the idle threads 16 stay. The program has one, perhaps one more of the sanitizer's.
  auto count = [] { return std::distance(std::filesystem::directory_iterator("/proc/self/task"), {}); };
  while (count() > 16 + 2) platform::Sleep(1);
}

TEST_CASE("a delayed task begins when the clock says so, or when it is hastened") {
  platform::ManualClock clock;
  std::atomic<int> begun{0};
  auto count = [&](CancelToken&) { return ++begun, 0; };
  std::vector<TaskPtr> tasks;
  for (int i = 0; i < 1000; ++i) tasks.push_back(Start(TaskKind::kWriteBack, count, 30'000));
  TaskPtr late = Start(TaskKind::kAtOnce, count, 60'000), never = Start(TaskKind::kAtOnce, count, UINT64_MAX);
  clock.Advance(29'999);
  // Takes a task through the pool at 29'999, which gives delayed ones a chance to begin too early
  // before the count is checked.
  CHECK(Start(TaskKind::kAtOnce, [](CancelToken&) { return 1; })->Wait() == 1);
  CHECK(begun == 0);
  clock.Advance(1);
  for (const TaskPtr& task : tasks) CHECK(task->Wait() == 0);
  CHECK(begun == 1000);
  // The clock stands at 30'000, so this makes the task due at 30'010.
  TaskPool::Instance().Hasten(*never, 10);
  // This would be 120'000. Hasten never postpones, so the task stays due at 60'000 and has begun
  // neither at 30'010 nor before the last advance.
  TaskPool::Instance().Hasten(*late, 90'000);  // which is later than it was
  clock.Advance(10);
  CHECK(never->Wait() == 0);
  CHECK(begun == 1001);
  clock.Advance(30'000);
  CHECK(late->Wait() == 0);
}

TEST_CASE("cancelled tasks don't begin, let go what they hold, and wake who waits for them") {
  auto held = std::make_shared<std::atomic<bool>>(false);
  auto token = std::make_shared<CancelToken>();
  auto start = [&](TaskKind kind, uint64_t delay) {
    return Start(
        kind, [held](CancelToken&) { return *held = true, 0; }, delay, token);
  };
  // Its tasks have tokens of their own, so the Cancel below doesn't free their places and the
  // queued task can't begin.
  FullPool full;
  TaskPtr delayed = start(TaskKind::kAtOnce, 3'600'000), queued = start(TaskKind::kWriteBack, 0);
  std::latch begun{1};
  auto pause = [&](CancelToken& cancelled) {
    begun.count_down();
    // Work that has begun isn't broken off; it notices the cancelling through its token, and its
    // own result, 5, is what Wait returns.
    return cancelled.Wait(3'600'000) ? 5 : 6;
  };
  TaskPtr running = Start(TaskKind::kAtOnce, pause, 0, token);
  begun.wait();
  int result = 0;
  // Whether this thread begins to wait before or after the Cancel, it must get the same answer.
  std::thread waiter([&] { result = delayed->Wait(); });
  token->Cancel();
  waiter.join();
  CHECK(result == CacheError::kCancelled);
  CHECK(queued->Wait() == CacheError::kCancelled);
  CHECK(running->Wait() == 5);
  // Both tasks still exist here, so a count of 1 proves that they dropped their works, and with
  // them the captured pointers, when they were cancelled.
  CHECK(held.use_count() == 1);
  CHECK_FALSE(*held);

  auto late = std::make_shared<PoolTask>(TaskKind::kAtOnce, token, [](CancelToken&) { return 0; });
  // A token that is already cancelled makes the pool refuse the task, but Wait still returns
  // instead of blocking forever.
  CHECK(TaskPool::Instance().StartTask(late) == CacheError::kInvalidContext);
  CHECK(late->Wait() == CacheError::kCancelled);
}

TEST_CASE("a task for which the system has no thread can be started again") {
  FullPool full;
  std::latch leave{1};
  std::vector<TaskPtr> started;  // by threads that were idle, however many there were
  TaskPtr task;
  int error = 0;
  {
    platform::ThreadShortage shortage;
    // Idle threads can take tasks even during the shortage. Each one taken stays at the latch, so
    // the idle ones run out and a start fails at last.
    while (error == 0) {
      task = std::make_shared<PoolTask>(TaskKind::kAtOnce, std::make_shared<CancelToken>(),
                                        [&](CancelToken&) { return leave.wait(), 3; });
      error = TaskPool::Instance().StartTask(task);
      if (error == 0) started.push_back(task);
    }
  }
  CHECK(error == platform::SystemError::kNoSystemResources);
  // The very task that was refused is started again, now that the shortage has ended with its
  // scope.
  CHECK(TaskPool::Instance().StartTask(task) == 0);
  leave.count_down();
  CHECK(task->Wait() == 3);
  for (const TaskPtr& other : started) other->Wait();
}

TEST_CASE("whatever threads do with their tasks at once, each runs once or was cancelled") {
  constexpr int kThreads = 8, kRounds = 300;
  std::vector<std::thread> threads;
  std::atomic<int> wrong{0};
  for (int t = 0; t < kThreads; ++t)
    threads.emplace_back([&, t] {
      std::minstd_rand random(static_cast<unsigned>(t + 1));
      for (int i = 0; i < kRounds; ++i) {
        auto token = std::make_shared<CancelToken>();
        std::atomic<int> runs{0};
        auto work = [&](CancelToken&) { return ++runs, 0; };
        auto kind = random() % 4 ? TaskKind::kWriteBack : TaskKind::kAtOnce;
        auto task = std::make_shared<PoolTask>(kind, token, work);
        // The token can't be cancelled before this call, so any error here is wrong.
        wrong += TaskPool::Instance().StartTask(task, random() % 3) != 0;
        if (random() % 3 == 0) TaskPool::Instance().Hasten(*task, 0);
        std::thread canceller;
        if (random() % 4 == 0) canceller = std::thread([token] { token->Cancel(); });
        const int result = task->Wait();
        // A result of 0 requires exactly one run, and kCancelled requires none.
        wrong += runs != (result == 0) || (result != 0 && result != CacheError::kCancelled);
        if (canceller.joinable()) canceller.join();
        // Counted again after the canceller has ended: a Cancel that came too late must not have
        // changed anything.
        wrong += runs != (result == 0);
      }
    });
  for (std::thread& thread : threads) thread.join();
  CHECK(wrong == 0);
}
