// The proxy that http_proxy, https_proxy and no_proxy name, written as the registry has it.
#pragma once

#include <string>
#include <string_view>

namespace tarn::platform {

struct ProxyEnvironment {
  std::string servers;     // "http=host:port;https=host:port"
  std::string exceptions;  // "*.corp.lan;localhost"
};
ProxyEnvironment ReadProxyEnvironment();

// Where the host ends in "host:1080" or "[::1]:1080"; the whole length without a port.
size_t EndOfProxyHost(std::string_view server);

}  // namespace tarn::platform
