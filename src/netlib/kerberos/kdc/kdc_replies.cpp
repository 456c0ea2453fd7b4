// KdcExchange: what the KDC answers. Only what is encrypted comes from it for sure.

#include <algorithm>

#include "netlib/base/text/hex.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/kerberos/base/kdc_errors.h"
#include "netlib/kerberos/kdc/kdc_exchange.h"

namespace tarn {

namespace {

constexpr char kErrorResponse[] = "Error response";

}  // namespace

int KdcExchange::TakeReply(ByteView reply) {
  const uint8_t expected = state_ == State::kAsSent ? KrbTag::kAsReply : KrbTag::kTgsReply;
  const uint8_t tag = reply.empty() ? uint8_t{0} : reply[0];
  if (tag == KrbTag::kError) {
    log_.LogTraffic(KerberosLog::kReceived, "KRB_ERROR", reply);
    return TakeError(reply);
  }
  if (tag != expected) {
    log_.LogTraffic(KerberosLog::kReceived, kErrorResponse, reply);
    return owner_.SetError(KerberosError::kBadReply, kErrorResponse);
  }
  log_.LogTraffic(KerberosLog::kReceived, state_ == State::kAsSent ? "KRB_AS_REP" : "KRB_TGS_REP", reply);
  return TakeTicket(reply);
}

int KdcExchange::TakeTicket(ByteView reply) {
  const bool is_first = state_ == State::kAsSent;
  const std::string part = is_first ? "AS Reply Part" : "TGS Reply Part";
  KrbFields fields;
  ByteView ticket;
  String plaintext;
  plaintext.MakeSecure();
  if (int error = fields.Parse(reply, reply[0])) return error;
  if (int error = fields.GetElement(5, &ticket)) return error;
  log_.LogLine(1, "Decrypting Encrypted " + part, "Info");
  if (int error = DecryptPart(fields, plaintext)) return error;
  log_.LogLine(1, "Parsing Decrypted " + part, "Info");
  if (int error = TakePart(plaintext)) return error;
  state_ = is_first ? State::kGranted : State::kHasTicket;
  return ticket_.Assign(ticket);
}

int KdcExchange::DecryptPart(const KrbFields& reply, ByteString& plaintext) {
  KrbEncryptedData data;
  if (int error = data.Parse(reply, 6)) return error;
  log_.LogLine(2, "cipher: " + HexText(data.ciphertext), "Verbose");
  if (state_ == State::kTgsSent)
    return KrbDecrypt(session_key_, KrbUsage::kTgsReply, data.ciphertext, plaintext, owner_);

  KdcHints hints;
  ByteView list;
  if (reply.Has(2) && reply.GetElement(2, &list) == 0) hints.Parse(list);
  const KrbKey* key = nullptr;
  if (int error = keys_.Find(data.enctype, data.key_version, hints, &key)) return error;
  return KrbDecrypt(*key, KrbUsage::kAsReply, data.ciphertext, plaintext, owner_);
}

int KdcExchange::TakePart(ByteView plaintext) {
  KrbFields part;
  KrbKey key;
  // Some KDCs give both replies' parts the same tag.
  const bool has_other_tag = !plaintext.empty() && plaintext[0] == KrbTag::kTgsReplyPart;
  if (int error = part.Parse(plaintext, has_other_tag ? KrbTag::kTgsReplyPart : KrbTag::kAsReplyPart))
    return error;
  if (int error = CheckWhatWasAskedFor(part)) return error;
  if (int error = part.GetKey(0, &key)) return error;
  session_key_ = key;
  log_.LogLine(2, "Encryption type: " + KrbEnctypeLogText(key.enctype), "Verbose");
  return 0;
}

// Else it is the answer to an older request, or to somebody else's.
int KdcExchange::CheckWhatWasAskedFor(const KrbFields& part) {
  constexpr uint32_t kCanonicalize = 0x00010000;  // then the KDC may choose other names
  constexpr std::string_view kTicketGranting = "krbtgt";
  const auto refuse = [&] { return owner_.SetError(KerberosError::kBadReply, kErrorResponse); };
  const bool may_rename = (login_.kdc_options & kCanonicalize) != 0;
  int32_t nonce = 0;
  if (part.GetInt(2, &nonce) != 0 || static_cast<uint32_t>(nonce) != nonce_) return refuse();
  if (state_ == State::kAsSent && may_rename) return 0;
  KrbPrincipalName service;
  if (service.Parse(part, 10, owner_) != 0) return refuse();
  const std::vector<std::string>& names = service.components;
  const bool grants_tickets = !names.empty() && EqualsIgnoreCase(names[0], kTicketGranting);
  if (state_ == State::kAsSent) return grants_tickets ? 0 : refuse();
  if (std::ranges::equal(names, KrbNameComponents(login_.service),
                         [](std::string_view a, std::string_view b) { return EqualsIgnoreCase(a, b); }))
    return 0;
  if (!may_rename) return refuse();
  if (!grants_tickets) return 0;
  // Another realm's KDC is to be asked (RFC 6806, 8); to the service this ticket says nothing.
  const std::string text = "The KDC refers to another realm: " + service.Text();
  return owner_.SetError(KerberosError::kRefused, text.c_str());
}

int KdcExchange::TakeError(ByteView reply) {
  constexpr int kMostResends = 3;
  KrbFields fields;
  int32_t code = 0;
  if (int error = fields.Parse(reply, KrbTag::kError)) return error;
  if (int error = fields.GetInt(6, &code)) return error;
  const std::string name = KrbKdcErrorName(code), text = KrbKdcErrorText(code);
  log_.LogLine(1, "Error: " + name + " : " + text, "Info");
  // Who came with a ticket doesn't show his password because somebody asks for it.
  if (code != KrbErrorCode::kPreauthRequired || state_ != State::kAsSent || resends_ == kMostResends) {
    String message;
    if (int error = message.Format("Received KRB-ERROR response. Error Code: 0x%x (%s). %s.", code,
                                   name.c_str(), text.c_str()))
      return error;
    return owner_.SetError(KerberosError::kRefused, message.Data());
  }
  KdcHints hints;
  ByteView list;
  if (fields.Has(12) && fields.GetOctets(12, &list) == 0) hints.Parse(list);
  if (int error = keys_.Choose(hints)) return error;
  ++resends_;
  state_ = State::kStart;
  return 0;
}

}  // namespace tarn
