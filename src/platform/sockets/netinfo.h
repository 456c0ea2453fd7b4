// This machine's network adapters and its neighbours. The functions are looked up at run time (system_function.h), since a
// machine may lack them. They return a system error, 0 for success.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/sockets/sockets.h"
#include "platform/system/entry_point.h"

namespace tarn::platform {

using MacAddress = std::array<uint8_t, 6>;

constexpr uint32_t kForEver = 0xFFFFFFFF;

struct AdapterAddress {
  // Whether another machine was found to have it too.
  enum class State { kInvalid, kTentative, kDuplicate, kDeprecated, kPreferred };

  SocketAddress address;
  int prefix_length = 0;
  State state = State::kPreferred;
  uint32_t valid_seconds = kForEver;
  uint32_t lease_seconds = kForEver;
};

constexpr IPv4Address MaskOfPrefix(int length) {
  return length <= 0 ? 0 : __builtin_bswap32(~uint32_t{0} << (32 - length));
}

struct NetworkAdapter {
  std::string name;
  std::string description;
  uint32_t index = 0;
  uint32_t ipv6_zone = 0;
  int status = 0;  // 1 up, 2 down, 3 testing, 4 unknown, 5 dormant, 6 not present, 7 lower layer down
  int type = 0;    // the number of IANA's ifType
  std::vector<uint8_t> hardware_address;
  std::vector<AdapterAddress> addresses;
  std::vector<SocketAddress> gateways;
  std::vector<SocketAddress> dns_servers;
  std::vector<SocketAddress> wins_servers;
  bool uses_dhcp = false;
  IPv4Address dhcp_server = kAnyIPv4;
  int64_t lease_obtained = 0;  // seconds since 1970; 0: unknown
  int64_t lease_expires = 0;
};

struct NetworkParameters {
  std::string host_name;
  std::string domain_name;
  std::vector<SocketAddress> dns_servers;
};

int GetAdaptersAddresses(std::vector<NetworkAdapter>* adapters);
int GetAdaptersInfo(std::vector<NetworkAdapter>* adapters);  // those with IPv4, without the loopback
int GetPerAdapterInfo(uint32_t index, std::vector<SocketAddress>* dns_servers);
int GetNetworkParams(NetworkParameters* parameters);

// Ask the neighbour if nobody has yet, from one of this machine's addresses or any. SendARP is for IPv4.
int SendARP(IPv4Address destination, IPv4Address source, MacAddress* mac);
int ResolveIpNetEntry2(const SocketAddress& destination, const SocketAddress* source,
                       std::vector<uint8_t>* hardware_address);

std::span<const EntryPoint> IphlpapiEntryPoints();

}  // namespace tarn::platform
