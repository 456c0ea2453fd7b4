#include <arpa/inet.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/sockets/system_sockets.h"
#include "platform/threads/thread.h"

namespace tarn::platform {

namespace {

int ErrorOfLookUp(int result) {
  switch (result) {
    case EAI_NONAME:
      return SocketError::kHostNotFound;
    case EAI_AGAIN:
      return SocketError::kTryAgain;
    case EAI_NODATA:
    case EAI_ADDRFAMILY:
      return SocketError::kNoData;
    case EAI_MEMORY:
      return SocketError::kNoBuffers;
    default:
      return SocketError::kNoRecovery;
  }
}

int AskResolver(const char* host, int family, std::vector<SocketAddress>* addresses) {
  addrinfo hints{};
  hints.ai_family = family;
  hints.ai_socktype = SOCK_STREAM;  // else each address comes several times
  addrinfo* found = nullptr;
  if (int result = getaddrinfo(host, nullptr, &hints, &found)) return ErrorOfLookUp(result);
  std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(found, freeaddrinfo);
  addresses->clear();
  for (const addrinfo* entry = found; entry; entry = entry->ai_next) {
    SystemAddress system;
    memcpy(&system.any, entry->ai_addr, entry->ai_addrlen);
    addresses->push_back(system.Portable());
  }
  return 0;
}

thread_local const LookUpLimit* look_up_limit = nullptr;

// Whoever asked may be gone when it comes.
struct LookUpAnswer {
  std::mutex mutex;  // guards the rest
  std::condition_variable has_come;
  std::optional<int> error;
  std::vector<SocketAddress> addresses;
};

int LookUp(const char* host, int family, std::vector<SocketAddress>* addresses) {
  const bool is_address = strchr(host, ':') != nullptr;
  if (look_up_limit == nullptr || is_address) return AskResolver(host, family, addresses);
  const auto answer = std::make_shared<LookUpAnswer>();
  const auto ask = [answer, family, name = std::string(host)] {
    std::vector<SocketAddress> found;
    const int error = AskResolver(name.c_str(), family, &found);
    std::lock_guard lock(answer->mutex);
    answer->addresses = std::move(found);
    answer->error = error;
    answer->has_come.notify_all();
  };
  if (!RunOnThreadOfItsOwn(ask)) return AskResolver(host, family, addresses);
  constexpr std::chrono::milliseconds kSlice{20};
  std::unique_lock lock(answer->mutex);
  do {
    if (!look_up_limit->GoesOn()) return SocketError::kTryAgain;
  } while (!answer->has_come.wait_for(lock, kSlice, [&] { return answer->error.has_value(); }));
  *addresses = std::move(answer->addresses);
  return *answer->error;
}

}  // namespace

LookUpLimit::LookUpLimit(std::function<bool()> goes_on)
    : goes_on_(std::move(goes_on)), outer_(std::exchange(look_up_limit, this)) {}

LookUpLimit::~LookUpLimit() {
  look_up_limit = outer_;
}

std::string AddressText(const SocketAddress& address) {
  return address.family == AddressFamily::kIPv4 ? IPv4Text(address.ipv4) : IPv6Text(address.ipv6);
}

std::string IPv4Text(IPv4Address address) {
  char text[INET_ADDRSTRLEN];
  return inet_ntop(AF_INET, &address, text, sizeof text);
}

std::string IPv6Text(const IPv6Address& address) {
  char text[INET6_ADDRSTRLEN];
  inet_ntop(AF_INET6, address.bytes.data(), text, sizeof text);
  return address.scope == 0 ? text : text + ("%" + std::to_string(address.scope));
}

bool HoldsIPv4(const IPv6Address& address, IPv4Address* ipv4) {
  constexpr uint8_t kPrefix[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
  if (memcmp(address.bytes.data(), kPrefix, sizeof kPrefix) != 0) return false;
  memcpy(ipv4, &address.bytes[sizeof kPrefix], sizeof *ipv4);
  return true;
}

bool ParseIPv4(const char* text, IPv4Address* address) {
  in_addr parsed;
  if (inet_aton(text, &parsed) == 0) return false;
  *address = parsed.s_addr;
  return true;
}

int GetHostName(std::string* name) {
  char text[256];
  if (gethostname(text, sizeof text) != 0) return SocketErrorFromErrno(errno);
  *name = text;
  return 0;
}

int LookUpIPv4(const char* host, IPv4Address* address) {
  if (ParseIPv4(host, address)) return 0;
  std::vector<SocketAddress> found;
  if (int error = LookUp(host, AF_INET, &found)) return error;
  *address = found.front().ipv4;
  return 0;
}

int LookUpAll(const char* host, std::vector<SocketAddress>* addresses) {
  return LookUp(host, AF_UNSPEC, addresses);
}

int LookUpIPv6(const char* host, IPv6Address* address) {
  std::string name = host;
  uint32_t scope = 0;
  if (size_t sign = name.find('%'); sign != std::string::npos) {
    std::string text = name.substr(sign + 1);
    bool is_number = !text.empty() && text.find_first_not_of("0123456789") == std::string::npos;
    scope =
        is_number ? static_cast<uint32_t>(strtoul(text.c_str(), nullptr, 10)) : if_nametoindex(text.c_str());
    name.resize(sign);
  }
  std::vector<SocketAddress> found;
  if (int error = LookUp(name.c_str(), AF_INET6, &found)) return error;
  *address = found.front().ipv6;
  if (scope != 0) address->scope = scope;
  return 0;
}

}  // namespace tarn::platform
