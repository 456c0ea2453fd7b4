#include "platform/sockets/netinfo.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <net/if_arp.h>
#include <netpacket/packet.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>
#include <memory>
#include <sstream>

#include "platform/errors.h"
#include "platform/sockets/system_sockets.h"

namespace tarn::platform {

namespace {

std::string ReadWord(const std::string& path) {
  std::string word;
  std::ifstream(path) >> word;
  return word;
}

std::string FolderOf(const std::string& adapter) {
  return "/sys/class/net/" + adapter + "/";
}

int StatusOf(const std::string& adapter) {
  constexpr const char* kStates[] = {"up",      "down",       "testing",       "unknown",
                                     "dormant", "notpresent", "lowerlayerdown"};
  const auto* state = std::ranges::find(kStates, ReadWord(FolderOf(adapter) + "operstate"));
  constexpr int kUnknown = 4;
  return state != std::end(kStates) ? static_cast<int>(state - kStates) + 1 : kUnknown;
}

int TypeOf(const std::string& adapter, int hardware_type) {
  enum { kOther = 1, kEthernet = 6, kPpp = 23, kLoopback = 24, kWireless = 71, kTunnel = 131 };
  if (access((FolderOf(adapter) + "wireless").c_str(), F_OK) == 0) return kWireless;
  switch (hardware_type) {
    case ARPHRD_ETHER:
      return kEthernet;
    case ARPHRD_LOOPBACK:
      return kLoopback;
    case ARPHRD_PPP:
      return kPpp;
    case ARPHRD_TUNNEL:
    case ARPHRD_TUNNEL6:
    case ARPHRD_SIT:
    case ARPHRD_IPGRE:
    case ARPHRD_NONE:
      return kTunnel;
    default:
      return kOther;
  }
}

int PrefixLength(const sockaddr* mask) {
  if (mask == nullptr) return 0;
  SystemAddress system;
  memcpy(&system.any, mask, mask->sa_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
  SocketAddress address = system.Portable();
  int length = __builtin_popcount(address.ipv4);
  for (uint8_t byte : address.ipv6.bytes) length += __builtin_popcount(byte);
  return length;
}

IPv6Address ReadHexAddress(const std::string& digits) {
  IPv6Address address;
  for (size_t i = 0; i < address.bytes.size() && 2 * i + 1 < digits.size(); ++i)
    address.bytes[i] = static_cast<uint8_t>(std::stoi(digits.substr(2 * i, 2), nullptr, 16));
  return address;
}

AdapterAddress::State StateOf(const IPv6Address& wanted) {
  enum { kDuplicate = 0x08, kDeprecated = 0x20, kTentative = 0x40 };  // the kernel's IFA_F_…
  std::ifstream file("/proc/net/if_inet6");
  std::string address, index, prefix, scope, flags_text, name;
  while (file >> address >> index >> prefix >> scope >> flags_text >> name) {
    if (ReadHexAddress(address).bytes != wanted.bytes) continue;
    int flags = std::stoi(flags_text, nullptr, 16);
    if (flags & kDuplicate) return AdapterAddress::State::kDuplicate;
    if (flags & kTentative) return AdapterAddress::State::kTentative;
    if (flags & kDeprecated) return AdapterAddress::State::kDeprecated;
  }
  return AdapterAddress::State::kPreferred;
}

void AddGateways(std::vector<NetworkAdapter>* adapters) {
  auto add = [&](const std::string& name, const SocketAddress& gateway) {
    auto adapter = std::ranges::find(*adapters, name, &NetworkAdapter::name);
    if (adapter != adapters->end()) adapter->gateways.push_back(gateway);
  };
  std::string line, name, destination, gateway;
  std::ifstream routes("/proc/net/route");
  std::getline(routes, line);  // the headings
  while (std::getline(routes, line)) {
    std::istringstream(line) >> name >> destination >> gateway;
    auto address = static_cast<IPv4Address>(std::stoul(gateway, nullptr, 16));
    if (std::stoul(destination, nullptr, 16) == 0 && address != kAnyIPv4) add(name, {.ipv4 = address});
  }
  std::ifstream ipv6_routes("/proc/net/ipv6_route");
  while (std::getline(ipv6_routes, line)) {
    std::string prefix, source, source_prefix, metric, references, uses, flags;
    std::istringstream(line) >> destination >> prefix >> source >> source_prefix >> gateway >> metric >>
        references >> uses >> flags >> name;
    IPv6Address address = ReadHexAddress(gateway);
    if (prefix != "00" || address == kAnyIPv6) continue;
    if (IN6_IS_ADDR_LINKLOCAL(reinterpret_cast<in6_addr*>(address.bytes.data())))
      address.scope = if_nametoindex(name.c_str());
    add(name, {.family = AddressFamily::kIPv6, .ipv6 = address});
  }
}

void ReadResolverFile(NetworkParameters* parameters) {
  std::ifstream file("/etc/resolv.conf");
  std::string line, key, value;
  while (std::getline(file, line)) {
    std::istringstream words(line);
    if (!(words >> key >> value)) continue;
    if (key == "search" || key == "domain") parameters->domain_name = value;
    SocketAddress server;
    if (key != "nameserver") continue;
    if (ParseIPv4(value.c_str(), &server.ipv4)) {
      parameters->dns_servers.push_back(server);
    } else if (LookUpIPv6(value.c_str(), &server.ipv6) == 0) {
      server.family = AddressFamily::kIPv6;
      parameters->dns_servers.push_back(server);
    }
  }
}

NetworkAdapter DescribeAdapter(const ifaddrs& entry) {
  NetworkAdapter adapter;
  adapter.name = entry.ifa_name;
  adapter.description = ReadWord(FolderOf(adapter.name) + "ifalias");
  if (adapter.description.empty()) adapter.description = adapter.name;
  adapter.index = adapter.ipv6_zone = if_nametoindex(entry.ifa_name);
  adapter.status = StatusOf(adapter.name);
  sockaddr_ll hardware;
  memcpy(&hardware, entry.ifa_addr, sizeof hardware);
  adapter.type = TypeOf(adapter.name, hardware.sll_hatype);
  size_t length = std::min<size_t>(hardware.sll_halen, sizeof hardware.sll_addr);
  adapter.hardware_address.assign(hardware.sll_addr, hardware.sll_addr + length);
  return adapter;
}

}  // namespace

int GetAdaptersAddresses(std::vector<NetworkAdapter>* adapters) {
  ifaddrs* first = nullptr;
  if (getifaddrs(&first) != 0) return SocketErrorFromErrno(errno);
  std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, freeifaddrs);
  adapters->clear();
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next)
    if (entry->ifa_addr && entry->ifa_addr->sa_family == AF_PACKET)
      adapters->push_back(DescribeAdapter(*entry));
  NetworkParameters parameters;
  ReadResolverFile(&parameters);
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    int family = entry->ifa_addr ? entry->ifa_addr->sa_family : AF_UNSPEC;
    auto adapter = std::ranges::find(*adapters, entry->ifa_name, &NetworkAdapter::name);
    if ((family != AF_INET && family != AF_INET6) || adapter == adapters->end()) continue;
    SystemAddress system;
    memcpy(&system.any, entry->ifa_addr, family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
    AdapterAddress address{.address = system.Portable(), .prefix_length = PrefixLength(entry->ifa_netmask)};
    if (family == AF_INET6) address.state = StateOf(address.address.ipv6);
    adapter->addresses.push_back(address);
  }
  AddGateways(adapters);
  for (NetworkAdapter& adapter : *adapters)
    if (!adapter.gateways.empty()) adapter.dns_servers = parameters.dns_servers;
  return 0;
}

