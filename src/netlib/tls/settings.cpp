/*
 * Answers which versions and revocation checks the settings ask for, and whether the text of a
 * list is acceptable. The checks split a text into items and give an error code as soon as one is
 * unknown. They store nothing: that is left to the caller, once the answer is 0.
 */
#include "netlib/tls/settings.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/pki/trust/revocation.h"
#include "netlib/tls/errors.h"
#include "netlib/tls/keys/cipher_suites.h"
#include "netlib/tls/keys/names.h"
#include "netlib/tls/protocol.h"

namespace tarn::tls {

namespace {

template <size_t kCount>
bool IsOneOf(std::string_view text, const std::string_view (&known)[kCount]) {
  return std::ranges::find(known, text) != std::end(known);
}

// One part may be anything when the other is known.
bool IsSignatureAlgorithm(std::string_view item) {
  static constexpr std::string_view kHashes[] = {"none",   "md5",    "sha1",  "sha224",
                                                 "sha256", "sha384", "sha512"};
  static constexpr std::string_view kSignatures[] = {"rsa", "dsa", "ecdsa", "all"};
  const std::vector<std::string_view> parts = TlsListItems(item, '-');
  // "sha256-x" and "x-rsa" pass, "x-y" doesn't, nor does "sha256" alone. "all-anonymous" needs a
  // case of its own, as neither part is in the lists.
  return parts.size() == 2 && (IsOneOf(parts[0], kHashes) || IsOneOf(parts[1], kSignatures) ||
                               (parts[0] == "all" && parts[1] == "anonymous"));
}

int CheckItems(std::string_view text, std::string_view known) {
  const std::vector<std::string_view> items = TlsListItems(text, ',');
  const bool are_known = std::ranges::all_of(
      items, [&](std::string_view item) { return known.find(item) != std::string_view::npos; });
  return are_known ? 0 : int{Error::kRefused};
}

}  // namespace

bool TlsIsVersionEnabled(uint32_t protocols, int version) {
  constexpr uint32_t kMasks[] = {TlsProtocolMask::kSsl30, TlsProtocolMask::kTls10, TlsProtocolMask::kTls11,
                                 TlsProtocolMask::kTls12, TlsProtocolMask::kTls13};
  if (version < TlsVersion::kSsl30 || version > TlsVersion::kTls13) return false;
  // The masks stand in the order of the version numbers, which follow each other: 0x0303 less
  // 0x0300 is 3, the place of TLS 1.2. The range check above keeps the index inside the array.
  const uint32_t mask = kMasks[version - TlsVersion::kSsl30];
  // Both bits are needed: 0x0400 alone doesn't enable TLS 1.2, 0x0C00 does.
  return (protocols & mask) == mask;
}

uint32_t TlsSettings::RevocationFlags() const {
  using Flag = pki::RevocationFlag;
  uint32_t flags = 0;
  // 1 asks for the soft check, any other value but 0 for the hard one.
  if (check_crl != 0) flags |= check_crl == 1 ? Flag::kCrlSoft : Flag::kCrlHard;
  if (check_ocsp != 0) flags |= check_ocsp == 1 ? Flag::kOcspSoft : Flag::kOcspHard;
  return flags;
}

void TlsSettings::SetEnabledCipherSuites(std::string_view text) {
  enabled_cipher_suites = text.empty() ? "*" : text;
  std::ranges::transform(enabled_cipher_suites, enabled_cipher_suites.begin(), ToUpperAscii);
}

int CheckSslProtocols(uint32_t protocols, std::string* error_text) {
  // One bit of the two is enough here, unlike in TlsIsVersionEnabled: 0x0010 alone already counts
  // as SSL 3.0.
  const bool has_ssl30 = (protocols & TlsProtocolMask::kSsl30) != 0;
  const bool has_ssl20 = (protocols & TlsProtocolMask::kSsl20) != 0;
  if (!has_ssl30 && !has_ssl20) return 0;
  *error_text = has_ssl30 && has_ssl20 ? "Unsupported SSL protocols enabled: SSL 3.0, SSL 2.0"
                : has_ssl30            ? "Unsupported SSL protocol enabled: SSL 3.0"
                                       : "Unsupported SSL protocol enabled: SSL 2.0";
  return TlsResult::kProtocolViolated;
}

int ParseSslEnabledCipherSuites(bool for_own_engine, std::string_view text, std::string* error_text) {
  // The star stands for all only as the whole text; within a list it is looked up as a name like
  // any other.
  if (text == "*") return 0;
  for (std::string_view item : TlsListItems(text, ';')) {
    const std::string name(item);
    uint32_t id = 0;
    // The own engine knows suites by name, the other case goes by names of algorithms. The id that
    // is found isn't used, only whether there is one.
    if (for_own_engine ? TlsCipherSuiteByName(name) != nullptr : crypto::CapiAlgIdFromName(name.c_str(), &id))
      continue;
    *error_text = "Invalid SSLEnabledCipherSuites Value: " + name + ".";
    return TlsResult::kInvalidSetting;
  }
  return 0;
}

int ParseSupportedGroups(std::string_view text, bool for_tls13) {
  return CheckItems(text,
                    for_tls13 ? TlsDefaults::kTls13SupportedGroups : TlsDefaults::kTls12SupportedGroups);
}

int ParseSignatureSchemes(std::string_view text) {
  return CheckItems(text, TlsDefaults::kTls13SignatureAlgorithms);
}

int ParseSignatureAlgorithms(std::string_view text, std::string* error_text) {
  for (std::string_view item : TlsListItems(text, ',')) {
    if (IsSignatureAlgorithm(item)) continue;
    *error_text = "Invalid TLS12SignatureAlgorithms value '" + std::string(item) + "'.";
    // The text names the first item that fails; those behind it aren't looked at.
    return TlsResult::kInvalidSetting;
  }
  return 0;
}

}  // namespace tarn::tls
