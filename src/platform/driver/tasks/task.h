// Work that waits without holding a thread. A file call of a program becomes several requests to the library; between
// them a Task stands still, and whoever brings the awaited answer goes on with it, mostly the worker that served it.
//
//   Task<int> Flush(std::shared_ptr<OpenHandle> handle) {
//     Request request(RequestType::kFlush);
//     co_return co_await channel.Send(request);        // no thread waits meanwhile
//   }
//   Start(Flush(handle), call);                        // runs on this thread as far as it can
//
// A task that is started owns what it works with: the program may have left long before the task ends. A step that another
// task awaits at once may refer to what that one owns.
//
// Each task takes memory for all its variables, whether it waits or not. What often need not wait is asked before, and what
// never waits is a function of its own.
//
// A task for which memory runs out ends with that error, as if it had answered it: who awaits it undoes the rest. One whose
// result can't say so makes the awaiting task end the same way.
#pragma once

#include <concepts>
#include <coroutine>
#include <memory>
#include <new>
#include <utility>

#include "platform/driver/tasks/call.h"
#include "platform/driver/tasks/task_memory.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

// Goes on with a task. One that is resumed from within another's steps waits for those to end, so that long queues
// don't pile up on one stack.
void Resume(std::coroutine_handle<> task);

struct TaskPromise {
  std::coroutine_handle<> continuation = std::noop_coroutine();
  Call* call = nullptr;  // whom the work is for; the outermost task keeps it alive

  struct GoOn {
    bool await_ready() const noexcept { return false; }
    template <typename Promise>
    std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> task) const noexcept {
      return task.promise().continuation;
    }
    void await_resume() const noexcept {}
  };

  std::suspend_always initial_suspend() const noexcept { return {}; }
  GoOn final_suspend() const noexcept { return {}; }

  static void* operator new(size_t size) noexcept { return TakeTaskMemory(size); }
  static void operator delete(void* memory) noexcept { GiveBackTaskMemory(memory); }
};

constexpr bool IsLackOfMemory(int error) {  // of a task, or the library's
  return error == SystemError::kOutOfMemory || error == SystemError::kNotEnoughMemory;
}

template <typename Value>
Value WithoutMemory() {
  if constexpr (std::constructible_from<Value, int> && !std::same_as<Value, bool>)
    return Value(SystemError::kOutOfMemory);
  else
    throw std::bad_alloc();
}

template <typename Value>
class [[nodiscard]] Task {
 public:
  struct promise_type : TaskPromise {
    Value value{};
    bool has_failed = false;
    Task get_return_object() { return Task(std::coroutine_handle<promise_type>::from_promise(*this)); }
    static Task get_return_object_on_allocation_failure() noexcept { return Task(nullptr); }
    void return_value(Value result) { value = std::move(result); }
    void unhandled_exception() noexcept { has_failed = true; }  // nothing throws but for want of memory
  };

  Task(Task&& other) noexcept : frame_(std::exchange(other.frame_, nullptr)) {}
  Task& operator=(Task&&) = delete;
  ~Task() {
    if (frame_) frame_.destroy();
  }

  bool await_ready() const noexcept { return !frame_; }
  template <typename Promise>
  std::coroutine_handle<> await_suspend(std::coroutine_handle<Promise> awaiting) noexcept {
    frame_.promise().continuation = awaiting;
    frame_.promise().call = awaiting.promise().call;
    return frame_;
  }
  Value await_resume() {
    const bool has_failed = !frame_ || frame_.promise().has_failed;
    return has_failed ? WithoutMemory<Value>() : std::move(frame_.promise().value);
  }

 private:
  explicit Task(std::coroutine_handle<promise_type> frame) : frame_(frame) {}

  std::coroutine_handle<promise_type> frame_;
};

// The outermost task: it starts at once and frees itself.
struct Detached {
  struct promise_type : TaskPromise {
    template <typename Work, typename ItsCall>
    promise_type(const Work&, const std::shared_ptr<ItsCall>& its_call) {
      call = its_call.get();
    }
    Detached get_return_object() const noexcept { return {true}; }
    static Detached get_return_object_on_allocation_failure() noexcept { return {false}; }
    std::suspend_never initial_suspend() const noexcept { return {}; }
    std::suspend_never final_suspend() const noexcept { return {}; }
    void return_void() const noexcept {}
    void unhandled_exception() const noexcept { call->Abandon(SystemError::kOutOfMemory); }
  };
  bool has_begun;
};

// Whom the awaiting task works for.
class CurrentCall {
 public:
  CurrentCall() = default;
  bool await_ready() const noexcept { return false; }
  template <typename Promise>
  bool await_suspend(std::coroutine_handle<Promise> task) noexcept {
    call_ = task.promise().call;
    return false;
  }
  Call* await_resume() const noexcept { return call_; }

 private:
  Call* call_ = nullptr;
};

template <typename Value, typename CallOf>
Detached Serve(Task<Value> work, std::shared_ptr<CallOf> call) {
  Value value = co_await work;
  bool is_taken = call->Complete(&value);
  if constexpr (requires { Undo(value); })
    if (!is_taken) co_await Undo(std::move(value));
}

// The call is told the result: CallOf::Complete(Value*), which answers whether the program still took it. What nobody
// took is undone, when there is an Undo() for it.
template <typename Value, typename CallOf>
void Start(Task<Value> work, const std::shared_ptr<CallOf>& call) {
  if (!Serve(std::move(work), call).has_begun) call->Abandon(SystemError::kOutOfMemory);
}

}  // namespace tarn::platform::driver
