// The same requests through a platform that has functions of its own for them, played by a script.

#include <doctest/doctest.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <thread>

#include "netlib/http/errors.h"
#include "netlib/http/fetch_url.h"
#include "netlib/http/http_client.h"
#include "platform/errors.h"
#include "platform/modules/modules.h"
#include "platform/modules/winhttp.h"
#include "platform/modules/wininet.h"

using namespace tarn;
using namespace tarn::platform;

namespace {

// What the played platform answers, and a record of what it was asked. A test keeps one on its
// stack and points script at it before the client makes a request, as the functions below reach it
// through that pointer.
struct Script {
  std::string headers = "HTTP/1.1 200 OK";  // lines with zeros between them
  std::string body;
  int send_error = 0;  // once
  bool blocks = false;

  std::string log;
  std::string sent_body;
  // Handles that are not closed yet. It is atomic because the interrupt test watches it from a
  // second thread while a request runs.
  std::atomic<int> open = 0;
};
Script* script = nullptr;

void Note(const std::string& text) {
  script->log += text + "\n";
}
std::string Text(const char* text) {
  return text ? text : "-";
}

InternetHandle Opened() {
  // The new count serves as the handle, so session, connection and request become 1, 2 and 3. None
  // is 0, which would mean a failure.
  return static_cast<InternetHandle>(++script->open);
}

InternetHandle Open(const char*, uint32_t access, const char* proxy, const char*, uint32_t) {
  Note("open " + std::to_string(access) + " " + Text(proxy));
  return Opened();
}
InternetHandle Connect(InternetHandle, const char* host, uint16_t port, const char* user, const char*,
                       uint32_t, uint32_t, uintptr_t) {
  Note("connect " + Text(host) + " " + std::to_string(port) + " " + Text(user));
  return Opened();
}
InternetHandle OpenRequest(InternetHandle, const char* verb, const char* target, const char*, const char*,
                           const char**, uint32_t flags, uintptr_t) {
  char text[20];
  // Flags are logged in hex, at most 8 digits, so the buffer is large enough.
  snprintf(text, sizeof text, "%x", flags);
  Note(Text(verb) + " " + Text(target) + " " + text);
  return Opened();
}
int32_t AddHeaders(InternetHandle, const char* lines, uint32_t size, uint32_t) {
  // The lines come with their own line break and Note adds another, hence the "\r\n\n" in the
  // expected log.
  Note(std::string(lines, size));
  return 1;
}
int32_t Send(InternetHandle, const char*, uint32_t, const void* body, uint32_t size) {
  script->sent_body.assign(static_cast<const char*>(body), size);
  // The exchange clears the error, so that just the first send fails and a repeated one would
  // succeed.
  SetLastError(std::exchange(script->send_error, 0));
  return GetLastError() == 0;
}
// Like the real function, a buffer that is too small gets no data, but the size needed and
// kInsufficientBuffer, so the caller can come back with more room. For 5035 bytes of headers and a
// buffer of 4096 it returns 0 and sets size to 5035.
int32_t Query(InternetHandle, uint32_t, void* buffer, uint32_t* size, uint32_t*) {
  const auto needed = static_cast<uint32_t>(script->headers.size());
  // Has to be decided before *size is overwritten below.
  const bool fits = *size >= needed;
  if (fits)
    std::memcpy(buffer, script->headers.data(), needed);
  else
    SetLastError(SystemError::kInsufficientBuffer);
  *size = needed;
  return fits;
}
// With blocks set, the call hangs until another thread has closed all handles, and then it fails.
// Otherwise it hands out the next piece of the body, and success with 0 bytes read marks the end.
int32_t Read(InternetHandle, void* buffer, uint32_t size, uint32_t* read) {
  while (script->blocks && script->open > 0) std::this_thread::yield();
  *read = static_cast<uint32_t>(script->body.copy(static_cast<char*>(buffer), size));
  // What was handed out is dropped, so the next call goes on behind it.
  script->body.erase(0, *read);
  // Set after successful reads as well, so a caller has to go by the return value and not by the
  // last error.
  SetLastError(12017);
  return !script->blocks;
}
int32_t Close(InternetHandle) {
  // The comma lowers the count and then returns 1 for success.
  return --script->open, 1;
}
int32_t SetOption(InternetHandle, uint32_t option, const void*, uint32_t) {
  Note("option " + std::to_string(option));
  return 1;
}
int32_t QueryOption(InternetHandle, uint32_t, void*, uint32_t*) {
  return 1;
}
InternetStatusCallback* SetCallback(InternetHandle, InternetStatusCallback*) {
  return nullptr;
}

// Pairs the platform's exported names with the functions that play them. The names ending in A are
// the ANSI ones, which is why the functions take char strings.
constexpr EntryPoint kFunctions[] = {
    EntryPointOf<Open>("InternetOpenA"),
    EntryPointOf<Connect>("InternetConnectA"),
    EntryPointOf<OpenRequest>("HttpOpenRequestA"),
    EntryPointOf<AddHeaders>("HttpAddRequestHeadersA"),
    EntryPointOf<Send>("HttpSendRequestA"),
    EntryPointOf<Query>("HttpQueryInfoA"),
    EntryPointOf<Read>("InternetReadFile"),
    EntryPointOf<Close>("InternetCloseHandle"),
    EntryPointOf<SetOption>("InternetSetOptionA"),
    EntryPointOf<QueryOption>("InternetQueryOptionA"),
    EntryPointOf<SetCallback>("InternetSetStatusCallback"),
};

// Puts a played module in place for one scope. module_ is ready before the constructor's body
// calls StaticInit, and it is still there when the destructor's body calls StaticDestroy. Moving
// either call out of the bodies would break that order.
class WithFunctions {
 public:
  WithFunctions(const char* module, std::span<const EntryPoint> functions) : module_(module, functions) {
    HttpClient::StaticInit();
  }
  ~WithFunctions() { HttpClient::StaticDestroy(); }

