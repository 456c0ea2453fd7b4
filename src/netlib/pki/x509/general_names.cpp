#include "netlib/pki/x509/general_names.h"

#include <algorithm>
#include <string>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/asn1/object_id.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/x509/extensions.h"
#include "netlib/pki/x509/name_reader.h"
#include "netlib/pki/x509/name_text.h"
#include "platform/sockets/ip_octets.h"

namespace tarn::pki {

namespace {

struct Prefix {
  std::string_view text;
  GeneralName::Kind kind;
};
constexpr Prefix kPrefixes[] = {
    {"email:", GeneralName::kEmail}, {"dns:", GeneralName::kDns},      {"dirname:", GeneralName::kDirectory},
    {"uri:", GeneralName::kUri},     {"ip:", GeneralName::kIpAddress}, {"rid:", GeneralName::kRegisteredId},
};

const Prefix* FindPrefix(std::string_view text) {
  const auto found =
      std::ranges::find_if(kPrefixes, [&](const Prefix& p) { return text.starts_with(p.text); });
  return found != std::end(kPrefixes) ? found : nullptr;
}

// Certificates of old have the text itself in such names; only digits and dots can't be an encoded identifier.
bool IsOldRegisteredId(ByteView value) {
  return std::ranges::all_of(value, [](uint8_t c) { return c == '.' || (c >= '0' && c <= '9'); });
}

// The value inside of an otherName (RFC 5280: type-id and [0] value).
std::string_view OtherNameText(ByteView contents) {
  ByteView wrapper, value;
  uint8_t tag = 0;
  if (DerGetElementValue(contents, 1, &wrapper, &tag) != 0 || tag != DerTag::Explicit(0)) return {};
  return DerGetElementValue(wrapper, 0, &value) == 0 ? TextOf(value) : std::string_view();
}

int ValueText(const GeneralName& name, ByteString& text) {
  switch (name.kind) {
    case GeneralName::kOther:
      return text.Assign(OtherNameText(name.value));
    case GeneralName::kDirectory:
      return (name.tag & DerTag::kConstructed) ? X509NameToText(name.value, text) : text.Assign(name.value);
    case GeneralName::kRegisteredId:
      return IsOldRegisteredId(name.value) ? text.Assign(name.value) : ObjectIdToText(name.value, text);
    case GeneralName::kIpAddress: {
      const std::string address = platform::IpTextFromOctets(TextOf(name.value));
      return address.empty() ? text.Assign(name.value) : text.Assign(std::string_view(address));
    }
    case GeneralName::kEmail:
    case GeneralName::kDns:
    case GeneralName::kUri:
      return text.Assign(name.value);
    default:
      text.Clear();
      return 0;
  }
}

std::string_view PrefixOf(uint8_t kind) {
  for (const Prefix& prefix : kPrefixes)
    if (prefix.kind == kind) return prefix.text;
  return {};
}

void WriteValue(GeneralName::Kind kind, const std::string& value, DerWriter& writer) {
  const uint8_t tag = DerTag::Implicit(kind);
  if (kind == GeneralName::kDirectory) {
    writer.Constructed(DerTag::Explicit(kind), [&] { DnTextToDer(value, writer); });
  } else if (kind == GeneralName::kRegisteredId) {
    String contents;
    writer.Fail(ObjectIdFromText(value, contents));
    writer.AppendTlv(contents, tag);
  } else if (kind == GeneralName::kIpAddress) {
    const std::string octets = platform::IpOctetsFromText(value.c_str());
    if (octets.empty()) writer.Fail(Error::kRefused);
    writer.AppendText(octets, tag);
  } else {
    writer.AppendText(value, tag);
  }
}

}  // namespace

int GeneralNamesParse(ByteView der, std::vector<GeneralName>& names) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  for (const Asn1Element& element : sequence.Children())
    names.push_back({static_cast<uint8_t>(element.Tag() & 0x1F), element.Contents(), element.Tag()});
  return 0;
}

int GeneralNamesToText(ByteView der, NamePrefixes prefixes, ByteString& text) {
  text.Clear();
  std::vector<GeneralName> names;
  if (int error = GeneralNamesParse(der, names)) return error;
  const bool has_prefixes = prefixes == NamePrefixes::kWritten;
  String value;
  for (const GeneralName& name : names) {
    if (!text.IsEmpty())
      if (int error = text.Append(has_prefixes ? "," : ", ")) return error;
    if (int error = ValueText(name, value)) return error;
    if (has_prefixes)
      if (int error = text.Append(PrefixOf(name.kind))) return error;
    if (int error = BytesAppendSz(text, value.Data())) return error;
  }
  return 0;
}

void GeneralNameWrite(std::string_view text, DerWriter& writer) {
  text = TrimSpaces(text);
  if (text.empty()) return;
  const Prefix* prefix = FindPrefix(text);
  if (prefix == nullptr) return writer.Fail(Error::kRefused);
  WriteValue(prefix->kind, std::string(text.substr(prefix->text.size())), writer);
}

void SubjectAltNameWrite(std::string_view names, DerWriter& writer) {
  writer.Sequence([&] {
    writer.AppendOid(ExtensionOid::kSubjectAltName);
    writer.Constructed(DerTag::kOctetString, [&] {
      writer.Sequence([&] {
        while (!names.empty()) {
          const size_t comma = std::min(names.find(','), names.size());
          const std::string_view name = TrimSpaces(names.substr(0, comma));
          if (FindPrefix(name) != nullptr) GeneralNameWrite(name, writer);
          names.remove_prefix(std::min(comma + 1, names.size()));
        }
      });
    });
  });
}

}  // namespace tarn::pki
