// The user's proxy as the system's settings have it. Any thread may call; the settings are read each time.
#pragma once

#include <string>

namespace tarn {

// A server for each protocol, as "http=host:port;https=host:port;socks=host:port". Empty when none is to be used.
std::string SystemProxyServer();

// The hosts that are reached without it, as ProxyExceptionListMatches takes them.
std::string SystemProxyExceptions();

}  // namespace tarn
