/*
 * Turns Set-Cookie values into cookies, keeps them in a list without doubles and writes the Cookie
 * line for a URL. ParseSetCookie notes which host set a cookie; ValueFor has IsFor compare that
 * host and the domain with the URL. So whether a domain fits is decided at sending, not at
 * storing.
 */
#include "netlib/http/cookies.h"

#include <algorithm>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/sockets/sockets.h"

namespace tarn {

namespace {

// Returns what stands before the separator and removes both from the text; without a separator it
// takes everything. "id=42" cut at '=' gives "id" and leaves "42".
std::string_view TakeUntil(std::string_view* text, char end) {
  const std::string_view taken = text->substr(0, text->find(end));
  text->remove_prefix(std::min(taken.size() + 1, text->size()));
  return taken;
}

bool IsAddress(const std::string& host) {
  platform::IPv4Address address;
  return host.find(':') != host.npos || platform::ParseIPv4(host.c_str(), &address);
}

bool IsWithin(std::string_view domain, std::string_view host) {
  if (host.size() < domain.size()) return false;
  const size_t start = host.size() - domain.size();
  return EqualsIgnoreCase(host.substr(start), domain) && (start == 0 || host[start - 1] == '.');
}

bool IsFor(const Cookie& cookie, const HttpUrl& url) {
  if (cookie.host.empty()) return true;
  if (cookie.is_secure && !url.IsSecure()) return false;
  if (EqualsIgnoreCase(cookie.host, url.host)) return true;
  std::string_view domain = cookie.domain;
  if (domain.starts_with('.')) domain.remove_prefix(1);
  const size_t dot = domain.find('.');  // "com" is everybody's
  // Both hosts must lie within the domain, so a server can't set a cookie for a domain it isn't
  // part of. For a host that is an address only the exact comparison above counts.
  return dot != domain.npos && dot + 1 < domain.size() && !IsAddress(cookie.host) &&
         IsWithin(domain, cookie.host) && IsWithin(domain, url.host);
}

}  // namespace

Cookie ParseSetCookie(std::string_view value, std::string_view host) {
  Cookie cookie;
  cookie.host = host;
  std::string_view pair = TakeUntil(&value, ';');
  cookie.name = TakeUntil(&pair, '=');
  cookie.value = pair;
  while (!value.empty()) {
    std::string_view attribute = TrimSpaces(TakeUntil(&value, ';'));
    const std::string_view name = TrimSpaces(TakeUntil(&attribute, '='));
    if (EqualsIgnoreCase(name, "Expires")) cookie.expires = attribute;
    if (EqualsIgnoreCase(name, "Domain")) cookie.domain = attribute;
    if (EqualsIgnoreCase(name, "Path")) cookie.path = attribute;
    if (EqualsIgnoreCase(name, "Secure")) cookie.is_secure = true;
  }
  return cookie;
}

void CookieList::Set(Cookie cookie) {
  const auto found = std::ranges::find_if(cookies_, [&](const Cookie& other) {
    return EqualsIgnoreCase(other.name, cookie.name) && EqualsIgnoreCase(other.domain, cookie.domain) &&
           EqualsIgnoreCase(other.path, cookie.path) && EqualsIgnoreCase(other.host, cookie.host);
  });
  if (found == cookies_.end()) {
    // The front is the oldest, since new ones are appended. A replaced cookie keeps its place, and
    // so its age, as well as its is_kept flag.
    if (cookies_.size() == kMost) cookies_.erase(cookies_.begin());
    cookies_.push_back(std::move(cookie));
    return;
  }
  found->expires = std::move(cookie.expires);
  found->value = std::move(cookie.value);
  found->is_secure = cookie.is_secure;
}

void CookieList::DropUnkept() {
  std::erase_if(cookies_, [](const Cookie& cookie) { return !cookie.is_kept; });
}

std::string CookieList::ValueFor(const HttpUrl& url) const {
  std::string line;
  for (const Cookie& cookie : cookies_) {
    if (!IsFor(cookie, url)) continue;
    if (!line.empty()) line += "; ";
    line.append(cookie.name).append("=").append(cookie.value);
  }
  return line;
}

}  // namespace tarn
