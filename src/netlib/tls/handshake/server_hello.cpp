/*
 * Turns a ClientHello into the server's choices and has the answer sent. OnClientHello parses the
 * hello, copies the offer into engine.offer, checks renegotiation, lets the owner change the
 * certificate and then settles version and suite; from there one path answers up to TLS 1.2 and
 * another answers TLS 1.3. The choices go into engine.pending and engine.progress, and what a
 * second hello has to match goes into engine.notes. The order counts, because later steps read
 * what earlier ones stored: the compression check and both answers need the version.
 */
#include <algorithm>

#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/hello.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/handshake/server_choice.h"
#include "netlib/tls/keys/signatures.h"

namespace tarn::tls {

namespace {

using Extension = TlsExtensionType;
using Kind = TlsKeyExchangeKind;
using pki::CertificateOwnerBase;
using pubkey::KeyContainer;

constexpr uint16_t kRenegotiationSuite = 0x00FF;  // stands for an empty renegotiation_info (RFC 5746, 3.3)

// ---- What the client says.

// An extension that is a list of 16-bit numbers; it has at least one.
int ReadNumbers(TlsEngine& engine, const ClientHelloInfo& hello, int type, int length_width,
                std::vector<uint16_t>* numbers) {
  // An absent extension gives an empty list and succeeds; one that is there but malformed or empty
  // ends in decode_error. The length prefix takes one byte for supported_versions and two for
  // groups and signature schemes, while the items are two bytes wide in each.
  const TlsExtension* extension = hello.Find(type);
  std::vector<int> items;
  if (extension != nullptr && (!ParseIntList(extension->data, length_width, 2, &items) || items.empty()))
    return engine.Fail(TlsAlert::kDecodeError);
  numbers->assign(items.begin(), items.end());
  return 0;
}

// Starts from an empty offer, so that nothing of an earlier hello on this connection stays, be it
// from a finished handshake or from before a retry.
int NoteOffer(TlsEngine& engine, const ClientHelloInfo& hello) {
  TlsOffer& offer = engine.offer;
  offer = {};
  offer.version = hello.version;
  offer.suites = hello.suites;
  for (const TlsExtension& extension : hello.extensions)
    offer.extensions.push_back(static_cast<uint16_t>(extension.type));
  if (int error = ReadNumbers(engine, hello, Extension::kSupportedVersions, 1, &offer.versions)) return error;
  if (int error = ReadNumbers(engine, hello, Extension::kSupportedGroups, 2, &offer.groups)) return error;
  if (int error = ReadNumbers(engine, hello, Extension::kSignatureAlgorithms, 2, &offer.signature_schemes))
    return error;
  // A client without supported_versions means its version and those below, so the list is built
  // downwards: a hello for TLS 1.1 gives TLS 1.1, TLS 1.0 and SSL 3.0. It is capped at TLS 1.2,
  // because TLS 1.3 can be offered only by the extension. A version below SSL 3.0 leaves the list
  // empty.
  if (hello.Find(Extension::kSupportedVersions) == nullptr)
    for (int version = std::min<int>(hello.version, TlsVersion::kTls12); version >= TlsVersion::kSsl30;
         --version)
      offer.versions.push_back(static_cast<uint16_t>(version));
  // This extension is a bare flag, so content makes it malformed.
  const TlsExtension* flag = hello.Find(Extension::kExtendedMasterSecret);
  if (flag != nullptr && !flag->data.empty()) return engine.Fail(TlsAlert::kDecodeError);
  if (int error = offer.session_id.Assign(hello.session_id)) return error;
  return engine.pending.client_random.Assign(hello.random);
}

// Whoever got in front of a client can't make its handshake a part of his own (RFC 5746, 3.6 and 3.7).
int CheckRenegotiationInfo(TlsEngine& engine, const ClientHelloInfo& hello) {
  const TlsExtension* extension = hello.Find(Extension::kRenegotiationInfo);
  const bool has_suite = Contains(hello.suites, kRenegotiationSuite);
  const bool is_established = engine.progress.is_established;
  // The extension holds a list with a one-byte length. In a first handshake that is a single zero
  // byte; in a later one it has to carry the client's verify data of the handshake before, which
  // ties the two together.
  WireWriter expected;
  expected.List(1, is_established ? ByteView(engine.client_verify_data) : ByteView());
  // Leaving the extension out is accepted only in a first handshake. A client that renegotiates
  // has to send it, and must not list the signalling suite.
  const bool is_right =
      extension != nullptr ? std::ranges::equal(extension->data, expected.View()) : !is_established;
  if (!is_right || (is_established && has_suite))
    return engine.Fail(TlsAlert::kHandshakeFailure, TlsResult::kVerificationFailed,
                       "Invalid EXT_RENEGOTIATION_INFO");
  engine.has_secure_renegotiation = extension != nullptr || has_suite;
  if (is_established) {
    engine.is_renegotiating = true;
    engine.FireSSLStatus("Rehandshake start");
  }
  return 0;
}

// Numbers without a name are left out together with their comma: if the second of three is
// unknown, the text is "a,c".
template <typename Name>
std::string Joined(const std::vector<uint16_t>& numbers, Name name) {
  std::string text;
  for (uint16_t number : numbers) {
    const std::string item = name(number);
    if (item.empty()) continue;
    if (!text.empty()) text += ",";
    text += item;
  }
  return text;
}

// The owner may answer a client with another certificate, by what that has offered.
int AskOwner(TlsEngine& engine) {
  // The request goes out filled with the present certificate. If the owner agrees, whatever stands
  // in it afterwards is opened as the new one, even when nothing was changed; if not, the setting
  // stays.
  SecureConnectionRequest request;
  request.suites = Joined(engine.offer.suites, [](uint16_t id) {
    const TlsCipherSuite* suite = TlsFindSuite(id);
    return suite != nullptr ? TlsSuiteDisplayName(*suite) : "";
  });
  request.signature_schemes = Joined(engine.offer.signature_schemes,
                                     [](uint16_t id) { return std::string(TlsSignatureSchemeName(id)); });
  if (const CertificateOwnerBase* own = engine.settings.own_certificate.get()) {
    request.certificate = {.store_type = own->store_type,
                           .store = std::string(own->store.View()),
                           .password = std::string(own->store_password.View()),
                           .subject = std::string(own->subject.View())};
  }
  if (!engine.Owner().OnTlsConnectionRequest(request)) return engine.EndCode();
  const CertificateChoice& choice = request.certificate;
  // A new object is filled and swapped in only once its store has opened, so a failure leaves the
  // old certificate in the settings, and others who share that object see no change.
  const auto changed = std::make_shared<CertificateOwnerBase>();
  if (int error = changed->SetStore(choice.store_type, choice.store, choice.password, choice.subject))
    return engine.Fail(TlsAlert::kInternalError, error, changed->LastErrorText());
  engine.settings.own_certificate = changed;
  engine.FireSSLStatus("The certificate is changed in the event SSLConnectionRequest.");
  return engine.EndCode();
}

// ---- The choice.

int FailVersion(TlsEngine& engine) {
  // The three cases differ only in what is reported here; the client gets protocol_version in
  // each.
  if (engine.offer.version < TlsVersion::kSsl30)
    return engine.Fail(TlsAlert::kProtocolVersion, TlsResult::kProtocolViolated, "SSL 2.0 not supported");
  if (engine.settings.enabled_protocols == TlsProtocolMask::kTls13)
    return engine.Fail(TlsAlert::kProtocolVersion, TlsResult::kProtocolViolated,
                       "Could not agree on tls version. Only tls 1.3 is accepted.");
  return engine.Fail(TlsAlert::kProtocolVersion, TlsResult::kHandshakeFailed,
                     "Negotiate SSL version failed: client wants " +
                         Joined(engine.offer.versions,
                                [](uint16_t version) { return std::string(TlsVersionName(version)); }));
}

// The client's first version that this server has, too. A client of TLS 1.3 without a suite for it may have one for
// another version.
int ChooseVersionAndSuite(TlsEngine& engine) {
  // Keeps two failures apart: no common version, and a common version without a suite. A client
  // that offers TLS 1.3 and TLS 1.2 but only suites of TLS 1.2 gets a null suite in the first
  // round and is served with TLS 1.2 in the second. Older versions get no such second chance: if
  // TLS 1.2 has no suite, TLS 1.1 isn't tried.
  bool has_version = false;
  for (uint16_t version : engine.offer.versions) {
    // A version field below SSL 3.0 rules out every entry, even newer ones named in the extension.
    if (engine.offer.version < TlsVersion::kSsl30 || !TlsServesVersion(engine, version)) continue;
    has_version = true;
    engine.pending.suite = TlsSelectCipherSuite(engine, version);
    engine.pending.version = version;
    if (engine.pending.suite != nullptr) break;
    if (version == TlsVersion::kTls13)
      engine.FireSSLStatus("No TLS1.3 cipher suite is selected, disable TLS1.3");
    else
      break;
  }
  if (!has_version) return FailVersion(engine);
  if (engine.pending.suite == nullptr)
    return engine.Fail(TlsAlert::kHandshakeFailure, TlsResult::kProtocolViolated,
                       "Could not agree on a cipher suite");
  engine.progress.is_tls13 = engine.pending.IsTls13();
  engine.progress.key_exchange = engine.pending.suite->key_exchange;
  // Records of TLS 1.3 carry the number of TLS 1.2 (RFC 8446, 5.1).
  engine.record_version = std::min<int>(engine.pending.version, TlsVersion::kTls12);
  engine.FireSSLStatus(TlsSelectedVersionText(engine.pending.version));
  engine.FireSSLStatus("Selected Cipher Suite: " + TlsSuiteDisplayName(*engine.pending.suite));
  return 0;
}

// Null compression has to be offered, and in TLS 1.3 nothing beside it: the list {1, 0} passes for
// TLS 1.2 and fails for TLS 1.3. That is why the version has to be chosen first.
int CheckCompression(TlsEngine& engine, const ClientHelloInfo& hello) {
  const bool has_null = std::ranges::find(hello.compressions, 0) != hello.compressions.end();
  if (has_null && (!engine.progress.is_tls13 || hello.compressions.size() == 1)) return 0;
  return engine.Fail(TlsAlert::kIllegalParameter, TlsResult::kProtocolViolated,
                     "Could not agree on a compression method");
}

int FailGroup(TlsEngine& engine) {
  return engine.Fail(TlsAlert::kHandshakeFailure, TlsResult::kProtocolViolated, "Could not agree on a group");
}

// ---- Up to TLS 1.2.

// So that a client sees when somebody took TLS 1.3 out of its hello, or the suites for it (RFC 8446, 4.1.3).
void MarkDowngrade(TlsEngine& engine) {
  // The last eight bytes of the random are overwritten: seven letters, then 1 for TLS 1.2 or 0 for
  // an older version. In a random of 32 bytes these are bytes 24 to 31. The random has to be
  // filled by now, and the mark has to be in it before it is sent or signed.
  constexpr std::string_view kSentinel = "DOWNGRD";
  if (engine.progress.is_established || !TlsHasTls13(engine)) return;
  String& random = engine.pending.server_random;
  uint8_t* end = random.Bytes() + random.Length();
  std::ranges::copy(kSentinel, end - kSentinel.size() - 1);
  end[-1] = engine.pending.version == TlsVersion::kTls12;
}

// Suites without elliptic curves have no group to choose. With static ECDH the certificate's curve
// decides, because its key is the server's half of the exchange. WriteEcdhParameters later reads
// the choice from named_group.
int ChooseOldGroup(TlsEngine& engine) {
  const int kind = engine.pending.suite->key_exchange;
  if (!engine.pending.suite->IsEllipticCurve()) return 0;
  const bool is_static = kind == Kind::kEcdhEcdsa || kind == Kind::kEcdhRsa;
  const int group = is_static
                        ? TlsCurveIndexGroup(engine.settings.own_certificate->list.CurrentKey()->ec.curve_id)
                        : TlsCommonGroups(engine, engine.settings.tls12_supported_groups).front();
  engine.FireSSLStatus("Selected Group: " + TlsGroupName(group));
  engine.pending.key_exchange.named_group = group;
  return 0;
}

// Resuming is optional: where it isn't possible, false leads to a full handshake and not to an
// error. Clients that have to authenticate are never resumed, as the short handshake has no place
// for their certificate.
bool TakeCachedSession(TlsEngine& engine) {
  const TlsSettings& settings = engine.settings;
  TlsConnectionState& state = engine.pending;
  if (!settings.reuse_session || settings.authenticate_clients || engine.session_cache == nullptr)
    return false;
  const std::optional<TlsSessionEntry> session =
      engine.session_cache->Find(engine.offer.session_id, engine.Now());
  // The old master secret fits only the terms under which it was made, so version, suite and the
  // use of the extended master secret have to be those just chosen for this hello. Pending state
  // is written only after this check.
  if (!session || session->version != state.version || session->suite != state.suite->id ||
      session->has_extended_master_secret != state.has_extended_master_secret)
    return false;
  state.session_id = session->session_id;
  state.master_secret = session->secret;
  return true;
}

int AnswerOldHello(TlsEngine& engine, const ClientHelloInfo& hello) {
  MarkDowngrade(engine);
  // Has to be settled before the cache is asked, which compares it. SSL 3.0 doesn't have this
  // extension.
  engine.pending.has_extended_master_secret = hello.Find(Extension::kExtendedMasterSecret) != nullptr &&
                                              engine.settings.use_extended_master_secret &&
                                              engine.pending.version > TlsVersion::kSsl30;
  engine.progress.is_resumed = TakeCachedSession(engine);
  // A resumed connection takes over session id and master secret, so it needs neither a new id nor
  // a group.
  if (!engine.progress.is_resumed) {
    if (int error = TlsRandomWithTime(engine, kTlsMaxSessionId, engine.pending.session_id)) return error;
    if (int error = ChooseOldGroup(engine)) return error;
  }
  return SendServerFlight(engine);
}

// ---- TLS 1.3.

int CheckTls13Extensions(TlsEngine& engine, const ClientHelloInfo& hello) {
  const bool has_key = hello.Find(Extension::kPreSharedKey) != nullptr;
  // The pre-shared key's binders cover the hello up to themselves, so that extension has to be the
  // last (RFC 8446, 4.2.11).
  if (has_key && hello.extensions.back().type != Extension::kPreSharedKey)
    return engine.Fail(TlsAlert::kIllegalParameter, TlsResult::kHandshakeFailed,
                       "Invalid Pre-Shared Key extension");
  // Groups and a key share are required even with a pre-shared key. AnswerTls13Hello and
  // TakePreSharedKey dereference key_share and psk_key_exchange_modes without a test of their own
  // and rely on this one.
  const bool is_complete = hello.Find(Extension::kSupportedGroups) != nullptr &&
                           hello.Find(Extension::kKeyShare) != nullptr &&
                           (!has_key || hello.Find(Extension::kPskKeyExchangeModes) != nullptr);
  return is_complete ? 0 : engine.Fail(TlsAlert::kMissingExtension);
}

// Of a second hello.
bool KeepsItsOffer(const TlsEngine& engine) {
  // Reads retry_suite, so it may be asked only after AskForAnotherHello has set it.
  return Contains(engine.offer.versions, TlsVersion::kTls13) &&
         Contains(engine.offer.suites, engine.notes.retry_suite->id);
}

// Keeps group and suite for comparison with the second hello. has_retried stays set, so that hello
// is held to them and the owner isn't asked again.
int AskForAnotherHello(TlsEngine& engine, int group) {
  engine.notes.retry_group = group;
  engine.notes.retry_suite = engine.pending.suite;
  engine.progress.has_retried = true;
  engine.progress.is_tls13 = false;  // until the second hello
  // After a retry a hash made with the chosen suite stands in for the first hello (RFC 8446,
  // 4.4.1), so this comes before the request goes out.
  if (int error = TlsRewriteTranscript(engine, *engine.pending.suite)) return error;
  return SendHelloRetryRequest(engine);
}

// The type of a share is its group. The own key has to be made in that group before the client's
// value is taken.
int MakeKeyExchange(TlsEngine& engine, const TlsExtension& share) {
  engine.FireSSLStatus("Selected Group: " + TlsGroupName(share.type));
  if (int error = TlsMakeKeyShare(share.type, engine.pending.key_exchange)) return error;
  return TlsTakePeerShare(engine, share.data);
}

int TakePreSharedKey(TlsEngine& engine, const ClientHelloInfo& hello) {
  const TlsExtension* extension = hello.Find(Extension::kPreSharedKey);
  if (extension == nullptr) return 0;
  constexpr uint8_t kWithKeyShare = 1;
  WireReader modes(hello.Find(Extension::kPskKeyExchangeModes)->data);
  const ByteView list = modes.List(1);
  if (!modes.IsWhole() || list.empty()) return engine.Fail(TlsAlert::kDecodeError);
  int& identity = engine.notes.identity;
  if (int error = TlsAcceptPreSharedKey(engine, extension->data, &identity)) return error;
  // A key without a key exchange isn't supported: if the client doesn't list the mode with a key
  // share, its ticket is passed over and a full handshake follows. The key is cleared then, since
  // an empty one means that none is used.
  const bool has_mode = std::ranges::find(list, kWithKeyShare) != list.end();
  engine.progress.is_resumed = has_mode && identity >= 0;
  if (!engine.progress.is_resumed) engine.notes.pre_shared_key.Clear();
  return 0;
}

// A pre-shared key needs no signature.
int ChooseTls13Signature(TlsEngine& engine) {
  // Depends on is_resumed, so TakePreSharedKey has to run before. Without resumption, a missing
  // extension and a list in which nothing fits the certificate get different alerts; with it, a
  // signature is still noted if one fits, and its absence is no error.
  const bool is_needed = !engine.progress.is_resumed;
  if (is_needed && !Contains(engine.offer.extensions, Extension::kSignatureAlgorithms))
    return engine.Fail(TlsAlert::kMissingExtension);
  const pki::CertRef& own = *engine.settings.own_certificate->list.Current();
  TlsSignature signature;
  if (TlsChooseSignature({own, TlsVersion::kTls13, 0, engine.settings.tls13_signature_algorithms},
                         engine.offer.signature_schemes, &signature)) {
    engine.notes.signature = signature;
    engine.notes.own_signature_name = engine.notes.peer_signature_name =
        TlsSignatureText(TlsVersion::kTls13, own, signature);
    return 0;
  }
  return is_needed ? engine.Fail(TlsAlert::kHandshakeFailure) : 0;
}

int AnswerTls13Hello(TlsEngine& engine, const ClientHelloInfo& hello) {
  if (int error = CheckTls13Extensions(engine, hello)) return error;
  // An entry of key_share has the layout of an extension, two bytes of type and a two-byte length
  // before the data, so the same parser serves and the type is the group.
  TlsExtensionList shares;
  if (!ParseExtensionList(hello.Find(Extension::kKeyShare)->data, &shares))
    return engine.Fail(TlsAlert::kDecodeError);
  const std::vector<uint16_t> groups = TlsCommonGroups(engine, engine.settings.tls13_supported_groups);
  if (groups.empty()) return FailGroup(engine);
  // Zero until this server has asked for another hello. After that only the group it asked for
  // will do.
  const int wanted = engine.notes.retry_group;
  const auto serves = [&](const TlsExtension& share) {
    return wanted != 0 ? share.type == wanted : Contains(groups, share.type);
  };
  // The first usable share wins, even if its group isn't the first common one, which saves a round
  // trip: with groups x25519 and secp256r1 both enabled and a share for secp256r1 alone, secp256r1
  // is used. Without a usable share the first common group is asked for, but only once; a second
  // hello that lacks it fails.
  const auto share = std::ranges::find_if(shares, serves);
  if (share == shares.end())
    return wanted != 0 ? engine.Fail(TlsAlert::kIllegalParameter)
                       : AskForAnotherHello(engine, groups.front());
  if (int error = MakeKeyExchange(engine, *share)) return error;
  // TLS 1.3 has the server echo the client's session id.
  engine.pending.session_id = engine.offer.session_id;
  if (int error = TakePreSharedKey(engine, hello)) return error;
  if (int error = ChooseTls13Signature(engine)) return error;
  return SendServerFlight(engine);
}

}  // namespace

// Handles a first hello, the second after a retry, and one that renegotiates. Each goes through
// the same steps, and the flags in engine.progress decide which checks apply.
int OnClientHello(TlsEngine& engine, const TlsMessage& message) {
  constexpr size_t kMostEarlyData = 32768;
  engine.FireSSLStatus(kClientHelloText);
  engine.FireSSLStatus(TlsEnabledVersionsText(engine.settings));
  ClientHelloInfo hello;
  if (int alert = hello.Parse(message.body)) return engine.Fail(alert);
  if (int error = NoteOffer(engine, hello)) return error;
  engine.FireSSLStatus(TlsSuiteListText(hello.suites));
  if (int error = CheckRenegotiationInfo(engine, hello)) return error;
  // Comes before the choice, so that a second hello that drops TLS 1.3 or the suite is refused and
  // not served with an older version.
  if (engine.progress.has_retried && !KeepsItsOffer(engine)) return engine.Fail(TlsAlert::kIllegalParameter);
  // The certificate has a part in which versions and suites can be served, so the owner is asked
  // before the choice. After a retry the certificate has to stay, or the suite could change.
  if (!engine.progress.has_retried)
    if (int error = AskOwner(engine)) return error;
  if (int error = ChooseVersionAndSuite(engine)) return error;
  // The suite may still be on offer and yet not be the one chosen now, for instance when the
  // client has put another before it.
  if (engine.progress.has_retried && engine.pending.suite != engine.notes.retry_suite)
    return engine.Fail(TlsAlert::kIllegalParameter);
  if (int error = TlsCheckRecordEnd(engine, message)) return error;
  if (int error = CheckCompression(engine, hello)) return error;
  if (!engine.progress.is_tls13) return AnswerOldHello(engine, hello);
  // Set anew for each hello of TLS 1.3, and zero when the client announces no early data.
  engine.early_data_to_skip = hello.Find(Extension::kEarlyData) != nullptr ? kMostEarlyData : 0;
  return AnswerTls13Hello(engine, hello);
}

}  // namespace tarn::tls
