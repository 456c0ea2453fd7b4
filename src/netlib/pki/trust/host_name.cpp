#include "netlib/pki/trust/host_name.h"

#include <algorithm>
#include <string>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/trust/name_constraints.h"
#include "netlib/pki/x509/name_values.h"
#include "platform/sockets/ip_octets.h"

namespace tarn::pki {

namespace {

std::string AddressOf(std::string_view host) {
  return platform::IpOctetsFromText(std::string(host).c_str());
}

bool Matches(std::string_view host, std::string_view name) {
  if (!name.starts_with("*.")) return EqualsIgnoreCase(host, name);
  const size_t dot = host.find('.');
  if (dot == 0 || dot == host.npos || !AddressOf(host).empty()) return false;
  const std::string_view rest = host.substr(dot);  // ".example.com"
  return rest.find('.', 1) != rest.npos && EqualsIgnoreCase(rest, name.substr(1));
}

bool MatchesCommonName(const X509Certificate& certificate, std::string_view host) {
  std::vector<NameAttribute> attributes;
  if (!ReadNameValues(certificate.tbs.subject_der, attributes)) return false;
  const auto common_name = std::ranges::find(attributes, kCommonNameType, &NameAttribute::type);
  return common_name != attributes.end() && Matches(host, common_name->value);
}

}  // namespace

bool CertMatchHostName(const X509Certificate& certificate, std::string_view host) {
  if (host.empty() || host.find('\0') != host.npos) return false;
  std::vector<GeneralName> names;
  const ByteView extension = certificate.GetExtension(ExtensionOid::kSubjectAltName);
  if (!extension.empty() && GeneralNamesParse(extension, names) != 0) return false;
  const std::string address = AddressOf(host);
  bool has_dns_name = false;
  for (const GeneralName& name : names) {
    has_dns_name = has_dns_name || name.kind == GeneralName::kDns;
    if (name.kind == GeneralName::kDns && Matches(host, TextOf(name.value))) return true;
    if (name.kind == GeneralName::kIpAddress && !address.empty() && TextOf(name.value) == address)
      return true;
  }
  return !has_dns_name && MatchesCommonName(certificate, host);
}

bool PathMatchesHostName(CertificatePath path, std::string_view host) {
  return !path.empty() && CertMatchHostName(*path[0], host) && IssuersMayNameHost(path, host);
}

bool IssuersMayNameHost(CertificatePath path, std::string_view host) {
  return std::ranges::all_of(path.subspan(1), [&](const X509Certificate* issuer) {
    const ByteView constraints = issuer->GetExtension(ExtensionOid::kNameConstraints);
    return constraints.empty() || MayNameHost(constraints, host);
  });
}

}  // namespace tarn::pki