int GetAdaptersInfo(std::vector<NetworkAdapter>* adapters) {
  if (int error = GetAdaptersAddresses(adapters)) return error;
  constexpr int kLoopback = 24;
  std::erase_if(*adapters, [](const NetworkAdapter& adapter) {
    return adapter.type == kLoopback || std::ranges::none_of(adapter.addresses, [](const AdapterAddress& a) {
             return a.address.family == AddressFamily::kIPv4;
           });
  });
  return 0;
}

int GetPerAdapterInfo(uint32_t index, std::vector<SocketAddress>* dns_servers) {
  std::vector<NetworkAdapter> adapters;
  if (int error = GetAdaptersAddresses(&adapters)) return error;
  auto adapter = std::ranges::find(adapters, index, &NetworkAdapter::index);
  if (adapter == adapters.end()) return SystemError::kFileNotFound;
  *dns_servers = adapter->dns_servers;
  return 0;
}

int GetNetworkParams(NetworkParameters* parameters) {
  *parameters = {};
  ReadResolverFile(parameters);
  return GetHostName(&parameters->host_name);
}

std::span<const EntryPoint> IphlpapiEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<GetAdaptersAddresses>("GetAdaptersAddresses"),
      EntryPointOf<GetAdaptersInfo>("GetAdaptersInfo"),
      EntryPointOf<GetPerAdapterInfo>("GetPerAdapterInfo"),
      EntryPointOf<GetNetworkParams>("GetNetworkParams"),
      EntryPointOf<SendARP>("SendARP"),
      EntryPointOf<ResolveIpNetEntry2>("ResolveIpNetEntry2"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
