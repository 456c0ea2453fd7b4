// TcpClient: connecting to a name that may have addresses of both families. IPv6 gets a short time of its own first.

#include <algorithm>
#include <utility>

#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

namespace {

constexpr int kAttemptTime = 300;  // milliseconds

void LogRace(TcpClient& client, const std::string& text) {
  client.Log(3, ("HappyEyeballs: " + text).c_str(), "Info");
}

bool IsIPv4Text(const std::string& text) {
  platform::IPv4Address address;
  return platform::ParseIPv4(text.c_str(), &address);
}

bool LooksLikeIPv6(const std::string& text) {
  return text.find(':') != std::string::npos &&
         text.find_first_not_of("0123456789abcdefABCDEF:%") == std::string::npos;
}

}  // namespace

// Whether the host has an address in the family that the last connection didn't use. Connecting looks for both.
bool TcpClient::WillRaceFind(const char* host) const {
  platform::IPv4Address ipv4;
  platform::IPv6Address ipv6;
  if (ip_version_ != IpVersion::kRace) return false;
  return (use_ipv6_ ? platform::LookUpIPv4(host, &ipv4) : platform::LookUpIPv6(host, &ipv6)) == 0;
}

void TcpClient::ChooseFamily(const std::string& remote) {
  const std::string& local = local_host_;
  LogRace(*this, "Local Address: " + local + ", Remote Address: " + remote);
  if (race_.local == local && race_.remote == remote && !remote.empty()) {
    LogRace(*this, "Local Address and Remote Addesss are not changed, reuse the previous result");
    return;
  }
  bool remote_is_ipv6 = LooksLikeIPv6(remote), local_is_ipv6 = LooksLikeIPv6(local);
  bool is_literal = IsIPv4Text(remote) || remote_is_ipv6 || IsIPv4Text(local) || local_is_ipv6;
  race_ = {local, remote, is_literal, !is_literal || local_is_ipv6 || (remote_is_ipv6 && local.empty())};
}

int TcpClient::AttemptWith(bool ipv6, Target* target) {
  LogRace(*this, ipv6 ? "Try to connect with IPv6 addresses" : "Try to connect with IPv4 addresses");
  use_ipv6_ = ipv6;
  (void)Resolve(local_host_.c_str(), &local_address_);
  (void)Resolve(target->host.c_str(), &target->address);
  target->is_ipv6 = use_ipv6_;
  if (!tunnel_.IsUsed()) remote_address_ = target->address;
  return Attempt(*target);
}

// The socket alone: what proxies and TLS still have to say takes its own time.
bool TcpClient::WaitUntilConnected() {
  ArmTimeout();
  while (IsOpen() && !connected_ && WaitEvents(std::min(WaitSlice(), kAttemptTime))) {
  }
  return connected_;
}

int TcpClient::ConnectRacing(Target target) {
  ChooseFamily(target.host);
  int timeout = std::exchange(timeout_, kAttemptTime);
  uint64_t deadline = std::exchange(deadline_, 0);

  bool races = !std::exchange(race_.is_known, true);
  race_.has_second_try = races;
  int error = AttemptWith(race_.ipv6_first, &target);
  const bool has_begun = error == 0;
  if (races && has_begun && WaitUntilConnected()) {
    LogRace(*this, std::string("Connected to remote host with ") + (use_ipv6_ ? "IPv6" : "IPv4"));
  } else if (races) {
    LogRace(*this, "Connected failed: " + (error ? std::to_string(error) : std::string(LastErrorText())));
    Close();
    race_.ipv6_first = false;
  }
  race_.has_second_try = false;
  if (races && !connected_) {
    error = AttemptWith(false, &target);
    const bool is_only_slow = has_begun && target.address.ipv4 == platform::kAnyIPv4;
    if (is_only_slow) error = AttemptWith(true, &target);  // there is no other address
  }

  timeout_ = timeout;
  deadline_ = absolute_timeout_ ? deadline : 0;
  if (!connected_) race_.remote.clear();  // the next connect finds out anew
  return error;
}

}  // namespace tarn
