#include "platform/system/guid.h"

#include <cstdlib>

#include "platform/system/random.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

Guid CoCreateGuid() {
  Guid guid;
  if (!RandomBytes(guid.data(), guid.size()))
    std::abort();                     // the kernel's source fails only before it is seeded
  guid[7] = (guid[7] & 0x0F) | 0x40;  // RFC 4122, 4.4: a random one
  guid[8] = (guid[8] & 0x3F) | 0x80;
  return guid;
}

// The bytes in the order of their digits; -1 is a hyphen.
constexpr int kOrder[] = {3, 2, 1, 0, -1, 5, 4, -1, 7, 6, -1, 8, 9, -1, 10, 11, 12, 13, 14, 15};

std::u16string StringFromGUID2(const Guid& guid) {
  std::u16string text = u"{";
  for (int i : kOrder) {
    if (i < 0) {
      text += u'-';
      continue;
    }
    text += u"0123456789ABCDEF"[guid[i] >> 4];
    text += u"0123456789ABCDEF"[guid[i] & 15];
  }
  return text += u'}';
}

static int ValueOfDigit(char16_t digit) {
  if (digit >= u'0' && digit <= u'9') return digit - u'0';
  char16_t letter = ToLowerAscii(digit);
  return letter >= u'a' && letter <= u'f' ? letter - u'a' + 10 : -1;
}

bool CLSIDFromString(std::u16string_view text, Guid* guid) {
  constexpr size_t kLength = 38;
  if (text.size() != kLength || text.front() != u'{' || text.back() != u'}') return false;
  Guid read;
  const char16_t* next = text.data() + 1;
  for (int i : kOrder) {
    if (i < 0) {
      if (*next++ != u'-') return false;
      continue;
    }
    int high = ValueOfDigit(next[0]), low = ValueOfDigit(next[1]);
    if (high < 0 || low < 0) return false;
    read[i] = static_cast<uint8_t>(high << 4 | low);
    next += 2;
  }
  *guid = read;
  return true;
}

}  // namespace tarn::platform
