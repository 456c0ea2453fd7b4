#include "netlib/sockets/proxy/proxy_bypass.h"

#include <algorithm>
#include <string>

#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/sockets/proxy/system_proxy.h"

namespace tarn {

namespace {

constexpr std::string_view kSchemeEnd = "://";

std::string Normal(std::string_view text) {
  std::string result;
  size_t start = text.find_first_not_of(" \t");
  if (start == text.npos) return result;
  for (char c : text.substr(start, text.find_last_not_of(" \t") + 1 - start)) result += ToLowerAscii(c);
  return result;
}

// Not a general search: each piece is taken where it occurs first, and a "*" at the end wants a character.
bool MatchesHost(std::string_view entry, std::string_view host) {
  while (!host.empty() && !entry.empty()) {
    size_t literal = entry.find_first_not_of('*');
    if (literal == entry.npos) return true;
    bool may_skip = literal > 0;
    entry.remove_prefix(literal);
    std::string_view piece = entry.substr(0, entry.find('*'));
    if (may_skip) {
      size_t found = host.find(piece);
      if (found == host.npos) return false;
      host.remove_prefix(found);
    }
    if (piece.size() == entry.size()) return entry == host;
    if (!host.starts_with(piece)) return false;
    host.remove_prefix(piece.size());
    entry.remove_prefix(piece.size());
  }
  return false;
}

bool IsPort(const std::string& entry, int port) {
  return port >= 1 && entry.find_first_not_of("0123456789") == entry.npos && StrToInt(entry.c_str()) == port;
}

}  // namespace

bool ProxyExceptionListMatches(std::string_view list, std::string_view host, int port,
                               std::string_view scheme) {
  std::string wanted_host = Normal(host);
  std::string wanted_scheme = Normal(scheme);
  if (!wanted_scheme.empty() && !wanted_scheme.ends_with(kSchemeEnd)) wanted_scheme += kSchemeEnd;
  while (!list.empty()) {
    std::string entry = Normal(list.substr(0, list.find(';')));
    list.remove_prefix(std::min(list.find(';'), list.size() - 1) + 1);
    if (entry.empty()) continue;
    if (wanted_host.empty() || entry == wanted_scheme || IsPort(entry, port)) return true;
    if (MatchesHost(entry, wanted_host)) return true;
  }
  return false;
}

bool SystemProxyBypassMatches(std::string_view host, int port, std::string_view scheme) {
  return ProxyExceptionListMatches(SystemProxyExceptions(), host, port, scheme);
}

}  // namespace tarn
