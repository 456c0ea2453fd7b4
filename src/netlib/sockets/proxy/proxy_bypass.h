// Which hosts are reached directly although there is a proxy. Lists are written as in the system's proxy settings: entries
// between semicolons, each a host with "*" for any characters ("*.lan", "10.1.*"), a port ("8080") or a scheme ("http://").
// Any thread may call.
#pragma once

#include <string_view>

namespace tarn {

// An empty host is in every list that has an entry; a port below 1 and an empty scheme are in none.
bool ProxyExceptionListMatches(std::string_view list, std::string_view host, int port,
                               std::string_view scheme = {});

// The same for the list in the user's settings.
bool SystemProxyBypassMatches(std::string_view host, int port, std::string_view scheme = {});

}  // namespace tarn
