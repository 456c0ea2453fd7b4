// From the socket's words to the engine's.
#pragma once

#include <memory>

#include "netlib/sockets/tcp/hooks.h"
#include "netlib/tls/base/settings.h"
#include "netlib/tls/channel/credentials.h"

namespace tarn::tls {

TlsSettings SettingsOf(const TransportOptions& options);  // all but the own certificate
PlatformSettings PlatformSettingsOf(const TransportOptions& options);

// Before a client connects or a server listens: who protects the connection, and whether he can do what the settings ask
// for. Drops TLS 1.3 from them where they say so. 0, or a code and the component's last error.
[[nodiscard]] int CheckProvider(ComponentBase& component, const TransportOptions& options);
[[nodiscard]] int CheckCipherSuites(ComponentBase& component, const TransportOptions& options);

// The certificate that was chosen, with its key; null when none was.
[[nodiscard]] int LoadCertificate(ComponentBase& component, const CertificateChoice& choice,
                                  std::shared_ptr<pki::CertificateOwnerBase>* loaded);

}  // namespace tarn::tls
