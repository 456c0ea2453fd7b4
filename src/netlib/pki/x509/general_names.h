// General names (RFC 5280, 4.2.1.6): the hosts, addresses and persons that a certificate is for. In texts each has its
// kind before it and a comma behind it: "dns:host.example,ip:192.168.0.1". The kinds are "email:", "dns:", "dirname:",
// "uri:", "ip:" and "rid:".
#pragma once

#include <vector>

#include "netlib/asn1/der_writer.h"

namespace tarn::pki {

struct GeneralName {
  enum Kind : uint8_t {
    kOther = 0,
    kEmail = 1,
    kDns = 2,
    kX400 = 3,
    kDirectory = 4,
    kEdiParty = 5,
    kUri = 6,
    kIpAddress = 7,
    kRegisteredId = 8,
  };

  uint8_t kind;
  ByteView value;  // the element's contents; of a directory name the whole Name
  uint8_t tag;
};

// The names point into the bytes.
[[nodiscard]] int GeneralNamesParse(ByteView der, std::vector<GeneralName>& names);

// Without the kinds, names are separated by ", ". What is behind a zero in a name is left out: a text for people and
// events, not to compare hosts with.
enum class NamePrefixes { kNone, kWritten };
[[nodiscard]] int GeneralNamesToText(ByteView der, NamePrefixes prefixes, ByteString& text);

// Writes one name. Error::kRefused for another kind, and for an address that is none.
void GeneralNameWrite(std::string_view text, DerWriter& writer);
// The whole extension for subject alternative names; pieces of an unknown kind are left out.
void SubjectAltNameWrite(std::string_view comma_separated_names, DerWriter& writer);

}  // namespace tarn::pki
