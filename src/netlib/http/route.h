// Where a connection leads, and who is logged in on it: it serves no other request.
#pragma once

#include <optional>
#include <string>

#include "netlib/http/login.h"
#include "netlib/sockets/transport_settings.h"

namespace tarn {

// How a request gets to a proxy. The numbers are those of the system's settings.
enum class ProxyMode : uint8_t { kAutomatic = 0, kSecure = 1, kPlain = 2, kTunnel = 3 };

struct HttpRoute {
  std::string scheme;
  std::string host;
  int port = 0;
  std::string version;
  CertificateChoice certificate;  // that this side shows
  std::string proxy;
  int proxy_port = 0;
  ProxyMode mode = ProxyMode::kAutomatic;
  std::string firewall;  // the application's, and its login there, without a proxy

  bool operator==(const HttpRoute&) const = default;
  bool UsesPlainProxy() const { return !proxy.empty() && mode != ProxyMode::kTunnel; }
  bool UsesTunnel() const { return !proxy.empty() && mode == ProxyMode::kTunnel; }
  bool UsesTls() const {
    return UsesPlainProxy() && mode != ProxyMode::kAutomatic ? mode == ProxyMode::kSecure : scheme == "https";
  }
};

// At the server by NTLM or Negotiate, at a proxy also to open a tunnel; empty where nobody is.
struct ConnectionLogins {
  std::optional<HttpCredentials> server;
  std::optional<HttpCredentials> proxy;

  bool operator==(const ConnectionLogins&) const = default;
};

}  // namespace tarn
