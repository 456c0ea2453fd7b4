// Datagrams with their addresses, and the options that only their sockets have. Errors are as in sockets.h.
#pragma once

#include "platform/sockets/sockets.h"

namespace tarn::platform {

// A target of all zeros is refused (kAddressNotAvailable). The source is one of this machine's addresses.
[[nodiscard]] int SendDatagram(SocketHandle socket, const void* bytes, int count, const SocketAddress& target,
                               IPv4Address source = kAnyIPv4);
// To the address that the socket is connected to.
[[nodiscard]] int SendDatagram(SocketHandle socket, const void* bytes, int count);

// One that is too large for the buffer is lost (kMessageTooLong). kReset: nobody was there for one sent before. With
// DatagramOption::kTellsDestination the address that the datagram was sent to is stored too.
[[nodiscard]] int ReceiveDatagram(SocketHandle socket, void* buffer, int size, int* received,
                                  SocketAddress* sender, SocketAddress* destination);

enum class DatagramOption {
  kTellsDestination,
  kTypeOfService,
  kTimeToLive,
  kDontFragment,
  kDontRoute,
  kBroadcast,
  kPriority,  // among what this machine sends, 0 to 6
};
// Of the socket's own family.
[[nodiscard]] int SetDatagramOption(SocketHandle socket, DatagramOption option, int value);
[[nodiscard]] int GetDatagramOption(SocketHandle socket, DatagramOption option, int* value);

}  // namespace tarn::platform
