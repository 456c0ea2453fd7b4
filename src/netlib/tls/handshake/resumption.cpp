/*
 * Carries sessions from one connection to the next, on both sides. A server of TLS 1.3 packs
 * suite, secret and time of issue into the ticket itself, and TlsAcceptPreSharedKey later opens it
 * and checks the binder. A client keeps a TLS 1.3 ticket as soon as it arrives, while an older one
 * waits in the notes until TlsRememberSession stores it with the master secret. DescribeSession
 * fills in what both kinds of entry share.
 */
#include <algorithm>

#include "netlib/crypto/one_shot.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/trust/ca_files.h"
#include "netlib/tls/handshake/hello.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/handshake/ticket.h"
#include "netlib/tls/keys/key_schedule.h"
#include "platform/certstore/crypt32.h"

namespace tarn::tls {

namespace {

constexpr size_t kMostIdentities = 16;  // each costs a MAC, and a stranger may send thousands

// Both views lie in the extension, so the message must outlive them.
struct Identity {
  ByteView ticket, binder;
};

// 0 or an alert. `binders_length` is that of the whole list, which the binders themselves don't cover.
int ReadIdentities(ByteView extension, std::vector<Identity>* identities, size_t* binders_length) {
  WireReader reader(extension);
  WireReader tickets(reader.List(2));
  *binders_length = reader.Left();
  // What was left before this read includes the list's two length bytes, so a single binder of 32
  // bytes counts as 2 + 1 + 32 = 35.
  WireReader binders(reader.List(2));
  // The loop's step reads over the four bytes of age behind each ticket; Accepts goes by the time
  // of issue inside the ticket instead.
  for (; !tickets.IsAtEnd(); tickets.Number(4))
    identities->push_back({tickets.List(2), {}});  // the age is the client's
  size_t count = 0;
  // Counts on past the last identity without storing anything, so that surplus binders show in the
  // comparison at the end.
  for (; !binders.IsAtEnd(); ++count) {
    const ByteView binder = binders.List(1);
    if (count < identities->size()) (*identities)[count].binder = binder;
  }
  // Damaged lists are told apart from well-formed ones whose numbers differ: two tickets with one
  // binder are an illegal parameter, not a decoding error.
  if (identities->empty() || !reader.IsWhole() || !tickets.IsWhole() || !binders.IsWhole())
    return TlsAlert::kDecodeError;
  return count != identities->size() ? int{TlsAlert::kIllegalParameter} : 0;
}

// Whether a ticket can be used with the suite that was chosen, and its owner knows its key.
bool Accepts(TlsEngine& engine, const Identity& identity, ByteView transcript_hash, TlsSecret* key) {
  // The ticket's suite may differ from the chosen one as long as the hash is the same, because the
  // key and the binder are both computed with that hash.
  const int hmac_id = engine.pending.suite->hmac_id;
  TlsTicketState state;
  if (!OpenSessionTicket(identity.ticket, &state)) {
    engine.FireSSLStatus("Invalid ticket mac");
    return false;
  }
  // Unsigned on purpose of the comparison below: a ticket issued 5 seconds ahead of this clock
  // gets the age 4294967291 and counts as expired.
  const auto age = static_cast<uint32_t>(engine.Now() / 1000) - state.issued;
  const TlsCipherSuite* suite = TlsFindSuite(state.suite);
  if (suite == nullptr || suite->hmac_id != hmac_id || age > kTlsTicketLifetime) return false;
  String binder;
  // Knowing the ticket isn't enough: only who has its secret can compute the binder over this
  // hello. The lengths are compared first, since the last call reads the same number of bytes from
  // both. The key is written before the binder is checked, so it may hold something even when the
  // answer is false.
  return TlsResumptionKey(hmac_id, state.secret, {}, *key) == 0 &&
         TlsPskBinder(hmac_id, *key, transcript_hash, binder) == 0 &&
         binder.Length() == static_cast<int>(identity.binder.size()) &&
         crypto::BytesEqualConstantTime(binder.Data(), identity.binder.data(), identity.binder.size());
}

// Secret, lifetime and ticket are left to the callers. They also choose the state: the pending one
// at the end of an older handshake, the current one once TLS 1.3 is running.
TlsSessionEntry DescribeSession(const TlsEngine& engine, const TlsConnectionState& state) {
  TlsSessionEntry entry;
  entry.version = state.version;
  entry.suite = state.suite->id;
  entry.has_extended_master_secret = state.has_extended_master_secret;
  entry.session_id = state.session_id;
  entry.server_name = engine.settings.server_name;
  entry.terms = engine.offer.terms;
  entry.peer_certificate = state.peer_certificate;
  entry.peer_checked = state.peer_checked;
  entry.created = engine.Now();
  return entry;
}

// Only notes the ticket; TlsRememberSession makes the entry from it.
int ReadOldTicket(TlsEngine& engine, ByteView body) {
  constexpr int64_t kDay = 86400;
  WireReader reader(body);
  const uint32_t lifetime = reader.Number(4);
  const ByteView ticket = reader.List(2);
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  // 0 leaves it to the client (RFC 5077, 3.3).
  engine.notes.ticket_lifetime = lifetime != 0 ? lifetime : kDay;
  return engine.notes.ticket.Assign(ticket);
}

int ReadTls13Ticket(TlsEngine& engine, ByteView body) {
  WireReader reader(body);
  const uint32_t lifetime = reader.Number(4);
  const uint32_t age_add = reader.Number(4);
  const ByteView nonce = reader.List(1);
  const ByteView ticket = reader.List(2);
  TlsExtensionList extensions;
  // The extensions are parsed for their form alone. HasFailed also covers the numbers and lists
  // read above, which aren't checked one by one.
  if (!ParseExtensionList(reader.Rest(), &extensions) || reader.HasFailed() || ticket.empty())
    return engine.Fail(TlsAlert::kDecodeError);
  if (lifetime == 0) return 0;  // not to be kept
  TlsSessionEntry entry = DescribeSession(engine, engine.current);
  entry.secret = engine.current.resumption_secret;
  // A server may name a longer time, but the entry gets no more than the limit that this side sets
  // for its own tickets.
  entry.lifetime = std::min(lifetime, kTlsTicketLifetime);
  entry.age_add = age_add;
  if (int error = entry.ticket_nonce.Assign(nonce)) return error;
  if (int error = entry.ticket.Assign(ticket)) return error;
  engine.KeepSession(std::move(entry));
  return 0;
}

}  // namespace

std::string TlsTermsOf(const TlsSettings& settings) {
  const pki::CertificateOwnerBase* own = settings.own_certificate.get();
  const pki::X509Certificate* shown = own != nullptr ? own->list.CurrentCertificate() : nullptr;
  std::string text = shown != nullptr ? std::string(shown->der.View()) : "";
  // Each part gets its length in front, so that text can't move from one setting to the next
  // unnoticed: "ab" and "c" give "2:ab1:c", "a" and "bc" give "1:a2:bc".
  for (const std::string& part :
       {std::to_string(settings.security_flags), std::to_string(settings.check_crl),
        std::to_string(settings.check_ocsp), std::to_string(settings.accepts_by_default),
        settings.ca_certificates, settings.server_ca_certificates,
        pki::CaFilesState(settings.ca_certificates), pki::CaFilesState(settings.server_ca_certificates),
        pki::CaFilesState(std::string("C:") + platform::kTrustedCertificates),
        settings.excluded_ca_certificates, settings.accepted_certificate,
        std::to_string(settings.enabled_protocols), settings.tls12_signature_algorithms,
        settings.tls13_signature_algorithms, settings.tls12_supported_groups,
        settings.tls13_supported_groups})
    text += std::to_string(part.size()) + ":" + part;
  return text;
}

int TlsAcceptPreSharedKey(TlsEngine& engine, ByteView extension, int* identity) {
  *identity = -1;
  std::vector<Identity> identities;
  size_t binders_length = 0;
  if (int alert = ReadIdentities(extension, &identities, &binders_length))
    return engine.Fail(alert, TlsResult::kHandshakeFailed, "Invalid Pre-Shared Key extension");
  // Leaves the identity at -1, which means a full handshake. A malformed extension has been
  // refused by then all the same.
  if (engine.settings.authenticate_clients) return 0;  // a ticket says nothing about a certificate
  // The binders must be the last bytes of the transcript, as they are when this extension ends the
  // hello. Of 1000 bytes with a binder list of 35, the first 965 are hashed.
  const ByteView hello = engine.transcript;
  String hash;
  if (int error =
          crypto::HashBufferByName(hello.first(hello.size() - binders_length),
                                   crypto::HmacAlgorithmHashName(engine.pending.suite->hmac_id), hash))
    return error;
  // Cuts off the end only, so the index found below is still the ticket's place in the client's
  // list.
  identities.resize(std::min(identities.size(), kMostIdentities));
  for (size_t i = 0; i < identities.size(); ++i) {
    if (!Accepts(engine, identities[i], hash, &engine.notes.pre_shared_key)) continue;
    *identity = static_cast<int>(i);
    return 0;
  }
  // A ticket whose binder didn't match may have left its key here, and the key schedule must not
  // use it.
  engine.notes.pre_shared_key.Clear();
  return 0;
}

int OnNewSessionTicket(TlsEngine& engine, const TlsMessage& message) {
  return engine.progress.is_tls13 ? ReadTls13Ticket(engine, message.body)
                                  : ReadOldTicket(engine, message.body);
}

int SendNewSessionTicket(TlsEngine& engine) {
  // Mirrors TlsAcceptPreSharedKey, which takes no tickets when clients must show a certificate.
  if (engine.settings.authenticate_clients || engine.EndCode() != 0) return 0;
  TlsTicketState state;
  state.suite = engine.current.suite->id;
  state.secret = engine.current.resumption_secret;
  // In whole seconds, the unit in which Accepts works out the age.
  state.issued = static_cast<uint32_t>(engine.Now() / 1000);
  String ticket, age_add;
  // The connection is up, and needs no ticket.
  if (ProtectSessionTicket(state, ticket) != 0 || crypto::RandomGenerator::FillString(4, age_add) != 0)
    return 0;
  WireWriter body;
  body.Number(kTlsTicketLifetime, 4);
  // Not kept in the ticket's state, because the age that it disguises is skipped when the ticket
  // comes back.
  body.Bytes(age_add);
  body.Number(0, 1);  // no nonce: there is one ticket for each connection
  body.List(2, ticket);
  body.Number(0, 2);  // no extensions
  if (int error = engine.SendMessageOutsideTranscript(TlsMessageType::kNewSessionTicket, body.View()))
    return error;
  engine.FireSSLStatus("NewSessionTicket message sent");
  return 0;
}

void TlsRememberSession(TlsEngine& engine) {
  const TlsHandshakeNotes& notes = engine.notes;
  const bool has_ticket = !notes.ticket.IsEmpty();
  // Resuming without a new ticket brings nothing to store; with one, a new entry is made for it.
  if (engine.progress.is_resumed && !has_ticket) return;
  const TlsSettings& settings = engine.settings;
  if (!engine.is_client && (!settings.reuse_session || settings.authenticate_clients)) return;
  TlsSessionEntry entry = DescribeSession(engine, engine.pending);
  entry.secret = engine.pending.master_secret;
  entry.ticket = notes.ticket;
  entry.lifetime = notes.ticket_lifetime;
  // An id is how a client sees that its ticket was taken (RFC 5077, 3.4).
  if (has_ticket && entry.session_id.IsEmpty() &&
      crypto::RandomGenerator::FillString(kTlsMaxSessionId, entry.session_id) != 0)
    return;
  // With neither a ticket nor an id from the server, there is nothing to resume by, and the entry
  // is dropped.
  if (!entry.session_id.IsEmpty()) engine.KeepSession(std::move(entry));
}

}  // namespace tarn::tls
