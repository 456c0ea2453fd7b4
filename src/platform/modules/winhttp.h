// The functions that tell which proxy serves a URL, on a machine that has them. This one has none: the table is empty, and
// tests put a scripted one in its place. 0 is their failure.
#pragma once

#include <cstdint>

namespace tarn::platform {

using WinHttpHandle = uint64_t;
using WinHttpStatusCallback = void(WinHttpHandle resolver, uintptr_t context, uint32_t status, void* detail,
                                   uint32_t detail_size);

struct WinHttpUserProxyConfig {
  int32_t detects_automatically = 0;
  const char16_t* script_url = nullptr;
  const char16_t* proxy = nullptr;
  const char16_t* bypass = nullptr;
};

struct WinHttpAutoProxyOptions {
  enum : uint32_t { kDetects = 1, kScriptUrl = 2 };
  enum : uint32_t { kByDhcp = 1, kByDns = 2 };

  uint32_t flags = 0;
  uint32_t detection = 0;
  const char16_t* script_url = nullptr;
  int32_t logs_on = 0;
};

struct WinHttpProxyInfo {
  enum : uint32_t { kNamedProxy = 3 };

  uint32_t access = 0;
  const char16_t* proxy = nullptr;  // several with ";" between them
  const char16_t* bypass = nullptr;
};

struct WinHttpProxyEntry {
  enum Scheme : int32_t { kNone = 0, kHttp = 1, kHttps = 2, kFtp = 3, kSocks = 4 };

  Scheme scheme = kNone;
  const char16_t* proxy = nullptr;
  uint16_t port = 0;
};
struct WinHttpProxyResult {
  uint32_t count = 0;
  const WinHttpProxyEntry* entries = nullptr;
};

struct WinHttpAccess {
  enum : uint32_t { kDefaultProxy = 0, kNoProxy = 1 };
};
constexpr uint32_t kWinHttpAsynchronous = 0x10000000;

int32_t WinHttpGetIEProxyConfigForCurrentUser(WinHttpUserProxyConfig* config);
WinHttpHandle WinHttpOpen(const char16_t* agent, uint32_t access, const char16_t* proxy,
                          const char16_t* bypass, uint32_t flags);
int32_t WinHttpGetProxyForUrl(WinHttpHandle session, const char16_t* url,
                              const WinHttpAutoProxyOptions* options, WinHttpProxyInfo* info);
int32_t WinHttpCloseHandle(WinHttpHandle handle);
// These two give an error code; what goes on in the background is SystemError::kIoPending.
uint32_t WinHttpCreateProxyResolver(WinHttpHandle session, WinHttpHandle* resolver);
uint32_t WinHttpGetProxyForUrlEx(WinHttpHandle resolver, const char16_t* url,
                                 const WinHttpAutoProxyOptions* options, uintptr_t context);
uint32_t WinHttpGetProxyResult(WinHttpHandle resolver, WinHttpProxyResult* result);
WinHttpStatusCallback* WinHttpSetStatusCallback(WinHttpHandle handle, WinHttpStatusCallback* callback,
                                                uint32_t notifications, uintptr_t reserved);

}  // namespace tarn::platform
