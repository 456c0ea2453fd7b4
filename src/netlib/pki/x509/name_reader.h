// Names of certificates, from DER into text: "C=US, O=\"Firm, Inc\", CN=host". Attributes that share a set have a
// blank between them instead of the comma.
//
// The text is for people and for settings: what is trusted is decided on the DER.
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn::pki {

// Replaces the text. kConversionFailed for UTF-16 that is none.
[[nodiscard]] int X509NameToText(ByteView name, ByteString& text);

// Whether a value holds what would end or change it in such a text.
bool DnValueNeedsQuoting(std::string_view value);

}  // namespace tarn::pki
