/*
 * Takes the server's first answer to a client's hello and settles version, suite and keys from it.
 * A ServerHello has its version chosen first, since the suite check and the choice between the TLS
 * 1.3 path and the older one depend on it. Choices go into engine.pending and engine.notes, and
 * each is held against engine.offer, which must still describe the last hello sent. A retry
 * request changes the notes instead and leads to a second hello, after which a ServerHello goes
 * through the same checks again. Functions return 0 to go on, or the error to hand up.
 */
#include <algorithm>

#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/hello.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/keys/key_schedule.h"

namespace tarn::tls {

namespace {

using Extension = TlsExtensionType;

// ---- What every ServerHello is held against: the last hello that went out.

int FailVersion(TlsEngine& engine, int alert = TlsAlert::kProtocolVersion) {
  return engine.Fail(alert, TlsResult::kHandshakeFailed,
                     "Error during handshake: The client and server cannot communicate, because they do not "
                     "possess a common algorithm.");
}

// Sets the pending version, is_tls13 and the record version together, so code that runs after it
// can rely on all three.
int ChooseVersion(TlsEngine& engine, const ServerHelloInfo& hello) {
  const TlsExtension* supported = hello.Find(Extension::kSupportedVersions);
  int version = hello.version;
  // A server picks TLS 1.3 through this extension while the version field stays at TLS 1.2. If
  // this side did not offer TLS 1.3, the extension is not looked at and the plain field decides.
  if (supported != nullptr && engine.progress.offers_tls13) {
    WireReader reader(supported->data);
    version = static_cast<int>(reader.Number(2));
    if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
    if (version != TlsVersion::kTls13 || hello.version != TlsVersion::kTls12)
      return FailVersion(engine, TlsAlert::kIllegalParameter);
  } else if (version == TlsVersion::kTls13) {
    // TLS 1.3 in the plain version field is refused, as it may be chosen through the extension
    // alone.
    return FailVersion(engine);
  }
  if (!Contains(engine.offer.versions, version)) return FailVersion(engine);
  // A retry belongs to TLS 1.3, so a server that asked for one cannot fall back to an older
  // version afterwards.
  if (engine.progress.has_retried && version != TlsVersion::kTls13)
    return engine.Fail(TlsAlert::kIllegalParameter);
  engine.pending.version = version;
  engine.progress.is_tls13 = version == TlsVersion::kTls13;
  // Records never name a version above TLS 1.2, so 0x0304 becomes 0x0303 and older versions stay
  // as they are.
  engine.record_version = std::min<int>(version, TlsVersion::kTls12);
  return 0;
}

// A server that knows more than it chose says so where nobody in between can change it (RFC 8446, 4.1.3).
bool WasDowngraded(const TlsEngine& engine, const ServerHelloInfo& hello) {
  // The last 8 bytes of the random are compared: seven letters and a final byte of 0 or 1. An
  // equal or higher choice than the best offer is no downgrade, whatever the random holds.
  constexpr std::string_view kSentinel = "DOWNGRD";
  const ByteView end = hello.random.last(kSentinel.size() + 1);
  // Relies on the offered versions standing with the highest first.
  const int best = engine.offer.versions.front();
  return best >= TlsVersion::kTls12 && engine.pending.version < best && end.back() <= 1 &&
         std::ranges::equal(end.first(kSentinel.size()), BytesOf(kSentinel));
}

int TakeSuite(TlsEngine& engine, const ServerHelloInfo& hello) {
  const TlsCipherSuite* suite = TlsFindSuite(hello.suite);
  // The suite must be known, offered and usable with the version chosen just before, and
  // compression must be 0, the only method the hello offers.
  if (suite == nullptr || !Contains(engine.offer.suites, hello.suite) || hello.compression != 0 ||
      !suite->Serves(engine.pending.version))
    return engine.Fail(TlsAlert::kIllegalParameter);
  engine.pending.suite = suite;
  engine.progress.key_exchange = suite->key_exchange;
  return 0;
}

// ---- TLS 1.3.

int TakeKeyShare(TlsEngine& engine, const ServerHelloInfo& hello) {
  const TlsExtension* extension = hello.Find(Extension::kKeyShare);
  if (extension == nullptr) return engine.Fail(TlsAlert::kMissingExtension);
  WireReader reader(extension->data);
  const int group = static_cast<int>(reader.Number(2));
  const ByteView value = reader.List(2);
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  // The server must answer with a group for which a share was sent. Offering the group without a
  // share is not enough here; that case needs a retry.
  auto& shares = engine.offer.key_shares;
  const auto share = std::ranges::find(shares, group, &pubkey::DhKey::named_group);
  if (share == shares.end()) return engine.Fail(TlsAlert::kIllegalParameter);
  engine.FireSSLStatus("Selected Group: " + TlsGroupName(group));
  // The matching key is moved out before the list is cleared, which drops the unused private keys.
  // TlsTakePeerShare then finds the key in the pending state.
  engine.pending.key_exchange = std::move(*share);
  shares.clear();
  return TlsTakePeerShare(engine, value);
}

// One key was offered, and it goes with the hash of its own suite only.
int TakePreSharedKey(TlsEngine& engine, const ServerHelloInfo& hello) {
  const TlsExtension* extension = hello.Find(Extension::kPreSharedKey);
  // Without the extension the server declined the key, and the handshake goes on as a full one.
  if (extension == nullptr) return 0;
  WireReader reader(extension->data);
  const uint32_t selected = reader.Number(2);
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  // The session is there: TlsCheckExtensions lets this extension through only if the last hello
  // carried it, and the hello writes it only from a session.
  const TlsSessionEntry& session = *engine.offer.session;
  const int hmac_id = engine.pending.suite->hmac_id;
  // The hello lists one identity, so its index can only be 0. The suite itself may differ from the
  // session's as long as the hash is the same.
  if (selected != 0 || TlsFindSuite(session.suite)->hmac_id != hmac_id)
    return engine.Fail(TlsAlert::kIllegalParameter);
  engine.progress.is_resumed = true;
  // No certificate is sent on resumption, so the peer's identity and the result of its check come
  // from the session.
  engine.pending.peer_certificate = session.peer_certificate;
  engine.pending.peer_checked = session.peer_checked;
  return TlsResumptionKey(hmac_id, session.secret, session.ticket_nonce, engine.notes.pre_shared_key);
}

int OnTls13ServerHello(TlsEngine& engine, const ServerHelloInfo& hello) {
  if (int error =
          TlsCheckExtensions(engine, hello.extensions,
                             {Extension::kSupportedVersions, Extension::kKeyShare, Extension::kPreSharedKey}))
    return error;
  engine.FireSSLStatus(TlsSelectedVersionText(engine.pending.version));
  engine.FireSSLStatus("Selected cipher suite: " + TlsSuiteDisplayName(*engine.pending.suite));
  // The session id carries no resumption in TLS 1.3 and must simply come back unchanged.
  const bool is_echoed = std::ranges::equal(hello.session_id, ByteView(engine.offer.session_id));
  // After a retry the suite must be the one that the retry named. A null retry_suite means there
  // was no retry, or one in the draft form, which names none.
  const bool is_kept =
      engine.notes.retry_suite == nullptr || engine.notes.retry_suite == engine.pending.suite;
  if (!is_echoed || !is_kept) return engine.Fail(TlsAlert::kIllegalParameter);
  if (int error = TakeKeyShare(engine, hello)) return error;
  if (int error = TakePreSharedKey(engine, hello)) return error;
  // Comes last because it needs both secrets: the shared one from the key share and the pre-shared
  // one, if the server took it.
  return engine.DeriveHandshakeSecrets(engine.notes.pre_shared_key, engine.notes.shared_secret);
}

// ---- Up to TLS 1.2.

// Ties the handshake to the one before it (RFC 5746, 3.4 and 3.5).
int CheckRenegotiationInfo(TlsEngine& engine, const ServerHelloInfo& hello) {
  const TlsExtension* extension = hello.Find(Extension::kRenegotiationInfo);
  // On a first handshake both parts are empty and the expected data is a single zero byte. With 12
  // bytes of verify data on each side it is the length 24 followed by the client's 12 and the
  // server's 12.
  WireWriter expected;
  expected.List(1, [&] {
    expected.Bytes(engine.client_verify_data);
    expected.Bytes(engine.server_verify_data);
  });
  // A missing extension is tolerated on a first handshake, but not once a connection is
  // established.
  const bool is_right = extension == nullptr ? !engine.progress.is_established
                                             : std::ranges::equal(extension->data, expected.View());
  if (!is_right)
    return engine.Fail(TlsAlert::kHandshakeFailure, TlsResult::kVerificationFailed,
                       "Invalid EXT_RENEGOTIATION_INFO");
  engine.has_secure_renegotiation =
      extension != nullptr && Contains(engine.offer.extensions, Extension::kRenegotiationInfo);
  return 0;
}

int TakeOldExtensions(TlsEngine& engine, const ServerHelloInfo& hello) {
  if (int error = CheckRenegotiationInfo(engine, hello)) return error;
  // Settled before Resume runs, which compares it with the session's. SSL 3.0 never has it, even
  // if the server sends the extension.
  engine.pending.has_extended_master_secret = hello.Find(Extension::kExtendedMasterSecret) != nullptr &&
                                              engine.settings.use_extended_master_secret &&
                                              engine.pending.version > TlsVersion::kSsl30;
  const TlsExtension* alpn = hello.Find(Extension::kAlpn);
  return alpn != nullptr && !engine.offer.alpn.empty() ? TlsTakeAlpn(engine, alpn->data) : 0;
}

// An echoed session id binds the server to the old session's version, suite and form of master
// secret. A mismatch is fatal and does not fall back to a full handshake. The keys can be derived
// at once because the master secret is already known.
int Resume(TlsEngine& engine) {
  const TlsSessionEntry& session = *engine.offer.session;
  TlsConnectionState& state = engine.pending;
  if (session.version != state.version || session.suite != state.suite->id ||
      session.has_extended_master_secret != state.has_extended_master_secret)
    return engine.Fail(TlsAlert::kIllegalParameter);
  engine.progress.is_resumed = true;
  state.peer_certificate = session.peer_certificate;
  state.peer_checked = session.peer_checked;
  state.master_secret = session.secret;
  engine.FireSSLStatus("Resuming previous SSL session.");
  return engine.DeriveKeyBlock();
}

int OnOldServerHello(TlsEngine& engine, const ServerHelloInfo& hello) {
  if (int error = TakeOldExtensions(engine, hello)) return error;
  engine.FireSSLStatus("Selected " + TlsSuiteDisplayName(*engine.pending.suite) + " cipher suite");
  engine.FireSSLStatus(TlsSelectedVersionText(engine.pending.version));
  const std::optional<TlsSessionEntry>& session = engine.offer.session;
  // An empty id never counts as an echo. A TLS 1.3 session cannot be resumed on this path, so an
  // id sent along with one means nothing here.
  const bool is_resumed = session && session->version != TlsVersion::kTls13 && !hello.session_id.empty() &&
                          std::ranges::equal(hello.session_id, ByteView(engine.offer.session_id));
  return is_resumed ? Resume(engine) : 0;
}

// ---- Another hello.

int TakeRetryGroup(TlsEngine& engine, ByteView data) {
  WireReader reader(data);
  const int group = static_cast<int>(reader.Number(2));
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  const auto& shares = engine.offer.key_shares;
  // A retry must ask for something new: a group that was offered but had no share. If a share for
  // it was already sent, the request would lead nowhere.
  const bool is_new = std::ranges::find(shares, group, &pubkey::DhKey::named_group) == shares.end();
  if (!is_new || !Contains(engine.offer.groups, group)) return engine.Fail(TlsAlert::kIllegalParameter);
  engine.notes.retry_group = group;
  return 0;
}

int TakeRetry(TlsEngine& engine, const TlsExtensionList& extensions) {
  if (int error = TlsCheckExtensions(
          engine, extensions, {Extension::kSupportedVersions, Extension::kKeyShare, Extension::kCookie}))
    return error;
  if (const TlsExtension* share = FindExtension(extensions, Extension::kKeyShare))
    if (int error = TakeRetryGroup(engine, share->data)) return error;
  // The cookie is opaque, is stored as received and goes back in the second hello. An empty one is
  // malformed.
  if (const TlsExtension* cookie = FindExtension(extensions, Extension::kCookie)) {
    WireReader reader(cookie->data);
    const ByteView bytes = reader.List(2);
    if (!reader.IsWhole() || bytes.empty()) return engine.Fail(TlsAlert::kDecodeError);
    if (int error = engine.notes.cookie.Assign(bytes)) return error;
  }
  // A request with neither a new group nor a cookie would bring the same hello again, so it is
  // refused.
  const bool changes_nothing = engine.notes.retry_group == 0 && engine.notes.cookie.IsEmpty();
  return changes_nothing ? engine.Fail(TlsAlert::kIllegalParameter) : 0;
}

// The form of older drafts has a type of its own, and neither suite nor session id.
int OnOldRetryRequest(TlsEngine& engine, const TlsMessage& message) {
  // Here the request joins the transcript as it is, without the rewrite that the final form of the
  // message gets.
  engine.AddToTranscript(message.whole);
  WireReader reader(message.body);
  // Steps over the version, which is not used, to reach the extensions.
  reader.Number(2);
  TlsExtensionList extensions;
  if (!ParseExtensionList(reader.Rest(), &extensions)) return engine.Fail(TlsAlert::kDecodeError);
  if (int error = TakeRetry(engine, extensions)) return error;
  engine.progress.has_retried = true;
  return SendSecondClientHello(engine);
}

}  // namespace

// The server must name exactly one protocol, and one from the offer. The bytes 00 03 02 68 32 hold
// a list of 3 bytes with one name of 2, "h2". A second name leaves the list unfinished and is
// refused.
int TlsTakeAlpn(TlsEngine& engine, ByteView data) {
  WireReader reader(data);
  WireReader list(reader.List(2));
  const ByteView name = list.List(1);
  if (!reader.IsWhole() || list.HasFailed()) return engine.Fail(TlsAlert::kDecodeError);
  const std::string chosen(name.begin(), name.end());
  if (!list.IsAtEnd() || std::ranges::find(engine.offer.alpn, chosen) == engine.offer.alpn.end())
    return engine.Fail(TlsAlert::kIllegalParameter);
  engine.negotiated.alpn = chosen;
  return 0;
}

// The own key must already be in pending.key_exchange. Leading zeros of the secret are kept, as
// TLS 1.3 requires, so its length depends on the group and not on the value.
int TlsTakePeerShare(TlsEngine& engine, ByteView value) {
  pubkey::DhKey& key = engine.pending.key_exchange;
  const bool is_good = TlsSetPeerPublic(key, value) &&
                       TlsSharedSecret(key, TlsLeadingZeros::kKept, engine.notes.shared_secret) == 0;
  return is_good ? 0 : engine.Fail(TlsAlert::kIllegalParameter);
}

// An extension must appear once, answer one that the last hello sent, and belong in this message;
// allowed lists the types for the last test. A type never offered gets a different alert from one
// that is merely in the wrong place.
int TlsCheckExtensions(TlsEngine& engine, const TlsExtensionList& extensions,
                       std::initializer_list<int> allowed) {
  if (HasTwice(extensions)) return engine.Fail(TlsAlert::kIllegalParameter);
  for (const TlsExtension& extension : extensions) {
    // A server may send a cookie unasked, so it is exempt from the offer test.
    const bool is_offered =
        extension.type == Extension::kCookie || Contains(engine.offer.extensions, extension.type);
    if (!is_offered) return engine.Fail(TlsAlert::kUnsupportedExtension);
    const bool is_here = std::ranges::find(allowed, extension.type) != allowed.end();
    if (!is_here) return engine.Fail(TlsAlert::kIllegalParameter);
  }
  return 0;
}

int OnServerHello(TlsEngine& engine, const TlsMessage& message) {
  engine.FireSSLStatus("ServerHello message received");
  ServerHelloInfo hello;
  // Parse returns an alert and not an error code, so it has to go through Fail.
  if (int alert = hello.Parse(message.body)) return engine.Fail(alert);
  if (int error = ChooseVersion(engine, hello)) return error;
  if (int error = TlsCheckRecordEnd(engine, message)) return error;
  // Needs the pending version set by ChooseVersion.
  if (WasDowngraded(engine, hello)) return engine.Fail(TlsAlert::kIllegalParameter);
  if (int error = TakeSuite(engine, hello)) return error;
  if (int error = engine.pending.server_random.Assign(hello.random)) return error;
  if (int error = engine.pending.session_id.Assign(hello.session_id)) return error;
  return engine.progress.is_tls13 ? OnTls13ServerHello(engine, hello) : OnOldServerHello(engine, hello);
}

int OnHelloRetryRequest(TlsEngine& engine, const TlsMessage& message) {
  // The first byte of the whole message is its type, which tells the draft form from the final
  // one, itself a ServerHello in shape.
  if (message.whole[0] == TlsMessageType::kHelloRetryRequest) return OnOldRetryRequest(engine, message);
  engine.FireSSLStatus("ServerHello message received");
  ServerHelloInfo hello;
  if (int alert = hello.Parse(message.body)) return engine.Fail(alert);
  if (int error = ChooseVersion(engine, hello)) return error;
  if (!engine.progress.is_tls13) return engine.Fail(TlsAlert::kIllegalParameter);
  engine.progress.is_tls13 = false;  // that is for the ServerHello to say
  if (int error = TakeSuite(engine, hello)) return error;
  if (!std::ranges::equal(hello.session_id, ByteView(engine.offer.session_id)))
    return engine.Fail(TlsAlert::kIllegalParameter);
  if (int error = TakeRetry(engine, hello.extensions)) return error;
  // Remembered so that the ServerHello can be held to the same suite and SendSecondClientHello can
  // compare hashes.
  engine.notes.retry_suite = engine.pending.suite;
  engine.progress.has_retried = true;
  // The rewrite needs the suite and must happen before the request is added, so that it covers the
  // first hello alone. The second hello follows, and its binder covers the result.
  if (int error = TlsRewriteTranscript(engine, *engine.pending.suite)) return error;
  engine.AddToTranscript(message.whole);
  return SendSecondClientHello(engine);
}

}  // namespace tarn::tls
