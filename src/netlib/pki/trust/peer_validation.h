// Whether the peer of a TLS connection is trusted, on the library's own engine: dates, chain, purpose, revocation, host
// name and signature algorithm. The last word is the application's.
#pragma once

#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/trust/revocation.h"

namespace tarn::pki {

// What the check asks of the engine that runs the connection. Its functions that return an int stop the check with
// anything but 0, and the peer is refused.
class PeerValidationEngine {
 public:
  virtual ~PeerValidationEngine() = default;

  struct Settings {
    bool is_client = true;                       // the peer is a server then
    uint32_t security_flags = 0;                 // kIgnoreDates and kAcceptSelfIssued of ChainFlag; kAnyHost
    std::string_view server_name = {};           // the client's own idea of it
    std::string_view signature_algorithms = {};  // TLS12SignatureAlgorithms; empty for any
    int version = 0x0303;                        // that was negotiated
    std::string_view server_ca_certificates = {}, ca_certificates = {}, excluded_ca_certificates = {};
    bool accepts_by_default = false;             // the client's owner does
    std::string_view accepted_certificate = {};  // a certificate that is trusted whatever is wrong with it
  };
  static constexpr uint32_t kAnyHost = 0x80000000;

  virtual Settings GetSettings() const = 0;
  virtual bool AllowsSignature(const char* hash, const char* signature) const = 0;
  virtual int FireSslStatus(const char* text) = 0;
  virtual int FireError(int code, const char* text) = 0;
  virtual int ReportError(int code, const char* text) = 0;
  virtual int FirePeerAuthentication(const char* chain, CertificateOwnerBase& peer, int status,
                                     const char* text, bool* accept) = 0;
  virtual void SendAlert(int level, int description) = 0;
};

// The peer's certificate is the owner's current one; `chain` is what it sent, each as DER, its own first.
bool CertChainValidate(PeerValidationEngine& engine, CertificateOwnerBase& peer,
                       const std::vector<ByteView>& chain, uint32_t revocation_flags);

}  // namespace tarn::pki
