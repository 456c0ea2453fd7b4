// The proxy that http_proxy, https_proxy and no_proxy name, written as the registry has it.
#pragma once

#include <string>

namespace tarn::platform {

struct ProxyEnvironment {
  std::string servers;     // "http=host:port;https=host:port"
  std::string exceptions;  // "*.corp.lan;localhost"
};
ProxyEnvironment ReadProxyEnvironment();

}  // namespace tarn::platform
