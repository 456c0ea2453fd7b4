// The settings of one TLS connection, and what their texts may say.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::pki {
class CertificateOwnerBase;
}

namespace tarn::tls {

// SSLEnabledProtocols has a server's and a client's bit for each version, and a version is enabled by both.
struct TlsProtocolMask {
  enum : uint32_t {
    kSsl20 = 0x000C,
    kSsl30 = 0x0030,
    kTls10 = 0x00C0,
    kTls11 = 0x0300,
    kTls12 = 0x0C00,
    kTls13 = 0x3000,
    kAll = 0xFFFF,
  };
};
bool TlsIsVersionEnabled(uint32_t protocols, int version);

// What the lists are by default, and all that the later ones can name.
struct TlsDefaults {
  static constexpr char kTls12SupportedGroups[] = "ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1";
  static constexpr char kTls13SupportedGroups[] =
      "ecdhe_x25519,ecdhe_x448,ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1,ffdhe_2048,ffdhe_3072,ffdhe_"
      "4096,"
      "ffdhe_6144,ffdhe_8192";
  static constexpr char kTls13KeyShareGroups[] =
      "ecdhe_x25519,ecdhe_secp256r1,ecdhe_secp384r1,ffdhe_2048,ffdhe_3072";
  static constexpr char kTls12SignatureAlgorithms[] =
      "sha512-ecdsa,sha512-rsa,sha512-dsa,sha384-ecdsa,sha384-rsa,sha384-dsa,sha256-ecdsa,sha256-rsa,sha256-"
      "dsa,"
      "sha224-ecdsa,sha224-rsa,sha224-dsa,sha1-ecdsa,sha1-rsa,sha1-dsa";
  static constexpr char kTls13SignatureAlgorithms[] =
      "rsa_pss_sha256,rsa_pss_sha384,rsa_pss_sha512,rsa_pkcs1_sha256,rsa_pkcs1_sha384,rsa_pkcs1_sha512,"
      "ecdsa_secp256r1_sha256,ecdsa_secp384r1_sha384,ecdsa_secp521r1_sha512,ed25519,ed448";
  static constexpr char kExcludedCaCertificates[] =  // excludes nothing
      "0000000000000000000000000000000000000000000000000000000000000000";
};

// An engine has a copy of its own.
struct TlsSettings {
  uint32_t enabled_protocols = TlsProtocolMask::kAll;
  uint32_t security_flags = 0;              // as PeerValidationEngine's
  std::string enabled_cipher_suites = "*";  // see SetEnabledCipherSuites
  std::string server_name;                  // a client's; the certificate has to be for it
  std::string alpn_protocols;               // a client offers them, with "," between them
  std::string tls12_supported_groups = TlsDefaults::kTls12SupportedGroups;
  std::string tls13_supported_groups = TlsDefaults::kTls13SupportedGroups;
  std::string tls13_key_share_groups = TlsDefaults::kTls13KeyShareGroups;
  std::string tls12_signature_algorithms = TlsDefaults::kTls12SignatureAlgorithms;
  std::string tls13_signature_algorithms = TlsDefaults::kTls13SignatureAlgorithms;
  int dh_group_bits = 2048;  // of a server's own group, up to TLS 1.2

  bool reuse_session = true;
  bool allow_renegotiation = true;
  bool use_extended_master_secret = true;
  bool authenticate_clients = false;  // a server then accepts none without a certificate
  bool log_packets = false;
  std::string key_log_file;

  // Whom to trust. The lists are as netlib/pki/trust/chain.h takes them.
  std::string ca_certificates, server_ca_certificates;
  std::string excluded_ca_certificates = TlsDefaults::kExcludedCaCertificates;
  std::string accepted_certificate;   // a server's, trusted whatever is wrong with it
  bool accepts_by_default = false;    // unless the owner says otherwise
  int check_crl = 0, check_ocsp = 0;  // 1: may go unanswered, 2: must be answered

  // Null without. Nobody changes one that an engine has.
  std::shared_ptr<pki::CertificateOwnerBase> own_certificate;

  bool IsVersionEnabled(int version) const { return TlsIsVersionEnabled(enabled_protocols, version); }
  uint32_t RevocationFlags() const;  // pki::RevocationFlag
  // In capitals, as names of suites are; empty is "*".
  void SetEnabledCipherSuites(std::string_view text);
};

// 0, or TlsResult::kProtocolViolated and a text when the own engine is asked for SSL 2.0 or SSL 3.0.
[[nodiscard]] int CheckSslProtocols(uint32_t protocols, std::string* error_text);

// Checks of settings while they are set. Each answers 0 when the value may be stored as it is.
[[nodiscard]] int ParseSslEnabledCipherSuites(bool for_own_engine, std::string_view text,
                                              std::string* error_text);
[[nodiscard]] int ParseSupportedGroups(std::string_view text, bool for_tls13);
[[nodiscard]] int ParseSignatureSchemes(std::string_view text);
[[nodiscard]] int ParseSignatureAlgorithms(std::string_view text, std::string* error_text);

}  // namespace tarn::tls