 private:
  ScriptedModule module_;
};

// A client that goes the platform's way and checks that header events arrive on the thread that
// created it.
struct Client : HttpClient {
  Client() { Set("UseWinInet=True"); }
  void Set(const char* setting) {
    const char* result = nullptr;
    REQUIRE(ConfigText(setting, &result) == 0);
  }
  int FireHeader(const std::string& name, const std::string&) override {
    CHECK(std::this_thread::get_id() == thread);
    names += name + " ";
    return 0;
  }

  const std::thread::id thread = std::this_thread::get_id();
  std::string names;
};

}  // namespace

TEST_CASE("the platform makes the request, and the client gets the answer on its own thread") {
  Script now;
  script = &now;
  WithFunctions platform("wininet.dll", kFunctions);
  now.body = std::string(5000, 'x');
  // The length is given because a plain literal would end at its first zero: 15 characters of
  // status line, a zero, 15 of the cookie, a zero and 3 of "X: " make 35.
  now.headers = std::string("HTTP/1.1 200 OK\0Set-Cookie: a=b\0X: ", 35) + std::string(5000, 'y');
  Client client;
  client.Set("OtherHeaders=X-A: 1");
  client.Body().data = "a body";
  REQUIRE(client.SetRequestUrlAndPost("https://ann:secret@h/a?b") == 0);
  // The user goes to the connection and is not part of the request's target. The "-" stands for a
  // proxy that was passed as null.
  CHECK(now.log == "open 1 -\nconnect h 443 ann\nPOST /a?b 80c00300\nX-A: 1\r\n\n");
  CHECK(now.sent_body == "a body");
  CHECK(client.Sink().text == std::string(5000, 'x'));
  CHECK(client.names == "Set-Cookie X ");
  CHECK(client.Cookies().All().size() == 1);
}

TEST_CASE("what the platform says about a failure is the request's error") {
  struct {
    std::string url, headers;
    int method, send_error, result;
    const char* text;
  } cases[] = {
      {"http://h", "HTTP/1.1 404 Not Found", HttpClient::kGet, 0, HttpError::kFailed,
       "HTTP protocol error. 404 Not Found."},
      {"http://h", "HTTP/1.1 407 No", HttpClient::kDelete, 0, HttpError::kProxyFailed,
       "Proxy error: HTTP protocol error. 407 No."},
      {"http://h", "", HttpClient::kGet, 12007, 12007, "Internet Name Not Resolved."},
      {"http://h", "", HttpClient::kGet, 12999, 12999, "[12999] (no description available)"},
      {"ftp://h", "", HttpClient::kGet, 0, HttpError::kBadScheme, "Specified URLScheme is invalid."},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    // A new script for each row, so that no log, handle count or error carries over. Being
    // declared first, it outlives the platform and the client.
    Script now;
    script = &now;
    WithFunctions platform("wininet.dll", kFunctions);
    now.headers = c.headers;
    // An error of the send becomes the result unchanged, 12007 in and 12007 out. With 0 the status
    // line decides, except for a scheme that is refused.
    now.send_error = c.send_error;
    Client client;
    REQUIRE(client.SetUrl(c.url) == 0);
    CHECK(client.DoRequest(c.method) == c.result);
    CHECK(client.LastErrorText() == std::string(c.text));
    if (c.method == HttpClient::kDelete) CHECK(now.log.find("\nDELETE / ") != std::string::npos);
  }
}

