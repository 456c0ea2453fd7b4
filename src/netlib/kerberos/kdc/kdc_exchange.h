// What a client and its KDC say to each other in one login (RFC 4120, 3.1 and 3.3): the first ticket is for asking for others,
// the second one for the service. It knows nothing of sockets and of time.
//
//   exchange.Reset();
//   while (exchange.NeedsRequest()) {
//     if (int error = exchange.BuildRequest(request)) return error;
//     … if (int error = exchange.TakeReply(reply)) return error;
//   }
//   return exchange.BuildGssToken(context, token);
//
// Errors are those of KerberosError, the ciphers and DER; their texts become the owner's last error.
#pragma once

#include "netlib/kerberos/base/kerberos_log.h"
#include "netlib/kerberos/base/messages.h"
#include "netlib/kerberos/kdc/login_keys.h"

namespace tarn {

class GssContext;
struct KrbCredential;

class KdcExchange {
 public:
  KdcExchange(ComponentBase& owner, KerberosLog& log, KrbLogin& login)
      : owner_(owner), log_(log), login_(login) {}

  void Reset();  // forgets the last login
  // Begins with a ticket-granting ticket, in place of showing who logs in.
  void StartWith(const KrbCredential& credential);

  bool NeedsRequest() const { return state_ == State::kStart || state_ == State::kGranted; }
  bool AwaitsReply() const { return state_ == State::kAsSent || state_ == State::kTgsSent; }
  [[nodiscard]] int BuildRequest(ByteString& request);
  [[nodiscard]] int TakeReply(ByteView reply);

  // What the service is shown, and the context that begins with it.
  [[nodiscard]] int BuildGssToken(GssContext& context, ByteString& token);

 private:
  enum class State { kStart, kAsSent, kGranted, kTgsSent, kHasTicket };

  int BuildBody(uint8_t request_tag, ByteString& body);
  int ShowWhoLogsIn(KrbWriter& padata);
  int ShowTicket(ByteView body, KrbWriter& padata);
  struct Authenticator;
  int BuildApRequest(const Authenticator& authenticator, ByteString& request);

  int TakeError(ByteView reply);
  int TakeTicket(ByteView reply);
  int DecryptPart(const KrbFields& reply, ByteString& plaintext);
  int TakePart(ByteView plaintext);
  int CheckWhatWasAskedFor(const KrbFields& part);

  ComponentBase& owner_;
  KerberosLog& log_;
  KrbLogin& login_;

  State state_ = State::kStart;
  LoginKeys keys_{owner_, log_, login_};
  int resends_ = 0;
  uint32_t nonce_ = 0;
  String ticket_;  // the last one, with its session key
  KrbKey session_key_;
};

}  // namespace tarn
