// Bytes as hexadecimal digits, both ways, and the dump that traffic logs show.
#pragma once

#include <string>

#include "netlib/base/text/string.h"

namespace tarn {

[[nodiscard]] int BytesAppendHex(ByteString& string, const void* bytes, int count);       // lower case
[[nodiscard]] int BytesToHex(const void* bytes, int count, bool upper, ByteString& out);  // appends too
std::string HexText(ByteView bytes, std::string_view separator = "");                     // lower case
[[nodiscard]] int BytesToHexString(const void* bytes, int count, ByteString& out);

// A pair of characters that is not two digits gives 0xFF, also an odd last one.
[[nodiscard]] int BytesAppendFromHex(ByteString& string, const char* text);
[[nodiscard]] int HexDecodeTo(const ByteString& source, ByteString& out);

// Appends rows of 16 bytes: offset, digits, printable characters. A count of -1 is the text's length.
[[nodiscard]] int FormatHexDump(ByteString& out, const void* bytes, int count, const char* prefix);

// Appends pairs of upper-case digits, each with a blank behind it, 32 to a line.
[[nodiscard]] int HexDump(const void* bytes, int count, ByteString& out);

// Appends `count` bytes from the end backwards; with zero_pad, zeros when there are no more.
[[nodiscard]] int BytesAppendReversed(ByteString& out, const void* bytes, int length, int count,
                                      bool zero_pad);

}  // namespace tarn
