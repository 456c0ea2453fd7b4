// Distinguished names as users write them, "CN=host, O=\"Firm, Inc\"": turned into DER, and compared.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/asn1/der_writer.h"

namespace tarn::pki {

struct DnPair {
  std::string type;  // an identifier, or a name that has none
  std::string value;
};

// Blanks behind "=" belong to the value. Quotes stay in a value that didn't need them; a backslash keeps a quote from
// ending it. A name at the end without "=" is dropped.
std::vector<DnPair> DnTextToPairs(std::string_view text);

// Writes the Name, each attribute in a set of its own. Error::kRefused for an attribute that is neither known nor an
// identifier.
void DnTextToDer(std::string_view text, DerWriter& writer);

// One form for all spellings: attributes by their short names, sorted, without blanks between them. Empty for a text
// that isn't such a name.
std::string DnStringParse(std::string_view text);

// Whether two texts are the same name, in any spelling; texts that aren't names have to be the same.
bool DnEquals(std::string_view a, std::string_view b);

}  // namespace tarn::pki
