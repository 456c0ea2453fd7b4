#include "netlib/http/url.h"

#include <algorithm>
#include <cstdint>

#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"

namespace tarn {

namespace {

constexpr int kPlainPort = 80;
constexpr int kSecurePort = 443;
constexpr int kHighestPort = 65535;
constexpr std::string_view kEndsAuthority = "/?#";

constexpr bool IsControl(char c) {
  return static_cast<uint8_t>(c) < ' ' || c == 0x7F;
}
constexpr bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

int DefaultPort(std::string_view scheme) {
  return scheme == "https" ? kSecurePort : kPlainPort;
}

std::string LowerCase(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) c = ToLowerAscii(c);
  return lower;
}

// "host:8080/x" begins with no scheme, though a ":" comes first.
bool IsPort(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, IsDigit);
}

std::string_view TakeScheme(std::string_view* text, bool is_reference) {
  if (text->starts_with('[')) return {};
  const size_t colon = text->find_first_of(":/?#");
  if (colon == text->npos || colon == 0 || (*text)[colon] != ':') return {};
  const std::string_view rest = text->substr(colon + 1);
  if (!is_reference && IsPort(rest.substr(0, rest.find_first_of(kEndsAuthority)))) return {};
  const std::string_view scheme = text->substr(0, colon);
  *text = rest;
  return scheme;
}

// False for a port that there can't be. Without one the URL's stays.
bool ReadPort(std::string_view text, HttpUrl* url) {
  int port = 0;
  for (size_t i = 0; i < text.size() && IsDigit(text[i]); ++i) {
    port = port * 10 + (text[i] - '0');
    if (port > kHighestPort) return false;
  }
  if (port != 0) url->port = port;
  return true;
}

bool ReadAuthority(std::string_view text, HttpUrl* url) {
  const size_t at = text.rfind('@');
  if (at != text.npos) {
    const std::string_view login = text.substr(0, at);
    const size_t colon = std::min(login.find(':'), login.size());
    url->user = login.substr(0, colon);
    url->password = login.substr(std::min(colon + 1, login.size()));
    text.remove_prefix(at + 1);
  }
  size_t end = text.starts_with('[') ? text.find(']') : text.find(':');
  end = std::min(end, text.size());
  if (text.starts_with('[')) {
    url->host = text.substr(1, end - 1);
    text.remove_prefix(std::min(end + 1, text.size()));
    end = std::min(text.find(':'), text.size());
  } else {
    url->host = text.substr(0, end);
  }
  return ReadPort(text.substr(std::min(end + 1, text.size())), url);
}

constexpr std::string_view kKeptInPath = "-./_&*@";
constexpr std::string_view kKeptInQuery = "-._&*@=";

void AppendEncoded(std::string_view text, std::string_view kept, std::string* out) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  for (char c : text) {
    const char letter = ToLowerAscii(c);
    if ((letter >= 'a' && letter <= 'z') || IsDigit(c) || kept.find(c) != kept.npos) {
      *out += c;
      continue;
    }
    const auto byte = static_cast<uint8_t>(c);
    *out += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
  }
}

void AppendWithoutControls(std::string_view text, std::string* out) {
  for (char c : text.substr(0, text.find('#')))
    if (IsControl(c))
      AppendEncoded({&c, 1}, "", out);
    else
      *out += c;
}

std::string Encode(std::string_view target, const UrlEncoding& encoding) {
  std::string encoded;
  if (!encoding.path) {
    AppendWithoutControls(target, &encoded);
    return encoded;
  }
  const size_t query = std::min(target.find('?'), target.size());
  AppendEncoded(target.substr(0, query), kKeptInPath, &encoded);
  if (query == target.size()) return encoded;
  encoded += '?';
  if (encoding.query)
    AppendEncoded(target.substr(query + 1), kKeptInQuery, &encoded);
  else
    AppendWithoutControls(target.substr(query + 1), &encoded);
  return encoded;
}

