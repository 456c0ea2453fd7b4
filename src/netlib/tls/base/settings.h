// The settings of one TLS connection, and what their texts may say.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "netlib/sockets/transport_settings.h"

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

// An engine has a copy of its own: what clients and servers can be set to, and what belongs to the one connection.
struct TlsSettings : TransportSettings {
  TlsSettings() : TransportSettings(DefaultTransportSettings()) {}

  uint32_t enabled_protocols = TlsProtocolMask::kAll;
  uint32_t security_flags = 0;              // as PeerValidationEngine's
  std::string enabled_cipher_suites = "*";  // see SetEnabledCipherSuites
  std::string server_name;                  // a client's; the certificate has to be for it
  std::string alpn_protocols;               // a client offers them, with "," between them
  int dh_group_bits = 2048;                 // of a server's own group, up to TLS 1.2

  bool reuse_session = true;
  bool allow_renegotiation = true;
  bool authenticate_clients = false;  // a server then accepts none without a certificate

  std::string accepted_certificate;  // a server's, trusted whatever is wrong with it
  bool accepts_by_default = false;   // unless the owner says otherwise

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
