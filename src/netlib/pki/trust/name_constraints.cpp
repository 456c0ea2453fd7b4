#include "netlib/pki/trust/name_constraints.h"

#include <algorithm>
#include <string>

#include "netlib/asn1/asn1_element.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/x509/name_values.h"
#include "platform/sockets/ip_octets.h"

namespace tarn::pki {

namespace {

// Names times constraints; more than that is meant to keep somebody busy.
constexpr size_t kMostComparisons = 1 << 18;

struct Name {
  uint8_t kind;
  std::string_view value;              // text or octets
  std::vector<std::string> sets = {};  // of a directory name

  Name(uint8_t its_kind, std::string_view its_value) : kind(its_kind), value(its_value) {
    if (kind == GeneralName::kDirectory) sets = ComparableSets(BytesOf(value));
  }
};

bool EndsWithIgnoreCase(std::string_view text, std::string_view end) {
  return text.size() >= end.size() && EqualsIgnoreCase(text.substr(text.size() - end.size()), end);
}

// ".example" holds what is below it, "example" in a DNS name itself too.
bool IsBelow(std::string_view host, std::string_view base) {
  if (!EndsWithIgnoreCase(host, base)) return false;
  const std::string_view rest = host.substr(0, host.size() - base.size());
  return base.empty() || rest.empty() || base.starts_with('.') || rest.ends_with('.');
}

bool IsHostIn(std::string_view host, std::string_view base) {
  return base.starts_with('.') ? host.size() > base.size() && EndsWithIgnoreCase(host, base)
                               : EqualsIgnoreCase(host, base);
}

bool IsMailboxIn(std::string_view address, std::string_view base) {
  const size_t at = address.rfind('@'), base_at = base.rfind('@');
  if (base_at == base.npos) return base.empty() || IsHostIn(address.substr(at + 1), base);
  return address.substr(0, at) == base.substr(0, base_at) &&
         EqualsIgnoreCase(address.substr(at + 1), base.substr(base_at + 1));
}

// RFC 3986, 3.2
std::string_view HostOf(std::string_view uri) {
  const size_t start = uri.find("://");
  if (start == uri.npos) return {};
  std::string_view authority = uri.substr(start + 3);
  authority = authority.substr(0, authority.find_first_of("/?#"));
  authority.remove_prefix(authority.rfind('@') + 1);
  if (authority.starts_with('[')) return {};
  return authority.substr(0, authority.find(':'));
}

// An address with its mask.
bool IsAddressIn(std::string_view address, std::string_view base) {
  if (base.size() != 2 * address.size()) return false;
  for (size_t i = 0; i < address.size(); ++i)
    if (((address[i] ^ base[i]) & base[address.size() + i]) != 0) return false;
  return true;
}

bool IsNameIn(const std::vector<std::string>& sets, const std::vector<std::string>& base) {
  return base.size() <= sets.size() && std::equal(base.begin(), base.end(), sets.begin());
}

bool IsIn(const Name& name, const Name& base) {
  switch (name.kind) {
    case GeneralName::kDns:
      return IsBelow(name.value, base.value);
    case GeneralName::kEmail:
      return IsMailboxIn(name.value, base.value);
    case GeneralName::kUri:
      return IsHostIn(HostOf(name.value), base.value);
    case GeneralName::kIpAddress:
      return IsAddressIn(name.value, base.value);
    default:
      return IsNameIn(name.sets, base.sets);
  }
}

// Whether the name can be held against a constraint at all.
bool IsUnderstood(const Name& name) {
  if (name.kind == GeneralName::kUri) return !HostOf(name.value).empty();
  if (name.kind == GeneralName::kEmail) return name.value.find('@') != name.value.npos;
  return name.kind == GeneralName::kDns || name.kind == GeneralName::kIpAddress ||
         name.kind == GeneralName::kDirectory;
}

bool LooksLikeHost(std::string_view text) {
  const auto belongs = [](char c) {
    return (c >= '0' && c <= '9') || (ToLowerAscii(c) >= 'a' && ToLowerAscii(c) <= 'z') || c == '-' ||
           c == '_' || c == '*';
  };
  if (text.find('.') == text.npos || text.front() == '.' || text.back() == '.') return false;
  return std::ranges::all_of(text, [&](char c) { return belongs(c) || c == '.'; });
}

struct Subtrees {
  std::vector<Name> permitted, excluded;
};

// The lower bound's default, which some write down.
bool IsMinimumOfZero(const Asn1Element& bound) {
  return bound.Tag() == DerTag::Implicit(0) && TextOf(bound.Contents()) == std::string_view("\0", 1);
}

// GeneralSubtrees with any other bounds were never used (RFC 5280, 4.2.1.10).
bool ReadSubtrees(const Asn1Element& field, std::vector<Name>& subtrees) {
  Asn1Element list(field.Der());
  if (list.ParseChildren() != 0) return false;
  for (Asn1Element subtree : list.Children()) {
    if (subtree.ParseChildren() != 0) return false;
    const int count = subtree.ChildCount();
    if (count != 1 && !(count == 2 && IsMinimumOfZero(subtree.Child(1)))) return false;
    const Asn1Element base = subtree.Child(0);
    subtrees.emplace_back(static_cast<uint8_t>(base.Tag() & 0x1F), TextOf(base.Contents()));
  }
  return true;
}

bool ReadConstraints(ByteView der, Subtrees& subtrees) {
  Asn1Element sequence(der);
  if (sequence.ParseChildren() != 0) return false;
  for (const Asn1Element& field : sequence.Children()) {
    const bool is_permitted = field.Tag() == DerTag::Explicit(0);
    if (!is_permitted && field.Tag() != DerTag::Explicit(1)) return false;
    if (!ReadSubtrees(field, is_permitted ? subtrees.permitted : subtrees.excluded)) return false;
  }
  return true;
}

// Names that only others hold stay where `kept` is.
bool CollectNames(const X509Certificate& certificate, std::vector<NameAttribute>& kept,
                  std::vector<Name>& names) {
  std::vector<GeneralName> alternatives;
  const ByteView extension = certificate.GetExtension(ExtensionOid::kSubjectAltName);
  if (!extension.empty() && GeneralNamesParse(extension, alternatives) != 0) return false;
  if (!ReadNameValues(certificate.tbs.subject_der, kept)) return false;
  bool has_dns_name = false;
  for (const GeneralName& name : alternatives) {
    names.emplace_back(name.kind, TextOf(name.value));
    has_dns_name = has_dns_name || name.kind == GeneralName::kDns;
  }
  if (!kept.empty()) names.emplace_back(GeneralName::kDirectory, certificate.tbs.subject_der.View());
  for (const NameAttribute& attribute : kept) {
    if (attribute.type == kEmailAddressType) names.emplace_back(GeneralName::kEmail, attribute.value);
    if (attribute.type == kCommonNameType && !has_dns_name && LooksLikeHost(attribute.value))
      names.emplace_back(GeneralName::kDns, attribute.value);
  }
  return true;
}

bool AreAllowed(const std::vector<Name>& names, ByteView constraints) {
  Subtrees subtrees;
  if (!ReadConstraints(constraints, subtrees)) return false;
  if (names.size() * (subtrees.permitted.size() + subtrees.excluded.size()) > kMostComparisons) return false;
  return std::ranges::all_of(names, [&](const Name& name) {
    const auto is_same_kind = [&](const Name& base) { return base.kind == name.kind; };
    const auto holds = [&](const Name& base) { return is_same_kind(base) && IsIn(name, base); };
    const bool has_permitted = std::ranges::any_of(subtrees.permitted, is_same_kind);
    const bool has_excluded = std::ranges::any_of(subtrees.excluded, is_same_kind);
    if (!IsUnderstood(name)) return !has_permitted && !has_excluded;
    return (!has_permitted || std::ranges::any_of(subtrees.permitted, holds)) &&
           !std::ranges::any_of(subtrees.excluded, holds);
  });
}

}  // namespace

bool ObeysNameConstraints(const X509Certificate& certificate, ByteView constraints) {
  std::vector<NameAttribute> kept;
  std::vector<Name> names;
  return CollectNames(certificate, kept, names) && AreAllowed(names, constraints);
}

bool MayNameHost(ByteView constraints, std::string_view host) {
  const std::string address = platform::IpOctetsFromText(std::string(host).c_str());
  if (!address.empty()) return AreAllowed({Name(GeneralName::kIpAddress, address)}, constraints);
  if (host.ends_with('.')) host.remove_suffix(1);
  return AreAllowed({Name(GeneralName::kDns, host)}, constraints);
}

}  // namespace tarn::pki
