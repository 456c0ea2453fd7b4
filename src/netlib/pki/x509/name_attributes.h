// The attributes of distinguished names that have short names in texts: "CN", "O", "PostalCode".
#pragma once

#include <string>
#include <string_view>

namespace tarn::pki {

// The identifier of a name, whatever its case and the blanks around it; else the name, trimmed and in capitals.
std::string DnAttributeShortName(std::string_view name);

// The name of an identifier, or the identifier itself.
std::string_view DnAttributeTable(std::string_view oid);

}  // namespace tarn::pki
