// HTTP's CONNECT (RFC 9110, 9.3.6), and the ways in which a proxy is told who asks.

#include "netlib/auth/digest_auth.h"
#include "netlib/auth/token_source.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/sockets/proxy/firewall_settings.h"
#include "netlib/sockets/proxy/proxy_response.h"
#include "netlib/sockets/proxy/tunnel_exchange.h"

namespace tarn {

using Result = TunnelStep::Result;

namespace {

constexpr const char* kTooLong = "firewall response too long";

// The request, with an authorization when it isn't empty.
class HttpExchange : public TunnelExchange {
 protected:
  using TunnelExchange::TunnelExchange;

  std::string Authority() const {
    bool is_ipv6 = target_.host.find(':') != std::string::npos && !target_.host.starts_with('[');
    return (is_ipv6 ? '[' + target_.host + ']' : target_.host) + ':' + std::to_string(target_.port);
  }

  TunnelStep Request(const std::string& headers, const std::string& authorization,
                     const std::string& headers_behind = {}) const {
    TunnelStep step;
    step.request = "CONNECT " + Authority() + " HTTP/1.0" + headers;
    if (!authorization.empty()) {
      step.request += "\r\nProxy-Authorization: ";
      step.secret_start = step.request.size();
      step.secret_size = authorization.size();
      step.request += authorization;
    }
    step.request += headers_behind;
    if (!proxy_.user_agent.empty()) step.request += "\r\nUser-Agent: " + proxy_.user_agent;
    step.request += "\r\n\r\n";
    return step;
  }
};

// One request, with a name and a password or without.
class PlainConnect : public HttpExchange {
 public:
  using HttpExchange::HttpExchange;

  TunnelStep Start() override {
    if (proxy_.user.empty() && proxy_.password.empty()) return Request("", "");
    std::string login = proxy_.user + ':' + proxy_.password;
    String encoded;
    if (Base64Encode(encoded, login.data(), static_cast<int>(login.size())) != 0)
      return TunnelStep::Failure();
    return Request("", "Basic " + std::string(encoded.View()));
  }

  TunnelStep OnData(ByteView data) override {
    response_.Add(data);
    reply_.append(data.begin(), data.end());
    if (response_.IsUnreadable()) return TunnelStep::Failure(kTooLong);
    if (!response_.HasStatus()) return {};
    if (response_.Status().starts_with('2'))
      return response_.HasEnded() ? TunnelStep{.result = Result::kIsOpen, .rest = response_.Rest()}
                                  : TunnelStep();
    std::string text = "Firewall error. " + response_.StatusLine();
    if (!text.ends_with('.')) text += '.';
    return {.result = Result::kRefuses, .text = std::move(text), .reply = reply_};
  }

 private:
  ProxyResponse response_;
  std::string reply_;
};

// A first request that is to be refused with a challenge, and a second one with its answer.
class ChallengedConnect : public HttpExchange {
 public:
  using HttpExchange::HttpExchange;

  TunnelStep OnData(ByteView data) override {
    response_.Add(data);
    if (response_.IsUnreadable()) return TunnelStep::Failure(kTooLong);
    if (!response_.HasStatus()) return {};
    std::string_view status = response_.Status();
    bool is_open = has_answered_ ? Accepts(status) : status == "200";
    bool challenges = !has_answered_ && (status == "401" || status == "407");
    if (!is_open && !challenges) return Refusal();
    if (!response_.HasEnded()) return {};
    if (is_open) return {.result = Result::kIsOpen, .rest = response_.Rest()};
    has_answered_ = true;
    TunnelStep answer = Answer(response_.Challenges());
    response_.Begin();
    return answer;
  }

 protected:
  virtual const char* SchemeText() const = 0;
  virtual const std::string& ReportedReply(const ProxyResponse& response) const {
    return response.StatusLine();
  }
  virtual bool Accepts(std::string_view status) const = 0;
  virtual TunnelStep Answer(const std::vector<std::string>& challenges) = 0;

