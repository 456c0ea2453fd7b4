// Object identifiers: the contents of their ASN.1 element and the dotted text in which everything here carries and
// compares them.
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn::pki {

// "1.2.840.113549", with numbers of any size; at most 256 of them are read. kBadElement for a number of more than 128
// octets.
[[nodiscard]] int ObjectIdToText(ByteView contents, ByteString& text);

// Any character but a digit separates numbers, and where there is none it is 0. kEncodingFailed for a number above 32
// bits, more than 256 numbers or more than 128 octets.
[[nodiscard]] int ObjectIdFromText(std::string_view text, ByteString& contents);

// Whether a text is numbers with single dots between them, at least one.
bool IsOidText(std::string_view text);

}  // namespace tarn::pki
