// Where the firewall or proxy stands through which a connection is made, and how to log in there.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/sockets/sockets.h"

namespace tarn {

enum class FirewallType : uint8_t {
  kNone = 0,
  kHttp = 1,
  kSocks4 = 2,
  kSocks5 = 3,
  kHttpNtlm = 4,
  kHttpNegotiate = 5,
  kHttpDigest = 6,
  kSocks4a = 10,
};

// An IPv6 address may stand in brackets.
std::string_view WithoutBrackets(std::string_view host);

class FirewallSettings {
 public:
  FirewallType type = FirewallType::kNone;  // may hold other numbers: connecting then fails
  unsigned port = 0;
  std::string user;
  std::string password;
  std::string digest_uri;
  std::string user_agent;

  bool IsUsed() const { return type != FirewallType::kNone; }

  int SetHost(std::string_view host);  // looks it up
  const std::string& Host() const { return host_; }
  const platform::SocketAddress& HostAddress() const { return host_address_; }
  int SetAutoDetect(bool on);  // takes the system's proxy, when it has one
  bool AutoDetects() const { return auto_detect_; }
  // Whether the system's settings, when they were taken, or a list of exceptions have a host reached directly.
  bool IsBypassed(const char* host, int port, const char* exceptions) const;
  void Drop();  // goes without it from now on

 private:
  void TakeServer(FirewallType server_type, std::string_view server);

  std::string host_;
  platform::SocketAddress host_address_;
  bool auto_detect_ = false;
};

}  // namespace tarn