 private:
  TunnelStep Refusal() const {
    std::string text = has_answered_
                           ? std::string("Firewall error after ") + SchemeText() +
                                 " authentication. Expected a status code beginning with 2 but got: "
                           : std::string("Firewall error while attempting ") + SchemeText() +
                                 " authentication. Expected 401 or 407 but got: ";
    return {.result = Result::kRefuses,
            .text = text.append(response_.StatusAndText()),
            .reply = ReportedReply(response_)};
  }

  ProxyResponse response_;
  bool has_answered_ = false;
};

// What stands behind the scheme's name in each of its challenges.
std::vector<std::string> ChallengesOf(std::string_view scheme, const std::vector<std::string>& challenges) {
  std::vector<std::string> found;
  for (std::string_view challenge : challenges)
    if (EqualsIgnoreCase(challenge.substr(0, challenge.find(' ')), scheme))
      found.emplace_back(challenge.substr(std::min(scheme.size() + 1, challenge.size())));
  return found;
}

class DigestConnect : public ChallengedConnect {
 public:
  using ChallengedConnect::ChallengedConnect;

  TunnelStep Start() override { return Request(Headers(), ""); }

 private:
  const char* SchemeText() const override { return "digest"; }
  bool Accepts(std::string_view status) const override { return status == "200"; }

  TunnelStep Answer(const std::vector<std::string>& challenges) override {
    DigestAuth auth;
    auth.user = proxy_.user;
    auth.password = proxy_.password;
    for (const std::string& challenge : ChallengesOf("Digest", challenges))
      if (auth.ParseChallenge(challenge) != 0) return TunnelStep::Failure();
    auth.SetRequest("CONNECT", proxy_.digest_uri.empty() ? Authority() : proxy_.digest_uri, "");
    std::string value;
    if (auth.BuildAuthorization(&value) != 0) return TunnelStep::Failure(auth.ErrorText());
    return Request(Headers(), value);
  }

  std::string Headers() const {
    return "\r\nHost: " + Authority() +
           "\r\nContent-Length: 0\r\nProxy-Connection: Keep-Alive\r\nPragma: no-cache";
  }
};

class TokenConnect : public ChallengedConnect {
 public:
  TokenConnect(const FirewallSettings& proxy, TunnelTarget target, TokenSource* tokens)
      : ChallengedConnect(proxy, std::move(target)), tokens_(tokens) {}

  TunnelStep Start() override {
    if (tokens_->SetCredentials(Scheme(), proxy_.user.c_str(), proxy_.password.c_str()) != 0)
      return TunnelStep::Failure();
    TunnelStep step = WithToken();
    step.note = tokens_->StatusText();
    return step;
  }

 private:
  const char* Scheme() const { return proxy_.type == FirewallType::kHttpNtlm ? "NTLM" : "Negotiate"; }
  const char* SchemeText() const override { return "NTLM"; }  // also for the other
  const std::string& ReportedReply(const ProxyResponse&) const override { return challenge_; }
  bool Accepts(std::string_view status) const override { return status.starts_with('2'); }

  TunnelStep Answer(const std::vector<std::string>& challenges) override {
    for (const std::string& challenge : ChallengesOf(Scheme(), challenges)) challenge_ = challenge;
    return WithToken();
  }

  TunnelStep WithToken() {
    const std::string service = "HTTP/" + proxy_.Host();  // that of the proxy, which is to read it
    std::string token;
    if (tokens_->GetToken(Scheme(), service.c_str(), challenge_.c_str(), &token) != 0)
      return TunnelStep::Failure();
    return Request("", std::string(Scheme()) + ' ' + token, "\r\nProxy-Connection: Keep-Alive");
  }

  TokenSource* tokens_;
  std::string challenge_;  // empty for the first token
};

}  // namespace

std::unique_ptr<TunnelExchange> MakeHttpExchange(const FirewallSettings& proxy, TunnelTarget target,
                                                 TokenSource* tokens) {
  switch (proxy.type) {
    case FirewallType::kHttp:
      return std::make_unique<PlainConnect>(proxy, std::move(target));
    case FirewallType::kHttpDigest:
      return std::make_unique<DigestConnect>(proxy, std::move(target));
    default:
      return std::make_unique<TokenConnect>(proxy, std::move(target), tokens);
  }
}

}  // namespace tarn
