/*
 * Decides from two tables whether a record or a handshake message may come now. A record is asked
 * about first, by side, version and type; the messages in it are then asked about one by one, by
 * state as well. Both lookups take the first row that fits and whose condition holds, and refuse
 * when there is none. After a message was handled, TlsGateMoveOn records it and takes the next
 * state from the same message table. The conditions read facts that the handlers have put into
 * TlsProgress, so these must be filled in before the move.
 */
#include "netlib/tls/gate.h"

#include <algorithm>

#include "netlib/tls/base/cipher_suites.h"

namespace tarn::tls {

namespace {

using Kind = TlsKeyExchangeKind;
using Message = TlsMessageType;
using Record = TlsContentType;
using State = TlsHandshakeState;

using Condition = bool (*)(const TlsProgress&);
using Next = int (*)(const TlsProgress&);

// Bits, so that one row can stand for both sides.
enum Side : int { kClient = 1, kServer = 2, kBoth = kClient | kServer };
// Until a version is chosen, also after a request for another hello, the rules of the old ones hold.
enum Version : int { kOld = 1, kTls13 = 2, kAny = kOld | kTls13 };

// A row for kBoth (3) on a server gives 3 & 2 = 2 and fits; a row for kOld (1) once TLS 1.3 is
// chosen gives 1 & 2 = 0 and doesn't.
bool Holds(Side side, Version version, const TlsProgress& progress) {
  return (side & (progress.is_client ? kClient : kServer)) != 0 &&
         (version & (progress.is_tls13 ? kTls13 : kOld)) != 0;
}

// ---- Conditions.

bool Always(const TlsProgress&) {
  return true;
}
// Without a certificate the server's flight has another order, which several conditions below
// allow for.
bool IsAnonymous(const TlsProgress& progress) {
  const int kind = progress.key_exchange;
  return kind == Kind::kDhAnonymous || kind == Kind::kDhAnonymousExport || kind == Kind::kEcdhAnonymous;
}
bool HasStaticEcdh(const TlsProgress& progress) {
  return progress.key_exchange == Kind::kEcdhEcdsa || progress.key_exchange == Kind::kEcdhRsa;
}
// Rests on the order of the enumeration: the kinds up to kRsaExport can do without a
// ServerKeyExchange. Static ECDH has its key in the certificate. A new kind must be put on the
// right side of kRsaExport.
bool NeedsServerKey(const TlsProgress& progress) {
  return progress.key_exchange > Kind::kRsaExport && !HasStaticEcdh(progress);
}
bool HasKeyChanged(const TlsProgress& progress) {
  return progress.last_message == kTlsChangeCipherSpec;  // behind which only Finished may come
}

bool MayRenegotiate(const TlsProgress& progress) {
  return progress.may_renegotiate;
}
bool HasNotRetried(const TlsProgress& progress) {
  return !progress.has_retried;
}
// One retry at most, or a server could keep a client sending hellos forever.
bool MayRetry(const TlsProgress& progress) {
  return progress.offers_tls13 && !progress.has_retried;
}
bool IsFirstOfFlight(const TlsProgress& progress) {
  return !IsAnonymous(progress) && progress.last_message == Message::kServerHello;
}
// It must come directly behind the certificate, or behind the ServerHello when there is none.
bool MayBringServerKey(const TlsProgress& progress) {
  return !HasStaticEcdh(progress) &&
         progress.last_message == (IsAnonymous(progress) ? Message::kServerHello : Message::kCertificate);
}
// What a client must have before it can go on: an accepted certificate unless the suite is
// anonymous, and the server's key where the suite needs one. Without this a ServerHelloDone could
// end the flight early.
bool HasServerKeys(const TlsProgress& progress) {
  return (IsAnonymous(progress) || progress.has_peer_certificate) &&
         (!NeedsServerKey(progress) || progress.Came(Message::kServerKeyExchange));
}
bool MayRequestCertificate(const TlsProgress& progress) {
  return !IsAnonymous(progress) && HasServerKeys(progress) && !progress.Came(Message::kCertificateRequest);
}
// One ticket, and ahead of the ChangeCipherSpec.
bool MayBringTicket(const TlsProgress& progress) {
  return !HasKeyChanged(progress) && !progress.Came(Message::kNewSessionTicket);
}
// A resumed session has its master secret already, so no key exchange may come.
bool MayBringClientKey(const TlsProgress& progress) {
  return !progress.is_resumed && !progress.Came(Message::kClientKeyExchange);
}
bool HasClientKey(const TlsProgress& progress) {
  return progress.Came(Message::kClientKeyExchange);
}

// ---- Next states.

template <int kState>
int To(const TlsProgress&) {
  // Gives a fixed state the same function type as the computed ones below, so one column of the
  // table holds both.
  return kState;
}
// In the old versions a resumed handshake has no certificates or keys to wait for and goes
// straight to Finished.
int AfterServerHello(const TlsProgress& progress) {
  if (progress.is_tls13) return State::kEncryptedExtensions;
  return progress.is_resumed ? State::kFinished : State::kServerFlight;
}
int AfterEncryptedExtensions(const TlsProgress& progress) {
  return progress.is_resumed ? State::kFinished : State::kServerCertificate;
}
// After a request for another hello the version is still open, so the server waits in the same
// state for the second one. Once that one has chosen TLS 1.3, the first line no longer holds.
int AfterClientHello(const TlsProgress& progress) {
  if (progress.has_retried && !progress.is_tls13) return State::kClientHello;
  return progress.has_certificate_request ? State::kCertificate : State::kFinished;
}
int Same(const TlsProgress& progress) {
  return progress.state;
}

// ---- The tables.

constexpr auto kTake = TlsGateAnswer::kTake;
constexpr auto kIgnore = TlsGateAnswer::kIgnore;
constexpr auto kDecline = TlsGateAnswer::kDecline;

// Must differ from every real state.
constexpr int kAnyState = -1;

// The first row that fits counts. Rows of one message in one state lead to the same next one.
struct MessageRow {
  Side side;
  Version version;
  int state;
  int message;
  Condition condition;
  Next next;
  TlsGateAnswer answer = kTake;
};

// Order matters where a message has several rows. A HelloRequest in kDone without leave to
// renegotiate fails the first row and is declined by the second; in kServerFlight it reaches the
// row for any state and is ignored. Hellos have rows for kAny because their handler may choose the
// version between the question and the move.
constexpr MessageRow kMessages[] = {
    {kClient, kAny, State::kServerHello, Message::kServerHello, Always, AfterServerHello},
    {kClient, kAny, State::kServerHello, Message::kHelloRetryRequest, MayRetry, To<State::kServerHello>},

    {kClient, kOld, State::kServerFlight, Message::kCertificate, IsFirstOfFlight, Same},
    {kClient, kOld, State::kServerFlight, Message::kServerKeyExchange, MayBringServerKey, Same},
    {kClient, kOld, State::kServerFlight, Message::kCertificateRequest, MayRequestCertificate, Same},
    {kClient, kOld, State::kServerFlight, Message::kServerHelloDone, HasServerKeys, To<State::kFinished>},
    {kClient, kOld, State::kFinished, Message::kNewSessionTicket, MayBringTicket, Same},
    {kClient, kOld, State::kFinished, Message::kFinished, HasKeyChanged, To<State::kDone>},
    {kClient, kOld, State::kDone, Message::kHelloRequest, MayRenegotiate, Same},
    {kClient, kOld, State::kDone, Message::kHelloRequest, Always, Same, kDecline},
    {kClient, kOld, kAnyState, Message::kHelloRequest, HasNotRetried, Same, kIgnore},

    {kServer, kAny, State::kClientHello, Message::kClientHello, Always, AfterClientHello},
    {kServer, kOld, State::kCertificate, Message::kCertificate, Always, To<State::kCertificateVerify>},
    {kServer, kOld, State::kCertificateVerify, Message::kClientKeyExchange, MayBringClientKey, Same},
    {kServer, kOld, State::kFinished, Message::kClientKeyExchange, MayBringClientKey, Same},
    {kServer, kOld, State::kCertificateVerify, Message::kCertificateVerify, HasClientKey,
     To<State::kFinished>},
    {kServer, kOld, State::kFinished, Message::kFinished, HasKeyChanged, To<State::kDone>},
    {kServer, kOld, State::kDone, Message::kClientHello, MayRenegotiate, Same},
    {kServer, kOld, State::kDone, Message::kClientHello, Always, Same, kDecline},

    {kClient, kTls13, State::kEncryptedExtensions, Message::kEncryptedExtensions, Always,
     AfterEncryptedExtensions},
    {kClient, kTls13, State::kServerCertificate, Message::kCertificateRequest, Always,
     To<State::kCertificate>},
    {kClient, kTls13, State::kServerCertificate, Message::kCertificate, Always,
     To<State::kCertificateVerify>},
    {kBoth, kTls13, State::kCertificate, Message::kCertificate, Always, To<State::kCertificateVerify>},
    {kBoth, kTls13, State::kCertificateVerify, Message::kCertificateVerify, Always, To<State::kFinished>},
    {kBoth, kTls13, State::kFinished, Message::kFinished, Always, To<State::kDone>},
    {kClient, kTls13, State::kDone, Message::kNewSessionTicket, Always, Same},
    {kBoth, kTls13, State::kDone, Message::kKeyUpdate, Always, Same},
};

// Several rows for one type: any of them is enough.
struct RecordRow {
  Side side;
  Version version;
  int type;
  TlsGateAnswer answer;
  bool (*condition)(const TlsProgress&, const TlsArrivedRecord&);
};

// A server in a full handshake must have the client's key first, as the new keys are made from it.
// A second ChangeCipherSpec is refused because the first is then the last message.
bool MayChangeKeys(const TlsProgress& progress, const TlsArrivedRecord&) {
  return progress.state == State::kFinished && !HasKeyChanged(progress) &&
         (progress.is_client || progress.is_resumed || HasClientKey(progress));
}
bool Any(const TlsProgress&, const TlsArrivedRecord&) {
  return true;
}
bool IsProtected(const TlsProgress&, const TlsArrivedRecord& record) {
  return record.is_protected;
}
// The version isn't chosen at this point, so the row that uses this stands among the old ones. A
// client waits for the ServerHello here, a server for the second hello.
bool IsPlainBeforeAnswer(const TlsProgress& progress, const TlsArrivedRecord& record) {
  const bool may_be_tls13 = progress.is_client ? progress.offers_tls13 : progress.has_retried;
  return !record.is_protected && may_be_tls13 &&
         progress.state == (progress.is_client ? State::kServerHello : State::kClientHello);
}
bool IsPlainInHandshake(const TlsProgress& progress, const TlsArrivedRecord& record) {
  return !record.is_protected && progress.state != State::kDone;
}
bool HadNoKeysBefore(const TlsProgress&, const TlsArrivedRecord& record) {
  return !record.is_protected && !record.had_protected_before;
}
// Data needs an earlier handshake that ended well, so none is taken during the first. During a
// renegotiation it may go on until the ChangeCipherSpec, behind which Finished has to come.
bool MayBringData(const TlsProgress& progress, const TlsArrivedRecord& record) {
  return record.is_protected && progress.is_established && !HasKeyChanged(progress);
}

// A plain ChangeCipherSpec that reaches a client before the ServerHello fails MayChangeKeys, as
// the state isn't kFinished, and is then ignored by the later row if TLS 1.3 was offered.
constexpr RecordRow kRecords[] = {
    {kBoth, kOld, Record::kChangeCipherSpec, kTake, MayChangeKeys},
    {kBoth, kOld, Record::kAlert, kTake, Any},
    {kBoth, kOld, Record::kHandshake, kTake, Any},
    {kBoth, kOld, Record::kApplicationData, kTake, MayBringData},

    // A ChangeCipherSpec of TLS 1.3 is there for the eyes of machines on the way (RFC 8446, D.4).
    {kBoth, kOld, Record::kChangeCipherSpec, kIgnore, IsPlainBeforeAnswer},
    {kBoth, kTls13, Record::kChangeCipherSpec, kIgnore, IsPlainInHandshake},
    {kBoth, kTls13, Record::kAlert, kTake, IsProtected},
    // A client that couldn't read the answer to its hello has no keys.
    {kServer, kTls13, Record::kAlert, kTake, HadNoKeysBefore},
    {kBoth, kTls13, Record::kHandshake, kTake, IsProtected},
    {kBoth, kTls13, Record::kApplicationData, kTake, MayBringData},
};

// Leaves the condition out, since TlsGateMoveOn must find the row when the condition may no longer
// hold.
bool Is(const MessageRow& row, const TlsProgress& progress, int message_type) {
  return row.message == message_type && (row.state == progress.state || row.state == kAnyState) &&
         Holds(row.side, row.version, progress);
}

}  // namespace

TlsGateAnswer TlsGateRecord(const TlsProgress& progress, const TlsArrivedRecord& record) {
  const bool is_handshake_or_alert = record.type == Record::kHandshake || record.type == Record::kAlert;
  // The parts of a message must follow one another without other records between them; an alert
  // may still break in.
  if (progress.has_half_message && !is_handshake_or_alert) return TlsGateAnswer::kRefuse;
  // Comes before the table, so that a ChangeCipherSpec that would be ignored must be well formed
  // too. The size is tested first, which keeps content[0] within bounds.
  if (record.type == Record::kChangeCipherSpec && (record.content.size() != 1 || record.content[0] != 1))
    return TlsGateAnswer::kRefuse;
  for (const RecordRow& row : kRecords)
    if (row.type == record.type && Holds(row.side, row.version, progress) && row.condition(progress, record))
      return row.answer;
  return TlsGateAnswer::kRefuse;
}

TlsGateAnswer TlsGateMessage(const TlsProgress& progress, int message_type) {
  for (const MessageRow& row : kMessages)
    if (Is(row, progress, message_type) && row.condition(progress)) return row.answer;
  return TlsGateAnswer::kRefuse;
}

// Bytes behind such a message would have come under the old keys but be read as if they belonged
// to the new ones. A HelloRetryRequest counts without a look at the version, which isn't chosen
// yet.
bool TlsEndsRecord(const TlsProgress& progress, int message_type) {
  switch (message_type) {
    case Message::kHelloRetryRequest:
      return true;
    case Message::kClientHello:
    case Message::kServerHello:
    case Message::kFinished:
    case Message::kKeyUpdate:
      return progress.is_tls13;
    default:
      return false;
  }
}

void TlsGateMoveOn(TlsProgress& progress, int message_type) {
  progress.last_message = message_type;
  // 256 is no handshake type: a shift by it would be undefined for 32 bits. The state stays too,
  // and `last_message` alone carries the change.
  if (message_type == kTlsChangeCipherSpec) return;
  progress.came |= uint32_t{1} << message_type;
  // Conditions are not asked again: the bit just set would make some fail, as MayBringTicket does
  // once the ticket came. The first row therefore has to lead to the right state for all rows of
  // its message and state. With no row the state stays.
  for (const MessageRow& row : kMessages)
    if (Is(row, progress, message_type)) {
      progress.state = row.next(progress);
      return;
    }
}

}  // namespace tarn::tls
