// Whether the peer of a secure channel is trusted.
#pragma once

#include <string>

#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/tls/base/settings.h"

namespace tarn::tls {

struct PeerCheck {
  int status = 0;         // 0: it is, else what is wrong
  std::string text = {};  // "OK" or the same in words
  bool is_known = false;  // a server's certificate that the settings accept whatever is wrong with it
};

// By the platform, or where the settings name certificates to trust, by the library itself, which knows the platform's too.
// The owner has the same certificate.
PeerCheck CheckPeer(platform::CryptoHandle peer, pki::CertificateOwnerBase& owner, bool is_server,
                    const TlsSettings& settings);

}  // namespace tarn::tls
