// What a server's connections share, and what it has to have before it listens.

#include "netlib/pki/errors.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/tls/base/errors.h"
#include "netlib/tls/connection/connection.h"
#include "netlib/tls/connection/options.h"

namespace tarn {

namespace tls {

namespace {

// Holds one share for a listening server and gives each connection a copy. The copies point to the
// same certificate, session cache and credentials, so a session kept by one connection can be
// found by another, and a connection holds on to them by itself.
class TlsServer : public ServerSecurity {
 public:
  explicit TlsServer(ServerShare share) : share_(std::move(share)) {}

  std::unique_ptr<TransportSecurity> Protect(TcpClient& connection) override {
    return std::make_unique<TlsConnection>(connection, share_);
  }

  // Answers 0 when the platform's form can't be prepared; the error text is dropped. The
  // certificate is never null here, because MakeServerSecurity returns before making a server
  // without one.
  platform::CryptoHandle CertificateContext() override {
    String error_text;
    pki::CertificateOwnerBase& certificate = *share_.certificate;
    return certificate.platform_form.Prepare(certificate.list, error_text) == 0
               ? certificate.platform_form.Certificate()
               : 0;
  }

 private:
  ServerShare share_;
};

}  // namespace

}  // namespace tls

// Fills *made only when everything has succeeded. CheckProvider has to come before SettingsOf,
// which copies the protocols it may have reduced.
int MakeServerSecurity(ComponentBase& server, const TransportOptions& options,
                       std::unique_ptr<ServerSecurity>* made) {
  tls::ServerShare share;
  if (int error = tls::LoadCertificate(server, options.certificate, &share.certificate)) return error;
  // LoadCertificate answers 0 with null when none was chosen, which is an error only for a server.
  if (share.certificate == nullptr || share.certificate->list.CurrentCertificate() == nullptr)
    return server.SetError(pki::PkiError::kNoCertificate,
                           "A valid certificate is required before the server can be activated.");
  if (int error = tls::CheckCipherSuites(server, options)) return error;
  if (int error = tls::CheckProvider(server, options)) return error;
  if (!share.certificate->HasPrivateKey())
    return server.SetError(tls::TlsResult::kInvalidSetting, "Private key is not available");
  // Without reuse the pointer stays null, and KeepSession then skips the cache.
  if (options.security.reuse_session) share.memory.sessions = std::make_shared<tls::SessionCache>();
  if (!options.security.UsesInternalEngine()) {
    std::string text;
    tls::TlsSettings settings = tls::SettingsOf(options);
    settings.own_certificate = share.certificate;
    // Acquired once here, so that bad credentials show before listening and not at the first
    // client.
    if (int error = tls::AcquirePlatformCredentials(true, settings, tls::PlatformSettingsOf(options),
                                                    &share.memory.credentials, &text))
      return server.SetError(error, text.c_str());
  }
  *made = std::make_unique<tls::TlsServer>(std::move(share));
  return 0;
}

}  // namespace tarn
