#include "netlib/http/proxy_script.h"

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>

#include "netlib/base/text/numbers.h"
#include "netlib/base/text/string.h"
#include "platform/modules/loaded_module.h"
#include "platform/modules/winhttp.h"
#include "platform/text/text.h"

namespace tarn {

using platform::WinHttpAutoProxyOptions;
using platform::WinHttpHandle;
using platform::WinHttpProxyEntry;

namespace {

constexpr uint32_t kMissing = ~0u;

struct WinHttpFunctions : platform::LoadedModule {
  template <auto kFunction, auto kWhenMissing = 0>
  using Function = platform::LoadedFunction<kFunction, kWhenMissing>;

  WinHttpFunctions() : LoadedModule("winhttp.dll") {}

  Function<platform::WinHttpGetIEProxyConfigForCurrentUser> GetUserConfig{
      this, "WinHttpGetIEProxyConfigForCurrentUser"};
  Function<platform::WinHttpOpen> Open{this, "WinHttpOpen"};
  Function<platform::WinHttpGetProxyForUrl> GetProxy{this, "WinHttpGetProxyForUrl"};
  Function<platform::WinHttpCloseHandle> Close{this, "WinHttpCloseHandle"};
  Function<platform::WinHttpCreateProxyResolver, kMissing> CreateResolver{this, "WinHttpCreateProxyResolver"};
  Function<platform::WinHttpGetProxyForUrlEx> Resolve{this, "WinHttpGetProxyForUrlEx"};
  Function<platform::WinHttpGetProxyResult, kMissing> GetResult{this, "WinHttpGetProxyResult"};
  Function<platform::WinHttpSetStatusCallback, nullptr> SetCallback{this, "WinHttpSetStatusCallback"};
};

WinHttpFunctions& Functions() {
  static WinHttpFunctions functions;
  return functions;
}

std::string Narrow(const char16_t* text) {
  String narrow;
  const bool is_text = text && narrow.AssignMultiByteFromUtf16(text, platform::CodePage::kSystem) == 0;
  return is_text ? narrow.Data() : "";
}

// What a resolver's thread and the caller have in common, so that an answer which comes too late finds nobody gone.
struct Lookup {
  std::mutex mutex;  // guards the rest
  std::condition_variable has_changed;
  bool has_ended = false;
  bool is_abandoned = false;
  FoundProxy found;
  int scheme = 0;
};

void ProxyResolverCallback(WinHttpHandle resolver, uintptr_t context, uint32_t, void*, uint32_t) {
  const std::unique_ptr<std::shared_ptr<Lookup>> lookup(reinterpret_cast<std::shared_ptr<Lookup>*>(context));
  {
    Lookup& record = **lookup;
    std::lock_guard lock(record.mutex);
    platform::WinHttpProxyResult result;
    if (!record.is_abandoned && Functions().GetResult(resolver, &result) == 0 && result.count > 0 &&
        result.entries[0].scheme != WinHttpProxyEntry::kNone) {
      const WinHttpProxyEntry& entry = result.entries[0];
      const bool is_http = entry.scheme <= WinHttpProxyEntry::kFtp;
      record.found = {is_http ? FirewallType::kHttp : FirewallType::kSocks5, Narrow(entry.proxy), entry.port};
      record.scheme = entry.scheme;
    }
    record.has_ended = true;
    record.has_changed.notify_all();
  }
  Functions().Close(resolver);
}

std::optional<FoundProxy> Resolve(WinHttpHandle resolver, const char16_t* url,
                                  const WinHttpAutoProxyOptions& options, const ProxyQuestion& question) {
  constexpr uint32_t kCompletionsAndErrors = 0x1200000;
  constexpr std::chrono::milliseconds kLongest{5000};
  constexpr std::chrono::milliseconds kSlice{20};
  auto lookup = std::make_shared<Lookup>();
  auto context = std::make_unique<std::shared_ptr<Lookup>>(lookup);
  Functions().SetCallback(resolver, &ProxyResolverCallback, kCompletionsAndErrors, 0);
  if (Functions().Resolve(resolver, url, &options, reinterpret_cast<uintptr_t>(context.get())) == 0)
    return {};
  (void)context.release();  // the callback's now
  std::unique_lock lock(lookup->mutex);
  const auto end = std::chrono::steady_clock::now() + kLongest;
  while (!lookup->has_ended && question.goes_on() && std::chrono::steady_clock::now() < end)
    lookup->has_changed.wait_for(lock, kSlice);
  if (!lookup->has_ended) {
    lookup->is_abandoned = true;
    question.log("Error: PACURL timeout");
    return {};
  }
  const FoundProxy& found = lookup->found;
  if (found.type != FirewallType::kNone)
    question.log("Found proxy for \"" + question.url + "\". Proxy server: " + found.host + ":" +
                 std::to_string(found.port) + ", type:" + std::to_string(lookup->scheme) + ".");
  return found;
}

// "https://gw:8080;gw2:1080": the first one counts.
std::optional<FoundProxy> ReadProxyList(std::string_view list) {
  constexpr std::string_view kHttp = "https://";
  constexpr unsigned kHttpPort = 80, kSocksPort = 1080;
  std::string_view entry = list.substr(0, list.find(';'));
  const size_t colon = entry.rfind(':');
  if (colon == entry.npos) return {};
  const auto port = static_cast<unsigned>(StrToInt(std::string(entry.substr(colon + 1)).c_str()));
  entry = entry.substr(0, colon);
  if (!entry.starts_with(kHttp))
    return FoundProxy{FirewallType::kSocks5, std::string(entry), port ? port : kSocksPort};
  return FoundProxy{FirewallType::kHttp, std::string(entry.substr(kHttp.size())), port ? port : kHttpPort};
}

std::optional<FoundProxy> AskAtOnce(WinHttpHandle session, const char16_t* url,
                                    const WinHttpAutoProxyOptions& options, const ProxyQuestion& question) {
  platform::WinHttpProxyInfo info;
  if (!Functions().GetProxy(session, url, &options, &info)) return {};
  const std::string list = info.access == platform::WinHttpProxyInfo::kNamedProxy ? Narrow(info.proxy) : "";
  if (!list.empty()) question.log("Found proxy for \"" + question.url + "\". Proxy server: " + list);
  std::optional<FoundProxy> found = ReadProxyList(list);
  if (!found) question.log("Did not find proxy for \"" + question.url + "\".");
  return found;
}

}  // namespace

void WinHttpLoad() {
  Functions().Load();
}

void WinHttpUnload() {
  Functions().Unload();
}

std::optional<FoundProxy> AskForProxy(const ProxyQuestion& question) {
  String url;
  if (!Functions().Open ||
      url.AssignUtf16FromCodePage(question.url.c_str(), platform::CodePage::kSystem) != 0)
    return {};
  platform::WinHttpUserProxyConfig config;
  const bool has_script = Functions().GetUserConfig(&config) && config.script_url && *config.script_url;
  WinHttpAutoProxyOptions options;
  if (has_script) {
    question.log("System AutoConfigURL: " + Narrow(config.script_url));
    options.flags = WinHttpAutoProxyOptions::kScriptUrl;
    options.script_url = config.script_url;
  } else {
    options.flags = WinHttpAutoProxyOptions::kDetects;
    options.detection = WinHttpAutoProxyOptions::kByDhcp | WinHttpAutoProxyOptions::kByDns;
    options.logs_on = 1;
  }
  using Access = platform::WinHttpAccess;
  const WinHttpHandle session =
      Functions().Open(u"", has_script ? +Access::kDefaultProxy : +Access::kNoProxy, nullptr, nullptr,
                       has_script ? platform::kWinHttpAsynchronous : 0);
  if (session == 0) return {};
  WinHttpHandle resolver = 0;
  const bool resolves = Functions().CreateResolver(session, &resolver) == 0 && resolver != 0;
  const auto found = resolves ? Resolve(resolver, url.Utf16(), options, question)
                              : AskAtOnce(session, url.Utf16(), options, question);
  Functions().Close(session);
  return found;
}

}  // namespace tarn
