#include "netlib/base/text/numbers.h"

#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

uint64_t Read(const char* text, int base) {
  if (text == nullptr) return 0;
  bool negative = *text == '-';
  if (negative || *text == '+') ++text;
  uint64_t value = 0;
  for (int digit; (digit = HexDigitValue(*text)) >= 0 && digit < base; ++text) value = value * base + digit;
  return negative ? 0 - value : value;
}

}  // namespace

int32_t StrToInt(const char* text) {
  return static_cast<int32_t>(Read(text, 10));
}
int64_t StrToInt64(const char* text) {
  return static_cast<int64_t>(Read(text, 10));
}
int32_t ParseHexInt(const char* text) {
  return static_cast<int32_t>(Read(text, 16));
}
int64_t ParseHex64(const char* text) {
  return static_cast<int64_t>(Read(text, 16));
}

}  // namespace tarn
