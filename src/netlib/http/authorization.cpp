// HttpClient: how it tells a server or a plain proxy who asks.

#include <algorithm>

#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/scan.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/kerberos/http_kerberos_client.h"

namespace tarn {

namespace {

bool IsStoredValue(AuthScheme scheme) {
  return scheme == AuthScheme::kProprietary || scheme == AuthScheme::kOAuth;
}

// The object identifier of Kerberos, 1.2.840.113554.1.2.2, somewhere in the token.
bool IsKerberosNegotiateToken(std::string_view token) {
  constexpr std::string_view kKerberos = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02";
  String bytes{token};
  return Base64Decode(bytes) == 0 && bytes.View().find(kKerberos) != std::string_view::npos;
}

int BuildBasic(const std::string& user, const std::string& password, std::string* value) {
  const std::string text = user + ":" + password;
  String encoded;
  if (int error = Base64Encode(encoded, text.data(), static_cast<int>(text.size()))) return error;
  *value = "Basic " + std::string(encoded.View());
  return 0;
}

// "Authorization: Basic ******", whoever has written the line.
std::string MaskLine(std::string_view line) {
  const size_t value = line.find(": ") + 2;
  const std::string_view name = line.substr(0, value - 2);
  const bool is_secret =
      EqualsIgnoreCase(name, "Authorization") || EqualsIgnoreCase(name, "Proxy-Authorization");
  if (value == 1 || !is_secret || value == line.size()) return std::string(line);
  std::string masked(line.substr(0, value));
  for (const char* scheme : {"Basic ", "Digest ", "NTLM ", "Negotiate "})
    if (line.substr(value).starts_with(scheme)) masked += scheme;
  return masked.append("******").append(line.ends_with("\r\n") ? "\r\n" : "");
}

}  // namespace

int HttpClient::SetAuthScheme(AuthScheme scheme) {
  challenge_.clear();
  if (scheme != auth_scheme_) {
    login_ = {};
    authorization_.clear();
  }
  auth_scheme_ = scheme;
  if (scheme == AuthScheme::kNtlm || scheme == AuthScheme::kNegotiate) settings_.keeps_alive = true;
  return 0;
}

int HttpClient::SetUser(std::string_view user) {
  login_.user = user;
  return OnLoginChanged();
}

int HttpClient::SetPassword(std::string_view password) {
  login_.password = password;
  return OnLoginChanged();
}

int HttpClient::OnLoginChanged() {
  challenge_.clear();
  const bool is_answered = auth_scheme_ == AuthScheme::kNtlm || auth_scheme_ == AuthScheme::kNegotiate;
  return is_answered ? 0 : BuildAuthorizationHeader(false);
}

void HttpClient::SetAuthorization(std::string_view value) {
  if (!IsStoredValue(auth_scheme_)) (void)SetAuthScheme(AuthScheme::kProprietary);
  authorization_ = value;
}

int HttpClient::SetProxyAuthScheme(AuthScheme scheme) {
  proxy_challenge_.clear();
  if (scheme != proxy_auth_scheme_) {
    proxy_authorization_.clear();
    if (scheme == AuthScheme::kNone) proxy_login_ = {};
  }
  proxy_auth_scheme_ = scheme;
  if (scheme == AuthScheme::kNtlm) settings_.keeps_alive = true;
  return 0;
}

// Where a redirect has led, only what the redirect itself brought along is sent, and never a value as the application
// gave it.
bool HttpClient::SendsAuthorization() const {
  if (!IsElsewhere()) return true;
  return !IsStoredValue(auth_scheme_) && redirect_login_ && !redirect_login_->IsEmpty();
}

int HttpClient::BuildAuthorizationHeader(bool log) {
  has_kerberos_token_ = false;
  if (IsStoredValue(auth_scheme_)) return 0;
  authorization_.clear();
  if (!SendsAuthorization()) return 0;
  const Login& login = CurrentLogin();
  const bool needs_login = auth_scheme_ != AuthScheme::kNtlm && auth_scheme_ != AuthScheme::kNegotiate;
  if (needs_login && login.IsEmpty()) {
    if (log) LogText(2, "Authorization: ");
    return 0;
  }
  if (log && auth_scheme_ <= AuthScheme::kNegotiate && auth_scheme_ != AuthScheme::kNone)
    LogText(2, std::string("AuthScheme: ") + AuthSchemeName(auth_scheme_));
  int error = 0;
  if (auth_scheme_ == AuthScheme::kBasic)
    error = BuildBasic(login.user, login.password, &authorization_);
  else if (auth_scheme_ == AuthScheme::kDigest)
    error = BuildDigest(digest_, login, true, &authorization_);
  else if (auth_scheme_ == AuthScheme::kNtlm)
    error = BuildToken("NTLM", url_.host, login, challenge_, log, &authorization_);
  else if (auth_scheme_ == AuthScheme::kNegotiate)
    error = BuildNegotiate(login, log);
  if (error != 0) return error;
  if (log) LogText(2, MaskAuthorizationHeader("Authorization: " + authorization_));
  return 0;
}

int HttpClient::BuildDigest(DigestAuth& digest, const Login& login, bool with_algorithm, std::string* value) {
  digest.user = login.user;
  digest.password = login.password;
  digest.SetRequest(SentVerb(), RequestTarget(), body_.data);
  if (digest.BuildAuthorization(value, with_algorithm) == 0) return 0;
  return SetError(HttpError::kFailed, digest.ErrorText().c_str());
}

int HttpClient::BuildToken(const char* scheme, const std::string& target, const Login& login,
                           const std::string& challenge, bool log, std::string* value) {
  TokenSource* tokens = Tokens();
  if (tokens == nullptr)
    return SetError(HttpError::kFailed, (std::string(scheme) + " authentication is not available.").c_str());
  if (challenge.empty())
    if (int error = tokens->SetCredentials(scheme, login.user.c_str(), login.password.c_str())) return error;
  std::string token;
  if (int error = tokens->GetToken(scheme, target.c_str(), challenge.c_str(), &token)) return error;
  *value = std::string(scheme) + ' ' + token;
  if (log) LogText(2, tokens->StatusText());
  return 0;
}

int HttpClient::BuildNegotiate(const Login& login, bool log) {
  const std::string& own_target = security_settings_.kerberos_spn;
  const std::string target = own_target.empty() ? "HTTP/" + url_.host : own_target;
  const bool is_own = settings_.uses_internal_kerberos != 0 || (kerberos_ && Kerberos().HasKeytabFile());
  const int error = is_own ? BuildKerberosToken(target, login)
                           : BuildToken("Negotiate", target, login, challenge_, log, &authorization_);
  if (error != 0) return error;
  constexpr size_t kSchemeSize = sizeof "Negotiate";
  has_kerberos_token_ = IsKerberosNegotiateToken(std::string_view(authorization_).substr(kSchemeSize));
  return 0;
}

int HttpClient::AuthenticateToProxy(bool log) {
  if (proxy_auth_scheme_ == AuthScheme::kProprietary) return 0;
  proxy_authorization_.clear();
  if (settings_.proxy_server.empty()) return 0;
  if (proxy_auth_scheme_ == AuthScheme::kBasic && proxy_login_.IsEmpty()) return 0;
  LogText(2, std::string("Proxy AuthScheme: ") + AuthSchemeName(proxy_auth_scheme_));
  int error = 0;
  if (proxy_auth_scheme_ == AuthScheme::kBasic)
    error = BuildBasic(proxy_login_.user, proxy_login_.password, &proxy_authorization_);
  else if (proxy_auth_scheme_ == AuthScheme::kDigest)
    error = BuildDigest(proxy_digest_, proxy_login_, false, &proxy_authorization_);
  else if (proxy_auth_scheme_ == AuthScheme::kNegotiate)
    error = BuildToken("Negotiate", "HTTP/" + settings_.proxy_server, proxy_login_, proxy_challenge_, log,
                       &proxy_authorization_);
  else if (proxy_auth_scheme_ == AuthScheme::kNtlm)
    error = BuildToken("NTLM", settings_.proxy_server, proxy_login_, proxy_challenge_, log,
                       &proxy_authorization_);
  if (error != 0 || !log) return error;
  LogText(2, MaskAuthorizationHeader("Authorization: " + proxy_authorization_));
  LogText(2, "Authenticating to Proxy: Server '" + settings_.proxy_server + "' on port " +
                 std::to_string(settings_.proxy_port) + " with AuthScheme " +
                 AuthSchemeName(proxy_auth_scheme_) + ". User:'" + proxy_login_.user + "', Password:'" +
                 std::string(proxy_login_.password.size(), 'x') + "'");
  return 0;
}

std::string HttpClient::MaskAuthorizationHeader(std::string_view text) const {
  if (!MasksSensitiveData()) return std::string(text);
  std::string masked;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, std::min(text.find("\r\n"), text.size() - 2) + 2);
    text.remove_prefix(line.size());
    masked += MaskLine(line);
  }
  return masked;
}

}  // namespace tarn
