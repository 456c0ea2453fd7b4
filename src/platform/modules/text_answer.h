// How the system's functions hand out a text: its length without the terminator, or the size needed when it doesn't fit.
#pragma once

#include <cstdint>
#include <string_view>

namespace tarn::platform {

inline uint32_t AnswerWithText(std::u16string_view answer, char16_t* text, uint32_t size) {
  if (answer.size() >= size) return static_cast<uint32_t>(answer.size() + 1);
  text[answer.copy(text, answer.size())] = 0;
  return static_cast<uint32_t>(answer.size());
}

}  // namespace tarn::platform
