/*
 * Writes what a server sends in answer to a hello: either a request for another one, or the
 * ServerHello and the flight that belongs to it. SendServerFlight branches on the version and on
 * whether a session is resumed. The suite, keys and randoms must stand in the engine's pending
 * state before that, as nothing is chosen here. Each function stops at the first error and passes
 * it on. The order of messages matters beyond the protocol, since secrets are derived from the
 * transcript at fixed points between them.
 */
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/hello.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

namespace {

using Extension = TlsExtensionType;

// The form that extensions share: two bytes of type, two of length, then the data. Five bytes of
// data make nine in all.
void WriteExtension(WireWriter& out, int type, ByteView data) {
  out.Number(static_cast<uint32_t>(type), 2);
  out.List(2, data);
}

// A ServerHello up to its extensions, and the request for another hello, which looks the same.
void WriteHelloStart(const TlsEngine& engine, ByteView random, ByteView session_id, WireWriter& body) {
  body.Number(static_cast<uint32_t>(engine.record_version), 2);
  body.Bytes(random);
  body.List(1, session_id);
  body.Number(engine.pending.suite->id, 2);
  body.Number(0, 1);  // no compression
}

// TLS 1.3 names itself in this extension, while the version field at the hello's start keeps an
// older number. A client tells the version by it, in a retry request too.
void WriteVersion(WireWriter& body) {
  WireWriter version;
  version.Number(TlsVersion::kTls13, 2);
  WriteExtension(body, Extension::kSupportedVersions, version.View());
}

int WriteTls13Extensions(const TlsEngine& engine, WireWriter& body) {
  String value;
  if (int error = TlsPublicValue(engine.pending.key_exchange, value)) return error;
  WireWriter share, identity;
  share.Number(static_cast<uint32_t>(engine.pending.key_exchange.named_group), 2);
  share.List(2, value);
  WriteExtension(body, Extension::kKeyShare, share.View());
  WriteVersion(body);
  // Without a resumed session the extension must be missing, or the client would take one of its
  // tickets for accepted.
  if (!engine.progress.is_resumed) return 0;
  identity.Number(static_cast<uint32_t>(engine.notes.identity), 2);
  WriteExtension(body, Extension::kPreSharedKey, identity.View());
  return 0;
}

void WriteOldExtensions(const TlsEngine& engine, WireWriter& body) {
  // Sent only in reply to the same extension, as a client must not get one that it didn't offer.
  if (engine.pending.suite->IsEllipticCurve() &&
      Contains(engine.offer.extensions, Extension::kPointFormats)) {
    // A list with the length 1 and its one entry, format 0, for uncompressed points.
    constexpr uint8_t kUncompressedOnly[] = {1, 0};
    WriteExtension(body, Extension::kPointFormats, kUncompressedOnly);
  }
  if (engine.has_secure_renegotiation) {
    WireWriter info;
    info.List(1, [&] {
      // In a first handshake the list stays empty, and the extension's data is a single zero byte.
      // A renegotiation repeats the Finished values of the handshake before, the client's first:
      // with 12 bytes each, the length byte is 24.
      if (!engine.progress.is_established) return;
      info.Bytes(engine.client_verify_data);
      info.Bytes(engine.server_verify_data);
    });
    WriteExtension(body, Extension::kRenegotiationInfo, info.View());
  }
  // Its presence is the whole message; there is no data.
  if (engine.pending.has_extended_master_secret) WriteExtension(body, Extension::kExtendedMasterSecret, {});
}

int SendServerHello(TlsEngine& engine) {
  WireWriter extensions, body;
  if (engine.progress.is_tls13) {
    if (int error = WriteTls13Extensions(engine, extensions)) return error;
  } else {
    WriteOldExtensions(engine, extensions);
  }
  WriteHelloStart(engine, engine.pending.server_random, engine.pending.session_id, body);
  // The block is left out, length and all, when there is nothing in it, for clients that know no
  // extensions.
  if (extensions.Size() != 0) body.List(2, extensions.View());
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kServerHello, body.View())) return error;
  engine.FireSSLStatus("ServerHello message sent");
  return 0;
}

// Behind the first message of a server with TLS 1.3, for clients that ask for it by their session id (RFC 8446, D.4).
int SendForCompatibility(TlsEngine& engine) {
  return engine.offer.session_id.IsEmpty() ? 0 : engine.SendIdleChangeCipherSpec();
}

int SendEncryptedExtensions(TlsEngine& engine) {
  // The message can't be left out in TLS 1.3, so an empty list goes out as its two length bytes.
  constexpr uint8_t kNone[] = {0, 0};
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kEncryptedExtensions, kNone)) return error;
  engine.FireSSLStatus("Encrypted Extensions message sent");
  return 0;
}

// ---- CertificateRequest.

void WriteSchemes(const std::vector<uint16_t>& schemes, WireWriter& out) {
  out.List(2, [&] {
    for (uint16_t scheme : schemes) out.Number(scheme, 2);
  });
}

