#include "platform/guid.h"

#include <cstdlib>

#include "platform/random.h"

namespace tarn::platform {

Guid CoCreateGuid() {
  Guid guid;
  if (!RandomBytes(guid.data(), guid.size()))
    std::abort();                     // the kernel's source fails only before it is seeded
  guid[7] = (guid[7] & 0x0F) | 0x40;  // RFC 4122, 4.4: a random one
  guid[8] = (guid[8] & 0x3F) | 0x80;
  return guid;
}

std::u16string StringFromGUID2(const Guid& guid) {
  constexpr int kOrder[] = {3, 2, 1, 0, -1, 5, 4, -1, 7, 6, -1, 8, 9, -1, 10, 11, 12, 13, 14, 15};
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

}  // namespace tarn::platform
