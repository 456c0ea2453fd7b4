// HttpClient: what follows from an answer: the result, or the request once more with a login or at another place.

#include <utility>

#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "platform/sockets/sockets.h"

namespace tarn {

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
  NoteLogins();
  if (AwaitsBody()) {
    *repeats = sends_body_at_once_ = true;
    return 0;
  }
  if (response_.IsSuccess()) return 0;

  const std::string text = StatusErrorText();
  if (response_.status == HttpStatus::kUnauthorized && login_.AnswersChallenges() && SendsAuthorization())
    return AnswerChallenge(login_, HttpError::kFailed, text, repeats);
  if (response_.status == HttpStatus::kProxyUnauthorized && proxy_login_.AnswersChallenges())
    return AnswerChallenge(proxy_login_, HttpError::kProxyFailed, text, repeats);
  return FollowRedirect(text, repeats);
}

std::string HttpClient::StatusErrorText() const {
  std::string text = response_.status == HttpStatus::kProxyUnauthorized ? "Proxy error: " : "";
  text += "HTTP protocol error. " + std::to_string(response_.status) + " " + response_.reason;
  if (!text.ends_with('.')) text += '.';
  return text;
}

// A login that nobody asked for has left the server with an empty body: whatever it says to that is no answer.
bool HttpClient::AwaitsBody() const {
  const bool asks_for_login =
      response_.status == HttpStatus::kUnauthorized || response_.status == HttpStatus::kProxyUnauthorized;
  return HasBody() && withholds_body_ && !body_.IsEmpty() && !asks_for_login;
}

// A login in several steps is the connection's.
void HttpClient::NoteLogins() {
  const bool passed_proxy = response_.status != HttpStatus::kProxyUnauthorized;
  const bool passed_server = passed_proxy && response_.status != HttpStatus::kUnauthorized;
  if (passed_proxy && proxy_login_.answers_challenge) proxy_login_.holds_connection = true;
  if (passed_server && login_.answers_challenge) login_.holds_connection = true;
}

int HttpClient::AnswerChallenge(HttpLogin& login, int code, const std::string& text, bool* repeats) {
  if (login.holds_connection) return LogInAnew(code, text, repeats);
  const bool was_refused = login.round > 0;
  login.round = was_refused ? 0 : 1;
  if (was_refused && login.IsConnections()) CloseConnection();  // half a login is of no use
  if (was_refused || !CanRepeatBody()) return SetError(code, text.c_str());
  *repeats = true;
  if (login.scheme == AuthScheme::kDigest) return 0;  // the answer depends on the request
  const int error = &login == &login_ ? BuildAuthorizationHeader(true) : AuthenticateToProxy(true);
  *repeats = error == 0;
  return error;
}

// The connection was logged in, and isn't any more. Where that happens again, no login lasts.
int HttpClient::LogInAnew(int code, const std::string& text, bool* repeats) {
  CloseConnection();
  if (std::exchange(has_logged_in_anew_, true) || !CanRepeatBody()) return SetError(code, text.c_str());
  login_.is_outdated = proxy_login_.is_outdated = true;
  *repeats = renews_logins_ = true;
  return 0;
}

bool HttpClient::CanRepeatBody() {
  return !HasBody() || body_.Rewind();
}

int HttpClient::FollowRedirect(const std::string& text, bool* repeats) {
  constexpr int kAlways = 1;
  const int status = response_.status;
  const bool is_redirect =
      status >= 300 && status < 400 && status != HttpStatus::kNotModified && status != HttpStatus::kUseProxy;
  const bool is_usual = method_ == kGet || method_ == kPost || method_ == kHead || method_ == kPatch;
  const bool follows = settings_.follow_redirects == kAlways || (settings_.follow_redirects != 0 && is_usual);
  if (!is_redirect || !follows) return SetError(HttpError::kFailed, text.c_str());
  if (response_.location.empty())
    return SetError(HttpError::kFailed,
                    "HTTP protocol error. Expected header 'redirectlocation' was not found.");

  const std::string location = response_.location;
  HttpUrl target = url_;
  if (ReadUrl(location, true, &target) != 0) return SetError(HttpError::kBadUrl, "Invalid URL.");
  if (int error = LimitRedirects(location)) return error;
  bool accepts = settings_.follow_redirects == kAlways || target.scheme == url_.scheme;
  FireRedirect(location, &accepts);
  if (!accepts) return SetError(HttpError::kFailed, text.c_str());
  const bool becomes_get =
      (status == HttpStatus::kSeeOther && method_ != kHead) ||
      (status == HttpStatus::kFound && settings_.gets_on_302 && (method_ == kPost || method_ == kPatch));
  if (becomes_get) {
    if (HasBody()) body_.DropStream();
    method_ = kGet;
    verb_.clear();
  } else if (!CanRepeatBody()) {
    return SetError(HttpError::kFailed, text.c_str());
  }
  if (int error = SetUrlOrLocation(location, true)) return error;
  has_logged_in_anew_ = false;  // some servers want a login for each request
  *repeats = true;
  return 0;
}

}  // namespace tarn
