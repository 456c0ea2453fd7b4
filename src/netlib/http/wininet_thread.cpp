#include "netlib/http/wininet_thread.h"

#include <algorithm>
#include <vector>

#include "netlib/http/wininet_texts.h"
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

}  // namespace

WinInetFunctions& WinInetFunctions::Process() {
  static WinInetFunctions functions;
  return functions;
}

HttpClient::WinInetThread::~WinInetThread() {
  CloseWinInetHandles();
}

void HttpClient::WinInetThread::CloseWinInetHandles() {
  for (Handle* handle : {&request_, &connection_, &session_})
    if (const InternetHandle open = handle->exchange(0)) WinInetFunctions::Process().Close(open);
}

int HttpClient::WinInetThread::Run(const WinInetQuestion& question) {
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
bool HttpClient::WinInetThread::HandleCalls() {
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

intptr_t HttpClient::WinInetThread::OnMessage(const platform::Message& message) {
  if (message.number != kDeferredCall) return 0;
  if (!client_.absolute_timeout_) client_.ArmTimeout();
  return (*reinterpret_cast<FunctionRef<int()>*>(message.parameter))();
}

int HttpClient::WinInetThread::OnOwnersThread(FunctionRef<int()> call) {
  const auto answer = platform::SendThreadMessage(
      owner_thread_,
      {.window = this, .number = kDeferredCall, .parameter = reinterpret_cast<intptr_t>(&call)});
  return static_cast<int>(answer.value_or(SocketResult::kWaitInterrupted));
}

void HttpClient::WinInetThread::OnWinInetStatus(InternetHandle, uintptr_t context, uint32_t status,
                                                void* detail, uint32_t) {
  auto* request = reinterpret_cast<WinInetThread*>(context);
  const char* text = WinInetStatusText(status, detail);
  if (request == nullptr || text == nullptr || !request->runs_) return;
  (void)request->OnOwnersThread([&] { return request->client_.FireSslStatus(text); });
}

int HttpClient::WinInetThread::SetWinInetError(int code) {
  if (code == 0) code = SystemError::kProcedureNotFound;  // nothing was called
  if (failure_.code == 0) failure_ = {code, WinInetErrorText(code)};
  return failure_.code;
}

int HttpClient::WinInetThread::Keep(Handle& place, InternetHandle handle) {
  if (handle == 0) return SetWinInetError(platform::GetLastError());
  place = handle;
  return stops_ ? +SocketResult::kWaitInterrupted : 0;
}

int HttpClient::WinInetThread::RequestThread(const WinInetQuestion& question) {
  if (int error = Open(question)) return error;
  if (int error = Send(question)) return error;
  if (int error = OnOwnersThread([this] { return client_.FireConnected(0, "OK"); })) return error;
  if (int error = ReadHeaders()) return error;
  if (int error = ReadBody(question)) return error;
  return OnOwnersThread([this] { return client_.FireDisconnected(0, "OK"); });
}

int HttpClient::WinInetThread::Open(const WinInetQuestion& question) {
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

void HttpClient::WinInetThread::AddSecurityFlags(uint32_t flags) {
  const WinInetFunctions& functions = WinInetFunctions::Process();
  uint32_t kept = 0;
  uint32_t size = sizeof kept;
  functions.QueryOption(request_, Option::kSecurityFlags, &kept, &size);
  kept |= flags;
  functions.SetOption(request_, Option::kSecurityFlags, &kept, sizeof kept);
}

int HttpClient::WinInetThread::Send(const WinInetQuestion& question) {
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

int HttpClient::WinInetThread::ReadHeaders() {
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

int HttpClient::WinInetThread::ReadBody(const WinInetQuestion& question) {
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

}  // namespace tarn
