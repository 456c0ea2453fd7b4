// A request that the platform's internet library makes. Its functions block, so they run on a thread of their own; what they
// bring is handed to the client on the thread that waits for the request, which is the only one to touch the client.
#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "netlib/base/function_ref.h"
#include "netlib/http/http_client.h"
#include "platform/modules/loaded_module.h"
#include "platform/modules/wininet.h"
#include "platform/threads/messages.h"

namespace tarn {

struct WinInetFunctions : platform::LoadedModule {
  template <auto kFunction, auto kWhenMissing = 0>
  using Function = platform::LoadedFunction<kFunction, kWhenMissing>;

  WinInetFunctions() : LoadedModule("wininet.dll") {}
  static WinInetFunctions& Process();

  Function<platform::InternetOpenA> Open{this, "InternetOpenA"};
  Function<platform::InternetConnectA> Connect{this, "InternetConnectA"};
  Function<platform::HttpOpenRequestA> OpenRequest{this, "HttpOpenRequestA"};
  Function<platform::HttpAddRequestHeadersA> AddHeaders{this, "HttpAddRequestHeadersA"};
  Function<platform::HttpSendRequestA> Send{this, "HttpSendRequestA"};
  Function<platform::HttpQueryInfoA> QueryInfo{this, "HttpQueryInfoA"};
  Function<platform::InternetReadFile> Read{this, "InternetReadFile"};
  Function<platform::InternetCloseHandle> Close{this, "InternetCloseHandle"};
  Function<platform::InternetSetOptionA> SetOption{this, "InternetSetOptionA"};
  Function<platform::InternetQueryOptionA> QueryOption{this, "InternetQueryOptionA"};
  Function<platform::InternetSetStatusCallback, nullptr> SetStatusCallback{this, "InternetSetStatusCallback"};
};

// What the request is made of, taken from the client before the thread begins.
struct WinInetQuestion {
  std::string agent, proxy, host, user, password, verb, target, version, referer, accept, headers, body;
  bool uses_system_proxy = false;
  bool is_secure = false;
  bool takes_cookies = false;
  bool reads_content_length = false;
  uint32_t accepted_problems = 0;  // SSLSecurityFlags
  uint16_t port = 0;
  std::string proxy_user, proxy_password;
};

class HttpClient::WinInetThread : private platform::Window {
 public:
  explicit WinInetThread(HttpClient& client) : client_(client) {}
  ~WinInetThread();

  // Makes it, and waits. 0 or an error code with the client's last error.
  int Run(const WinInetQuestion& question);
  void CloseWinInetHandles();

 private:
  using Handle = std::atomic<platform::InternetHandle>;

  // On the request's thread.
  int RequestThread(const WinInetQuestion& question);
  int Open(const WinInetQuestion& question);
  int Send(const WinInetQuestion& question);
  int ReadHeaders();
  int ReadBody(const WinInetQuestion& question);
  int Keep(Handle& place, platform::InternetHandle handle);
  void AddSecurityFlags(uint32_t flags);
  int SetWinInetError(int code);
  int OnOwnersThread(FunctionRef<int()> call);
  static void OnWinInetStatus(platform::InternetHandle, uintptr_t context, uint32_t status, void* detail,
                              uint32_t);

  intptr_t OnMessage(const platform::Message& message) override;
  bool HandleCalls();

  HttpClient& client_;
  uint32_t owner_thread_ = 0;
  std::atomic<bool> runs_ = false;
  std::atomic<bool> stops_ = false;
  Handle session_ = 0, connection_ = 0, request_ = 0;
  Failure failure_;
};

}  // namespace tarn
