// HttpClient: the request line and the headers.

#include <algorithm>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"

namespace tarn {

namespace {

constexpr std::string_view kLineEnd = "\r\n";

void AddHeader(std::string* head, const char* name, const std::string& value) {
  if (!value.empty()) head->append(name).append(": ").append(value).append(kLineEnd);
}

// Without its end, however the line ends.
std::string_view TakeLine(std::string_view* text) {
  std::string_view line = text->substr(0, text->find('\n'));
  text->remove_prefix(std::min(line.size() + 1, text->size()));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

}  // namespace

const char* HttpClient::SentVerb() const {
  return OverridesMethod() ? "POST" : Verb();
}

// What stands between the verb and the version. A plain proxy has to be told the server, too.
std::string HttpClient::RequestTarget() const {
  const bool names_server = !route_.proxy.empty() && proxy_mode_ != ProxyMode::kTunnel;
  return names_server || settings_.uses_absolute_uri ? url_.Text() : url_.path;
}

// A login that takes several answers comes first, so that the body need not travel more than once.
bool HttpClient::WithholdsBody() const {
  // Where nobody waits for the answer, nobody would send the body after it.
  if (!settings_.posts_after_negotiate || sends_body_at_once_ || !waits_) return false;
  if (proxy_login_.scheme == AuthScheme::kNtlm && proxy_login_.round == 0 && !proxy_login_.holds_connection &&
      route_.UsesPlainProxy())
    return true;
  if (login_.round != 0 || login_.holds_connection || !SendsAuthorization()) return false;
  switch (login_.scheme) {
    case AuthScheme::kNtlm:
      return true;
    case AuthScheme::kNegotiate:
      return !has_kerberos_token_;
    case AuthScheme::kDigest:
      return login_.authorization.empty();
    default:
      return false;
  }
}

// Opens the body, and decides how its end will be told.
int HttpClient::MeasureBody() {
  withholds_body_ = WithholdsBody();
  sends_chunked_ = false;
  if (withholds_body_) return 0;
  if (int error = body_.Open()) return SetError(error, body_.ErrorText());
  if (settings_.compresses_request && !body_.IsEmpty())
    if (int error = body_.Compress()) return SetError(error, body_.ErrorText());
  const bool is_unmeasured = body_.Length() == RequestBody::kUnknownLength;
  if (is_unmeasured && settings_.version == "1.0")
    return SetError(HttpError::kFileFailed, "The length of the upload stream is not known.");
  sends_chunked_ = is_unmeasured || settings_.sends_chunked;
  return 0;
}

std::string HttpClient::BuildRequestHead() {
  std::string head = SentVerb();
  head.append(" ").append(RequestTarget()).append(" HTTP/").append(negotiated_version_).append(kLineEnd);
  if (OverridesMethod()) AddHeader(&head, "X-HTTP-Method-Override", Verb());
  return head.append(BuildHeaderBlock()).append(kLineEnd);
}

std::string HttpClient::BuildHeaderBlock() {
  std::string block;
  const std::string other_headers = OtherHeaders();
  const bool needs_host = !settings_.uses_absolute_uri || settings_.version != "1.0";
  if (needs_host && !other_headers.starts_with("Host:")) AddHeader(&block, "Host", url_.Authority());
  if (SendsAuthorization() && !login_.holds_connection)
    AddHeader(&block, "Authorization", login_.authorization);
  if (route_.UsesPlainProxy() && !proxy_login_.holds_connection)
    AddHeader(&block, "Proxy-Authorization", proxy_login_.authorization);
  AddHeader(&block, "Accept", request_.accept);
  // A part counts the bytes as they are sent, and could not be decoded without those before it.
  if (settings_.allows_compression && !settings_.accept_encoding.empty())
    AddHeader(&block, "Accept-Encoding", AskedRange().empty() ? settings_.accept_encoding : "identity");
  AddHeader(&block, "From", request_.from);
  AddHeader(&block, "User-Agent", settings_.user_agent);
  AddHeader(&block, "If-Modified-Since", request_.if_modified_since);
  AddHeader(&block, "Referer", request_.referer);
  AddHeader(&block, "Pragma", request_.pragma);
  if (!request_.range.empty()) AddHeader(&block, "Range", "bytes=" + request_.range);
  AddHeader(&block, "Cookie", request_.cookies.empty() ? cookies_.ValueFor(url_) : request_.cookies);
  request_.cookies.clear();
  if (!settings_.keeps_alive) AddHeader(&block, "Connection", "close");
  if (settings_.keeps_alive && settings_.version == "1.0") AddHeader(&block, "Connection", "Keep-Alive");
  block += other_headers;
  if (!HasBody()) return block;
  AddHeader(&block, "Content-Type", request_.content_type);
  if (withholds_body_) return block.append("Content-Length: 0\r\n");
  if (body_.IsCompressed()) AddHeader(&block, "Content-encoding", "gzip");
  if (sends_chunked_) return block.append("Transfer-Encoding: chunked\r\n");
  return block.append("Content-Length: ").append(std::to_string(body_.Length())).append(kLineEnd);
}

// The application's own lines, however they end, without those that are nobody else's business.
std::string HttpClient::OtherHeaders() const {
  const bool is_elsewhere = IsElsewhere();
  std::string kept;
  bool is_secret = false;
  for (std::string_view rest = request_.other_headers; !rest.empty();) {
    const std::string_view line = TakeLine(&rest);
    if (line.empty()) continue;  // it would end the head
    const bool continues = line.starts_with(' ') || line.starts_with('\t');
    if (!continues)
      is_secret = ListHas("Authorization,Cookie,Host", TrimSpaces(line.substr(0, line.find(':'))));
    if (!is_secret || !is_elsewhere) kept.append(line).append(kLineEnd);
  }
  return kept;
}

// "500-999", whichever way the application asks for a part of a file; empty for the whole.
std::string HttpClient::AskedRange() const {
  if (!request_.range.empty()) return request_.range;
  constexpr std::string_view kUnit = "bytes=";
  for (std::string_view rest = request_.other_headers; !rest.empty();) {
    const auto [name, value] = HttpSplitHeaderLine(TakeLine(&rest));
    const bool is_range =
        EqualsIgnoreCase(name, "Range") && EqualsIgnoreCase(value.substr(0, kUnit.size()), kUnit);
    if (is_range) return value.substr(kUnit.size());
  }
  return {};
}

}  // namespace tarn