// What stands behind the scheme, with a server in front.
int ReadServerAndPath(std::string_view text, const UrlEncoding& encoding, HttpUrl* url) {
  const size_t end = std::min(text.find_first_of(kEndsAuthority), text.size());
  url->host.clear();
  url->port = DefaultPort(url->scheme);
  if (std::ranges::any_of(text.substr(0, end), IsControl) || !ReadAuthority(text.substr(0, end), url))
    return HttpError::kBadUrl;
  url->path = Encode(text.substr(end), encoding);
  if (!url->path.starts_with('/')) url->path.insert(0, "/");
  return 0;
}

std::string Merge(std::string_view path, std::string_view reference, const UrlEncoding& encoding) {
  if (reference.starts_with("./")) reference.remove_prefix(2);
  const std::string added = Encode(reference, encoding);
  const std::string_view without_query = path.substr(0, path.find('?'));
  if (added.empty()) return std::string(path);
  if (added.starts_with('/')) return added;
  if (added.starts_with('?')) return std::string(without_query) + added;
  const size_t slash = without_query.rfind('/');
  return (slash == path.npos ? "/" : std::string(path.substr(0, slash + 1))) + added;
}

}  // namespace

bool HttpUrl::HasDefaultPort() const {
  return port == DefaultPort(scheme);
}

bool HttpUrl::IsSameServer(const HttpUrl& other) const {
  return scheme == other.scheme && port == other.port && EqualsIgnoreCase(host, other.host);
}

std::string HttpUrl::Authority() const {
  const bool is_ipv6 = host.find(':') != host.npos;
  std::string text = is_ipv6 ? '[' + host.substr(0, host.find('%')) + ']' : host;
  if (!HasDefaultPort()) text += ':' + std::to_string(port);
  return text;
}

std::string HttpUrl::Text() const {
  return scheme + "://" + Authority() + path;
}

int ParseUrl(std::string_view text, const UrlEncoding& encoding, HttpUrl* url) {
  HttpUrl parsed;
  const std::string_view scheme = TakeScheme(&text, false);
  if (std::ranges::any_of(scheme, IsControl)) return HttpError::kBadUrl;
  if (!scheme.empty()) parsed.scheme = LowerCase(scheme);
  if (text.starts_with("//")) text.remove_prefix(2);
  if (int error = ReadServerAndPath(text, encoding, &parsed)) return error;
  *url = std::move(parsed);
  return 0;
}

int ResolveUrl(std::string_view reference, const UrlEncoding& encoding, HttpUrl* url) {
  HttpUrl parsed = *url;
  parsed.user.clear();
  parsed.password.clear();
  const std::string scheme = LowerCase(TakeScheme(&reference, true));
  if (std::ranges::any_of(scheme, IsControl)) return HttpError::kBadUrl;
  if (!scheme.empty() && scheme != parsed.scheme) {
    parsed.scheme = scheme;
    parsed.port = DefaultPort(scheme);
  }
  if (reference.starts_with("//")) {
    if (int error = ReadServerAndPath(reference.substr(2), encoding, &parsed)) return error;
    if (parsed.host.empty()) parsed.host = url->host;
  } else {
    parsed.path = Merge(parsed.path, reference, encoding);
  }
  *url = std::move(parsed);
  return 0;
}

std::string WithoutPassword(std::string_view url) {
  const size_t slashes = url.find("//");
  const size_t start = slashes == url.npos ? 0 : slashes + 2;
  const std::string_view authority = url.substr(start, url.find_first_of(kEndsAuthority, start) - start);
  const size_t at = authority.rfind('@');
  const size_t colon = authority.substr(0, std::min(at, authority.size())).find(':');
  if (at == authority.npos || colon == authority.npos) return std::string(url);
  return std::string(url.substr(0, start + colon + 1)).append("******").append(url.substr(start + at));
}

}  // namespace tarn