void WriteOldRequest(TlsEngine& engine, WireWriter& body) {
  constexpr uint8_t kCertificateTypes[] = {1, 2};  // RSA and DSS signatures
  body.List(1, kCertificateTypes);
  // Before TLS 1.2 the message has no field for signature algorithms, and a client would read the
  // list as something else.
  if (engine.pending.version >= TlsVersion::kTls12) {
    // Some clients sign with the suite's hash whatever they are asked for.
    engine.notes.requested_schemes = TlsOfferedPairs("sha256-rsa,sha384-rsa,sha512-rsa,sha1-dsa");
    WriteSchemes(engine.notes.requested_schemes, body);
  }
  body.Number(0, 2);  // whoever issued it
}

void WriteTls13Request(TlsEngine& engine, WireWriter& body) {
  (void)TlsOfferedSchemes(engine.settings.tls13_signature_algorithms, &engine.notes.requested_schemes);
  WireWriter schemes;
  WriteSchemes(engine.notes.requested_schemes, schemes);
  body.Number(0, 1);  // no context
  // The schemes get two lengths, one of their own list and one from the extension around it: two
  // schemes are 4 bytes, the list 6 and the extension 10.
  body.List(2, [&] { WriteExtension(body, Extension::kSignatureAlgorithms, schemes.View()); });
}

int SendCertificateRequest(TlsEngine& engine) {
  WireWriter body;
  if (engine.progress.is_tls13)
    WriteTls13Request(engine, body);
  else
    WriteOldRequest(engine, body);
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kCertificateRequest, body.View())) return error;
  engine.progress.has_certificate_request = true;
  engine.FireSSLStatus("CertificateRequest message sent");
  return 0;
}

// ---- The flights behind the ServerHello.

int SendTls13Flight(TlsEngine& engine) {
  // After a retry the ChangeCipherSpec has already gone out behind the HelloRetryRequest, and it
  // isn't repeated.
  if (!engine.progress.has_retried)
    if (int error = SendForCompatibility(engine)) return error;
  // These secrets cover the transcript up to the ServerHello, so they must be derived after it and
  // before the next message is added. The pre-shared key is empty in a full handshake.
  if (int error = engine.DeriveHandshakeSecrets(engine.notes.pre_shared_key, engine.notes.shared_secret))
    return error;
  if (int error = SendEncryptedExtensions(engine)) return error;
  // The pre-shared key already ties a resumed session to the earlier one, so the certificate
  // messages are left out.
  if (!engine.progress.is_resumed) {
    if (engine.settings.authenticate_clients)
      if (int error = SendCertificateRequest(engine)) return error;
    if (int error = SendCertificate(engine)) return error;
    if (int error = SendCertificateVerify(engine)) return error;
  }
  if (int error = SendFinished(engine)) return error;
  // Covers the transcript up to the server's own Finished, and so has to come right behind it,
  // before anything from the client is added.
  if (int error = engine.DeriveApplicationSecrets()) return error;
  // Only the sending side changes keys. The client's Finished is still to come, under the
  // handshake keys.
  return engine.InstallTls13Keys(TlsEngine::kWrite);
}

int SendResumedFlight(TlsEngine& engine) {
  // The secret is known from the earlier session, so the keys can be made at once and the server
  // finishes first. They must be ready before the ChangeCipherSpec, behind which everything is
  // encrypted with them.
  if (int error = engine.DeriveKeyBlock()) return error;
  if (int error = engine.SendChangeCipherSpec()) return error;
  return SendFinished(engine);
}

// Ends with ServerHelloDone, after which the client has its turn; unlike in a resumed flight, no
// keys change yet. An anonymous suite goes without a certificate, and such a server may not ask
// for the client's either.
int SendFullFlight(TlsEngine& engine) {
  const bool is_anonymous = engine.pending.suite->IsAnonymous();
  if (!is_anonymous)
    if (int error = SendCertificate(engine)) return error;
  if (int error = SendServerKeyExchange(engine)) return error;
  if (engine.settings.authenticate_clients && !is_anonymous)
    if (int error = SendCertificateRequest(engine)) return error;
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kServerHelloDone, {})) return error;
  engine.FireSSLStatus("ServerHelloDone message sent");
  return 0;
}

}  // namespace

int SendHelloRetryRequest(TlsEngine& engine) {
  WireWriter body, group;
  // In a request the key share extension names just the group, two bytes without a key, unlike the
  // one in a ServerHello.
  group.Number(static_cast<uint32_t>(engine.notes.retry_group), 2);
  // The fixed random is what marks the message, since it goes out with the type of a ServerHello.
  // The session id comes straight from the offer, because it has to be echoed.
  WriteHelloStart(engine, kTlsRetryRandom, engine.offer.session_id, body);
  body.List(2, [&] {
    WriteExtension(body, Extension::kKeyShare, group.View());
    WriteVersion(body);
  });
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kServerHello, body.View())) return error;
  engine.FireSSLStatus("HelloRetryRequest message sent");
  return SendForCompatibility(engine);
}

int SendServerFlight(TlsEngine& engine) {
  if (int error = SendServerHello(engine)) return error;
  if (engine.progress.is_tls13) return SendTls13Flight(engine);
  return engine.progress.is_resumed ? SendResumedFlight(engine) : SendFullFlight(engine);
}

}  // namespace tarn::tls
