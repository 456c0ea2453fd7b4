#include "platform/sockets/datagrams.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/sockets/system_sockets.h"

namespace tarn::platform {

namespace {

struct OptionRow {
  DatagramOption option;
  int level, name;            // of IPv4
  int ipv6_level, ipv6_name;  // of IPv6
};
constexpr OptionRow kOptions[] = {
    {DatagramOption::kTellsDestination, IPPROTO_IP, IP_PKTINFO, IPPROTO_IPV6, IPV6_RECVPKTINFO},
    {DatagramOption::kTypeOfService, IPPROTO_IP, IP_TOS, IPPROTO_IPV6, IPV6_TCLASS},
    {DatagramOption::kTimeToLive, IPPROTO_IP, IP_TTL, IPPROTO_IPV6, IPV6_UNICAST_HOPS},
    {DatagramOption::kDontFragment, IPPROTO_IP, IP_MTU_DISCOVER, IPPROTO_IPV6, IPV6_MTU_DISCOVER},
    {DatagramOption::kDontRoute, SOL_SOCKET, SO_DONTROUTE, SOL_SOCKET, SO_DONTROUTE},
    {DatagramOption::kBroadcast, SOL_SOCKET, SO_BROADCAST, SOL_SOCKET, SO_BROADCAST},
    {DatagramOption::kPriority, SOL_SOCKET, SO_PRIORITY, SOL_SOCKET, SO_PRIORITY},
};

struct OptionNumber {
  int level, name;
};

OptionNumber NumberOf(SocketHandle socket, DatagramOption option) {
  const OptionRow& row = *std::ranges::find(kOptions, option, &OptionRow::option);
  int family = AF_INET;
  socklen_t size = sizeof family;
  getsockopt(Descriptor(socket), SOL_SOCKET, SO_DOMAIN, &family, &size);
  return family == AF_INET6 ? OptionNumber{row.ipv6_level, row.ipv6_name} : OptionNumber{row.level, row.name};
}

int SendMessage(SocketHandle socket, const msghdr& message) {
  constexpr int kTries = 2;  // the refusal of an earlier datagram is told once, in place of sending this one
  for (int i = 0; i < kTries; ++i) {
    if (sendmsg(Descriptor(socket), &message, MSG_NOSIGNAL) >= 0) return 0;
    if (errno != ECONNREFUSED) break;
  }
  return SocketErrorFromErrno(errno);
}

void ReadDestination(msghdr& message, SocketAddress* destination) {
  for (cmsghdr* control = CMSG_FIRSTHDR(&message); control; control = CMSG_NXTHDR(&message, control)) {
    if (control->cmsg_level == IPPROTO_IP && control->cmsg_type == IP_PKTINFO) {
      in_pktinfo info;
      memcpy(&info, CMSG_DATA(control), sizeof info);
      *destination = {.family = AddressFamily::kIPv4, .ipv4 = info.ipi_addr.s_addr};
    } else if (control->cmsg_level == IPPROTO_IPV6 && control->cmsg_type == IPV6_PKTINFO) {
      in6_pktinfo info;
      memcpy(&info, CMSG_DATA(control), sizeof info);
      *destination = {.family = AddressFamily::kIPv6};
      memcpy(destination->ipv6.bytes.data(), &info.ipi6_addr, sizeof info.ipi6_addr);
    }
  }
}

}  // namespace

int SendDatagram(SocketHandle socket, const void* bytes, int count) {
  iovec data{const_cast<void*>(bytes), static_cast<size_t>(count)};
  msghdr message{};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  return SendMessage(socket, message);
}

int SendDatagram(SocketHandle socket, const void* bytes, int count, const SocketAddress& target,
                 IPv4Address source) {
  if (IsAllZeros(target)) return SocketError::kAddressNotAvailable;
  SystemAddress address(target);
  iovec data{const_cast<void*>(bytes), static_cast<size_t>(count)};
  msghdr message{};
  message.msg_name = &address.any;
  message.msg_namelen = address.length;
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  alignas(cmsghdr) char control[CMSG_SPACE(sizeof(in_pktinfo))] = {};
  if (source != kAnyIPv4) {
    message.msg_control = control;
    message.msg_controllen = sizeof control;
    cmsghdr* header = CMSG_FIRSTHDR(&message);
    header->cmsg_level = IPPROTO_IP;
    header->cmsg_type = IP_PKTINFO;
    header->cmsg_len = CMSG_LEN(sizeof(in_pktinfo));
    in_pktinfo info{};
    info.ipi_spec_dst.s_addr = source;
    memcpy(CMSG_DATA(header), &info, sizeof info);
  }
  return SendMessage(socket, message);
}

int ReceiveDatagram(SocketHandle socket, void* buffer, int size, int* received, SocketAddress* sender,
                    SocketAddress* destination) {
  SystemAddress address;
  iovec data{buffer, static_cast<size_t>(size)};
  alignas(cmsghdr) char control[256];
  msghdr message{};
  message.msg_name = &address.any;
  message.msg_namelen = address.length;
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = control;
  message.msg_controllen = sizeof control;
  ssize_t result = recvmsg(Descriptor(socket), &message, 0);
  if (result < 0) return errno == ECONNREFUSED ? SocketError::kReset : SocketErrorFromErrno(errno);
  if (message.msg_flags & MSG_TRUNC) return SocketError::kMessageTooLong;
  *received = static_cast<int>(result);
  *sender = address.Portable();
  ReadDestination(message, destination);
  return 0;
}

int SetDatagramOption(SocketHandle socket, DatagramOption option, int value) {
  OptionNumber number = NumberOf(socket, option);
  static_assert(IP_PMTUDISC_DO == IPV6_PMTUDISC_DO && IP_PMTUDISC_WANT == IPV6_PMTUDISC_WANT);
  if (option == DatagramOption::kDontFragment) value = value ? IP_PMTUDISC_DO : IP_PMTUDISC_WANT;
  int result = setsockopt(Descriptor(socket), number.level, number.name, &value, sizeof value);
  return result < 0 ? SocketErrorFromErrno(errno) : 0;
}

int GetDatagramOption(SocketHandle socket, DatagramOption option, int* value) {
  OptionNumber number = NumberOf(socket, option);
  socklen_t size = sizeof *value;
  int result = getsockopt(Descriptor(socket), number.level, number.name, value, &size);
  return result < 0 ? SocketErrorFromErrno(errno) : 0;
}

}  // namespace tarn::platform
