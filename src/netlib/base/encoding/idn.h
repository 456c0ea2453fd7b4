// Host names with characters beyond ASCII, in the form that the domain name system knows (RFC 3492).
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn {

// Appends "xn--bcher-kva.example" for "Bücher.example". Every kind of dot becomes ".", an ASCII name stays as it is.
// Error::kConversionFailed for a name that is not UTF-8.
[[nodiscard]] int IdnToAscii(ByteString& out, const char* host_name);

// Appends the Punycode of one label, without "xn--". Error::kRefused for one that is too long for it.
[[nodiscard]] int PunycodeEncodeLabel(ByteString& out, std::u16string_view label);

}  // namespace tarn
