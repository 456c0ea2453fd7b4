// GssContext: how a context is established.

#include "netlib/kerberos/gss/gss_context.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/encoding/dates.h"
#include "netlib/kerberos/base/kdc_errors.h"
#include "netlib/kerberos/gss/tickets.h"

namespace tarn {

namespace {

constexpr char kMechanism[] = "1.2.840.113554.1.2.2";
constexpr uint8_t kFrame = DerTag::Application(0);

// The message in a token's frame. Its identifier, two bytes, looks like an empty element and isn't compared.
bool Unframe(ByteView token, ByteView* message) {
  constexpr int kElements = 3;
  pki::Asn1Element frame(token);
  String mechanism;
  if (frame.Tag() != kFrame || frame.ParseChildren() != 0 || frame.ChildCount() != kElements) return false;
  if (pki::DerGetElementOid(frame.Child(0).Der(), 0, mechanism) != 0 || mechanism != kMechanism) return false;
  *message = frame.Child(2).Der();
  return true;
}

// This one length has always taken three bytes here.
int FrameOf255(ByteView contents, ByteString& token) {
  constexpr uint8_t kHeader[] = {kFrame, 0x82, 0, 255};
  if (int error = token.Assign(kHeader)) return error;
  return token.AppendBytes(contents);
}

}  // namespace

int KrbWrapGssToken(uint8_t message_tag, ByteView message, ByteString& token) {
  const uint8_t identifier[] = {static_cast<uint8_t>(message_tag == KrbTag::kApRequest ? 1 : 2), 0};
  pki::DerWriter contents, frame;
  contents.AppendOid(kMechanism);
  contents.AppendEncoded(identifier);
  contents.AppendEncoded(message);
  if (message_tag == KrbTag::kApReply && contents.Bytes().size() == 255)
    return FrameOf255(contents.Bytes(), token);
  frame.AppendTlv(contents.Bytes(), kFrame);
  frame.Fail(contents.Error());
  return frame.AssignTo(token);
}

struct GssContext::ApRequest {
  KrbTicket ticket;
  KrbAuthenticator authenticator;
  bool wants_answer = false;
};

int GssContext::GssParseApReq(ByteView token, KrbKeytab& keytab, const Acceptance& how, ByteString& reply) {
  reply.Clear();
  ApRequest request;
  if (int error = ReadApReq(token, keytab, &request)) return error;
  if (int error = CheckClient(request, how.check_clock_skew)) return error;
  const KrbKey& subkey = request.authenticator.subkey;
  keys.session_key = request.ticket.session_key;
  keys.context_key = subkey.enctype >= 1 ? subkey : keys.session_key;
  keys.is_initiator = false;
  if (!request.wants_answer) return 0;

  const int wanted = KrbNegotiatedEnctype(request.authenticator.authorization_data);
  const int enctype = wanted != KrbEnctype::kNone ? wanted : keys.context_key.enctype;
  if (int error = KrbMakeRandomKey(enctype, &keys.acceptor_subkey, owner_)) return error;
  if (int error = KrbRandomUInt31(&keys.acceptor_number)) return error;
  String answer;
  if (int error = BuildApRep(request.authenticator.timestamp, answer)) return error;
  return how.framed_reply ? KrbWrapGssToken(KrbTag::kApReply, answer, reply) : answer.CopyTo(reply);
}

int GssContext::ReadApReq(ByteView token, KrbKeytab& keytab, ApRequest* request) {
  constexpr int kFields = 5;
  constexpr uint8_t kUseSessionKey = 0x40, kMutualRequired = 0x20;  // in the first byte
  ByteView message, options, ticket;
  KrbFields fields;
  int version = 0, type = 0;
  if (!Unframe(token, &message) || fields.Parse(message, KrbTag::kApRequest) != 0 ||
      fields.Count() != kFields)
    return Invalid("Invalid AP-REQ");
  if (int error = fields.GetInt(0, &version)) return error;
  if (version != kKrbVersion) return Invalid("Invalid pvno");
  if (int error = fields.GetInt(1, &type)) return error;
  if (type != KrbMessageType(KrbTag::kApRequest)) return Invalid("Invalid msg-type");
  if (int error = fields.GetOptions(2, &options)) return error;
  const uint8_t first = options.empty() ? uint8_t{0} : options[0];
  if (first & kUseSessionKey) return Invalid("Use-session-key is not supported");
  request->wants_answer = (first & kMutualRequired) != 0;

  KrbEncryptedData authenticator;
  if (int error = fields.GetElement(3, &ticket)) return error;
  if (int error = request->ticket.Parse(ticket, keytab, owner_)) return error;
  if (int error = authenticator.Parse(fields, 4)) return error;
  return request->authenticator.Parse(authenticator, request->ticket, owner_);
}

// Whether the ticket is his who shows it, and of today.
int GssContext::CheckClient(const ApRequest& request, bool check_clock_skew) {
  constexpr int64_t kClockSkew = 300'000;  // milliseconds
  const auto& [ticket, authenticator, wants_answer] = request;
  if (authenticator.client_realm != ticket.client_realm ||
      authenticator.client.components != ticket.client.components)
    return Invalid(KrbKdcErrorText(KrbErrorCode::kBadMatch));
  if (!check_clock_skew) return 0;
  int64_t client_time = 0;
  const int64_t now = GetUnixTimeMillis();
  if (!KerberosTimeToUnixMs(authenticator.timestamp.time, &client_time) ||
      std::abs(now - client_time) > kClockSkew)
    return Invalid("Client time and Server time differs by more than the allowable clock skew");
  return ticket.CheckTimes(now, kClockSkew, owner_);
}

int GssContext::BuildApRep(const KrbTimestamp& authenticator, ByteString& message) {
  KrbWriter part;
  part.Message(KrbTag::kApReplyPart, [&] {
    part.Time(0, authenticator.time);
    part.Int(1, authenticator.microseconds);
    part.Key(2, keys.acceptor_subkey);
    part.Int(3, static_cast<int32_t>(keys.acceptor_number));
  });
  if (part.Error() != 0) return part.Error();
  String ciphertext;
  if (int error = KrbEncrypt(keys.session_key, KrbUsage::kApReply, part.Bytes(), ciphertext, owner_))
    return error;
  KrbWriter reply;
  reply.Message(KrbTag::kApReply, [&] {
    reply.Int(0, kKrbVersion);
    reply.Int(1, KrbMessageType(KrbTag::kApReply));
    reply.EncryptedData(2, keys.session_key.enctype, ciphertext);
  });
  return reply.AssignTo(message);
}

int GssContext::GssParseApRep(ByteView token) {
  ByteView message;
  if (!Unframe(token, &message)) return Invalid("Invalid AP-REQ");
  KrbFields reply, part;
  int version = 0, type = 0;
  if (message[0] != KrbTag::kApReply) return Invalid("Error response");
  if (int error = reply.Parse(message, KrbTag::kApReply)) return error;
  if (int error = reply.GetInt(0, &version)) return error;
  if (version != kKrbVersion) return Invalid("Error response: invalid pvno");
  if (int error = reply.GetInt(1, &type)) return error;
  if (type != KrbMessageType(KrbTag::kApReply)) return Invalid("Error response: invalid msg-type");
  KrbEncryptedData data;
  if (int error = data.Parse(reply, 2)) return error;
  String plaintext;
  plaintext.MakeSecure();
  if (int error = KrbDecrypt(keys.session_key, KrbUsage::kApReply, data.ciphertext, plaintext, owner_))
    return error;
  if (int error = part.Parse(plaintext, KrbTag::kApReplyPart)) return error;

  // Only who could read the authenticator knows its time.
  KrbTimestamp repeated;
  if (!keys.authenticator.time.empty()) {
    if (int error = part.GetText(0, &repeated.time)) return error;
    if (int error = part.GetInt(1, &repeated.microseconds)) return error;
    if (repeated != keys.authenticator) return Invalid("Error response");
  }
  KrbKey subkey;
  int32_t number = 0;
  if (part.Has(2))
    if (int error = part.GetKey(2, &subkey)) return error;
  if (part.Has(3))
    if (int error = part.GetInt(3, &number)) return error;
  if (part.Has(2)) keys.acceptor_subkey = subkey;
  if (part.Has(3)) keys.acceptor_number = static_cast<uint32_t>(number);
  return 0;
}

}  // namespace tarn
