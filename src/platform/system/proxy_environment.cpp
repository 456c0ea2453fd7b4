#include "platform/system/proxy_environment.h"

#include <algorithm>
#include <cstdlib>

namespace tarn::platform {

namespace {

std::string_view Variable(const char* name) {
  const char* value = getenv(name);
  return value ? value : "";
}

void AppendEntry(std::string* list, std::string_view entry) {
  if (!list->empty()) *list += ';';
  *list += entry;
}

// "http://user:password@host:3128/" is host:3128. Without a port it is that of HTTP.
void AppendServer(std::string* servers, std::string_view protocol, std::string_view url) {
  if (url.empty()) return;
  size_t scheme = url.find("://");
  if (scheme != url.npos) {
    if (url.starts_with("socks")) protocol = "socks";
    url.remove_prefix(scheme + 3);
  }
  url = url.substr(0, url.find('/'));
  url.remove_prefix(url.rfind('@') + 1);  // npos + 1 is 0
  const bool has_port = EndOfProxyHost(url) < url.size();
  AppendEntry(servers, std::string(protocol) + "=" + std::string(url) + (has_port ? "" : ":80"));
}

}  // namespace

size_t EndOfProxyHost(std::string_view server) {
  return std::min(server.find(':', server.starts_with('[') ? server.find(']') : 0), server.size());
}

ProxyEnvironment ReadProxyEnvironment() {
  ProxyEnvironment proxy;
  AppendServer(&proxy.servers, "http", Variable("http_proxy"));
  AppendServer(&proxy.servers, "https", Variable("https_proxy"));
  std::string_view hosts = Variable("no_proxy");
  while (!hosts.empty()) {
    std::string_view host = hosts.substr(0, hosts.find_first_of(", "));
    hosts.remove_prefix(host.size() == hosts.size() ? host.size() : host.size() + 1);
    if (!host.empty()) AppendEntry(&proxy.exceptions, (host.starts_with('.') ? "*" : "") + std::string(host));
  }
  return proxy;
}

}  // namespace tarn::platform
