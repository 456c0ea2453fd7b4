// HttpClient: where a request goes, and the connection that it takes.

#include <utility>

#include "netlib/base/encoding/idn.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/sockets/proxy/proxy_bypass.h"
#include "platform/clock/times.h"

namespace tarn {

int HttpClient::SetUrl(std::string_view url) {
  return SetUrlOrLocation(url, false);
}

int HttpClient::SetUrlOrLocation(std::string_view text, bool is_redirect) {
  if (text.empty()) {
    url_text_.clear();
    url_ = origin_ = {};
    login_.credentials = {};
    return 0;
  }
  url_text_ = text;
  HttpUrl url = url_;
  if (ReadUrl(text, is_redirect, &url) != 0) {
    CloseConnection();
    return SetError(HttpError::kBadUrl, "Invalid URL.");
  }
  const HttpUrl previous = std::exchange(url_, std::move(url));
  const bool is_same = url_.IsSameServer(previous);
  if (!is_same) CloseConnection();
  login_.ForgetChallenges(!is_same || !settings_.reuses_digest);
  proxy_login_.ForgetChallenges(true);
  sends_body_at_once_ = false;
  if (!FindProxyForUrl() && detects_proxy_) TakeSystemProxy();
  TakeLogin(is_redirect, is_same);
  if (!is_redirect) {
    origin_ = url_;
    redirects_left_ = settings_.most_redirects;
    const bool is_elsewhere = url_.port != previous.port || !EqualsIgnoreCase(url_.host, previous.host);
    if (is_elsewhere && !settings_.keeps_cookies_on_url_change) cookies_.DropUnkept();
  }
  // What Digest answers depends on the request.
  if (login_.scheme != AuthScheme::kDigest)
    if (int error = BuildAuthorizationHeader(true)) return error;
  return proxy_login_.scheme != AuthScheme::kDigest ? OnProxyLoginChanged() : 0;
}

int HttpClient::LimitRedirects(std::string_view location) {
  if (!settings_.allows_same_redirect && location == url_text_) {
    CloseConnection();
    return SetError(HttpError::kFailed, "Attempting to redirect to identical URL.  Aborting connection.");
  }
  if (redirects_left_ < 1) {
    CloseConnection();
    return SetError(HttpError::kTooManyRedirects, "There were too many redirects.");
  }
  --redirects_left_;
  return 0;
}

int HttpClient::ReadUrl(std::string_view text, bool is_redirect, HttpUrl* url) {
  const UrlEncoding encoding{.path = is_redirect ? settings_.encodes_redirects : settings_.encodes_url,
                             .query = settings_.encodes_query};
  if (int error = is_redirect ? ResolveUrl(text, encoding, url) : ParseUrl(text, encoding, url)) return error;
  if (!settings_.converts_host_names || !HasNonAscii(url->host.c_str(), static_cast<int>(url->host.size())))
    return 0;
  String name;
  if (int error = IdnToAscii(name, url->host.c_str())) return error;
  url->host = name.View();
  return 0;
}

// A redirect's own login is for where it leads, and the application's is found again on the way back.
void HttpClient::TakeLogin(bool is_redirect, bool is_same_server) {
  const HttpCredentials brought{url_.user, url_.password};
  // For a token, half a login could be completed by what this machine has.
  const bool is_half = login_.IsConnections() && (brought.user.empty() || brought.password.empty());
  if (!is_redirect) {
    redirect_login_.reset();
    if (!brought.IsEmpty())
      login_.credentials = brought;
    else if (has_login_of_url_ && IsElsewhere())
      login_.credentials = {};
    has_login_of_url_ = !brought.IsEmpty() || (has_login_of_url_ && !IsElsewhere());
  } else if (!brought.IsEmpty() && !is_half) {
    redirect_login_ = brought;
  } else if (!is_same_server || !IsElsewhere()) {
    redirect_login_.reset();
  }
}

// Whether a redirect has led to a server that the application didn't name. Its secrets are not for that one.
bool HttpClient::IsElsewhere() const {
  const bool only_became_secure = origin_.scheme == "http" && url_.IsSecure() && origin_.HasDefaultPort() &&
                                  url_.HasDefaultPort() && EqualsIgnoreCase(origin_.host, url_.host);
  return !url_.IsSameServer(origin_) && !only_became_secure;
}

HttpRoute HttpClient::ChooseRoute() const {
  HttpRoute route;
  route.scheme = url_.scheme;
  route.host = url_.host;
  route.port = url_.port;
  route.version = settings_.version;
  route.certificate = certificate_;
  const bool is_bypassed = (detects_proxy_ && SystemProxyBypassMatches(url_.host, url_.port, url_.scheme)) ||
                           ProxyExceptionListMatches(proxy_exceptions_, url_.host, url_.port, url_.scheme);
  if (settings_.proxy_server.empty() || is_bypassed) {
    if (tunnel_.IsUsed())
      route.firewall = std::to_string(static_cast<int>(tunnel_.type)) + tunnel_.Host() + ':' +
                       std::to_string(tunnel_.port) + '\n' + tunnel_.user + '\n' + tunnel_.password;
    return route;
  }
  route.proxy = WithoutBrackets(settings_.proxy_server);
  route.proxy_port = settings_.proxy_port;
  route.mode = proxy_mode_ == ProxyMode::kAutomatic && url_.IsSecure() ? ProxyMode::kTunnel : proxy_mode_;
  return route;
}

ConnectionLogins HttpClient::LoginsFor(const HttpRoute& route) const {
  ConnectionLogins logins;
  if (login_.IsConnections() && SendsAuthorization()) logins.server = Credentials();
  const bool is_logged_in = route.UsesPlainProxy() ? proxy_login_.IsConnections() : route.UsesTunnel();
  if (is_logged_in) logins.proxy = proxy_login_.credentials;
  return logins;
}

// One that was kept may have ended without a sign. Only who waits for the answer can ask again.
bool HttpClient::CanReuseConnection(const HttpRoute& route) const {
  const bool is_new = !was_used_;
  return IsConnected() && (is_new || waits_) && !is_spoilt_ && route == route_ &&
         (!http2_ || http2_->TakesRequests()) &&
         (connection_logins_ == ConnectionLogins{} || connection_logins_ == LoginsFor(route));
}

int HttpClient::PrepareConnection() {
  if (url_.host.empty()) return SetError(HttpError::kBadUrl, "No server specified in URL");
  const HttpRoute route = ChooseRoute();
  if (!route.UsesPlainProxy() && url_.scheme != "http" && url_.scheme != "https")
    return SetError(HttpError::kBadScheme, ("Specified URLScheme (" + url_.scheme + ") is invalid.").c_str());
  // A server may have ended the connection meanwhile.
  if (IsConnected() && was_used_ && waits_ && !WaitEvents(0)) return SocketResult::kWaitInterrupted;
  was_kept_ = was_used_ && CanReuseConnection(route);
  if (ShownLogLevel() >= 1) LogRequest(route);
  if (!CanReuseConnection(route))
    if (int error = OpenConnection(route)) return error;
  return 0;
}

int HttpClient::OpenConnection(const HttpRoute& route) {
  CloseConnection();
  is_spoilt_ = was_used_ = false;
  connection_logins_ = {};
  login_.holds_connection = proxy_login_.holds_connection = false;
  route_ = route;
  http2_.reset();
  const platform::LookUpLimit limit(GoesOnUntil(waits_ ? deadline_ : 0));
  int error = PointAt(route);
  if (error == 0) error = SetSslLineMode(route.UsesTls());
  if (tunnel_.IsUsed() && ShownLogLevel() >= 1)
    LogText(1, " via proxy server '" + tunnel_.Host() + ":" + std::to_string(tunnel_.port) +
                   "' with credentials '" + tunnel_.user + "\\" + std::string(tunnel_.password.size(), 'x') +
                   "' (" + AuthSchemeName(proxy_login_.scheme) + ")");
  if (error == 0) error = waits_ ? ConnectWithinDeadline() : Connect(true);
  if (error == 0) return 0;
  if (error != SocketResult::kWaitInterrupted && !limit.GoesOn()) error = EndTooLate();
  const std::string text = LastErrorText();
  CloseConnection();
  return SetError(error, text.c_str());
}

std::function<bool()> HttpClient::GoesOnUntil(uint64_t deadline) const {
  return [this, deadline] {
    return !interrupt_requested_ && (deadline == 0 || platform::GetTickCount64() <= deadline);
  };
}

// For what has failed only because it was cut short.
int HttpClient::EndTooLate() {
  return SetError(SocketResult::kWaitInterrupted, interrupt_requested_ ? "Interrupted." : "Timeout.");
}

int HttpClient::PointAt(const HttpRoute& route) {
  own_firewall_ = static_cast<const FirewallSettings&>(tunnel_);
  if (!route.proxy.empty()) tunnel_.Drop();
  if (route.UsesTunnel())
    if (int error = UseTunnel(route)) return error;
  const std::string& host = route.UsesPlainProxy() ? route.proxy : route.host;
  if (ip_version_ == IpVersion::kFour) use_ipv6_ = host.find(':') != host.npos;
  if (int error = SetRemoteHost(host.c_str())) return error;
  return SetRemotePort(route.UsesPlainProxy() ? route.proxy_port : route.port);
}

int HttpClient::UseTunnel(const HttpRoute& route) {
  constexpr std::pair<AuthScheme, FirewallType> kTypes[] = {
      {AuthScheme::kBasic, FirewallType::kHttp},
      {AuthScheme::kNone, FirewallType::kHttp},
      {AuthScheme::kDigest, FirewallType::kHttpDigest},
      {AuthScheme::kNtlm, FirewallType::kHttpNtlm},
      {AuthScheme::kNegotiate, FirewallType::kHttpNegotiate}};
  constexpr size_t kLongest = 255;
  for (const auto& [scheme, type] : kTypes) {
    if (scheme != proxy_login_.scheme) continue;
    tunnel_.type = type;
    tunnel_.port = static_cast<unsigned>(route.proxy_port);
    tunnel_.user = proxy_login_.credentials.user.substr(0, kLongest);
    tunnel_.password = proxy_login_.credentials.password.substr(0, kLongest);
    tunnel_.user_agent = settings_.user_agent;
    return tunnel_.SetHost(route.proxy);
  }
  return SetError(HttpError::kBadScheme, "Unknown proxy authentication scheme.");
}

// With AbsoluteTimeout a request has one deadline, however often it connects.
int HttpClient::ConnectWithinDeadline() {
  if (!absolute_timeout_ || deadline_ == 0) return GoOnConnecting();
  const uint64_t deadline = deadline_;
  const uint64_t now = platform::GetTickCount64();
  if (now >= deadline) return SetError(SocketResult::kWaitInterrupted, "Timeout.");
  const int timeout = std::exchange(timeout_, static_cast<int>(deadline - now));
  const int result = GoOnConnecting();
  timeout_ = timeout;
  deadline_ = deadline;
  return result;
}

void HttpClient::LogRequest(const HttpRoute& route) {
  LogText(2, std::string("HTTP Method: ") + Verb());
  LogText(2, "HTTP Version: " + settings_.version);
  std::string text = std::string("Sending Request: ") + Verb() + " (HTTP " + settings_.version + ") to " +
                     WithoutPassword(url_text_);
  if (!route.proxy.empty()) {
    text += " via proxy server '" + route.proxy + ":" + std::to_string(route.proxy_port) + "'";
    if (!proxy_login_.credentials.user.empty())
      text += " with credentials '" + proxy_login_.credentials.user + ":" +
              std::string(proxy_login_.credentials.password.size(), 'x') + "'";
    text += std::string(" (") + AuthSchemeName(proxy_login_.scheme) + ")";
  }
  LogText(1, text);
}

void HttpClient::CloseConnection() {
  if (IsOpen() && Connect(false) != 0) Close();  // what TLS still had to send is of no use
  RestoreFirewall();
}

// The way to this server is no other's: until the connection stands, it is in the place of the application's firewall.
void HttpClient::RestoreFirewall() {
  if (!own_firewall_) return;
  static_cast<FirewallSettings&>(tunnel_) = *own_firewall_;
  own_firewall_.reset();
}

}  // namespace tarn
