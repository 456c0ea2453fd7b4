// HttpClient: the proxy that the system's settings have for a URL.

#include <algorithm>

#include "netlib/base/text/numbers.h"
#include "netlib/http/http_client.h"
#include "netlib/http/proxy_script.h"
#include "netlib/sockets/proxy/system_proxy.h"
#include "platform/clock/times.h"
#include "platform/system/proxy_environment.h"

namespace tarn {

namespace {

constexpr int kDefaultProxyPort = 80;

// "https=host:1;http=host:2", "http://host:2;…", or one server for everything.
std::string_view FindServer(std::string_view servers, const std::string& scheme) {
  while (!servers.empty()) {
    const std::string_view part = servers.substr(0, servers.find(';'));
    servers.remove_prefix(std::min(part.size() + 1, servers.size()));
    const bool has_equals = part.find('=') != part.npos;
    const bool has_slashes = part.find("://") != part.npos;
    if (!has_equals && !has_slashes) {
      if (!part.empty()) return part;
      continue;
    }
    const std::string key = scheme + (has_equals ? "=" : "://");
    if (part.starts_with(key)) return part.substr(key.size());
  }
  return {};
}

}  // namespace

int HttpClient::SetProxyAutoDetect(bool on) {
  detects_proxy_ = on;
  ForgetProxy();
  tunnel_.SetAutoDetect(on);
  if (on && !FindProxyForUrl()) TakeSystemProxy();
  return 0;
}

void HttpClient::ForgetProxy() {
  settings_.proxy_server.clear();
  settings_.proxy_port = kDefaultProxyPort;
  proxy_mode_ = ProxyMode::kAutomatic;
}

void HttpClient::TakeSystemProxy() {
  ForgetProxy();  // the last URL's may not serve this one
  tunnel_.Drop();
  tunnel_.SetAutoDetect(true);
  const std::string servers = SystemProxyServer();
  std::string_view server = FindServer(servers, url_.scheme);
  const bool is_own = !server.empty();
  if (!is_own && url_.IsSecure() && settings_.uses_http_proxy_for_https) server = FindServer(servers, "http");
  if (server.empty()) {
    if (!url_.IsSecure() && tunnel_.type == FirewallType::kHttp) tunnel_.Drop();
    return;
  }
  tunnel_.Drop();  // the request has its own way through the proxy
  const size_t colon = platform::EndOfProxyHost(server);
  settings_.proxy_server = server.substr(0, colon);
  const int port = StrToInt(std::string(server.substr(std::min(colon + 1, server.size()))).c_str());
  if (port != 0) settings_.proxy_port = port;
  if (is_own && url_.IsSecure()) proxy_mode_ = ProxyMode::kTunnel;
}

bool HttpClient::FindProxyForUrl() {
  if (!settings_.uses_proxy_script || (!detects_proxy_ && !tunnel_.AutoDetects())) return false;
  const auto goes_on = [this] {
    const bool is_late = is_busy_ && deadline_ != 0 && platform::GetTickCount64() > deadline_;
    return !is_late && !interrupt_requested_ && !aborts_;
  };
  const auto found =
      AskForProxy({url_.Text(), goes_on, [this](const std::string& text) { LogText(2, text); }});
  if (!found) return false;
  if (found->type == tunnel_.type && found->host == tunnel_.Host() && found->port == tunnel_.port)
    return true;
  const bool is_direct = found->type == FirewallType::kNone;
  if (!is_direct || has_found_proxy_) tunnel_.Drop();  // but not the application's own
  has_found_proxy_ = !is_direct;
  if (is_direct) return true;
  tunnel_.type = found->type;
  tunnel_.port = found->port;
  (void)tunnel_.SetHost(found->host);
  return true;
}

}  // namespace tarn
