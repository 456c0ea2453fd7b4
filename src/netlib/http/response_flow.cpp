// HttpClient: what follows from an answer: the result, or the request once more with a login or at another place.

#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "platform/sockets/sockets.h"

namespace tarn {

namespace {

struct Status {
  enum : int {
    kFound = 302,
    kSeeOther = 303,
    kNotModified = 304,
    kUseProxy = 305,
    kUnauthorized = 401,
    kProxy = 407
  };
};

bool IsLoginInRounds(AuthScheme scheme) {
  return scheme == AuthScheme::kDigest || scheme == AuthScheme::kNtlm || scheme == AuthScheme::kNegotiate;
}

}  // namespace

int HttpClient::ProcessResponse(int result, bool* repeats) {
  if (result == SocketResult::kWaitInterrupted || aborts_) return SocketResult::kWaitInterrupted;
  if (result != 0 && (!response_.has_head || response_.IsSuccess())) return result;
  if (has_response_ended_ && response_.status_line.empty())
    return SetError(platform::SocketError::kNotConnected, "Connection closed.");
  if (response_.status_line.empty()) return 0;
  LogText(2, "Transfer Complete");
  if (ShownLogLevel() >= 1)
    LogText(1, "Response: " + response_.status_line + ", " + std::to_string(response_.received) +
                   " Bytes Transferred");
  if (response_.IsSuccess()) return SendWithheldBody(repeats);

  const std::string text = StatusErrorText();
  if (response_.status == Status::kUnauthorized) {
    if (!IsLoginInRounds(auth_scheme_) || !SendsAuthorization())
      return SetError(HttpError::kFailed, text.c_str());
    if (int error = NextRound(&round_, HttpError::kFailed, text)) return error;
    if (auth_scheme_ != AuthScheme::kDigest)
      if (int error = BuildAuthorizationHeader(true)) return error;
    *repeats = true;
    return 0;
  }
  if (response_.status == Status::kProxy && IsLoginInRounds(proxy_auth_scheme_)) {
    if (int error = NextRound(&proxy_round_, HttpError::kProxyFailed, text)) return error;
    if (proxy_auth_scheme_ != AuthScheme::kDigest)
      if (int error = AuthenticateToProxy(true)) return error;
    *repeats = true;
    return 0;
  }
  return FollowRedirect(text, repeats);
}

std::string HttpClient::StatusErrorText() const {
  std::string text = response_.status == Status::kProxy ? "Proxy error: " : "";
  text += "HTTP protocol error. " + std::to_string(response_.status) + " " + response_.reason;
  if (!text.ends_with('.')) text += '.';
  return text;
}

// A login that nobody asked for has left the server with an empty body.
int HttpClient::SendWithheldBody(bool* repeats) {
  if (!HasBody() || !withholds_body_ || body_.IsEmpty()) return 0;
  *repeats = sends_body_at_once_ = true;
  return 0;
}

int HttpClient::NextRound(int* round, int code, const std::string& text) {
  if (*round > 0) {
    *round = 0;
    return SetError(code, text.c_str());
  }
  ++*round;
  return CanRepeatBody() ? 0 : SetError(code, text.c_str());
}

bool HttpClient::CanRepeatBody() {
  return !HasBody() || body_.Rewind();
}

int HttpClient::FollowRedirect(const std::string& text, bool* repeats) {
  constexpr int kAlways = 1;
  const int status = response_.status;
  const bool is_redirect =
      status >= 300 && status < 400 && status != Status::kNotModified && status != Status::kUseProxy;
  const bool is_usual = method_ == kGet || method_ == kPost || method_ == kHead || method_ == kPatch;
  const bool follows = settings_.follow_redirects == kAlways || (settings_.follow_redirects != 0 && is_usual);
  if (!is_redirect || !follows) return SetError(HttpError::kFailed, text.c_str());
  if (response_.location.empty())
    return SetError(HttpError::kFailed,
                    "HTTP protocol error. Expected header 'redirectlocation' was not found.");

  const std::string location = response_.location;
  HttpUrl target = url_;
  if (ReadUrl(location, true, &target) != 0) return SetError(HttpError::kBadUrl, "Invalid URL.");
  bool accepts = settings_.follow_redirects == kAlways || target.scheme == url_.scheme;
  FireRedirect(location, &accepts);
  if (!accepts) return SetError(HttpError::kFailed, text.c_str());
  const bool becomes_get =
      (status == Status::kSeeOther && method_ != kHead) ||
      (status == Status::kFound && settings_.gets_on_302 && (method_ == kPost || method_ == kPatch));
  if (becomes_get) {
    if (HasBody()) body_.DropStream();
    method_ = kGet;
    verb_.clear();
  } else if (!CanRepeatBody()) {
    return SetError(HttpError::kFailed, text.c_str());
  }
  if (int error = SetUrlOrLocation(location, true)) return error;
  *repeats = true;
  return 0;
}

}  // namespace tarn
