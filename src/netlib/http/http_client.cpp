// HttpClient: one request from its begin to its end, with all that it is repeated for.

#include "netlib/http/http_client.h"

#include <utility>

#include "netlib/base/process_settings.h"
#include "netlib/http/errors.h"
#include "netlib/http/kerberos_login.h"
#include "netlib/http/wininet_thread.h"

namespace tarn {

namespace {

constexpr int kTimeoutSeconds = 60;
constexpr int kReceiveBlock = 16384;

}  // namespace

HttpClient::HttpClient() {
  SetTimeout(kTimeoutSeconds);
  if (SetMaxLineLength(kReceiveBlock) != 0) throw std::bad_alloc();
  SetEol("");  // data come as they are
  SetTcpNoDelay(true);
  SetRemotePort(url_.port);
  single_line_mode_ = true;
}

HttpClient::~HttpClient() {
  awaits_response_ = false;
  body_.Close();
}

const char* HttpClient::Verb() const {
  if (!verb_.empty()) return verb_.c_str();
  static constexpr const char* kVerbs[] = {"", "GET", "POST", "HEAD", "", "PUT", "DELETE", "PATCH"};
  return kVerbs[method_];
}

void HttpClient::LogText(int level, const std::string& text, const char* type) {
  LogAt(level, text.c_str(), type);
}

int HttpClient::DoRequest(int method) {
  if (method == kInterrupt) {
    if (!is_busy_) return 0;
    aborts_ = true;
    Interrupt();
    return 0;
  }
  if (is_busy_) return SetError(HttpError::kBusy, "Busy performing current action.");
  if (ShownLogLevel() >= 2) LogText(2, "URL: " + WithoutPassword(url_text_));
  LogText(3, ProcessSettings::use_fips_compliant_api ? "UseFIPSCompliantAPI: True"
                                                     : "UseFIPSCompliantAPI: False");
  if (method == kReset) return ResetRequest();
  if (method < kGet || method > kPatch) return 0;
  ClearLastError();
  aborts_ = interrupt_requested_ = false;
  single_line_mode_ = false;
  body_.closes_stream = sink_.closes_stream = closes_stream_after_transfer_;
  method_ = method;
  waits_ = timeout_ >= 0;
  is_busy_ = true;
  ArmTimeout();
  const int result = settings_.uses_wininet ? RunWinInetRequest() : RunRequest();
  is_busy_ = false;
  return result;
}

int HttpClient::SetRequestUrlAndGet(std::string_view url) {
  if (int error = SetUrl(url)) return error;
  return DoRequest(kGet);
}

int HttpClient::SetRequestUrlAndPost(std::string_view url) {
  if (int error = SetUrl(url)) return error;
  return DoRequest(kPost);
}

int HttpClient::RunRequest() {
  int result = 0;
  renews_logins_ = true;
  has_logged_in_anew_ = false;
  for (bool repeats = true; repeats;) {
    repeats = false;
    BeginResponse();
    result = Exchange();
    renews_logins_ = false;
    result = ProcessResponse(result, &repeats);
  }
  return FinishRequest(result);
}

int HttpClient::Exchange() {
  if (int error = ValidateHttpVersion()) return error;
  const std::string cookies = request_.cookies;
  asks_again_ = false;
  const int result = SendOnce();
  if (result == SocketResult::kWaitInterrupted || !MayAskAgain()) return result;
  CloseConnection();
  BeginResponse();
  asks_again_ = true;
  request_.cookies = cookies;
  return SendOnce();
}

// Whether nobody has to know that the connection brought no answer. Servers end idle ones at any moment.
bool HttpClient::MayAskAgain() {
  if (!waits_ || asks_again_ || has_answer_begun_) return false;
  if (was_kept_ && (method_ == kGet || method_ == kHead)) return true;
  return http2_ && http2_->WasRefused() && CanRepeatBody();
}

int HttpClient::ValidateHttpVersion() {
  for (const char* version : {"1.0", "1.1", "2.0"})
    if (settings_.version == version) return 0;
  return SetError(HttpError::kBadVersion,
                  "Invalid HTTP version. Please use a supported HTTP version (1.0, 1.1, 2.0).");
}

int HttpClient::SendOnce() {
  negotiated_version_ = settings_.version;
  if (int error = PrepareConnection()) return error;
  if (!IsConnected()) return 0;  // OnConnected goes on
  if (settings_.version == "2.0" && !http2_)
    if (int error = FallBackFromHttp2()) return error;
  if (renews_logins_)
    if (int error = RenewLogins()) return error;
  if (login_.scheme == AuthScheme::kDigest)
    if (int error = BuildAuthorizationHeader(true)) return error;
  const bool lacks_token =
      proxy_login_.IsConnections() && !proxy_login_.holds_connection && proxy_login_.authorization.empty();
  if (proxy_login_.scheme == AuthScheme::kDigest || (lacks_token && route_.UsesPlainProxy()))
    if (int error = AuthenticateToProxy(true)) return error;
  if (HasBody())
    if (int error = MeasureBody()) return error;
  if (ShownLogLevel() >= 3) LogText(3, "Remote Host IP: " + GetRemoteAddress());
  http2_ ? SendHttp2Head() : SendHead();
  connection_logins_ = LoginsFor(route_);
  was_used_ = awaits_response_ = true;
  if (!AcceptsData()) AcceptData(true);
  int error = SendBody();
  if (error == 0) error = SendRequestLoop();
  if (http2_) EndHttp2Request();
  return error;
}

int HttpClient::FinishRequest(int result) {
  const std::string text = result == 0 ? "" : LastErrorText();
  if (!waits_ && result == 0) return 0;  // it only begins
  body_.Close();
  if (result != 0 && !has_response_ended_) {
    awaits_response_ = false;
    (void)sink_.Close();
    CloseConnection();
  }
  if (IsConnected() && response_.EndsConnection()) {
    LogText(1, "Received header 'Connection: close', waiting for the connection to close.");
    CloseConnection();
  }
  DeliverQueuedEvents();
  if (result == 0) {
    ClearLastError();
    return 0;
  }
  SetError(result, text.c_str());
  if (text.empty()) FormatNetworkError(result);
  return result;
}

// While the object polls, nothing is ever queued.
void HttpClient::DeliverQueuedEvents() {
  constexpr int kMostRounds = 100;
  for (int i = 0; i < kMostRounds && UsesWindowsMessages() && IsOpen(); ++i)
    if (!WaitEvents(0)) return;
}

int HttpClient::ResetRequest() {
  wininet_.reset();
  url_text_.clear();
  url_ = origin_ = {};
  request_ = {};
  body_.Clear();
  sink_.text.clear();
  cookies_.Clear();
  response_ = {};
  decoder_.Start(ContentDecoder::Coding::kNone);
  redirect_login_.reset();
  for (HttpLogin* login : {&login_, &proxy_login_}) {
    login->credentials = {};
    login->authorization.clear();
    login->ForgetChallenges(true);
  }
  settings_.gets_on_302 = settings_.reuses_digest = false;
  return 0;
}

int HttpClient::OnConnected(int code) {
  RestoreFirewall();
  if (code == 0) BeginHttp2();
  const int result = TransferClient::OnConnected(code);
  if (code != 0 || waits_) return result;
  // Nobody waits for this connection: the request goes out now, within a time of its own.
  constexpr int kMilliseconds = 10'000;
  const int timeout = std::exchange(timeout_, kMilliseconds);
  ArmTimeout();
  const int error = SendOnce();
  if (error != 0) OnError(error, LastErrorText());
  timeout_ = timeout;
  return result;
}

}  // namespace tarn
