#include "netlib/base/encoding/idn.h"

#include <algorithm>
#include <cstdint>
#include <string>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/text/letter_case.h"
#include "platform/text/text.h"
#include "platform/text/unicode.h"

namespace tarn {

namespace {

constexpr std::u16string_view kDots = u".\u3002\uFF0E\uFF61";

constexpr int kBase = 36, kMinThreshold = 1, kMaxThreshold = 26;
constexpr int kSkew = 38, kDamp = 700;
constexpr int kInitialBias = 72;
constexpr char32_t kInitialCharacter = 0x80;
constexpr int64_t kLargest = 0x7FFFFFFF;

bool IsAscii(std::u16string_view label) {
  return std::all_of(label.begin(), label.end(), [](char16_t unit) { return unit < 0x80; });
}

int PunycodeAdapt(int64_t delta, int64_t points, bool first_time) {
  delta = first_time ? delta / kDamp : delta / 2;
  delta += delta / points;
  int k = 0;
  for (; delta > (kBase - kMinThreshold) * kMaxThreshold / 2; k += kBase) delta /= kBase - kMinThreshold;
  return static_cast<int>(k + kBase * delta / (delta + kSkew));
}

void AppendVariableLength(int64_t value, int bias, std::string* out) {
  constexpr char kDigits[] = "abcdefghijklmnopqrstuvwxyz0123456789";
  for (int k = kBase;; k += kBase) {
    int threshold = std::clamp(k - bias, kMinThreshold, kMaxThreshold);
    if (value < threshold) break;
    *out += kDigits[threshold + (value - threshold) % (kBase - threshold)];
    value = (value - threshold) / (kBase - threshold);
  }
  *out += kDigits[value];
}

// RFC 3492, 6.3. False when the delta leaves its range.
bool PunycodeEncode(const std::u32string& label, std::string* out) {
  for (char32_t character : label)
    if (character < kInitialCharacter) *out += static_cast<char>(character);
  const int64_t basic = static_cast<int64_t>(out->size());
  if (basic > 0) *out += '-';
  char32_t reached = kInitialCharacter;
  int64_t delta = 0, handled = basic;
  int bias = kInitialBias;
  while (handled < static_cast<int64_t>(label.size())) {
    char32_t next = platform::kInvalidCharacter;
    for (char32_t character : label)
      if (character >= reached) next = std::min(next, character);
    delta += int64_t{next - reached} * (handled + 1);
    for (char32_t character : label) {
      if (character < next) ++delta;
      if (delta > kLargest) return false;
      if (character != next) continue;
      AppendVariableLength(delta, bias, out);
      bias = PunycodeAdapt(delta, handled + 1, handled == basic);
      delta = 0;
      ++handled;
    }
    ++delta;
    reached = next + 1;
  }
  return true;
}

}  // namespace

int IdnToAscii(ByteString& out, const char* host_name) {
  if (IsNullOrEmpty(host_name)) return 0;
  String wide;
  if (out.IsSecure()) wide.MakeSecure();
  if (int error = wide.AssignUtf16FromCodePage(host_name, platform::CodePage::kUtf8)) return error;
  std::u16string_view rest = wide.Utf16();
  for (;;) {
    size_t dot = rest.find_first_of(kDots);
    std::u16string label(rest.substr(0, dot));
    if (!IsAscii(label)) label = platform::ToLowerCase(label);  // names in capitals are others there
    if (IsAscii(label)) {
      if (int error = out.Append(std::string(label.begin(), label.end()))) return error;
    } else {
      if (int error = out.Append("xn--")) return error;
      if (int error = PunycodeEncodeLabel(out, label)) return error;
    }
    if (dot == rest.npos) return 0;
    if (int error = out.Append(".")) return error;
    rest.remove_prefix(dot + 1);
  }
}

int PunycodeEncodeLabel(ByteString& out, std::u16string_view label) {
  std::u32string characters;
  while (!label.empty()) {
    characters += platform::TakeUtf16(&label);
    if (characters.back() == platform::kInvalidCharacter) return Error::kConversionFailed;
  }
  std::string encoded;
  return PunycodeEncode(characters, &encoded) ? out.Append(encoded) : static_cast<int>(Error::kRefused);
}

}  // namespace tarn
