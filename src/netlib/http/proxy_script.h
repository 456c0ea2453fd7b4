// Which proxy serves a URL, as the machine's automatic configuration says: a script, or what the network announces. The
// platform runs it; here there is no such engine.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "netlib/sockets/proxy/firewall_settings.h"

namespace tarn {

struct FoundProxy {
  FirewallType type = FirewallType::kNone;  // kNone: the server is reached directly
  std::string host;
  unsigned port = 0;
};

struct ProxyQuestion {
  std::string url;
  std::function<bool()> goes_on;  // whether the caller still waits; asked every few milliseconds
  std::function<void(const std::string&)> log;
};

// Nothing when the machine doesn't know. It takes 5 seconds at most.
std::optional<FoundProxy> AskForProxy(const ProxyQuestion& question);

void WinHttpLoad();
void WinHttpUnload();

}  // namespace tarn
