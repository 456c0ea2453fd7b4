// Keeps what methods and properties return to the application, which frees nothing itself: each value
// lives for ten seconds at least, and while fewer than 126 were returned after it. All go with the table.
// Any thread may call.
//
//   return returned_.Add(std::u16string(label_)).c_str();
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <utility>

namespace tarn {

class LockedSlotTable {
 public:
  template <class T>
  const T& Add(T value) {
    auto kept = std::make_shared<const T>(std::move(value));
    Keep(kept);
    return *kept;
  }

 private:
  struct Slot {
    std::shared_ptr<const void> value;
    uint64_t returned_at;  // GetTickCount64
  };

  void Keep(std::shared_ptr<const void> value);

  std::mutex mutex_;  // guards slots_
  std::deque<Slot> slots_;
};

}  // namespace tarn
