// HttpClient: how it tells a server or a plain proxy who asks.

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/kerberos/http_kerberos_client.h"

namespace tarn {

namespace {

// The object identifier of Kerberos, 1.2.840.113554.1.2.2, somewhere in the token.
bool IsKerberosNegotiateToken(std::string_view token) {
  // These are the content bytes of the identifier in DER. The first two numbers share one byte (1
  // * 40 + 2 = 0x2A), larger ones take seven bits a byte: 840 is 86 48, as 6 * 128 + 72.
  constexpr std::string_view kKerberos = "\x2A\x86\x48\x86\xF7\x12\x01\x02\x02";
  String bytes{token};
  return Base64Decode(bytes) == 0 && bytes.View().find(kKerberos) != std::string_view::npos;
}

// What a line tells of who asks, whoever has written it; empty in any other. The scheme's name is no secret.
std::string_view SecretIn(std::string_view line) {
  // Without a colon the whole line is taken for the name, and the value further down comes out
  // empty.
  const size_t colon = std::min(line.find(':'), line.size());
  const std::string_view name = TrimSpaces(line.substr(0, colon));
  if (!EqualsIgnoreCase(name, "Authorization") && !EqualsIgnoreCase(name, "Proxy-Authorization")) return {};
  line = line.substr(0, line.find_last_not_of(" \t\r\n") + 1);
  line.remove_prefix(std::min(line.find_first_not_of(" \t", colon + 1), line.size()));
  // Only the value after a listed scheme is returned, so the scheme stays readable; under any
  // other scheme the whole value counts. "Authorization: Basic dTpw" gives "dTpw", "Authorization:
  // Bearer x" gives "Bearer x". The result points into the caller's text, which
  // MaskAuthorizationHeader needs to find its place.
  for (std::string_view scheme : {"Basic ", "Digest ", "NTLM ", "Negotiate "})
    if (line.starts_with(scheme)) return line.substr(scheme.size());
  return line;
}

}  // namespace

// Choosing the same scheme again drops only the challenge; another scheme also takes the
// credentials and the finished value with it, so the scheme has to be set before user and
// password. No header is built here.
int HttpClient::SetAuthScheme(AuthScheme scheme) {
  login_.challenge.clear();
  if (scheme != login_.scheme) {
    login_.credentials = {};
    login_.authorization.clear();
  }
  login_.scheme = scheme;
  // Keep-alive is only ever switched on here: going back to another scheme doesn't switch it off
  // again.
  if (login_.IsConnections()) settings_.keeps_alive = true;
  return 0;
}

int HttpClient::SetUser(std::string_view user) {
  login_.credentials.user = user;
  return OnLoginChanged();
}

int HttpClient::SetPassword(std::string_view password) {
  login_.credentials.password = password;
  return OnLoginChanged();
}

// Unless the login belongs to its connection, the value is rebuilt at once, so setting user and
// then password builds it twice and the second result stands. For a connection's login is_outdated
// stays set until BuildAuthorizationHeader next runs.
int HttpClient::OnLoginChanged() {
  has_login_of_url_ = false;
  login_.challenge.clear();
  login_.is_outdated = true;
  return login_.IsConnections() ? 0 : BuildAuthorizationHeader(false);
}

void HttpClient::SetAuthorization(std::string_view value) {
  // The scheme has to change first: SetAuthScheme clears the value when it changes the scheme, and
  // would wipe one stored before.
  if (!login_.IsApplications()) (void)SetAuthScheme(AuthScheme::kProprietary);
  login_.authorization = value;
}

// Before each request, which may be the last one's URL again: the login of that one is over.
int HttpClient::RenewLogins() {
  for (HttpLogin* login : {&login_, &proxy_login_})
    if (login->scheme == AuthScheme::kDigest) login->round = 0;  // servers change their nonces now and then
  // The proxy's used-up value is only removed, while the server's is built anew at the end.
  // Clearing it here also lets the Basic check below make a fresh one.
  if (proxy_login_.IsUsedUp()) {
    proxy_login_.ForgetChallenges(false);
    proxy_login_.authorization.clear();
    proxy_login_.is_outdated = false;
  }
  // A refusal has taken away what was sent, but nobody has taken back the password.
  if (proxy_login_.scheme == AuthScheme::kBasic && proxy_login_.authorization.empty())
    if (int error = AuthenticateToProxy(false)) return error;
  if (login_.scheme == AuthScheme::kBasic && login_.authorization.empty())
    return BuildAuthorizationHeader(false);
  // A login that isn't used up keeps its value as it is; past this point the old challenges must
  // go first, or the new value would be built as an answer to them.
  if (!login_.IsUsedUp()) return 0;
  login_.ForgetChallenges(false);
  return BuildAuthorizationHeader(true);
}

// A token is made when a request needs one: half a login would be a failed one.
int HttpClient::OnProxyLoginChanged() {
  if (!proxy_login_.IsConnections()) return AuthenticateToProxy(false);
  proxy_login_.challenge.clear();
  proxy_login_.authorization.clear();
  return 0;
}

// Unlike the server's login, this one keeps its credentials when the scheme changes: going from
// Basic to NTLM needs no new password. Only kNone drops them.
int HttpClient::SetProxyAuthScheme(AuthScheme scheme) {
  proxy_login_.challenge.clear();
  if (scheme != proxy_login_.scheme) {
    proxy_login_.authorization.clear();
    if (scheme == AuthScheme::kNone) proxy_login_.credentials = {};
  }
  proxy_login_.scheme = scheme;
  if (proxy_login_.IsConnections()) settings_.keeps_alive = true;
  return 0;
}

// Where a redirect has led, only what the redirect itself brought along is sent, and never a value as the application
// gave it.
bool HttpClient::SendsAuthorization() const {
  if (!IsElsewhere()) return true;
  return !login_.IsApplications() && redirect_login_ && !redirect_login_->IsEmpty();
}

// Builds login_.authorization afresh for the current scheme. The flags are reset first, so that
// they speak of this value alone. The order of the early returns matters: a value of the
// application's is left before the clearing, whereas one that may not be sent after a redirect is
// cleared and stays empty.
int HttpClient::BuildAuthorizationHeader(bool log) {
  has_kerberos_token_ = login_.answers_challenge = login_.is_outdated = false;
  if (login_.IsApplications()) return 0;
  login_.authorization.clear();
  if (!SendsAuthorization()) return 0;
  // Empty credentials end the work only for logins that aren't a connection's; the token schemes
  // go on and hand them to the token source as they are.
  if (!login_.IsConnections() && Credentials().IsEmpty()) {
    if (log) LogText(2, "Authorization: ");
    return 0;
  }
  if (log) LogText(2, std::string("AuthScheme: ") + AuthSchemeName(login_.scheme));
  int error = 0;
  if (login_.scheme == AuthScheme::kBasic)
    error = BuildBasic(login_, Credentials());
  else if (login_.scheme == AuthScheme::kDigest)
    error = BuildDigest(login_, Credentials(), true);
  else if (login_.scheme == AuthScheme::kNtlm)
    error = BuildToken(login_, Credentials(), url_.host, log);
  else if (login_.scheme == AuthScheme::kNegotiate)
    error = BuildNegotiate(log);
  // The field name is put in front because SecretIn recognises a line by it; the bare value would
  // be logged unmasked.
  if (error == 0 && log) LogText(2, MaskAuthorizationHeader("Authorization: " + login_.authorization));
  return error;
}

// User "u" with password "p" gives "u:p" and so "Basic dTpw". On an error the old value stays as
// the caller left it.
int HttpClient::BuildBasic(HttpLogin& login, const HttpCredentials& credentials) {
  const std::string text = credentials.user + ":" + credentials.password;
  String encoded;
  if (int error = Base64Encode(encoded, text.data(), static_cast<int>(text.size()))) return error;
  login.authorization = "Basic " + std::string(encoded.View());
  return 0;
}

// Verb, target and body go into the calculation, so the value fits this one request and has to be
// built again for another. The server's header names the algorithm, the proxy's doesn't.
int HttpClient::BuildDigest(HttpLogin& login, const HttpCredentials& credentials, bool with_algorithm) {
  DigestAuth& digest = login.digest;
  digest.user = credentials.user;
  digest.password = credentials.password;
  digest.SetRequest(SentVerb(), RequestTarget(), body_.data);
  if (digest.BuildAuthorization(&login.authorization, with_algorithm) == 0) return 0;
  return SetError(HttpError::kFailed, digest.ErrorText().c_str());
}

// Makes one step of a login that may take several. With no challenge it begins: the credentials
// are handed over and the first token is made. With a challenge it goes on with the same token
// source, and answers_challenge records that this value is a reply.
int HttpClient::BuildToken(HttpLogin& login, const HttpCredentials& credentials, const std::string& target,
                           bool log) {
  const char* scheme = AuthSchemeName(login.scheme);
  // A proxy's login and the server's go on at the same time.
  const bool is_server = &login == &login_;
  // Made at first use and kept, because the later steps must meet the source that began the login.
  if (is_server && server_tokens_ == nullptr) server_tokens_ = MakeTokens();
  TokenSource& tokens = is_server ? *server_tokens_ : *Tokens();
  if (login.challenge.empty())
    if (int error = tokens.SetCredentials(scheme, credentials.user.c_str(), credentials.password.c_str()))
      return error;
  std::string token;
  if (int error = tokens.GetToken(scheme, target.c_str(), login.challenge.c_str(), &token)) return error;
  login.authorization = std::string(scheme) + ' ' + token;
  login.answers_challenge = !login.challenge.empty();
  if (log) LogText(2, tokens.StatusText());
  return 0;
}

int HttpClient::BuildNegotiate(bool log) {
  const std::string& own_target = security_settings_.kerberos_spn;  // the first server's
  // For a redirect's server the name is formed from its host: "a.example" gives "HTTP/a.example".
  const std::string target = own_target.empty() || IsElsewhere() ? "HTTP/" + url_.host : own_target;
  // kerberos_ is tested before Kerberos() is called, so the keytab is only asked about where a
  // client already exists.
  const bool is_own = settings_.uses_internal_kerberos != 0 || (kerberos_ && Kerberos().HasKeytabFile());
  const int error = is_own ? BuildKerberosToken(target) : BuildToken(login_, Credentials(), target, log);
  if (error != 0) return error;
  // This is ten: nine letters and the terminating null, which stands in for the space before the
  // token. Both builders must leave at least that much in the value, as substr throws when it
  // starts beyond the end.
  constexpr size_t kSchemeSize = sizeof "Negotiate";
  has_kerberos_token_ = IsKerberosNegotiateToken(std::string_view(login_.authorization).substr(kSchemeSize));
  return 0;
}

// The proxy's counterpart of BuildAuthorizationHeader, called with log off when only the value is
// wanted. An application's own value is left before the clearing and survives. Empty credentials
// stop Basic only. The scheme is logged in either case, the rest on request.
int HttpClient::AuthenticateToProxy(bool log) {
  HttpLogin& login = proxy_login_;
  if (login.scheme == AuthScheme::kProprietary) return 0;
  login.authorization.clear();
  if (settings_.proxy_server.empty()) return 0;
  if (login.scheme == AuthScheme::kBasic && login.credentials.IsEmpty()) return 0;
  LogText(2, std::string("Proxy AuthScheme: ") + AuthSchemeName(login.scheme));
  int error = 0;
  if (login.scheme == AuthScheme::kBasic)
    error = BuildBasic(login, login.credentials);
  else if (login.scheme == AuthScheme::kDigest)
    error = BuildDigest(login, login.credentials, false);
  else if (login.scheme == AuthScheme::kNtlm)
    error = BuildToken(login, login.credentials, settings_.proxy_server, log);
  else if (login.scheme == AuthScheme::kNegotiate)
    error = BuildToken(login, login.credentials, "HTTP/" + settings_.proxy_server, log);
  if (error != 0 || !log) return error;
  LogText(2, MaskAuthorizationHeader("Authorization: " + login.authorization));
  LogText(2, "Authenticating to Proxy: Server '" + settings_.proxy_server + "' on port " +
                 std::to_string(settings_.proxy_port) + " with AuthScheme " + AuthSchemeName(login.scheme) +
                 ". User:'" + login.credentials.user + "', Password:'" +
                 std::string(login.credentials.password.size(), 'x') + "'");
  return 0;
}

std::vector<ByteView> HttpClient::SecretsIn(std::string_view head) const {
  std::vector<ByteView> secrets;
  // Goes line by line, adding one for the line feed; the minimum covers a last line without it.
  // With masking switched off the list is empty. The views point into head, which must outlive
  // them.
  while (!head.empty() && MasksSensitiveData()) {
    const std::string_view line = head.substr(0, head.find('\n'));
    head.remove_prefix(std::min(line.size() + 1, head.size()));
    if (const std::string_view secret = SecretIn(line); !secret.empty()) secrets.push_back(BytesOf(secret));
  }
  return secrets;
}

std::string HttpClient::MaskAuthorizationHeader(std::string_view text) const {
  std::string masked;
  // Secrets come in the order of the text, and each start is measured from what is left of it. In
  // "Authorization: Basic dTpw" the start is 21, giving "Authorization: Basic ******"; the stars
  // are six whatever the length.
  for (ByteView secret : SecretsIn(text)) {
    const auto start = static_cast<size_t>(TextOf(secret).data() - text.data());
    masked.append(text.substr(0, start)).append("******");
    text.remove_prefix(start + secret.size());
  }
  return masked.append(text);
}

}  // namespace tarn
