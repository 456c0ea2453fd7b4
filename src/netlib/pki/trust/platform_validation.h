// The same question where the platform's secure channel runs the connection: its chain engine and policy judge the peer's
// certificate, the revocation checks are the library's own.
#pragma once

#include "netlib/pki/trust/peer_validation.h"

namespace tarn::pki {

struct PlatformPeer {
  platform::CryptoHandle certificate;  // its context, in the store of what came along
  const char* server_name = nullptr;   // UTF-8; not compared without one
  bool is_client = false;              // whose certificate it is
  uint32_t security_flags = 0;         // as PeerValidationEngine's
  uint32_t revocation_flags = 0;       // RevocationFlag
  std::string_view excluded_ca_certificates = {};
};
struct PlatformVerdict {
  String status, subject, issuer, chain;  // texts; the chain as PEM
};

// 0 when the peer is accepted, else the policy's code, 274 or 275 when there was none, 285 for a server name that isn't
// UTF-8, and kBadData after a revocation check. The socket's last error tells more.
[[nodiscard]] int CertValidateServerCertificate(ComponentBase& socket, const PlatformPeer& peer,
                                                PlatformVerdict& verdict);

}  // namespace tarn::pki
