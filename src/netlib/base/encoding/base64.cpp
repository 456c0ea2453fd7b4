#include "netlib/base/encoding/base64.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"

namespace tarn {

namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrlAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

constexpr int8_t kNoDigit = -1;

using Values = std::array<int8_t, 256>;

constexpr Values ValuesOf(std::string_view alphabet) {
  Values values;
  values.fill(kNoDigit);
  for (size_t i = 0; i < alphabet.size(); ++i)
    values[static_cast<uint8_t>(alphabet[i])] = static_cast<int8_t>(i);
  return values;
}

constexpr Values kValues = ValuesOf(kAlphabet);
constexpr Values kUrlValues = ValuesOf(kUrlAlphabet);

int BytesPerLine(const Base64Format& format) {
  bool usable = format.line_length >= 4 && format.line_length % 4 == 0;
  return usable ? format.line_length / 4 * 3 : 48;
}

void EncodeGroup(const uint8_t* bytes, int count, std::string_view alphabet, char* out) {
  uint32_t bits = static_cast<uint32_t>(bytes[0]) << 16;
  if (count > 1) bits |= static_cast<uint32_t>(bytes[1]) << 8;
  if (count > 2) bits |= bytes[2];
  for (int i = 0; i < 4; ++i) out[i] = i <= count ? alphabet[bits >> (18 - 6 * i) & 63] : '=';
}

// Whether a text that had `digits` in its last group ends as it must.
bool IsPadded(std::string_view text, int digits, bool ignore_whitespace) {
  if (ignore_whitespace)
    while (!text.empty() && IsSpaceChar(text.back())) text.remove_suffix(1);
  return digits == 0 || (digits == 3 && text.ends_with("=")) || (digits == 2 && text.ends_with("=="));
}

}  // namespace

int Base64Encode(ByteString& out, const void* bytes, int length, const Base64Format& format) {
  if (length <= 0) return 0;
  const uint8_t* source = static_cast<const uint8_t*>(bytes);
  int64_t groups = (int64_t{length} + 2) / 3;
  int per_line = BytesPerLine(format);
  int64_t breaks = format.line_breaks ? (length - 1) / per_line : 0;
  int64_t padding = format.url_safe ? groups * 3 - length : 0;
  int64_t total = out.Length() + groups * 4 + breaks * 2;
  if (total > INT32_MAX) return Error::kOutOfMemory;
  int start = out.Length();
  if (int error = out.Assign(static_cast<int>(total), nullptr)) return error;
  char* next = out.Data() + start;
  for (int done = 0; done < length; done += 3, next += 4) {
    if (format.line_breaks && done > 0 && done % per_line == 0) next = std::copy_n("\r\n", 2, next);
    EncodeGroup(source + done, std::min(length - done, 3), format.url_safe ? kUrlAlphabet : kAlphabet, next);
  }
  return out.Assign(static_cast<int>(total - padding), nullptr);
}

int Base64Decode(ByteString& text, const Base64Reading& reading) {
  const Values& values = reading.url_safe ? kUrlValues : kValues;
  const std::string_view whole(text.Data());
  char* out = text.Data();
  uint32_t bits = 0;
  int digits = 0;
  size_t at = 0;
  for (; at < whole.size() && whole[at] != '='; ++at) {
    int8_t value = values[static_cast<uint8_t>(whole[at])];
    if (value == kNoDigit) {
      if (reading.strict && !(reading.ignore_whitespace && IsSpaceChar(whole[at]))) return Error::kRefused;
      continue;
    }
    bits = bits << 6 | static_cast<uint32_t>(value);
    if (++digits < 4) continue;
    for (int shift = 16; shift >= 0; shift -= 8) *out++ = static_cast<char>(bits >> shift);
    digits = 0;
  }
  bool ended_by_padding = at < whole.size();
  if (reading.strict && !IsPadded(whole, digits, reading.ignore_whitespace)) return Error::kRefused;
  bits <<= 6 * (4 - digits);
  int rest = digits == 1 && ended_by_padding ? 1 : std::max(digits - 1, 0);
  for (int i = 0; i < rest; ++i) *out++ = static_cast<char>(bits >> (16 - 8 * i));
  return text.Assign(static_cast<int>(out - text.Data()), nullptr);
}

}  // namespace tarn
