// A network adapter in words. Lists are joined with blanks; what the system doesn't say is empty.
#pragma once

#include <cstdint>
#include <string>

#include "platform/sockets/netinfo.h"

namespace tarn {

struct AdapterFields {
  uint32_t index = 0;
  uint32_t ipv6_zone = 0;
  bool uses_dhcp = false;
  bool has_wins = false;
  std::string name;
  std::string description;
  std::string status;  // "Up", "Down", …
  std::string type;    // "ETHERNET", "LOOPBACK", …
  std::string hardware_address;
  std::string ipv4_address;
  std::string ipv4_mask;
  std::string ipv6_address;  // the link-local one when there is no other
  std::string link_local_address;
  std::string other_addresses;
  std::string gateway;
  std::string dns_servers;
  std::string dhcp_server;
  std::string primary_wins;
  std::string secondary_wins;
  std::string lease_obtained;  // in local time
  std::string lease_expires;
  // Whether another machine was found to have the address: "Preferred", "Duplicate", …
  std::string dad_state;
  std::string ipv6_dad_state;
  std::string link_local_dad_state;
  std::string other_dad_states;
};

// The lists of adapters were loaded at that time, in seconds since 1970: leases count from there.
AdapterFields DescribeAdapter(const platform::NetworkAdapter& adapter, int64_t load_time);
// What the older interface tells: IPv4 only, and no states.
AdapterFields DescribeAdapterOld(const platform::NetworkAdapter& adapter);

}  // namespace tarn
