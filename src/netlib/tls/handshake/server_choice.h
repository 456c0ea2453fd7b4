// What a server can serve a client with, by its settings, its certificate and the client's offer. The client's order counts.
#pragma once

#include "netlib/tls/engine.h"

namespace tarn::tls {

// The client's groups that a setting names.
std::vector<uint16_t> TlsCommonGroups(const TlsEngine& engine, const std::string& setting);

// TLS 1.3 is served only where a suite for it is enabled, too. A connection that is up keeps its version.
bool TlsServesTls13(const TlsSettings& settings);
bool TlsServesVersion(const TlsEngine& engine, int version);
// Whether any client could have it from this server, whose key has to be good for it, too.
bool TlsHasTls13(const TlsEngine& engine);

// The first of the client's suites; null without one.
const TlsCipherSuite* TlsSelectCipherSuite(const TlsEngine& engine, int version);

}  // namespace tarn::tls
