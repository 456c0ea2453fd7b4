#include "netlib/pki/x509/name_attributes.h"

#include <algorithm>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn::pki {

namespace {

struct Attribute {
  std::string_view name, oid;
};
constexpr Attribute kAttributes[] = {
    {"CN", "2.5.4.3"},
    {"SN", "2.5.4.4"},
    {"SERIALNUMBER", "2.5.4.5"},
    {"C", "2.5.4.6"},
    {"L", "2.5.4.7"},
    {"S", "2.5.4.8"},
    {"STREET", "2.5.4.9"},
    {"O", "2.5.4.10"},
    {"OU", "2.5.4.11"},
    {"T", "2.5.4.12"},
    {"PostalCode", "2.5.4.17"},
    {"Phone", "2.5.4.20"},
    {"G", "2.5.4.42"},
    {"I", "2.5.4.43"},
    {"E", "1.2.840.113549.1.9.1"},
    {"UID", "0.9.2342.19200300.100.1.1"},
    {"DC", "0.9.2342.19200300.100.1.25"},
};

}  // namespace

std::string DnAttributeShortName(std::string_view name) {
  name = TrimSpaces(name);
  for (const Attribute& attribute : kAttributes)
    if (EqualsIgnoreCase(attribute.name, name)) return std::string(attribute.oid);
  std::string unknown(name);
  std::transform(unknown.begin(), unknown.end(), unknown.begin(), [](char c) { return ToUpperAscii(c); });
  return unknown;
}

std::string_view DnAttributeTable(std::string_view oid) {
  for (const Attribute& attribute : kAttributes)
    if (attribute.oid == oid) return attribute.name;
  return oid;
}

}  // namespace tarn::pki
