// A security context of GSS-API's Kerberos mechanism (RFC 4121): two sides that have shown each other who they are, and the
// messages that they sign and seal from then on.
//
//   // Who began: the client's last login has filled `keys`.
//   if (int error = context.GssParseApRep(answer)) return error;
//   // Who was called:
//   if (int error = context.GssParseApReq(token, keytab, {}, reply)) return error;
//
//   if (int error = context.GssWrap(message, token)) return error;      // or GssGetMic, to sign only
//
// Outputs are replaced. The Block functions take a message in pieces, `final` with the last one, and hand out what is ready;
// what GssUnwrapBlock hands out is known to be right only when the last call succeeds. An error ends the message in progress.
// Its text becomes the owner's last error.
#pragma once

#include <memory>

#include "netlib/kerberos/base/messages.h"

namespace tarn {

class KrbKeytab;

struct GssKeys {
  KrbKey session_key;  // of the ticket
  KrbKey context_key;  // what the initiator chose, else the session key
  KrbKey acceptor_subkey;
  uint32_t initiator_number = 0;  // of the next message, each of its sender's
  uint32_t acceptor_number = 0;
  bool is_initiator = true;
  KrbTimestamp authenticator;  // that the acceptor has to repeat; empty when this side built none
};

class GssContext {
 public:
  explicit GssContext(ComponentBase& owner);
  ~GssContext();

  void Reset();  // also ends all messages in progress

  struct Acceptance {
    bool check_clock_skew = true;
    bool framed_reply = true;
  };
  // The reply is empty when the client doesn't want to know who answers.
  [[nodiscard]] int GssParseApReq(ByteView token, KrbKeytab& keytab, const Acceptance& how,
                                  ByteString& reply);
  [[nodiscard]] int GssParseApRep(ByteView token);

  // Signing is kNotSupported with other encryption types than those with AES: their checksums have no key.
  [[nodiscard]] int GssGetMic(ByteView message, ByteString& token);
  [[nodiscard]] int GssVerifyMic(ByteView token, ByteView message);
  [[nodiscard]] int GssWrap(ByteView message, ByteString& token);
  [[nodiscard]] int GssUnwrap(ByteView token, ByteString& message);

  // The same types only, all four. Of the tokens that GssVerifyMicBlock is given the first counts.
  [[nodiscard]] int GssGetMicBlock(ByteView chunk, bool final, ByteString& token);
  [[nodiscard]] int GssVerifyMicBlock(ByteView token, ByteView chunk, bool final);
  [[nodiscard]] int GssWrapBlock(ByteView chunk, bool final, ByteString& token_part);
  [[nodiscard]] int GssUnwrapBlock(ByteView chunk, bool final, ByteString& message_part);

  GssKeys keys;

 private:
  struct InProgress;
  struct ApRequest;

  int ReadApReq(ByteView token, KrbKeytab& keytab, ApRequest* request);
  int CheckClient(const ApRequest& request, bool check_clock_skew);
  int BuildApRep(const KrbTimestamp& authenticator, ByteString& message);
  int Invalid(const char* text) { return owner_.SetError(KerberosError::kInvalid, text); }

  ComponentBase& owner_;
  std::unique_ptr<InProgress> in_progress_;  // the messages that come in pieces
};

// The token's frame (RFC 2743, 3.1) around an AP-REQ or AP-REP.
[[nodiscard]] int KrbWrapGssToken(uint8_t message_tag, ByteView message, ByteString& token);

}  // namespace tarn
