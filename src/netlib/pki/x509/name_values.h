// The attributes of a Name for comparing it: values as UTF-8, whatever their encoding.
#pragma once

#include <string>
#include <vector>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::pki {

struct NameAttribute {
  std::string_view type;  // the identifier's encoded contents, in the name's bytes
  std::string value;
  int set;  // attributes of one set have the same number
};
constexpr std::string_view kCommonNameType = "\x55\x04\x03";
constexpr std::string_view kEmailAddressType = "\x2A\x86\x48\x86\xF7\x0D\x01\x09\x01";

// False for a damaged name.
[[nodiscard]] bool ReadNameValues(ByteView name, std::vector<NameAttribute>& attributes);

// One text for each set of attributes, equal for sets that are the same (RFC 5280, 7.1): letters A to Z without case,
// blanks at the ends dropped and runs of them taken as one. Empty for a damaged name.
std::vector<std::string> ComparableSets(ByteView name);
// All of them in one text; empty for a name without attributes, which is nobody's.
std::string ComparableName(ByteView name);

}  // namespace tarn::pki
