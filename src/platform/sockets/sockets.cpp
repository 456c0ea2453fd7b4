#include "platform/sockets/sockets.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/clock/times.h"
#include "platform/files/kept_descriptor.h"
#include "platform/sockets/system_sockets.h"

namespace tarn::platform {

namespace {

struct ErrnoRow {
  int number;
  int error;
};

constexpr ErrnoRow kErrors[] = {
    {EINTR, SocketError::kInterrupted},
    {EBADF, SocketError::kNotASocket},
    {EACCES, SocketError::kAccessDenied},
    {EPERM, SocketError::kAccessDenied},
    {EFAULT, SocketError::kBadAddress},
    {EINVAL, SocketError::kInvalidArgument},
    {EMFILE, SocketError::kTooManyOpen},
    {ENFILE, SocketError::kTooManyOpen},
    {EAGAIN, SocketError::kWouldBlock},
    {EINPROGRESS, SocketError::kWouldBlock},
    {EALREADY, SocketError::kAlreadyInProgress},
    {ENOTSOCK, SocketError::kNotASocket},
    {EDESTADDRREQ, SocketError::kNoDestination},
    {EMSGSIZE, SocketError::kMessageTooLong},
    {EPROTOTYPE, SocketError::kWrongProtocolType},
    {ENOPROTOOPT, SocketError::kBadOption},
    {EPROTONOSUPPORT, SocketError::kNoSuchProtocol},
    {ESOCKTNOSUPPORT, SocketError::kNoSuchSocketKind},
    {EOPNOTSUPP, SocketError::kNotSupported},
    {EPFNOSUPPORT, SocketError::kNoSuchProtocolFamily},
    {EAFNOSUPPORT, SocketError::kNoSuchAddressFamily},
    {EADDRINUSE, SocketError::kAddressInUse},
    {EADDRNOTAVAIL, SocketError::kAddressNotAvailable},
    {ENETDOWN, SocketError::kNetworkDown},
    {ENETUNREACH, SocketError::kNetworkUnreachable},
    {ENETRESET, SocketError::kNetworkReset},
    {ECONNABORTED, SocketError::kAborted},
    {EPIPE, SocketError::kAborted},
    {ECONNRESET, SocketError::kReset},
    {ENOBUFS, SocketError::kNoBuffers},
    {ENOMEM, SocketError::kNoBuffers},
    {EISCONN, SocketError::kAlreadyConnected},
    {ENOTCONN, SocketError::kNotConnected},
    {ESHUTDOWN, SocketError::kShutDown},
    {ETIMEDOUT, SocketError::kTimedOut},
    {ECONNREFUSED, SocketError::kRefused},
    {EHOSTDOWN, SocketError::kHostDown},
    {EHOSTUNREACH, SocketError::kHostUnreachable},
};

int ResultOf(int system_result) {
  return system_result < 0 ? SocketErrorFromErrno(errno) : 0;
}

struct OptionNumber {
  int level;
  int name;
};

// In the order of SocketOption.
constexpr OptionNumber kOptions[] = {
    {SOL_SOCKET, SO_REUSEADDR}, {SOL_SOCKET, SO_REUSEADDR}, {IPPROTO_IPV6, IPV6_V6ONLY},
    {SOL_SOCKET, SO_KEEPALIVE}, {SOL_SOCKET, SO_OOBINLINE}, {IPPROTO_TCP, TCP_NODELAY},
    {SOL_SOCKET, SO_RCVBUF},    {SOL_SOCKET, SO_SNDBUF},    {SOL_SOCKET, SO_ERROR},
};

int SetNumber(SocketHandle socket, int level, int name, int value) {
  return ResultOf(setsockopt(Descriptor(socket), level, name, &value, sizeof value));
}

}  // namespace

int SocketErrorFromErrno(int number) {
  auto row = std::ranges::find(kErrors, number, &ErrnoRow::number);
  return row != std::end(kErrors) ? row->error : SocketError::kInvalidArgument;
}

bool IsAllZeros(const SocketAddress& address) {
  return address.family == AddressFamily::kIPv4 ? address.ipv4 == kAnyIPv4
                                                : address.ipv6.bytes == kAnyIPv6.bytes;
}

SystemAddress::SystemAddress(const SocketAddress& address) {
  if (address.family == AddressFamily::kIPv4) {
    v4 = {};
    v4.sin_family = AF_INET;
    v4.sin_port = htons(address.port);
    v4.sin_addr.s_addr = address.ipv4;
    length = sizeof v4;
  } else {
    v6 = {};
    v6.sin6_family = AF_INET6;
    v6.sin6_port = htons(address.port);
    memcpy(&v6.sin6_addr, address.ipv6.bytes.data(), sizeof v6.sin6_addr);
    v6.sin6_scope_id = address.ipv6.scope;
    length = sizeof v6;
  }
}

SocketAddress SystemAddress::Portable() const {
  if (any.sa_family == AF_INET)
    return {.family = AddressFamily::kIPv4, .port = ntohs(v4.sin_port), .ipv4 = v4.sin_addr.s_addr};
  SocketAddress address{.family = AddressFamily::kIPv6, .port = ntohs(v6.sin6_port)};
  memcpy(address.ipv6.bytes.data(), &v6.sin6_addr, sizeof v6.sin6_addr);
  address.ipv6.scope = v6.sin6_scope_id;
  return address;
}

int OpenSocket(AddressFamily family, SocketKind kind, SocketHandle* socket) {
  int type = kind == SocketKind::kStream ? SOCK_STREAM : SOCK_DGRAM;
  int descriptor =
      KeptDescriptor(::socket(family == AddressFamily::kIPv4 ? AF_INET : AF_INET6, type | SOCK_CLOEXEC, 0));
  if (descriptor < 0) return SocketErrorFromErrno(errno);
  CloseInChildren(descriptor);
  *socket = static_cast<SocketHandle>(descriptor);
  return 0;
}

int CloseSocket(SocketHandle socket) {
  if (socket == kNoSocket) return SocketError::kNotASocket;
  const int descriptor = Descriptor(socket);
  if (!ForgetKept(descriptor)) return 0;
  // The port is free and the peer knows, also where others have copies, as forked children do. A reset is left to close().
  linger end = {};
  socklen_t size = sizeof end;
  getsockopt(descriptor, SOL_SOCKET, SO_LINGER, &end, &size);
  if (end.l_onoff == 0 || end.l_linger != 0) shutdown(descriptor, SHUT_RDWR);
  return ResultOf(close(descriptor));
}

bool HasAllArrived(SocketHandle socket) {
  int waiting = 0;
  return ioctl(Descriptor(socket), TIOCOUTQ, &waiting) == 0 && waiting == 0;
}

int SetNonBlocking(SocketHandle socket) {
  int on = 1;
  return ResultOf(ioctl(Descriptor(socket), FIONBIO, &on));
}

int Connect(SocketHandle socket, const SocketAddress& target) {
  if (IsAllZeros(target)) return SocketError::kAddressNotAvailable;
  SystemAddress address(target);
  return ResultOf(connect(Descriptor(socket), &address.any, address.length));
}

int Bind(SocketHandle socket, const SocketAddress& local) {
  SystemAddress address(local);
  return ResultOf(bind(Descriptor(socket), &address.any, address.length));
}

int Listen(SocketHandle socket, int backlog) {
  return ResultOf(listen(Descriptor(socket), backlog));
}

int Accept(SocketHandle listener, SocketHandle* accepted) {
  int descriptor = KeptDescriptor(accept4(Descriptor(listener), nullptr, nullptr, SOCK_CLOEXEC));
  if (descriptor < 0) return SocketErrorFromErrno(errno);
  CloseInChildren(descriptor);
  *accepted = static_cast<SocketHandle>(descriptor);
  return 0;
}

int Send(SocketHandle socket, const void* bytes, int count, int* sent) {
  ssize_t result = send(Descriptor(socket), bytes, static_cast<size_t>(count), MSG_NOSIGNAL);
  if (result < 0) return SocketErrorFromErrno(errno);
  *sent = static_cast<int>(result);
  return 0;
}

int Receive(SocketHandle socket, void* buffer, int size, int* received) {
  ssize_t result = recv(Descriptor(socket), buffer, static_cast<size_t>(size), 0);
  if (result < 0) return SocketErrorFromErrno(errno);
  *received = static_cast<int>(result);
  return 0;
}

int GetSocketName(SocketHandle socket, SocketAddress* address) {
  SystemAddress system;
  if (getsockname(Descriptor(socket), &system.any, &system.length) != 0) return SocketErrorFromErrno(errno);
  *address = system.Portable();
  return 0;
}

int GetPeerName(SocketHandle socket, SocketAddress* address) {
  SystemAddress system;
  if (getpeername(Descriptor(socket), &system.any, &system.length) != 0) return SocketErrorFromErrno(errno);
  *address = system.Portable();
  return 0;
}

int SetSocketOption(SocketHandle socket, SocketOption option, int value) {
  OptionNumber number = kOptions[static_cast<int>(option)];
  // The other option alone only frees a port whose connections are still ending.
  if (option == SocketOption::kShareAddress) {
    if (int error = SetNumber(socket, SOL_SOCKET, SO_REUSEPORT, value)) return error;
  }
  return SetNumber(socket, number.level, number.name, value);
}

int GetSocketOption(SocketHandle socket, SocketOption option, int* value) {
  OptionNumber number = kOptions[static_cast<int>(option)];
  socklen_t size = sizeof *value;
  if (int error = ResultOf(getsockopt(Descriptor(socket), number.level, number.name, value, &size)))
    return error;
  if (option == SocketOption::kPendingError && *value != 0) *value = SocketErrorFromErrno(*value);
  return 0;
}

int SetLinger(SocketHandle socket, bool on, int seconds) {
  linger value{on, seconds};
  return ResultOf(setsockopt(Descriptor(socket), SOL_SOCKET, SO_LINGER, &value, sizeof value));
}

int SetKeepAliveTimes(SocketHandle socket, uint32_t time, uint32_t interval, int probes) {
  constexpr int kMostProbes = 127;  // the system's own limits
  auto seconds = [](uint32_t milliseconds) {
    constexpr int kLongest = 32767;
    return std::clamp(static_cast<int>(milliseconds / 1000), 1, kLongest);
  };
  if (int error = SetNumber(socket, IPPROTO_TCP, TCP_KEEPIDLE, seconds(time))) return error;
  if (int error = SetNumber(socket, IPPROTO_TCP, TCP_KEEPINTVL, seconds(interval))) return error;
  if (probes > 0)
    if (int error = SetNumber(socket, IPPROTO_TCP, TCP_KEEPCNT, std::min(probes, kMostProbes))) return error;
  // While sent data waits for its answer nothing is probed: the system repeats it, by itself for some 15 minutes.
  constexpr int kSystemsPatience = 900;
  int count = 0;
  socklen_t size = sizeof count;
  if (int error = ResultOf(getsockopt(Descriptor(socket), IPPROTO_TCP, TCP_KEEPCNT, &count, &size)))
    return error;
  const int patience = seconds(time) + seconds(interval) * count;
  return SetNumber(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, patience < kSystemsPatience ? patience * 1000 : 0);
}

unsigned ReadinessOf(short events) {
  unsigned ready = 0;
  if (events & (POLLIN | POLLHUP | POLLERR | POLLRDHUP)) ready |= Readiness::kReadable;
  if (events & (POLLOUT | POLLERR)) ready |= Readiness::kWritable;
  if (events & (POLLHUP | POLLERR)) ready |= Readiness::kFailed;
  return ready;
}

int PollSocket(SocketHandle socket, unsigned wanted, int milliseconds, unsigned* ready) {
  short events = 0;
  if (wanted & Readiness::kReadable) events |= POLLIN;
  if (wanted & Readiness::kWritable) events |= POLLOUT;
  // A failed socket would answer at once though nobody asks it for anything.
  pollfd request{wanted ? Descriptor(socket) : -1, events, 0};
  if (poll(&request, 1, std::max(milliseconds, 0)) < 0) return SocketErrorFromErrno(errno);
  if (request.revents & POLLNVAL) return SocketError::kNotASocket;
  *ready = ReadinessOf(request.revents);
  return 0;
}

}  // namespace tarn::platform
