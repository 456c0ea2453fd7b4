#include "netlib/tls/channel/peer_check.h"

#include <algorithm>

#include "netlib/asn1/pem.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/trust/host_name.h"
#include "netlib/pki/trust/peer_validation.h"
#include "netlib/pki/trust/platform_validation.h"

namespace tarn::tls {

namespace {

using pki::PeerValidationEngine;
using pki::PlatformCertificate;
using platform::CertError;

bool IsAccepted(const std::string& accepted, ByteView der) {
  String decoded;
  return !accepted.empty() &&
         pki::PemDecryptKey(BytesOf(accepted), pki::PemLabel::kCertificate, {}, false, decoded) == 0 &&
         std::ranges::equal(ByteView(decoded), der);
}

// The platform looks for an address only among addresses, not in a common name.
bool IsForHost(platform::CryptoHandle peer, const std::string& host) {
  platform::CertChain chain;
  if (pki::Crypt32().GetChain(peer, &chain) == 0) return false;
  std::vector<pki::X509Certificate> certificates;
  for (const std::vector<uint8_t>& der : chain.certificates)
    if (pki::X509CertificateParse(der, certificates.emplace_back()) != 0) return false;
  std::vector<const pki::X509Certificate*> path;
  for (const pki::X509Certificate& certificate : certificates) path.push_back(&certificate);
  return pki::PathMatchesHostName(path, host);
}

void CheckByPlatform(platform::CryptoHandle peer, pki::CertificateOwnerBase& owner, bool is_server,
                     const TlsSettings& settings, PeerCheck* check) {
  pki::PlatformPeer question = {.certificate = peer,
                                .server_name = is_server ? settings.server_name.c_str() : nullptr,
                                .is_client = !is_server,
                                .security_flags = settings.security_flags,
                                .revocation_flags = settings.RevocationFlags(),
                                .excluded_ca_certificates = settings.excluded_ca_certificates};
  pki::PlatformVerdict verdict;
  check->status = pki::CertValidateServerCertificate(owner, question, verdict);
  if (check->status == CertError::kWrongHost && IsForHost(peer, settings.server_name)) {
    question.security_flags |= PeerValidationEngine::kAnyHost;
    question.revocation_flags = 0;  // that is done
    verdict = {};
    check->status = pki::CertValidateServerCertificate(owner, question, verdict);
  }
  check->text = verdict.status.View();
}

// Keeps what the library's own check comes to; who asked for it tells the application.
class OwnCheck : public PeerValidationEngine {
 public:
  OwnCheck(bool is_server, const TlsSettings& settings, PeerCheck* check)
      : is_server_(is_server), settings_(settings), check_(check) {}

  Settings GetSettings() const override {
    return {.is_client = is_server_,
            .security_flags = settings_.security_flags,
            .server_name = settings_.server_name,
            .server_ca_certificates = settings_.server_ca_certificates,
            .ca_certificates = settings_.ca_certificates,
            .excluded_ca_certificates = settings_.excluded_ca_certificates};
  }
  bool AllowsSignature(const char*, const char*) const override { return true; }
  int FireSslStatus(const char*) override { return 0; }
  int FireError(int, const char*) override { return 0; }
  int ReportError(int, const char*) override { return 0; }
  int FirePeerAuthentication(const char*, pki::CertificateOwnerBase&, int status, const char* text,
                             bool* accept) override {
    *check_ = {.status = status, .text = text};
    *accept = true;
    return 0;
  }
  void SendAlert(int, int) override {}

 private:
  const bool is_server_;
  const TlsSettings& settings_;
  PeerCheck* check_;
};

void CheckByList(platform::CryptoHandle peer, pki::CertificateOwnerBase& owner, bool is_server,
                 const TlsSettings& settings, PeerCheck* check) {
  std::vector<std::vector<uint8_t>> certificates = {platform::CertContextBytes(peer)};
  const pki::PlatformStore store(platform::CertContextStore(peer));
  const auto next = [&](PlatformCertificate& last) {
    return PlatformCertificate(pki::Crypt32().FindCertificate(store.Get(), last.Release()));
  };
  for (PlatformCertificate sent; (sent = next(sent));)
    certificates.push_back(platform::CertContextBytes(sent.Get()));
  OwnCheck engine(is_server, settings, check);
  (void)pki::CertChainValidate(engine, owner, {certificates.begin(), certificates.end()},
                               settings.RevocationFlags());
}

}  // namespace

PeerCheck CheckPeer(platform::CryptoHandle peer, pki::CertificateOwnerBase& owner, bool is_server,
                    const TlsSettings& settings) {
  PeerCheck check{.status = CertError::kUntrustedRoot};
  if (is_server && IsAccepted(settings.accepted_certificate, platform::CertContextBytes(peer)))
    check = {.is_known = true};
  else if (settings.server_ca_certificates.empty() && settings.ca_certificates.empty())
    CheckByPlatform(peer, owner, is_server, settings, &check);
  else
    CheckByList(peer, owner, is_server, settings, &check);
  return check;
}

}  // namespace tarn::tls
