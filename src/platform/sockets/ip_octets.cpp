#include "platform/sockets/ip_octets.h"

#include <arpa/inet.h>

namespace tarn::platform {

namespace {

constexpr size_t kIPv4 = 4, kIPv6 = 16;

}  // namespace

std::string IpOctetsFromText(const char* text) {
  char octets[kIPv6];
  if (inet_pton(AF_INET, text, octets) == 1) return {octets, kIPv4};
  if (inet_pton(AF_INET6, text, octets) == 1) return {octets, kIPv6};
  return {};
}

std::string IpTextFromOctets(std::string_view octets) {
  if (octets.size() != kIPv4 && octets.size() != kIPv6) return {};
  char text[INET6_ADDRSTRLEN];
  return inet_ntop(octets.size() == kIPv4 ? AF_INET : AF_INET6, octets.data(), text, sizeof text);
}

}  // namespace tarn::platform
