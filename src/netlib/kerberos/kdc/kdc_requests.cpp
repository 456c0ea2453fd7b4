// KdcExchange: what the client says.

#include "netlib/kerberos/files/ccache.h"
#include "netlib/kerberos/gss/gss_context.h"
#include "netlib/kerberos/kdc/kdc_exchange.h"

namespace tarn {

namespace {

// RFC 4120, 7.5.2.
struct PaType {
  enum : int { kTgsRequest = 1, kEncTimestamp = 2, kPacRequest = 128 };
};

struct KdcOption {
  enum : uint32_t {
    kForwarded = 0x20000000,
    kProxy = 0x08000000,
    kEncTktInSkey = 0x00000008,
    kRenew = 0x00000002,
    kValidate = 0x00000001,
    // What only makes sense for somebody who has a ticket.
    kNeedTicket = kForwarded | kProxy | kEncTktInSkey | kRenew | kValidate,
  };
};

constexpr uint32_t kMutualRequired = 0x20000000;  // of an AP-REQ

constexpr char kAnyEnd[] = "19700101000000Z";  // as late as the KDC allows

// RFC 4121, 4.1.1: no channel is bound, and the flag says that the acceptor answers.
constexpr int kGssChecksumType = 0x8003;
constexpr uint8_t kGssChecksum[24] = {16, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                                      0,  0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0};

void AppendPaData(KrbWriter& padata, int type, ByteView value) {
  padata.Sequence([&] {
    padata.Int(1, type);
    padata.Octets(2, value);
  });
}

}  // namespace

struct KdcExchange::Authenticator {
  int usage;
  uint32_t ap_options;
  int checksum_type;
  ByteView checksum;
  KrbTimestamp timestamp = KrbTimestamp::Now();
  const KrbKey* subkey = nullptr;
  uint32_t sequence_number = 0;  // with a subkey
};

void KdcExchange::Reset() {
  state_ = State::kStart;
  resends_ = 0;
  ticket_.Clear();
  session_key_ = {};
  keys_.Reset();
}

void KdcExchange::StartWith(const KrbCredential& credential) {
  ticket_ = credential.ticket;
  session_key_ = credential.key;
  state_ = State::kGranted;
}

int KdcExchange::BuildRequest(ByteString& request) {
  const bool is_first = state_ == State::kStart;
  const uint8_t tag = is_first ? KrbTag::kAsRequest : KrbTag::kTgsRequest;
  String body;
  KrbWriter padata, writer;
  if (int error = BuildBody(tag, body)) return error;
  if (int error = is_first ? ShowWhoLogsIn(padata) : ShowTicket(body, padata)) return error;
  writer.Message(tag, [&] {
    writer.Int(1, kKrbVersion);
    writer.Int(2, KrbMessageType(tag));
    if (!padata.Bytes().empty())
      writer.Field(3, [&] { writer.AppendTlv(padata.Bytes(), DerTag::kSequence); });
    writer.Field(4, [&] { writer.AppendEncoded(body); });
  });
  if (int error = writer.AssignTo(request)) return error;
  log_.LogTraffic(KerberosLog::kSent, is_first ? "KRB_AS_REQ" : "KRB_TGS_REQ", request);
  state_ = is_first ? State::kAsSent : State::kTgsSent;
  return 0;
}

int KdcExchange::BuildBody(uint8_t request_tag, ByteString& body) {
  const bool is_first = request_tag == KrbTag::kAsRequest;
  const uint32_t options = login_.kdc_options & ~(is_first ? KdcOption::kNeedTicket : 0u);
  log_.LogLine(2, "KDC Options: " + std::to_string(static_cast<int32_t>(options)), "Verbose");
  log_.LogLine(2, "etype: " + login_.EnctypeNames(), "Verbose");
  if (int error = KrbRandomUInt31(&nonce_)) return error;
  KrbWriter writer;
  writer.Sequence([&] {
    writer.Options(0, options);
    if (is_first) writer.PrincipalName(1, login_.user, KrbNameType::kPrincipal);
    writer.Text(2, login_.realm);
    if (is_first)
      writer.PrincipalName(3, "krbtgt@" + login_.realm, KrbNameType::kService);
    else
      writer.PrincipalName(3, login_.service, KrbNameType::kUnknown);
    writer.Time(5, kAnyEnd);
    writer.Int(7, static_cast<int32_t>(nonce_));
    writer.Field(8, [&] {
      writer.Sequence([&] {
        for (uint8_t enctype : login_.enctypes) writer.AppendInt32(enctype);
      });
    });
  });
  return writer.AssignTo(body);
}

int KdcExchange::ShowWhoLogsIn(KrbWriter& padata) {
  if (const int enctype = keys_.ChosenEnctype(); enctype != KrbEnctype::kNone) {
    const KrbKey* key = nullptr;
    String ciphertext;
    KrbWriter timestamp, encrypted;
    timestamp.Sequence([&] { timestamp.Time(0, KerberosTimeNow()); });
    if (int error = keys_.Find(enctype, &key)) return error;
    if (int error = KrbEncrypt(*key, KrbUsage::kTimestamp, timestamp.Bytes(), ciphertext, owner_))
      return error;
    encrypted.EncryptedData(enctype, ciphertext);
    AppendPaData(padata, PaType::kEncTimestamp, encrypted.Bytes());
  }
  if (login_.include_pac) {
    const uint8_t yes = 0xFF;
    KrbWriter request;
    request.Sequence([&] { request.Field(0, [&] { request.AppendTlv({&yes, 1}, DerTag::kBoolean); }); });
    AppendPaData(padata, PaType::kPacRequest, request.Bytes());
  }
  return padata.Error();
}

int KdcExchange::ShowTicket(ByteView body, KrbWriter& padata) {
  int checksum_type = 0;
  String checksum, ap_request;
  if (int error = KrbChecksum(session_key_, KrbUsage::kTgsChecksum, body, checksum, &checksum_type))
    return error;
  if (int error = BuildApRequest({.usage = KrbUsage::kTgsAuthenticator,
                                  .ap_options = 0,
                                  .checksum_type = checksum_type,
                                  .checksum = checksum},
                                 ap_request))
    return error;
  AppendPaData(padata, PaType::kTgsRequest, ap_request);
  return padata.Error();
}

int KdcExchange::BuildApRequest(const Authenticator& authenticator, ByteString& request) {
  KrbWriter plain, writer;
  plain.Message(KrbTag::kAuthenticator, [&] {
    plain.Int(0, kKrbVersion);
    plain.Text(1, login_.realm);
    plain.PrincipalName(2, login_.user, KrbNameType::kPrincipal);
    if (!authenticator.checksum.empty())
      plain.Field(3, [&] {
        plain.Sequence([&] {
          plain.Int(0, authenticator.checksum_type);
          plain.Octets(1, authenticator.checksum);
        });
      });
    plain.Int(4, authenticator.timestamp.microseconds);
    plain.Time(5, authenticator.timestamp.time);
    if (authenticator.subkey == nullptr) return;
    plain.Key(6, *authenticator.subkey);
    plain.Int(7, static_cast<int32_t>(authenticator.sequence_number));
  });
  if (plain.Error() != 0) return plain.Error();
  String ciphertext;
  if (int error = KrbEncrypt(session_key_, authenticator.usage, plain.Bytes(), ciphertext, owner_))
    return error;
  writer.Message(KrbTag::kApRequest, [&] {
    writer.Int(0, kKrbVersion);
    writer.Int(1, KrbMessageType(KrbTag::kApRequest));
    writer.Options(2, authenticator.ap_options);
    writer.Field(3, [&] { writer.AppendEncoded(ticket_); });
    writer.EncryptedData(4, session_key_.enctype, ciphertext);
  });
  return writer.AssignTo(request);
}

int KdcExchange::BuildGssToken(GssContext& context, ByteString& token) {
  GssKeys keys;
  String request;
  if (int error = KrbMakeRandomKey(session_key_.enctype, &keys.context_key, owner_)) return error;
  if (int error = KrbRandomUInt31(&keys.initiator_number)) return error;
  const Authenticator authenticator = {.usage = KrbUsage::kAuthenticator,
                                       .ap_options = kMutualRequired,
                                       .checksum_type = kGssChecksumType,
                                       .checksum = kGssChecksum,
                                       .subkey = &keys.context_key,
                                       .sequence_number = keys.initiator_number};
  if (int error = BuildApRequest(authenticator, request)) return error;
  if (int error = KrbWrapGssToken(KrbTag::kApRequest, request, token)) return error;
  keys.session_key = session_key_;
  keys.authenticator = authenticator.timestamp;
  context.keys = keys;
  return 0;
}

}  // namespace tarn
