#include "netlib/base/encoding/equals_escapes.h"

#include "netlib/base/text/text_helpers.h"

namespace tarn {

int UnescapeEqualsSigns(ByteString& text) {
  char* bytes = text.Data();
  const int length = text.Length();
  int written = 0;
  for (int at = 0; at < length; ++at) {
    if (bytes[at] != '=') {
      bytes[written++] = bytes[at];
      continue;
    }
    if (at + 1 == length) break;
    int high = HexDigitValue(bytes[at + 1]), low = at + 2 < length ? HexDigitValue(bytes[at + 2]) : -1;
    if (high >= 0 && low >= 0) {
      bytes[written++] = static_cast<char>(high << 4 | low);
      at += 2;
    } else {
      bytes[written++] = '=';
      bytes[written++] = bytes[++at];
    }
  }
  return text.Assign(written, nullptr);
}

}  // namespace tarn
