// SOCKS 4, 4A and 5 (RFC 1928, RFC 1929).

#include <algorithm>
#include <cstring>

#include "netlib/base/bytes/endian.h"
#include "netlib/sockets/proxy/firewall_settings.h"
#include "netlib/sockets/proxy/tunnel_exchange.h"

namespace tarn {

using Result = TunnelStep::Result;

namespace {

constexpr char kConnect = 1;

std::string PortBytes(int port) {
  char bytes[2];
  StoreBig(bytes, static_cast<uint16_t>(port));
  return {bytes, sizeof bytes};
}

// False when the name has no such address.
bool AppendIPv4(const std::string& host, std::string* request) {
  platform::IPv4Address address;
  if (platform::LookUpIPv4(host.c_str(), &address) != 0) return false;
  request->append(reinterpret_cast<const char*>(&address), sizeof address);
  return true;
}

struct Answer {
  int code;
  const char* text;
};

template <size_t kCount>
TunnelStep FailureOf(const Answer (&answers)[kCount], int code) {
  auto row = std::ranges::find(answers, code, &Answer::code);
  return TunnelStep::Failure(row != std::end(answers) ? row->text
                                                      : "unknown firewall error: " + std::to_string(code));
}

class Socks4 : public TunnelExchange {
 public:
  using TunnelExchange::TunnelExchange;

  TunnelStep Start() override {
    TunnelStep step;
    step.request = {4, kConnect};
    step.request += PortBytes(target_.port);
    bool names_host = proxy_.type == FirewallType::kSocks4a;
    if (names_host)
      step.request.append({0, 0, 0, 1});  // no address: the name follows
    else if (!AppendIPv4(target_.host, &step.request))
      return TunnelStep::Failure();
    step.request += proxy_.user + '\0';
    if (names_host) step.request += target_.host + '\0';
    return step;
  }

  TunnelStep OnData(ByteView data) override {
    constexpr size_t kReplySize = 8;
    constexpr int kGranted = 90;
    constexpr Answer kAnswers[] = {
        {91, "firewall request rejected or failed"},
        {92, "firewall request rejected because identd is not available"},
        {93, "firewall request rejected because identd reports different user"},
    };
    reply_.append(data.begin(), data.end());
    if (reply_.size() < kReplySize) return {};
    int code = static_cast<signed char>(reply_[1]);
    if (code != kGranted) return FailureOf(kAnswers, code);
    return {.result = Result::kIsOpen, .rest = reply_.substr(kReplySize)};
  }

 private:
  std::string reply_;
};

class Socks5 : public TunnelExchange {
 public:
  using TunnelExchange::TunnelExchange;

  TunnelStep Start() override {
    bool has_login = !proxy_.user.empty() && !proxy_.password.empty();
    return {.request = has_login ? std::string{5, 2, kNoLogin, kPassword} : std::string{5, 1, kNoLogin}};
  }

  TunnelStep OnData(ByteView data) override {
    reply_.append(data.begin(), data.end());
    if (reply_.size() < 2) return {};
    uint8_t code = static_cast<uint8_t>(reply_[1]);
    switch (awaited_) {
      case Awaited::kMethod:
        return OnMethod(code);
      case Awaited::kLogin:
        if (code != 0) return TunnelStep::Failure("firewall authentication failed: " + std::to_string(code));
        return Connect();
      default:
        return OnConnected(code);
    }
  }

 private:
  enum class Awaited { kMethod, kLogin, kConnection };
  static constexpr char kNoLogin = 0, kPassword = 2;      // methods
  static constexpr char kIPv4 = 1, kName = 3, kIPv6 = 4;  // kinds of addresses
  static constexpr size_t kLongestField = 255;

  TunnelStep OnMethod(uint8_t method) {
    constexpr uint8_t kNone = 255;
    if (method == kNone) return TunnelStep::Failure("no acceptable firewall authentication methods");
    if (method == kNoLogin) return Connect();
    if (method != kPassword) return TunnelStep::Failure("unknown firewall authentication method");
    reply_.clear();
    awaited_ = Awaited::kLogin;
    TunnelStep step;
    step.request = char{1} + Field(proxy_.user);
    step.secret_start = step.request.size() + 1;
    step.request += Field(proxy_.password);
    step.secret_size = step.request.size() - step.secret_start;
    return step;
  }

  static std::string Field(const std::string& text) {
    std::string cut = text.substr(0, kLongestField);
    return static_cast<char>(cut.size()) + cut;
  }

  TunnelStep Connect() {
    reply_.clear();
    awaited_ = Awaited::kConnection;
    TunnelStep step;
    step.request = {5, kConnect, 0};
    if (target_.host.starts_with('*')) {  // the proxy is to look it up
      std::string name = target_.host.substr(1);
      if (name.size() > kLongestField) return TunnelStep::Failure("host name too long");
      step.request += kName + Field(name);
    } else {
      step.request += kIPv4;
      if (!AppendIPv4(target_.host, &step.request)) return TunnelStep::Failure();
    }
    step.request += PortBytes(target_.port);
    return step;
  }

  TunnelStep OnConnected(uint8_t code) {
    constexpr Answer kAnswers[] = {
        {1, "general SOCKS server failure"}, {2, "connection not allowed by ruleset"},
        {3, "network unreachable"},          {4, "host unreachable"},
        {5, "connection refused"},           {6, "TTL expired"},
        {7, "command not supported"},        {8, "address type not supported"},
    };
    if (code != 0) return FailureOf(kAnswers, code);
    constexpr size_t kAddress = 4;
    if (reply_.size() <= kAddress) return {};
    size_t size = 0;
    switch (reply_[kAddress - 1]) {
      case kIPv6:
        size = 16;
        break;
      case kName:
        size = 1 + static_cast<uint8_t>(reply_[kAddress]);
        break;
      default:
        size = 4;
    }
    size += kAddress + 2;
    if (reply_.size() < size) return {};
    return {.result = Result::kIsOpen, .rest = reply_.substr(size)};
  }

  Awaited awaited_ = Awaited::kMethod;
  std::string reply_;
};

}  // namespace

std::unique_ptr<TunnelExchange> MakeSocksExchange(const FirewallSettings& proxy, TunnelTarget target) {
  if (proxy.type == FirewallType::kSocks5) return std::make_unique<Socks5>(proxy, std::move(target));
  return std::make_unique<Socks4>(proxy, std::move(target));
}

}  // namespace tarn
