#include "platform/driver/volume/name_gate.h"

#include <algorithm>

#include "platform/driver/volume/open_files.h"
#include "platform/text/letter_case.h"

namespace tarn::platform::driver {

// Passes, or waits for the next change and has to be repeated. With a second name it closes both when they are free.
class NameGate::Attempt {
 public:
  Attempt(NameGate& gate, const std::u16string& name, const std::u16string* other_name)
      : gate_(gate), name_(name), other_name_(other_name) {}

  bool await_ready() const noexcept { return false; }
  bool await_suspend(std::coroutine_handle<> task) {
    std::lock_guard lock(gate_.mutex_);
    bool is_moving = other_name_ != nullptr;
    if (gate_.Covers(name_, is_moving) || (is_moving && gate_.Covers(*other_name_, is_moving))) {
      task_ = task;
      next_ = std::exchange(gate_.waiters_, this);
      return true;
    }
    if (is_moving) {
      gate_.closed_.push_back({gate_.last_id_ + 1, name_, *other_name_});
      ++gate_.closed_count_;
    }
    id_ = ++gate_.last_id_;
    return false;
  }
  uint64_t await_resume() const noexcept { return id_; }  // 0: repeat

 private:
  friend class NameGate;

  NameGate& gate_;
  const std::u16string& name_;
  const std::u16string* const other_name_;
  uint64_t id_ = 0;
  std::coroutine_handle<> task_;
  Attempt* next_ = nullptr;  // among the waiters, who take no memory of their own
};

// The application may not tell names apart by their case.
Task<int> NameGate::Pass(std::u16string name) {
  name = FoldCase(name);
  for (;;) {
    uint64_t id = co_await Attempt(*this, name, nullptr);
    if (id != 0) co_return 0;
  }
}

Task<NameGate::Closing> NameGate::Close(std::u16string name, std::u16string other_name) {
  for (std::u16string* each : {&name, &other_name}) *each = FoldCase(*each);
  for (;;) {
    uint64_t id = co_await Attempt(*this, name, &other_name);
    if (id != 0) co_return Closing(this, id);
  }
}

bool NameGate::Covers(const std::u16string& name, bool is_moving) const {
  // A folder above a closed name can be looked up, but not moved.
  auto touches = [&](const std::u16string& other) {
    return IsAtOrBelow(name, other) || (is_moving && IsAtOrBelow(other, name));
  };
  return std::ranges::any_of(
      closed_, [&](const ClosedNames& closed) { return touches(closed.first) || touches(closed.second); });
}

void NameGate::Reopen(uint64_t id) {
  Attempt* waiters;
  {
    std::lock_guard lock(mutex_);
    std::erase_if(closed_, [id](const ClosedNames& closed) { return closed.id == id; });
    --closed_count_;
    waiters = std::exchange(waiters_, nullptr);
  }
  while (waiters != nullptr) Resume(std::exchange(waiters, waiters->next_)->task_);
}

}  // namespace tarn::platform::driver
