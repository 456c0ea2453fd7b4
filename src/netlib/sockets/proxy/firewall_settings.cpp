#include "netlib/sockets/proxy/firewall_settings.h"

#include <utility>

#include "netlib/base/text/numbers.h"
#include "netlib/sockets/proxy/proxy_bypass.h"
#include "netlib/sockets/proxy/system_proxy.h"
#include "platform/system/proxy_environment.h"

namespace tarn {

std::string_view WithoutBrackets(std::string_view host) {
  return host.starts_with('[') && host.ends_with(']') ? host.substr(1, host.size() - 2) : host;
}

int FirewallSettings::SetHost(std::string_view host) {
  host_ = WithoutBrackets(host);
  host_address_ = {};
  if (host_.empty()) return 0;
  const int error = platform::LookUpIPv4(host_.c_str(), &host_address_.ipv4);
  if (error == 0 || platform::LookUpIPv6(host_.c_str(), &host_address_.ipv6) != 0) return error;
  host_address_.family = platform::AddressFamily::kIPv6;
  return 0;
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
  const size_t colon = platform::EndOfProxyHost(server);
  if (colon == server.size()) return;
  type = server_type;
  (void)SetHost(server.substr(0, colon));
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
  host_address_ = {};
}

}  // namespace tarn
