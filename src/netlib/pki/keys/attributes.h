// The attributes of PKCS #8 keys and of what lies in PKCS #12 files.
#pragma once

#include "netlib/base/text/packed_string_list.h"

namespace tarn::pki {

// Appends the type of each Attribute in a SET, as dotted text, and the contents of its first value, empty without one.
[[nodiscard]] int SafeBagAttributesParse(ByteView set, PackedStringList& types, PackedStringList& values);

}  // namespace tarn::pki
