#include <arpa/inet.h>
#include <net/if.h>
#include <netdb.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>

#include "platform/sockets/system_sockets.h"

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

int LookUp(const char* host, int family, std::vector<SocketAddress>* addresses) {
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

}  // namespace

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
