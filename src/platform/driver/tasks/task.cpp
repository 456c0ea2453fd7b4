#include "platform/driver/tasks/task.h"

#include <list>

namespace tarn::platform::driver {

void Resume(std::coroutine_handle<> task) {
  using Queue = std::list<std::coroutine_handle<>>;  // seldom any: it has no memory until then
  static thread_local Queue* waiting = nullptr;
  if (waiting == nullptr) {
    Queue next;
    waiting = &next;
    task.resume();
    for (; !next.empty(); next.pop_front()) next.front().resume();
    waiting = nullptr;
    return;
  }
  try {
    waiting->push_back(task);
  } catch (const std::bad_alloc&) {
    task.resume();  // at once, as no stack is short of memory
  }
}

}  // namespace tarn::platform::driver
