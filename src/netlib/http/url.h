// The URL of a request, taken apart: a new one as the application gives it, or one that a server redirects to.
//
//   HttpUrl url;
//   if (int error = ParseUrl("www.example.org/a?b", {}, &url)) return error;        // http, port 80, "/a?b"
//   if (int error = ResolveUrl("../c", {}, &url)) return error;                     // against it
//
// Results are 0 or HttpError::kBadUrl, which leaves the URL alone.
#pragma once

#include <string>
#include <string_view>

namespace tarn {

// What is written as "%20" and the like. Control characters always are.
struct UrlEncoding {
  bool path = false;
  bool query = false;  // only with the path
};

struct HttpUrl {
  std::string scheme = "http";  // in lower case
  std::string host;             // an IPv6 address without its brackets
  int port = 80;
  std::string path;  // with the query; what the server is asked for
  std::string user;
  std::string password;

  bool IsSecure() const { return scheme == "https"; }
  bool HasDefaultPort() const;
  bool IsSameServer(const HttpUrl& other) const;  // scheme, host and port
  std::string Authority() const;                  // the host, and the port unless it is the scheme's own
  std::string Text() const;                       // whole, without the login
};

[[nodiscard]] int ParseUrl(std::string_view text, const UrlEncoding& encoding, HttpUrl* url);
// RFC 3986, 5.2.2, but dot segments stay, except for a "./" in front. The login is the reference's own.
[[nodiscard]] int ResolveUrl(std::string_view reference, const UrlEncoding& encoding, HttpUrl* url);

// For a log: a password in it becomes "******".
std::string WithoutPassword(std::string_view url);

}  // namespace tarn
