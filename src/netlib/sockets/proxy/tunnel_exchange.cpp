#include "netlib/sockets/proxy/tunnel_exchange.h"

#include "netlib/sockets/proxy/firewall_settings.h"

namespace tarn {

std::unique_ptr<TunnelExchange> MakeTunnelExchange(const FirewallSettings& proxy, TunnelTarget target,
                                                   TokenSource* tokens) {
  switch (proxy.type) {
    case FirewallType::kHttp:
    case FirewallType::kHttpNtlm:
    case FirewallType::kHttpNegotiate:
    case FirewallType::kHttpDigest:
      return MakeHttpExchange(proxy, std::move(target), tokens);
    case FirewallType::kSocks4:
    case FirewallType::kSocks4a:
    case FirewallType::kSocks5:
      return MakeSocksExchange(proxy, std::move(target));
    default:
      return nullptr;
  }
}

}  // namespace tarn
