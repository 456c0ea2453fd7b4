#include "cache/base/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <memory>

#include "cache/base/task_pool.h"
#include "cache/base/without_throwing.h"

namespace tarn {
namespace {

constexpr size_t kSideBySide = 8;

// Outlives the call: a task that gets its thread late finds nothing left to do here.
struct Work {
  Work(size_t all, FunctionRef<int(size_t)> function) : count(all), run(function) {}

  const size_t count;
  const FunctionRef<int(size_t)> run;  // only for a number below the count
  std::atomic<size_t> next{0};

  CacheMutex mutex{LockPlace::kLast};  // guards all below
  std::condition_variable is_done;
  size_t done = 0;
  size_t first_failed = SIZE_MAX;
  int error = 0;

  void Share() {
    for (size_t number = next++; number < count; number = next++) {
      const int result =
          WithoutThrowing([&] { return run(number); });  // the others go on with what the caller has
      CacheLock lock(mutex);
      if (result != 0 && number < first_failed) first_failed = number, error = result;
      if (++done == count) is_done.notify_all();
    }
  }
};

}  // namespace

int RunSideBySide(size_t count, FunctionRef<int(size_t)> run) {
  std::shared_ptr<Work> work;
  if (WithoutThrowing([&] { return work = std::make_shared<Work>(count, run), 0; }) != 0) {
    Work alone(count, run);
    alone.Share();
    return alone.error;
  }
  const auto start_task = [&work] {
    auto task = std::make_shared<PoolTask>(TaskKind::kAtOnce, std::make_shared<CancelToken>(),
                                           [work](CancelToken&) { return work->Share(), 0; });
    return TaskPool::Instance().StartTask(task);
  };
  for (size_t i = 1; i < std::min(count, kSideBySide); ++i)
    if (WithoutThrowing(start_task) != 0) break;  // no thread or memory is left, or the process ends
  work->Share();
  CacheLock lock(work->mutex);
  lock.Wait(work->is_done, [&] { return work->done == count; });
  return work->error;
}

}  // namespace tarn
