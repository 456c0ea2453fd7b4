/*
 * Keeps a socket's timeouts, local address and handle. Times arrive in the caller's unit, are
 * stored in milliseconds and become absolute tick counts when armed. Names pass through Resolve,
 * which may also choose the address family, and Endpoint joins the result with a port for that
 * family. The address getters share one text buffer, so a returned pointer holds only until the
 * next of them is called.
 */
#include "netlib/sockets/socket.h"

#include <algorithm>
#include <utility>

#include "netlib/base/errors.h"
#include "netlib/sockets/errors.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::AddressFamily;
using platform::SocketAddress;

// The pool has to let go first, since the system may give the number of a closed handle to a new
// socket.
Socket::~Socket() {
  if (IsOpen() && pool_) pool_->Remove(socket_);
  if (IsOpen()) platform::CloseSocket(socket_);
}

int Socket::GetTimeout() const {
  return timeout_in_milliseconds_ ? timeout_ : timeout_ / 1000;
}

// Seconds are clamped before they are multiplied: 3000000 gives 2147483000 instead of overflowing
// an int.
int Socket::MillisecondsOf(int value) const {
  constexpr int kLongest = 2147483;  // whose milliseconds still fit
  return timeout_in_milliseconds_ ? value : std::clamp(value, -kLongest, kLongest) * 1000;
}

int Socket::SetTimeout(int value, bool clear_deadline) {
  if (clear_deadline) deadline_ = 0;
  timeout_ = MillisecondsOf(value);
  return 0;
}

void Socket::ArmIdleTimeout() {
  idle_deadline_ = idle_timeout_ > 0 ? platform::GetTickCount64() + static_cast<uint64_t>(idle_timeout_) : 0;
}

// The lower bound of 1 keeps the sum from becoming 0, which would mean no deadline.
void Socket::ArmTimeout() {
  ArmIdleTimeout();
  // A negative one means that nobody waits; its deadline has passed.
  deadline_ = timeout_ != 0 ? std::max(platform::GetTickCount64() + timeout_, uint64_t{1}) : 0;
}

int Socket::SetLocalHost(const char* text) {
  ClearLastError();
  local_host_ = text ? text : "";
  return Resolve(local_host_.c_str(), &local_address_);
}

int Socket::Resolve(const char* host, HostAddress* address) {
  *address = {};
  if (*host == 0) return 0;
  if (ip_version_ == IpVersion::kTrySixFirst) {
    // The outcome stays in use_ipv6_, so a failed lookup makes the line below ask for IPv4 and
    // Endpoint build an IPv4 address.
    use_ipv6_ = platform::LookUpIPv6(host, &address->ipv6) == 0;
    if (use_ipv6_) return 0;
  }
  return use_ipv6_ ? platform::LookUpIPv6(host, &address->ipv6) : platform::LookUpIPv4(host, &address->ipv4);
}

SocketAddress Socket::Endpoint(const HostAddress& address, int port) const {
  return {.family = use_ipv6_ ? AddressFamily::kIPv6 : AddressFamily::kIPv4,
          .port = static_cast<uint16_t>(port),
          .ipv4 = address.ipv4,
          .ipv6 = address.ipv6};
}

const char* Socket::GetLocalAddress() {
  bool is_set =
      use_ipv6_ ? local_address_.ipv6 != platform::kAnyIPv6 : local_address_.ipv4 != platform::kAnyIPv4;
  if (is_set) return KeepAddressText(Endpoint(local_address_, 0));
  if (int error = platform::GetHostName(&address_text_)) FormatNetworkError(error);
  return address_text_.c_str();
}

const char* Socket::GetLocalHostAddress() {
  if (use_ipv6_) return KeepAddressText(Endpoint(local_address_, 0));
  HostAddress address;
  const char* text = GetLocalAddress();
  return platform::LookUpIPv4(text, &address.ipv4) == 0 ? KeepAddressText(Endpoint(address, 0)) : text;
}

int Socket::GetLocalPort() const {
  SocketAddress address;
  return IsOpen() && platform::GetSocketName(socket_, &address) == 0 ? address.port : 0;
}

const char* Socket::KeepAddressText(const SocketAddress& address) {
  address_text_ = AddressText(address);
  return address_text_.c_str();
}

void Socket::CloseSocket() {
  if (!IsOpen()) return;
  AsyncSelect(0, 0);
  if (pool_) pool_->Remove(socket_);
  // The member is emptied along with the close, so a second call returns at once.
  platform::CloseSocket(std::exchange(socket_, kNoSocket));
  owes_read_ = false;
  ++closed_sockets_;
}

}  // namespace tarn