TEST_CASE("without the platform's functions its way ends at once") {
  // No WithFunctions here, so the request has to fail rather than go another way in silence.
  Client client;
  REQUIRE(client.SetUrl("http://h") == 0);
  CHECK(client.DoRequest(HttpClient::kGet) == SystemError::kProcedureNotFound);
}

TEST_CASE("an interrupt ends a call of the platform that blocks") {
  Script now;
  script = &now;
  WithFunctions platform("wininet.dll", kFunctions);
  now.blocks = true;
  Client client;
  REQUIRE(client.SetUrl("http://h") == 0);
  // Waits until session, connection and request are open, so there is something to interrupt. If
  // the interrupt arrives before Read is reached, the result must still be kWaitInterrupted.
  std::thread other([&] {
    while (now.open < 3) std::this_thread::yield();
    client.DoRequest(HttpClient::kInterrupt);
  });
  CHECK(client.DoRequest(HttpClient::kGet) == SocketResult::kWaitInterrupted);
  // The thread uses client and now, so it must be done before either goes out of scope.
  other.join();
  CHECK(now.open == 0);
}

TEST_CASE("a revocation check uses the platform where it can") {
  Script now;
  script = &now;
  WithFunctions platform("wininet.dll", kFunctions);
  // Nothing here asks for the platform's way. That this body comes back shows the played functions
  // were used.
  now.body = "a list";
  String answer;
  CHECK(HttpFetchUrl("http://h/list", nullptr, {}, answer) == 0);
  CHECK(answer == "a list");
}

namespace {

// The script for looking up a proxy, which can go two ways. With list null a resolver is created
// and entry is delivered through a callback. With list set creating the resolver fails, and
// GetProxy hands out the list at once.
struct ProxyScript {
  WinHttpProxyEntry entry;
  const char16_t* list = nullptr;  // without a resolver
  bool answers = true;
  // Has to be joined before the next answer starts or the script ends, as replacing or destroying
  // a running std::thread terminates the program.
  std::thread resolver;
  WinHttpStatusCallback* callback = nullptr;
  // Filled instead of starting the thread if answers is false, so that a test can deliver the
  // answer when it likes.
  std::function<void()> late_answer;
  std::atomic<int> closed = 0;
};
ProxyScript* proxy_script = nullptr;

int32_t GetUserConfig(WinHttpUserProxyConfig* config) {
  return config->script_url = u"http://w/proxy.pac", 1;
}
WinHttpHandle OpenSession(const char16_t*, uint32_t, const char16_t*, const char16_t*, uint32_t) {
  return 1;
}
int32_t CloseSession(WinHttpHandle) {
  return ++proxy_script->closed, 1;
}
uint32_t CreateResolver(WinHttpHandle, WinHttpHandle* resolver) {
  // This function returns an error code, so 1 is a failure and 0 a success, the reverse of the
  // int32_t functions around it.
  if (proxy_script->list) return 1;
  return *resolver = 2, 0;
}
int32_t GetProxy(WinHttpHandle, const char16_t*, const WinHttpAutoProxyOptions*, WinHttpProxyInfo* info) {
  info->access = WinHttpProxyInfo::kNamedProxy;
  info->proxy = proxy_script->list;
  return 1;
}
uint32_t Resolve(WinHttpHandle resolver, const char16_t*, const WinHttpAutoProxyOptions*, uintptr_t context) {
  // Copies resolver and context, since the answer runs after this call has returned. The callback
  // is read from the script at that later time.
  auto answer = [=] { proxy_script->callback(resolver, context, 0, nullptr, 0); };
  if (proxy_script->answers)
    proxy_script->resolver = std::thread(answer);
  else
    proxy_script->late_answer = answer;
  // Tells the client that the result is not there yet and will be announced by the callback.
  return SystemError::kIoPending;
}
uint32_t GetResult(WinHttpHandle, WinHttpProxyResult* result) {
  *result = {1, &proxy_script->entry};
  return 0;
}
WinHttpStatusCallback* SetProxyCallback(WinHttpHandle, WinHttpStatusCallback* callback, uint32_t, uintptr_t) {
  return std::exchange(proxy_script->callback, callback);
}

constexpr EntryPoint kProxyFunctions[] = {
    EntryPointOf<GetUserConfig>("WinHttpGetIEProxyConfigForCurrentUser"),
    EntryPointOf<OpenSession>("WinHttpOpen"),
    EntryPointOf<CloseSession>("WinHttpCloseHandle"),
    EntryPointOf<CreateResolver>("WinHttpCreateProxyResolver"),
    EntryPointOf<GetProxy>("WinHttpGetProxyForUrl"),
    EntryPointOf<Resolve>("WinHttpGetProxyForUrlEx"),
    EntryPointOf<GetResult>("WinHttpGetProxyResult"),
    EntryPointOf<SetProxyCallback>("WinHttpSetStatusCallback"),
};

std::string Firewall(HttpClient& client) {
  std::string all;
  for (const char* setting : {"FirewallType", "FirewallHost", "FirewallPort"}) {
    const char* result = nullptr;
    REQUIRE(client.ConfigText(setting, &result) == 0);
    // Each value is followed by a space. An empty host therefore leaves two in a row, as in "0  0
    // " for no proxy.
    all += std::string(result) + " ";
  }
  return all;
}

}  // namespace

