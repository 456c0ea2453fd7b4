// The credentials with which the platform's secure channel begins connections. Who has the same for two connections lets the
// second take up the first one's session.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "netlib/tls/base/settings.h"
#include "platform/security/packages.h"

namespace tarn::tls {

// What the secure channel is told beyond TlsSettings.
struct PlatformSettings {
  std::string provider = {};  // SSLProvider: the package's name, empty for the usual one
  int cipher_strength = 0;    // SSLCipherStrength: the least
  bool sends_root = false;    // SSLIncludeCertChain
  bool uses_default_credentials =
      false;  // UseDefaultCredentials: a certificate that the server would take, out of "MY"
  bool parses_server_certificate =
      false;              // ParseSSLServerCert: the application sees it before the handshake is done
  int connection_id = 0;  // of a server's connection, for its texts
};

class SspiCredential {
 public:
  ~SspiCredential();
  SspiCredential(const SspiCredential&) = delete;
  SspiCredential& operator=(const SspiCredential&) = delete;

  const platform::SecurityHandle& Handle() const { return handle_; }

 private:
  SspiCredential() = default;
  friend int AcquirePlatformCredentials(bool, const TlsSettings&, const PlatformSettings&,
                                        std::shared_ptr<const SspiCredential>*, std::string*);

  struct Key {
    std::string provider = {};
    bool for_server = false;
    std::vector<uint8_t> certificate = {};  // in DER
    uint32_t protocols = 0;
    int cipher_strength = 0;
    std::string cipher_suites = {};
    bool uses_default_credentials = false, sends_root = false, allows_renegotiation = false;

    bool operator==(const Key&) const = default;
  };
  bool Matches(const Key& key) const { return key_ == key; }

  Key key_;
  platform::SecurityHandle handle_;
};

// Leaves the credentials as they are when ReuseSSLSession is on and they are of the same settings; else acquires new ones.
// kNoSecurityLibrary or kNoCredentials and a text.
[[nodiscard]] int AcquirePlatformCredentials(bool for_server, const TlsSettings& settings,
                                             const PlatformSettings& platform_settings,
                                             std::shared_ptr<const SspiCredential>* credentials,
                                             std::string* error_text);

// The platform's numbers of the ciphers that SSLEnabledCipherSuites names there, as many as there is room for.
size_t GetSupportedAlgorithms(std::string_view enabled_cipher_suites, std::span<uint32_t> algorithms);

}  // namespace tarn::tls
