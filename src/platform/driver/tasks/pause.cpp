#include "platform/driver/tasks/pause.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "platform/driver/tasks/task.h"
#include "platform/threads/thread.h"

namespace tarn::platform::driver {

namespace {

// One thread for all pauses, from the first one to the end of the process.
class Clock {
 public:
  // False while the machine has no thread left.
  bool Add(std::chrono::steady_clock::time_point end, std::coroutine_handle<> task) {
    std::lock_guard lock(mutex_);
    if (!is_running_) is_running_ = RunOnThreadOfItsOwn([this] { Run(); });
    if (!is_running_) return false;
    tasks_.emplace(end, task);
    changed_.notify_one();
    return true;
  }

 private:
  void Run() {
    std::unique_lock lock(mutex_);
    for (;;) {
      if (tasks_.empty()) {
        changed_.wait(lock);
      } else if (tasks_.begin()->first > std::chrono::steady_clock::now()) {
        changed_.wait_until(lock, std::chrono::steady_clock::time_point(tasks_.begin()->first));
      } else {
        std::coroutine_handle<> task = tasks_.begin()->second;
        tasks_.erase(tasks_.begin());
        lock.unlock();
        Resume(task);
        lock.lock();
      }
    }
  }

  std::mutex mutex_;  // guards all below
  bool is_running_ = false;
  std::condition_variable changed_;
  std::multimap<std::chrono::steady_clock::time_point, std::coroutine_handle<>> tasks_;
};

}  // namespace

bool Pause::await_suspend(std::coroutine_handle<> task) {
  static Clock& clock = *new Clock;
  const auto time = time_;  // the task may end before this returns
  if (clock.Add(std::chrono::steady_clock::now() + time, task)) return true;
  std::this_thread::sleep_for(time);
  return false;
}

}  // namespace tarn::platform::driver