TEST_CASE("the platform's script names the proxy of a URL") {
  struct {
    WinHttpProxyEntry entry;
    const char16_t* list;
    const char* firewall;
  } cases[] = {
      {{WinHttpProxyEntry::kHttp, u"127.0.0.1", 8080}, nullptr, "1 127.0.0.1 8080 "},
      {{WinHttpProxyEntry::kSocks, u"127.0.0.1", 1080}, nullptr, "3 127.0.0.1 1080 "},
      {{}, nullptr, "0  0 "},
      {{}, u"127.0.0.1:3128;x:1", "3 127.0.0.1 3128 "},
      {{}, u"https://127.0.0.1:0", "1 127.0.0.1 80 "},
      {{}, u"gw7", "0  0 "},
  };
  for (auto& c : cases) {
    CAPTURE(c.firewall);
    ProxyScript now;
    proxy_script = &now;
    now.entry = c.entry;
    now.list = c.list;
    WithFunctions platform("winhttp.dll", kProxyFunctions);
    HttpClient client;
    CHECK(client.SetProxyAutoDetect(true) == 0);
    CHECK(Firewall(client) == c.firewall);
    // With a list there was no resolver and so no thread, and joining one that never started would
    // throw.
    if (c.list != nullptr) continue;
    now.resolver.join();
    // An empty entry means no proxy. The next URL has to ask again and drop the proxy found
    // before.
    now.entry = {};
    CHECK(client.SetUrl("http://direct") == 0);
    CHECK(Firewall(client) == "0  0 ");
    now.resolver.join();
  }
}

TEST_CASE("an answer about a proxy that comes too late finds nobody gone") {
  ProxyScript now;
  proxy_script = &now;
  now.answers = false;
  now.entry = {WinHttpProxyEntry::kHttp, u"127.0.0.1", 8080};
  WithFunctions platform("winhttp.dll", kProxyFunctions);
  {
    HttpClient client;
    // Done beforehand, it ends the wait for the resolver, which never answers in time. The lookup
    // still counts as a success, with no proxy set.
    client.Interrupt();  // nobody waits
    CHECK(client.SetProxyAutoDetect(true) == 0);
    CHECK(Firewall(client) == "0  0 ");
  }
  // The client is gone, but the callback still gets the context from its lifetime. It must cope
  // with that without the client.
  now.late_answer();
  // Two closes match the two handles that were given out, 1 for the session and 2 for the
  // resolver.
  CHECK(now.closed == 2);
}
