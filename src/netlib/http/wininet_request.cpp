// HttpClient: the road through the platform's own HTTP functions, where a machine has them.

#include "netlib/http/errors.h"
#include "netlib/http/proxy_script.h"
#include "netlib/http/wininet_thread.h"

namespace tarn {

void HttpClient::StaticInit() {
  WinInetFunctions::Process().Load();
  WinHttpLoad();
}

void HttpClient::StaticDestroy() {
  WinInetFunctions::Process().Unload();
  WinHttpUnload();
}

bool HttpClient::HasWinInet() {
  return static_cast<bool>(WinInetFunctions::Process().Open);
}

int HttpClient::RunWinInetRequest() {
  BeginResponse();
  WinInetQuestion question;
  int error = AskWinInet(&question);
  if (error == 0) {
    if (wininet_ == nullptr) wininet_ = std::make_unique<WinInetThread>(*this);
    error = wininet_->Run(question);
  }
  body_.Close();
  if (failure_.code != 0 && error != SocketResult::kWaitInterrupted)
    error = SetError(failure_.code, failure_.text.c_str());
  if (error != 0) {
    const std::string text = LastErrorText();
    (void)sink_.Close();
    return SetError(error, text.c_str());
  }
  if (response_.IsSuccess()) return 0;
  return SetError(
      response_.status == HttpStatus::kProxyUnauthorized ? HttpError::kProxyFailed : HttpError::kFailed,
      StatusErrorText().c_str());
}

int HttpClient::AskWinInet(WinInetQuestion* question) {
  if (url_.scheme != "http" && url_.scheme != "https")
    return SetError(HttpError::kBadScheme, "Specified URLScheme is invalid.");
  if (url_.host.empty()) return SetError(HttpError::kBadUrl, "No server specified in URL");
  CloseConnection();
  question->agent = settings_.user_agent;
  question->uses_system_proxy = detects_proxy_ || settings_.proxy_server == "*";
  if (!question->uses_system_proxy && !settings_.proxy_server.empty())
    question->proxy = settings_.proxy_server + ":" + std::to_string(settings_.proxy_port);
  question->host = url_.host;
  question->port = static_cast<uint16_t>(url_.port);
  question->user = login_.credentials.user;
  question->password = login_.credentials.password;
  question->verb = Verb();
  question->target = url_.path;
  question->version = settings_.version;
  question->referer = request_.referer;
  question->accept = request_.accept;
  const std::string lines = OtherHeaders();
  const bool has_cookies = lines.starts_with("Cookie:") || lines.find("\nCookie:") != lines.npos;
  question->takes_cookies = settings_.uses_wininet_cookies && !has_cookies;
  question->reads_content_length = settings_.reads_content_length;
  question->is_secure = url_.IsSecure();
  question->accepted_problems = static_cast<uint32_t>(security_settings_.security_flags);
  question->proxy_user = proxy_login_.credentials.user;
  question->proxy_password = proxy_login_.credentials.password;
  const std::pair<const char*, const std::string*> headers[] = {
      {"Content-Type", &request_.content_type},
      {"From", &request_.from},
      {"If-Modified-Since", &request_.if_modified_since},
      {"Pragma", &request_.pragma}};
  for (const auto& [name, value] : headers)
    if (!value->empty()) question->headers.append(name).append(": ").append(*value).append("\r\n");
  question->headers += lines;
  return HasBody() ? ReadWholeBody(&question->body) : 0;
}

int HttpClient::ReadWholeBody(std::string* all) {
  constexpr int kBlock = 65536;
  if (body_.Open() != 0) return SetError(HttpError::kFileFailed, "Can't open attached file for reading.");
  ByteView piece;
  do {
    if (int error = body_.Next(kBlock, &piece)) return SetError(error, body_.ErrorText());
    all->append(piece.begin(), piece.end());
  } while (!piece.empty());
  return 0;
}

}  // namespace tarn
