#include "platform/driver/tasks/task.h"

#include <deque>

namespace tarn::platform::driver {

void Resume(std::coroutine_handle<> task) {
  static thread_local bool is_running = false;
  static thread_local std::deque<std::coroutine_handle<>> next;
  if (is_running) {
    next.push_back(task);
    return;
  }
  is_running = true;
  task.resume();
  while (!next.empty()) {
    std::coroutine_handle<> waiting = next.front();
    next.pop_front();
    waiting.resume();
  }
  is_running = false;
}

}  // namespace tarn::platform::driver
