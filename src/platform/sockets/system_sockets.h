// What the files of this folder share: the system's own form of handles, addresses and errors.
#pragma once

#include <netinet/in.h>
#include <sys/epoll.h>
#include <sys/socket.h>

#include "platform/sockets/sockets.h"

namespace tarn::platform {

constexpr int Descriptor(SocketHandle socket) {
  return static_cast<int>(socket);  // kNoSocket is -1
}

int SocketErrorFromErrno(int number);

// Such a target would be this machine.
bool IsAllZeros(const SocketAddress& address);

// Readiness of poll's and epoll's events, which have the same numbers.
unsigned ReadinessOf(short events);

epoll_event EpollEvent(unsigned wanted, uint64_t tag);
int ChangeEpoll(int epoll, SocketHandle socket, epoll_event* event);  // adds a socket that isn't there

struct SystemAddress {
  SystemAddress() : any{}, length(sizeof v6) {}
  explicit SystemAddress(const SocketAddress& address);
  SocketAddress Portable() const;

  union {
    sockaddr any;
    sockaddr_in v4;
    sockaddr_in6 v6;
  };
  socklen_t length;
};

}  // namespace tarn::platform
