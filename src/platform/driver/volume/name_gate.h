// Keeps look-ups away from names that are just being moved: they wait until the move is done, and see its result.
//
//   if (gate.IsClosed()) co_await gate.Pass(path);
//   NameGate::Closing closing = co_await gate.Close(from, to);        // until the end of the scope
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "platform/driver/tasks/task.h"

namespace tarn::platform::driver {

class NameGate {
 public:
  // Holds two names closed, with all below them.
  class Closing {
   public:
    Closing() = default;
    Closing(NameGate* gate, uint64_t id) : gate_(gate), id_(id) {}
    Closing(Closing&& other) noexcept : gate_(std::exchange(other.gate_, nullptr)), id_(other.id_) {}
    Closing& operator=(Closing&& other) noexcept {
      std::swap(gate_, other.gate_);
      std::swap(id_, other.id_);
      return *this;
    }
    ~Closing() {
      if (gate_ != nullptr) gate_->Reopen(id_);
    }

   private:
    NameGate* gate_ = nullptr;
    uint64_t id_ = 0;
  };

  bool IsClosed() const { return closed_count_ > 0; }
  Task<int> Pass(std::u16string name);
  Task<Closing> Close(std::u16string name, std::u16string other_name);

 private:
  struct ClosedNames {
    uint64_t id;
    std::u16string first;
    std::u16string second;
  };
  class Attempt;

  bool Covers(const std::u16string& name, bool is_moving) const;
  void Reopen(uint64_t id);

  std::atomic<int> closed_count_{0};
  std::mutex mutex_;  // guards all below
  uint64_t last_id_ = 0;
  std::vector<ClosedNames> closed_;
  Attempt* waiters_ = nullptr;  // the last one first
};

}  // namespace tarn::platform::driver
