// What an answer in a caller's buffer is made of: records, and behind them the texts that they point to.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

#include "platform/errors.h"

namespace tarn {

// Before anything is written: kMoreData, with the size needed, when the answer doesn't fit.
[[nodiscard]] inline int CheckRoom(size_t needed, uint32_t* size) {
  if (*size >= needed) return 0;
  *size = static_cast<uint32_t>(needed);
  return platform::SystemError::kMoreData;
}

inline size_t TextSize(std::u16string_view text) {
  return (text.size() + 1) * sizeof(char16_t);
}

class TextWriter {
 public:
  explicit TextWriter(uint8_t* at) : at_(at) {}

  // With its end.
  const char16_t* Put(std::u16string_view text) {
    uint8_t* start = at_;
    constexpr char16_t kEnd = 0;
    std::memcpy(start, text.data(), text.size() * sizeof kEnd);
    std::memcpy(start + text.size() * sizeof kEnd, &kEnd, sizeof kEnd);
    at_ += TextSize(text);
    return reinterpret_cast<const char16_t*>(start);
  }
  uint8_t* End() const { return at_; }

 private:
  uint8_t* at_;
};

}  // namespace tarn
