// Neighbours' hardware addresses, from the kernel's own table (rtnetlink).

#include <linux/neighbour.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>

#include "platform/errors.h"
#include "platform/sockets/datagrams.h"
#include "platform/sockets/netinfo.h"
#include "platform/sockets/system_sockets.h"
#include "platform/threads/sleep.h"

namespace tarn::platform {

namespace {

// An open socket of the system's that closes itself.
class OwnedSocket {
 public:
  explicit OwnedSocket(SocketHandle socket) : socket_(socket) {}
  ~OwnedSocket() { (void)CloseSocket(socket_); }
  OwnedSocket(const OwnedSocket&) = delete;
  OwnedSocket& operator=(const OwnedSocket&) = delete;
  SocketHandle Get() const { return socket_; }

 private:
  SocketHandle socket_;
};

bool IsAt(const rtattr& attribute, const SocketAddress& address) {
  const void* bytes =
      address.family == AddressFamily::kIPv4 ? &address.ipv4 : static_cast<const void*>(&address.ipv6.bytes);
  size_t size = address.family == AddressFamily::kIPv4 ? sizeof address.ipv4 : sizeof address.ipv6.bytes;
  return RTA_PAYLOAD(&attribute) == size && memcmp(RTA_DATA(&attribute), bytes, size) == 0;
}

bool ReadNeighbour(const nlmsghdr& header, const SocketAddress& address, std::vector<uint8_t>* mac) {
  constexpr int kKnown = NUD_REACHABLE | NUD_STALE | NUD_DELAY | NUD_PROBE | NUD_PERMANENT;
  const auto* neighbour = static_cast<const ndmsg*>(NLMSG_DATA(&header));
  if ((neighbour->ndm_state & kKnown) == 0) return false;
  bool is_it = false;
  const rtattr* hardware = nullptr;
  size_t left = header.nlmsg_len - NLMSG_LENGTH(sizeof *neighbour);
  const auto* attribute = reinterpret_cast<const rtattr*>(reinterpret_cast<const char*>(neighbour) +
                                                          NLMSG_ALIGN(sizeof *neighbour));
  for (; RTA_OK(attribute, left); attribute = RTA_NEXT(attribute, left)) {
    if (attribute->rta_type == NDA_DST) is_it = IsAt(*attribute, address);
    if (attribute->rta_type == NDA_LLADDR) hardware = attribute;
  }
  if (!is_it || hardware == nullptr) return false;
  const auto* bytes = static_cast<const uint8_t*>(RTA_DATA(hardware));
  mac->assign(bytes, bytes + RTA_PAYLOAD(hardware));
  return true;
}

bool FindNeighbour(const SocketAddress& address, std::vector<uint8_t>* mac) {
  OwnedSocket netlink(static_cast<SocketHandle>(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_ROUTE)));
  struct {
    nlmsghdr header;
    ndmsg neighbour;
  } request{};
  request.header.nlmsg_len = sizeof request;
  request.header.nlmsg_type = RTM_GETNEIGH;
  request.header.nlmsg_flags = NLM_F_REQUEST | NLM_F_DUMP;
  request.neighbour.ndm_family = address.family == AddressFamily::kIPv4 ? AF_INET : AF_INET6;
  if (send(Descriptor(netlink.Get()), &request, sizeof request, 0) < 0) return false;
  alignas(nlmsghdr) char answer[32768];
  for (;;) {
    ssize_t received = recv(Descriptor(netlink.Get()), answer, sizeof answer, 0);
    if (received <= 0) return false;
    auto left = static_cast<size_t>(received);
    const auto* header = reinterpret_cast<const nlmsghdr*>(answer);
    for (; NLMSG_OK(header, left); header = NLMSG_NEXT(header, left)) {
      if (header->nlmsg_type == NLMSG_DONE || header->nlmsg_type == NLMSG_ERROR) return false;
      if (header->nlmsg_type == RTM_NEWNEIGH && ReadNeighbour(*header, address, mac)) return true;
    }
  }
}

bool FindOwn(const SocketAddress& address, std::vector<uint8_t>* mac) {
  std::vector<NetworkAdapter> adapters;
  if (GetAdaptersAddresses(&adapters) != 0) return false;
  for (const NetworkAdapter& adapter : adapters)
    for (const AdapterAddress& own : adapter.addresses) {
      if (own.address.family != address.family || own.address.ipv4 != address.ipv4 ||
          own.address.ipv6.bytes != address.ipv6.bytes)
        continue;
      *mac = adapter.hardware_address;
      return true;
    }
  return false;
}

// Whatever is sent to it makes the kernel ask for its hardware address.
void Call(const SocketAddress& address, const SocketAddress* source) {
  constexpr uint16_t kDiscardPort = 9;
  SocketHandle socket;
  if (OpenSocket(address.family, SocketKind::kDatagram, &socket) != 0) return;
  OwnedSocket owner(socket);
  if (source != nullptr) (void)Bind(socket, *source);
  SocketAddress target = address;
  target.port = kDiscardPort;
  (void)SendDatagram(socket, "", 0, target);
}

}  // namespace

int ResolveIpNetEntry2(const SocketAddress& destination, const SocketAddress* source,
                       std::vector<uint8_t>* hardware_address) {
  constexpr int kTries = 100;  // for a second
  constexpr uint32_t kPause = 10;
  if (FindOwn(destination, hardware_address)) return 0;
  for (int i = 0; i < kTries; ++i) {
    if (FindNeighbour(destination, hardware_address)) return 0;
    if (i == 0) Call(destination, source);
    Sleep(kPause);
  }
  return SystemError::kNotFound;
}

int SendARP(IPv4Address destination, IPv4Address source, MacAddress* mac) {
  SocketAddress from{.ipv4 = source};
  std::vector<uint8_t> found;
  if (int error = ResolveIpNetEntry2({.ipv4 = destination}, source != kAnyIPv4 ? &from : nullptr, &found))
    return error;
  if (found.size() != mac->size()) return SystemError::kNotFound;
  std::copy_n(found.begin(), mac->size(), mac->begin());
  return 0;
}

}  // namespace tarn::platform
