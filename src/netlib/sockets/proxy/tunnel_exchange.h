// What is said to a proxy until the connection through it stands. FirewallTunnel makes one for each connection, hands it
// what the proxy sends, in pieces of any size, and does what each step says.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class FirewallSettings;
class TokenSource;

struct TunnelStep {
  enum class Result {
    kGoesOn,   // after the request, if there is one, more has to come
    kIsOpen,   // the rest is the application's
    kFails,    // the connection has to end
    kRefuses,  // the proxy doesn't want to; the connection stays
  };
  Result result = Result::kGoesOn;
  std::string request = {};
  size_t secret_start = 0;  // the part of the request that no record shows
  size_t secret_size = 0;
  std::string note = {};   // for the client's log
  std::string text = {};   // why it doesn't go on; empty when the client's last error says it
  std::string reply = {};  // what a refusing proxy said
  std::string rest = {};

  static TunnelStep Failure(std::string text = {}) {
    return {.result = Result::kFails, .text = std::move(text)};
  }
};

// Where the tunnel leads.
struct TunnelTarget {
  std::string host;
  int port = 0;
};

class TunnelExchange {
 public:
  TunnelExchange(const FirewallSettings& proxy, TunnelTarget target)
      : proxy_(proxy), target_(std::move(target)) {}
  virtual ~TunnelExchange() = default;

  virtual TunnelStep Start() = 0;
  virtual TunnelStep OnData(ByteView data) = 0;

 protected:
  const FirewallSettings& proxy_;
  const TunnelTarget target_;
};

// Null for a type that there isn't. Only NTLM and Negotiate need tokens, and fail without.
std::unique_ptr<TunnelExchange> MakeTunnelExchange(const FirewallSettings& proxy, TunnelTarget target,
                                                   TokenSource* tokens);

// Its parts: HTTP's CONNECT with each way to log in, and the versions of SOCKS.
std::unique_ptr<TunnelExchange> MakeHttpExchange(const FirewallSettings& proxy, TunnelTarget target,
                                                 TokenSource* tokens);
std::unique_ptr<TunnelExchange> MakeSocksExchange(const FirewallSettings& proxy, TunnelTarget target);

}  // namespace tarn
