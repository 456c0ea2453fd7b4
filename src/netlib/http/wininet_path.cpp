#include "netlib/http/wininet_path.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "netlib/http/errors.h"
#include "netlib/http/proxy_script.h"
#include "netlib/http/wininet_errors.h"
#include "platform/errors.h"
#include "platform/threads/thread.h"
#include "platform/threads/thread_slots.h"

namespace tarn {

using platform::InternetHandle;
using platform::SystemError;

namespace {

constexpr uint32_t kDeferredCall = 1147;

struct RequestFlag {
  enum : uint32_t {
    kAlways = 0x80400300,  // reload, keep the connection, no user interface, no cache on the way
    kNoCookies = 0x80000,
    kSecure = 0xC00000,
  };
};
struct Option {
  enum : uint32_t { kSecurityFlags = 31, kProxyUser = 43, kProxyPassword = 44, kChoosesCertificate = 47 };
};
struct SecurityFlag {
  enum : uint32_t {
    kRevocation = 0x80,
    kUnknownAuthority = 0x100,
    kWrongUsage = 0x200,
    kBadName = 0x1000,
    kBadDate = 0x2000
  };
};

// The problems of a certificate that SSLSecurityFlags accepts.
constexpr uint32_t kAcceptsUnknownAuthority = 0x10;
constexpr uint32_t kAcceptsAnyClientCertificate = 0x40000000;
constexpr struct {
  uint32_t accepted, flag;
} kSecurityFlags[] = {
    {0x7, SecurityFlag::kBadDate},
    {kAcceptsUnknownAuthority, SecurityFlag::kUnknownAuthority},
    {0x20, SecurityFlag::kWrongUsage},
    {0xB00, SecurityFlag::kRevocation},
    {0xC400, SecurityFlag::kUnknownAuthority},
    {0x80000000, SecurityFlag::kBadName},
};

uint32_t SecurityFlagsFor(const WinInetQuestion& question) {
  uint32_t flags = 0;
  for (const auto& row : kSecurityFlags)
    if (question.is_secure && (question.accepted_problems & row.accepted)) flags |= row.flag;
  return flags;
}

const char* OrNull(const std::string& text) {
  return text.empty() ? nullptr : text.c_str();
}

// Null for what is nobody's business.
const char* StatusText(uint32_t status, const void* detail) {
  constexpr uint32_t kStateChange = 200;
  constexpr struct {
    uint32_t status;
    const char* text;
  } kTexts[] = {{10, "Looking up the IP address"},
                {11, "Successfully found the IP address"},
                {20, "Connecting to the socket address"},
                {21, "Successfully connected to"},
                {30, "Sending the information request to the server."},
                {31, "Successfully sent the information request to the server."},
                {40, "Waiting for the server to respond to the request."},
                {41, "Successfully received a response from the server."},
                {43, nullptr},
                {50, "Closing the connection to the server."},
                {51, "Successfully closed the connection to the server."},
                {60, nullptr},
                {70, nullptr},
                {100, "An asynchronous operation has been completed."},
                {110, "An HTTP request is about to automatically redirect the request to"},
                {120, "Received an intermediate (100 level) status code message from the server."}},
    kStates[] = {{1, "Online state."},
                 {2, "Offline because no network connection could be established."},
                 {16, "Offline by user request."},
                 {256, "No network requests are being made by Wininet."},
                 {512, "Network requests are being made by Wininet."}};
  if (status == kStateChange) {
    uint32_t state = 0;
    if (detail != nullptr) std::memcpy(&state, detail, sizeof state);
    const auto* found = std::ranges::find_if(kStates, [&](const auto& row) { return row.status == state; });
    return found != std::end(kStates) ? found->text
                                      : "Moved between a secure (HTTPS) and a nonsecure (HTTP) site.";
  }
  const auto* found = std::ranges::find_if(kTexts, [&](const auto& row) { return row.status == status; });
  return found != std::end(kTexts) ? found->text : "Unknown state.";
}

}  // namespace

WinInetFunctions& WinInetFunctions::Process() {
  static WinInetFunctions functions;
  return functions;
}

HttpClient::WinInetRequest::~WinInetRequest() {
  CloseWinInetHandles();
}

void HttpClient::WinInetRequest::CloseWinInetHandles() {
  for (Handle* handle : {&request_, &connection_, &session_})
    if (const InternetHandle open = handle->exchange(0)) WinInetFunctions::Process().Close(open);
}

int HttpClient::WinInetRequest::Run(const WinInetQuestion& question) {
  CloseWinInetHandles();
  owner_thread_ = platform::GetCurrentThreadId();
  stops_ = false;
  failure_ = {};
  (void)HandleCalls();  // the thread has a queue from here on
  const bool used_messages = client_.UsesWindowsMessages();
  if (int error = client_.SetUseWindowsMessages(true)) return error;
  runs_ = true;
  int result = 0;
  auto thread = platform::Thread::Start(0, [&] {
    const int code = RequestThread(question);
    (void)OnOwnersThread([&] { return result = code, runs_ = false, 0; });
  });
  if (thread == nullptr) {
    runs_ = false;
    result = failure_.code = platform::GetLastError();
  }
  while (runs_) {
    if (!client_.WaitEvents(client_.WaitSlice()) || client_.aborts_) stops_ = true;
    if (stops_) CloseWinInetHandles();  // makes the call that blocks fail
    if (!HandleCalls()) stops_ = true;
  }
  thread.reset();
  (void)client_.SetUseWindowsMessages(used_messages);
  if (stops_) {
    CloseWinInetHandles();
    return SocketResult::kWaitInterrupted;
  }
  return result == 0 ? 0 : client_.SetError(result, failure_.text.c_str());
}

// False when the thread is to end.
bool HttpClient::WinInetRequest::HandleCalls() {
  platform::Message message;
  while (platform::PeekMessage(&message, this)) {
    if (message.number == platform::MessageNumber::kQuit) {
      platform::PostQuitMessage(static_cast<int>(message.value));
      return false;
    }
    platform::DispatchMessage(message);
  }
  return true;
}

intptr_t HttpClient::WinInetRequest::OnMessage(const platform::Message& message) {
  if (message.number != kDeferredCall) return 0;
  if (!client_.absolute_timeout_) client_.ArmTimeout();
  return (*reinterpret_cast<FunctionRef<int()>*>(message.parameter))();
}

int HttpClient::WinInetRequest::OnOwnersThread(FunctionRef<int()> call) {
  const auto answer = platform::SendThreadMessage(
      owner_thread_,
      {.window = this, .number = kDeferredCall, .parameter = reinterpret_cast<intptr_t>(&call)});
  return static_cast<int>(answer.value_or(SocketResult::kWaitInterrupted));
}

void HttpClient::WinInetRequest::OnWinInetStatus(InternetHandle, uintptr_t context, uint32_t status,
                                                 void* detail, uint32_t) {
  auto* request = reinterpret_cast<WinInetRequest*>(context);
  const char* text = StatusText(status, detail);
  if (request == nullptr || text == nullptr || !request->runs_) return;
  (void)request->OnOwnersThread([&] { return request->client_.FireSslStatus(text); });
}

int HttpClient::WinInetRequest::SetWinInetError(int code) {
  if (failure_.code == 0) failure_ = {code, WinInetErrorText(code)};
  return failure_.code;
}

int HttpClient::WinInetRequest::Keep(Handle& place, InternetHandle handle) {
  if (handle == 0) return SetWinInetError(platform::GetLastError());
  place = handle;
  return stops_ ? +SocketResult::kWaitInterrupted : 0;
}

int HttpClient::WinInetRequest::RequestThread(const WinInetQuestion& question) {
  if (int error = Open(question)) return error;
  if (int error = Send(question)) return error;
  if (int error = OnOwnersThread([this] { return client_.FireConnected(0, "OK"); })) return error;
  if (int error = ReadHeaders()) return error;
  if (int error = ReadBody(question)) return error;
  return OnOwnersThread([this] { return client_.FireDisconnected(0, "OK"); });
}

int HttpClient::WinInetRequest::Open(const WinInetQuestion& question) {
  constexpr uint32_t kSystemAccess = 0, kDirectAccess = 1, kProxyAccess = 3;
  constexpr uint32_t kHttpService = 3;
  const WinInetFunctions& functions = WinInetFunctions::Process();
  const uint32_t access = question.uses_system_proxy ? kSystemAccess
                          : question.proxy.empty()   ? kDirectAccess
                                                     : kProxyAccess;
  const auto context = reinterpret_cast<uintptr_t>(this);
  if (int error =
          Keep(session_, functions.Open(question.agent.c_str(), access, OrNull(question.proxy), nullptr, 0)))
    return error;
  functions.SetStatusCallback(session_, &OnWinInetStatus);
  if (int error = Keep(connection_, functions.Connect(session_, question.host.c_str(), question.port,
                                                      OrNull(question.user), OrNull(question.password),
                                                      kHttpService, 0, context)))
    return error;
  uint32_t flags = RequestFlag::kAlways;
  if (!question.takes_cookies) flags |= RequestFlag::kNoCookies;
  if (question.is_secure) flags |= RequestFlag::kSecure;
  const uint32_t security = SecurityFlagsFor(question);
  const char* accepted[] = {OrNull(question.accept), nullptr};
  const auto open = [&](uint32_t all_flags) {
    return functions.OpenRequest(connection_, question.verb.c_str(), question.target.c_str(),
                                 question.version.c_str(), OrNull(question.referer),
                                 accepted[0] ? accepted : nullptr, all_flags, context);
  };
  InternetHandle request = open(flags | security);
  if (request == 0 && security != 0 && platform::GetLastError() == SystemError::kInvalidParameter)
    request = open(flags);
  if (int error = Keep(request_, request)) return error;
  if (security != 0) AddSecurityFlags(security);
  constexpr uint32_t kOn = 1;
  if (question.is_secure && (question.accepted_problems & kAcceptsAnyClientCertificate))
    functions.SetOption(request_, Option::kChoosesCertificate, &kOn, sizeof kOn);
  return 0;
}

void HttpClient::WinInetRequest::AddSecurityFlags(uint32_t flags) {
  const WinInetFunctions& functions = WinInetFunctions::Process();
  uint32_t kept = 0;
  uint32_t size = sizeof kept;
  functions.QueryOption(request_, Option::kSecurityFlags, &kept, &size);
  kept |= flags;
  functions.SetOption(request_, Option::kSecurityFlags, &kept, sizeof kept);
}

int HttpClient::WinInetRequest::Send(const WinInetQuestion& question) {
  constexpr uint32_t kAddOrReplace = 0xA0000000;
  const WinInetFunctions& functions = WinInetFunctions::Process();
  const auto size_of = [](const std::string& text) { return static_cast<uint32_t>(text.size()); };
  if (!question.headers.empty() &&
      !functions.AddHeaders(request_, question.headers.c_str(), size_of(question.headers), kAddOrReplace))
    return SetWinInetError(platform::GetLastError());
  if (!question.proxy_user.empty())
    functions.SetOption(request_, Option::kProxyUser, question.proxy_user.c_str(),
                        size_of(question.proxy_user));
  if (!question.proxy_password.empty())
    functions.SetOption(request_, Option::kProxyPassword, question.proxy_password.c_str(),
                        size_of(question.proxy_password));
  const auto send = [&] {
    const int32_t sent = functions.Send(request_, nullptr, 0, question.body.data(), size_of(question.body));
    return sent ? 0 : platform::GetLastError();
  };
  int error = send();
  constexpr uint32_t kOn = 1;
  if (error == WinInetError::kUnknownAuthority && (question.accepted_problems & kAcceptsUnknownAuthority)) {
    AddSecurityFlags(SecurityFlag::kUnknownAuthority);
    error = send();
  } else if (error == WinInetError::kClientCertificateNeeded &&
             (question.accepted_problems & kAcceptsAnyClientCertificate)) {
    functions.SetOption(request_, Option::kChoosesCertificate, &kOn, sizeof kOn);
    error = send();
  }
  return error == 0 ? 0 : SetWinInetError(error);
}

int HttpClient::WinInetRequest::ReadHeaders() {
  constexpr uint32_t kRawHeaders = 21;
  constexpr uint32_t kUsualSize = 4000;
  const WinInetFunctions& functions = WinInetFunctions::Process();
  std::vector<char> buffer(kUsualSize);
  uint32_t size = kUsualSize;
  if (!functions.QueryInfo(request_, kRawHeaders, buffer.data(), &size, nullptr)) {
    if (platform::GetLastError() != SystemError::kInsufficientBuffer)
      return SetWinInetError(platform::GetLastError());
    buffer.resize(size);
    if (!functions.QueryInfo(request_, kRawHeaders, buffer.data(), &size, nullptr))
      return SetWinInetError(platform::GetLastError());
  }
  std::string_view lines(buffer.data(), std::min<size_t>(size, buffer.size()));
  return OnOwnersThread([&] {
    client_.FireStartTransfer(Direction::kSending);
    for (bool is_first = true; !lines.empty(); is_first = false) {
      const std::string_view line = lines.substr(0, lines.find('\0'));
      lines.remove_prefix(std::min(line.size() + 1, lines.size()));
      if (line.empty()) continue;
      if (is_first) {
        client_.OnStatusLine(line);
      } else if (int error = client_.OnHeaderLine(line)) {
        return error;
      }
    }
    client_.response_.has_head = true;
    client_.FireEndTransfer(Direction::kSending);
    client_.FireStartTransfer(Direction::kReceiving);
    return 0;
  });
}

int HttpClient::WinInetRequest::ReadBody(const WinInetQuestion& question) {
  constexpr int64_t kBlock = 2000;
  const WinInetFunctions& functions = WinInetFunctions::Process();
  uint8_t block[kBlock];
  const int64_t length = client_.response_.length;
  for (int64_t sum = 0; !stops_;) {
    const bool has_end = question.reads_content_length && length != HttpResponse::kUnknownLength;
    const int64_t size = has_end ? std::min(length - sum, kBlock) : kBlock;
    if (size <= 0) break;
    uint32_t read = 0;
    if (!functions.Read(request_, block, static_cast<uint32_t>(size), &read))
      return SetWinInetError(platform::GetLastError());
    if (read == 0) break;
    sum += read;
    if (int error = OnOwnersThread([&] { return client_.DeliverBody({block, read}); })) return error;
  }
  return stops_ ? +SocketResult::kWaitInterrupted : OnOwnersThread([this] { return client_.EndResponse(); });
}

// HttpClient: its road here.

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
    if (wininet_ == nullptr) wininet_ = std::make_unique<WinInetRequest>(*this);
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
  return SetError(response_.status == 407 ? HttpError::kProxyFailed : HttpError::kFailed,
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
  question->user = login_.user;
  question->password = login_.password;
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
  question->proxy_user = proxy_login_.user;
  question->proxy_password = proxy_login_.password;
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
