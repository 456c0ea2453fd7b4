// Whether the peer's certificate is trusted. The engine answers what netlib/pki/trust asks.
#include "netlib/pki/trust/peer_validation.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

namespace {

using pki::CertificateOwnerBase;

// What the check of a chain asks of an engine. The error that refuses the peer is kept for the engine's end, which alone
// sends the alert.
class PeerCheck : public pki::PeerValidationEngine {
 public:
  // The reference is kept, not copied, so the engine must outlive this object; TlsCheckChain has
  // both on its stack path.
  explicit PeerCheck(TlsEngine& engine) : engine_(engine) {}

  const std::string& RefusalText() const { return refusal_; }

  // The version comes from the pending state, so it must have been negotiated before a chain is
  // checked.
  Settings GetSettings() const override {
    const TlsSettings& settings = engine_.settings;
    return {.is_client = engine_.is_client,
            .security_flags = settings.security_flags,
            .server_name = settings.server_name,
            .signature_algorithms = settings.tls12_signature_algorithms,
            .version = engine_.pending.version,
            .server_ca_certificates = settings.server_ca_certificates,
            .ca_certificates = settings.ca_certificates,
            .excluded_ca_certificates = settings.excluded_ca_certificates,
            .accepts_by_default = settings.accepts_by_default,
            .accepted_certificate = settings.accepted_certificate};
  }
  bool AllowsSignature(const char* hash, const char* signature) const override {
    return TlsSigAlgListContains(engine_.settings.tls12_signature_algorithms, hash, signature);
  }
  int FireSslStatus(const char* text) override {
    engine_.FireSSLStatus(text);
    return engine_.EndCode();
  }
  // Before the owner has been asked, an error goes straight to the engine's event. Afterwards its
  // text is held back in refusal_, from where TlsCheckChain hands it to Fail.
  int FireError(int code, const char* text) override {
    if (has_asked_)
      refusal_ = text;
    else
      engine_.FireError(code, text);
    return engine_.EndCode();
  }
  int ReportError(int code, const char* text) override {
    refusal_ = text;
    return code;
  }
  // A status of 0 shows the text alone, while status 5 with the text "expired" is shown as "[5]
  // expired". An accept already set stays set, a status of 0 sets it too, and the owner's handler
  // can still change it through the same pointer.
  int FirePeerAuthentication(const char*, CertificateOwnerBase& peer, int status, const char* text,
                             bool* accept) override {
    const std::string shown = status == 0 ? text : "[" + std::to_string(status) + "] " + text;
    *accept = *accept || status == 0;
    // Set before the owner's event, so that an error raised from here on is kept as the reason for
    // refusal.
    has_asked_ = true;
    engine_.Owner().OnTlsPeerCertificate(peer, shown.c_str(), accept);
    return engine_.EndCode();
  }
  void SendAlert(int, int) override {}

 private:
  TlsEngine& engine_;
  bool has_asked_ = false;
  std::string refusal_;
};

}  // namespace

int TlsCheckChain(TlsEngine& engine, CertificateOwnerBase& peer, const std::vector<ByteView>& chain) {
  const uint32_t flags = engine.settings.RevocationFlags();
  PeerCheck check(engine);
  const bool is_accepted = pki::CertChainValidate(check, peer, chain, flags);
  // An event handler may have ended the connection during the check. That result comes before the
  // verdict, so no further event or alert follows it.
  if (int error = engine.EndCode()) return error;
  // With no revocation flags nothing was looked up, so there is nothing to tell the owner.
  if (flags != 0) engine.FireSSLStatus(is_accepted ? "OCSP/CRL check OK." : "OCSP/CRL check failed.");
  if (is_accepted) return 0;
  return engine.Fail(TlsAlert::kCertificateUnknown, TlsResult::kCertificateRefused, check.RefusalText());
}

}  // namespace tarn::tls
