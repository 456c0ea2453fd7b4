// Keeps texts that methods and properties return to the application, which frees nothing itself: each lives for ten
// seconds at least, and while fewer than 126 others were returned after it. One that is returned again meanwhile is the
// same. All go with the table. Any thread may call.
//
//   return returned_.Add(label_).c_str();
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

namespace tarn {

class LockedSlotTable {
 public:
  const std::u16string& Add(std::u16string text);

 private:
  struct Slot {
    std::unique_ptr<const std::u16string> text;
    uint64_t returned_at;  // GetTickCount64
  };

  std::mutex mutex_;  // guards slots_
  std::deque<Slot> slots_;
};

}  // namespace tarn
