#include "netlib/sockets/proxy/firewall_settings.h"

#include <utility>

#include "netlib/base/text/numbers.h"
#include "netlib/sockets/proxy/proxy_bypass.h"
#include "netlib/sockets/proxy/system_proxy.h"

namespace tarn {

int FirewallSettings::SetHost(const char* host) {
  host_ = host ? host : "";
  host_address_ = platform::kAnyIPv4;
  return host_.empty() ? 0 : platform::LookUpIPv4(host_.c_str(), &host_address_);
}

int FirewallSettings::SetAutoDetect(bool on) {
  auto_detect_ = on;
  (void)SetHost("");
  port = 0;
  if (!on) return 0;
  constexpr std::pair<std::string_view, FirewallType> kServers[] = {{"https=", FirewallType::kHttp},
                                                                    {"socks=", FirewallType::kSocks5}};
  std::string servers = SystemProxyServer();
  for (const auto& [name, server_type] : kServers) {
    size_t found = servers.find(name);
    if (found == servers.npos) continue;
    TakeServer(server_type, std::string_view(servers).substr(found + name.size()));
    break;
  }
  return 0;
}

void FirewallSettings::TakeServer(FirewallType server_type, std::string_view server) {
  size_t colon = server.find(':');
  if (colon == server.npos) return;
  type = server_type;
  (void)SetHost(std::string(server.substr(0, colon)).c_str());
  port = static_cast<unsigned>(StrToInt(std::string(server.substr(colon + 1)).c_str()));
}

bool FirewallSettings::IsBypassed(const char* host, int target_port, const char* exceptions) const {
  return (auto_detect_ && SystemProxyBypassMatches(host, target_port)) ||
         ProxyExceptionListMatches(exceptions, host, target_port);
}

void FirewallSettings::Drop() {
  type = FirewallType::kNone;
  port = 0;
  host_.clear();
  host_address_ = platform::kAnyIPv4;
}

}  // namespace tarn
