#include "netlib/tls/base/settings.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/pki/trust/revocation.h"
#include "netlib/tls/base/cipher_suites.h"
#include "netlib/tls/base/errors.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/base/protocol.h"

namespace tarn {

namespace {

constexpr char kTls12Groups[] = "ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1";
constexpr char kTls13Groups[] =
    "ecdhe_x25519,ecdhe_x448,ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1,"
    "ffdhe_2048,ffdhe_3072,ffdhe_4096,ffdhe_6144,ffdhe_8192";
constexpr char kTls13Schemes[] =
    "rsa_pss_sha256,rsa_pss_sha384,rsa_pss_sha512,rsa_pkcs1_sha256,rsa_pkcs1_sha384,rsa_pkcs1_sha512,"
    "ecdsa_secp256r1_sha256,ecdsa_secp384r1_sha384,ecdsa_secp521r1_sha512,ed25519,ed448";

}  // namespace

const TransportSettings& DefaultTransportSettings() {
  static const auto* settings = [] {
    auto* made = new TransportSettings;
    made->tls12_supported_groups = kTls12Groups;
    made->tls13_supported_groups = kTls13Groups;
    made->tls13_key_share_groups = "ecdhe_x25519,ecdhe_secp256r1,ecdhe_secp384r1,ffdhe_2048,ffdhe_3072";
    made->tls12_signature_algorithms =
        "sha512-ecdsa,sha512-rsa,sha512-dsa,sha384-ecdsa,sha384-rsa,sha384-dsa,sha256-ecdsa,sha256-rsa,"
        "sha256-dsa,sha224-ecdsa,sha224-rsa,sha224-dsa,sha1-ecdsa,sha1-rsa,sha1-dsa";
    made->tls13_signature_algorithms = kTls13Schemes;
    made->excluded_ca_certificates = std::string(64, '0');  // excludes nothing
    return made;
  }();
  return *settings;
}

namespace tls {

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
  const uint32_t mask = kMasks[version - TlsVersion::kSsl30];
  return (protocols & mask) == mask;
}

uint32_t TlsSettings::RevocationFlags() const {
  using Flag = pki::RevocationFlag;
  uint32_t flags = 0;
  if (check_crl != 0) flags |= check_crl == 1 ? Flag::kCrlSoft : Flag::kCrlHard;
  if (check_ocsp != 0) flags |= check_ocsp == 1 ? Flag::kOcspSoft : Flag::kOcspHard;
  return flags;
}

void TlsSettings::SetEnabledCipherSuites(std::string_view text) {
  enabled_cipher_suites = text.empty() ? "*" : text;
  std::ranges::transform(enabled_cipher_suites, enabled_cipher_suites.begin(), ToUpperAscii);
}

int CheckSslProtocols(uint32_t protocols, std::string* error_text) {
  const bool has_ssl30 = (protocols & TlsProtocolMask::kSsl30) != 0;
  const bool has_ssl20 = (protocols & TlsProtocolMask::kSsl20) != 0;
  if (!has_ssl30 && !has_ssl20) return 0;
  *error_text = has_ssl30 && has_ssl20 ? "Unsupported SSL protocols enabled: SSL 3.0, SSL 2.0"
                : has_ssl30            ? "Unsupported SSL protocol enabled: SSL 3.0"
                                       : "Unsupported SSL protocol enabled: SSL 2.0";
  return TlsResult::kProtocolViolated;
}

int ParseSslEnabledCipherSuites(bool for_own_engine, std::string_view text, std::string* error_text) {
  if (text == "*") return 0;
  for (std::string_view item : TlsListItems(text, ';')) {
    const std::string name(item);
    uint32_t id = 0;
    if (for_own_engine ? TlsCipherSuiteByName(name) != nullptr : crypto::CapiAlgIdFromName(name.c_str(), &id))
      continue;
    *error_text = "Invalid SSLEnabledCipherSuites Value: " + name + ".";
    return TlsResult::kInvalidSetting;
  }
  return 0;
}

int ParseSupportedGroups(std::string_view text, bool for_tls13) {
  return CheckItems(text, for_tls13 ? kTls13Groups : kTls12Groups);
}

int ParseSignatureSchemes(std::string_view text) {
  return CheckItems(text, kTls13Schemes);
}

int ParseSignatureAlgorithms(std::string_view text, std::string* error_text) {
  for (std::string_view item : TlsListItems(text, ',')) {
    if (IsSignatureAlgorithm(item)) continue;
    *error_text = "Invalid TLS12SignatureAlgorithms value '" + std::string(item) + "'.";
    return TlsResult::kInvalidSetting;
  }
  return 0;
}

}  // namespace tls

}  // namespace tarn
