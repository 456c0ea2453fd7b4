// Network sockets as the library's socket classes know them: handles, addresses and error numbers of one shape,
// whatever the system has. Every function returns a SocketError, 0 for success, and leaves its outputs alone when it
// fails. Any thread may call.
//
//   SocketHandle socket;
//   if (int error = OpenSocket(AddressFamily::kIPv4, SocketKind::kStream, &socket)) return error;
//   if (int error = Connect(socket, address)) …               // SocketError::kWouldBlock: not yet
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace tarn::platform {

using SocketHandle = uint64_t;
constexpr SocketHandle kNoSocket = ~SocketHandle{0};

struct SocketError {
  enum : int {
    kInterrupted = 10004,
    kBadNumber = 10009,
    kAccessDenied = 10013,
    kBadAddress = 10014,
    kInvalidArgument = 10022,
    kTooManyOpen = 10024,
    kWouldBlock = 10035,
    kInProgress = 10036,
    kAlreadyInProgress = 10037,
    kNotASocket = 10038,
    kNoDestination = 10039,
    kMessageTooLong = 10040,
    kWrongProtocolType = 10041,
    kBadOption = 10042,
    kNoSuchProtocol = 10043,
    kNoSuchSocketKind = 10044,
    kNotSupported = 10045,
    kNoSuchProtocolFamily = 10046,
    kNoSuchAddressFamily = 10047,
    kAddressInUse = 10048,
    kAddressNotAvailable = 10049,
    kNetworkDown = 10050,
    kNetworkUnreachable = 10051,
    kNetworkReset = 10052,
    kAborted = 10053,
    kReset = 10054,
    kNoBuffers = 10055,
    kAlreadyConnected = 10056,
    kNotConnected = 10057,
    kShutDown = 10058,
    kTimedOut = 10060,
    kRefused = 10061,
    kHostDown = 10064,
    kHostUnreachable = 10065,
    kNotInitialised = 10093,
    kHostNotFound = 11001,
    kTryAgain = 11002,
    kNoRecovery = 11003,
    kNoData = 11004,
  };
};

enum class AddressFamily { kIPv4 = 2, kIPv6 = 23 };
enum class SocketKind { kStream = 1, kDatagram = 2 };

using IPv4Address = uint32_t;  // its bytes in memory as on the wire
constexpr IPv4Address kAnyIPv4 = 0;

struct IPv6Address {
  std::array<uint8_t, 16> bytes{};
  uint32_t scope = 0;

  bool operator==(const IPv6Address&) const = default;
};
constexpr IPv6Address kAnyIPv6{};

struct SocketAddress {
  AddressFamily family = AddressFamily::kIPv4;
  uint16_t port = 0;
  IPv4Address ipv4 = kAnyIPv4;
  IPv6Address ipv6{};
};

[[nodiscard]] int OpenSocket(AddressFamily family, SocketKind kind, SocketHandle* socket);
int CloseSocket(SocketHandle socket);
[[nodiscard]] int SetNonBlocking(SocketHandle socket);

// An address of all zeros is refused as a target (kAddressNotAvailable): it would be this machine.
[[nodiscard]] int Connect(SocketHandle socket, const SocketAddress& target);
[[nodiscard]] int Bind(SocketHandle socket, const SocketAddress& address);
[[nodiscard]] int Listen(SocketHandle socket, int backlog);
[[nodiscard]] int Accept(SocketHandle listener, SocketHandle* accepted);

// 0 bytes received: the other side has ended its data.
[[nodiscard]] int Send(SocketHandle socket, const void* bytes, int count, int* sent);
[[nodiscard]] int Receive(SocketHandle socket, void* buffer, int size, int* received);
// Whether the other side's system has acknowledged all that was sent.
bool HasAllArrived(SocketHandle socket);

[[nodiscard]] int GetSocketName(SocketHandle socket, SocketAddress* address);
[[nodiscard]] int GetPeerName(SocketHandle socket, SocketAddress* address);

enum class SocketOption {
  kShareAddress,      // others may have the same address
  kExclusiveAddress,  // nobody else may; a port whose last connections are just ending is free
  kOnlyIPv6,
  kKeepAlive,
  kUrgentDataInline,
  kNoDelay,
  kReceiveBuffer,
  kSendBuffer,
  kPendingError,  // only to be asked; asking clears it
};
[[nodiscard]] int SetSocketOption(SocketHandle socket, SocketOption option, int value);
[[nodiscard]] int GetSocketOption(SocketHandle socket, SocketOption option, int* value);
// Whether a close waits for unsent data; on with 0 seconds it drops them and resets the connection.
[[nodiscard]] int SetLinger(SocketHandle socket, bool on, int seconds);
// Milliseconds, of which the system takes whole seconds; 0 probes leave its own number. Data that is being sent waits no
// longer for its answer than all of them take, nor for a peer that reads nothing.
[[nodiscard]] int SetKeepAliveTimes(SocketHandle socket, uint32_t time, uint32_t interval, int probes);

// What a socket is asked for and answers. A failed one is readable and writable too.
struct Readiness {
  enum : unsigned { kReadable = 1, kWritable = 2, kFailed = 4 };
};
// Waits until the socket is one of the wanted things or has failed. With nothing wanted it waits the time out.
// kInterrupted when a signal came first.
[[nodiscard]] int PollSocket(SocketHandle socket, unsigned wanted, int milliseconds, unsigned* ready);

std::string AddressText(const SocketAddress& address);  // without the port
std::string IPv4Text(IPv4Address address);
std::string IPv6Text(const IPv6Address& address);  // with its scope
// An IPv6 listener that serves both families sees IPv4 peers so.
bool HoldsIPv4(const IPv6Address& address, IPv4Address* ipv4);
bool ParseIPv4(const char* text, IPv4Address* address);  // in any of the old notations: 127.1, 0x7f000001

int GetHostName(std::string* name);

// Look-ups; a text that is an address already is read without asking anybody. The first address of the answer.
[[nodiscard]] int LookUpIPv4(const char* host, IPv4Address* address);
[[nodiscard]] int LookUpAll(const char* host, std::vector<SocketAddress>* addresses);  // of both families
[[nodiscard]] int LookUpIPv6(const char* host, IPv6Address* address);  // also "fe80::1%3" and "fe80::1%eth0"

// While it lives, this thread's look-ups end with kTryAgain as soon as `goes_on` is false, which is asked every few
// milliseconds. A resolver that keeps silent would otherwise hold them for as long as the system lets it.
class LookUpLimit {
 public:
  explicit LookUpLimit(std::function<bool()> goes_on);
  ~LookUpLimit();
  LookUpLimit(const LookUpLimit&) = delete;
  LookUpLimit& operator=(const LookUpLimit&) = delete;

  bool GoesOn() const { return goes_on_(); }

 private:
  const std::function<bool()> goes_on_;
  const LookUpLimit* const outer_;
};

}  // namespace tarn::platform
