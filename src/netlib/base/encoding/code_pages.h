// Charset names of protocols, and text from one code page to another. platform/text/text.h has the numbers' meaning.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

constexpr int kUnknownCodePage = -1;

// The code page of a charset name such as "iso-8859-1", in any case; kUnknownCodePage for another, also for one
// with blanks around it.
int CharsetToCodePage(const char* name);

// `out` becomes the text in the other code page, without a terminator in its length. kConversionFailed, and
// nothing has changed, when the bytes are no such text or the system lacks the code page.
[[nodiscard]] int CodePageConvert(const void* bytes, int length, int from_code_page, int to_code_page,
                                  ByteString& out);

// `out` becomes the text's UTF-16 bytes, little-endian, without a terminator. An empty text changes nothing.
[[nodiscard]] int ToUtf16Bytes(const char* text, int code_page, ByteString& out);

}  // namespace tarn
