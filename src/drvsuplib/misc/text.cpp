#include "drvsuplib/misc/text.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/ntdll.h"
#include "platform/text/text.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kBase = 10;

bool IsDigit(char16_t c) {
  return c >= u'0' && c <= u'9';
}

bool IsHexDigit(char16_t c) {
  char16_t letter = c | 0x20;
  return IsDigit(c) || (letter >= u'a' && letter <= u'f');
}

UnicodeString CountedView(std::u16string_view text) {
  auto bytes = static_cast<uint16_t>(text.size() * sizeof(char16_t));
  return {bytes, bytes, const_cast<char16_t*>(text.data())};
}

}  // namespace

int DsCompareCharsIgnoreCase(std::u16string_view a, std::u16string_view b, size_t count) {
  UnicodeString first = CountedView(a.substr(0, count)), second = CountedView(b.substr(0, count));
  return NtdllCompareUnicodeString(&first, &second, true);
}

int DsCompareStrings(std::u16string_view a, std::u16string_view b) {
  return a.compare(b);
}

bool StringToGuidW(std::u16string_view text, platform::Guid* guid) {
  std::u16string usual(text);
  for (size_t hyphen : {9, 14, 19, 24})
    if (hyphen < usual.size() && IsHexDigit(usual[hyphen])) usual[hyphen] = u'-';
  if (platform::CLSIDFromString(usual, guid)) return true;
  DsLogError(SystemError::kInvalidParameter);
  return Fail(SystemError::kInvalidParameter);
}

bool StringToGuidA(const char* text, platform::Guid* guid) {
  constexpr int kCapacity = 100;
  char16_t wide[kCapacity];
  int length = platform::MultiByteToWideChar(platform::CodePage::kSystem, text, -1, wide, kCapacity);
  if (length == 0) return Fail(DriverError::kBufferOverflow);
  return StringToGuidW({wide, static_cast<size_t>(length) - 1}, guid);
}

bool DsParseVersionNumber(std::u16string_view text, uint32_t* number) {
  size_t dot = std::min(text.find(u'.'), text.size());
  if (dot == 0 && !text.empty()) return false;
  uint32_t value = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    if (i == dot) continue;
    if (!IsDigit(text[i])) return false;
    if (i < dot) value = value * kBase + (text[i] - u'0');
  }
  *number = value;
  return true;
}

bool DsIsNonZeroVersionNumber(std::u16string_view text) {
  uint32_t number = 0;
  return DsParseVersionNumber(text, &number) && number != 0;
}

size_t DsFindFirstDigit(std::u16string_view text) {
  return static_cast<size_t>(std::ranges::find_if(text, IsDigit) - text.begin());
}

}  // namespace tarn
