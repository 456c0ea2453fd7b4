// The cookies that servers have set, and which of them a request takes along.
//
//   cookies.Set(ParseSetCookie("id=42; Path=/; Secure", url.host));
//   std::string line = cookies.ValueFor(url);             // "id=42", over https
//
// One goes back to the host that set it and, where its domain covers that host, to the domain and everything below.
// Paths and expiry dates are kept and not looked at.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/http/url.h"

namespace tarn {

struct Cookie {
  std::string name;
  std::string value;
  std::string domain;
  std::string path;
  std::string expires;  // as received
  bool is_secure = false;
  bool is_kept = false;  // also when another server is asked next
  std::string host;      // that set it; without one it goes everywhere
};

Cookie ParseSetCookie(std::string_view value, std::string_view host);

class CookieList {
 public:
  static constexpr size_t kMost = 3000;          // RFC 6265, 6.1; then the oldest goes
  static constexpr int kMostOfOneResponse = 50;  // likewise: more are a flood

  // Replaces the one with the same name, domain, path and host.
  void Set(Cookie cookie);
  void Clear() { cookies_.clear(); }
  void DropUnkept();

  std::string ValueFor(const HttpUrl& url) const;  // "a=1; b=2"
  const std::vector<Cookie>& All() const { return cookies_; }

 private:
  std::vector<Cookie> cookies_;
};

}  // namespace tarn
