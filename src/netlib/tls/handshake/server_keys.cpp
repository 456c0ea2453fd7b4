/*
 * Carries out the key exchange of a server up to TLS 1.2. SendServerKeyExchange makes an ephemeral
 * key in engine.pending.key_exchange, writes its public part and signs it; OnClientKeyExchange
 * later completes that key with the client's value, or decrypts the client's secret with RSA, and
 * derives the master secret and then the key block. Suites with RSA or static ECDH send no message
 * here, because the certificate already holds the server's key. Version, suite, both randoms and
 * the elliptic curve group have to be settled before.
 */
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

namespace {

using Kind = TlsKeyExchangeKind;

bool IsStaticEcdh(int kind) {
  return kind == Kind::kEcdhEcdsa || kind == Kind::kEcdhRsa;
}

// Drops what an earlier exchange left in the key, then makes a new one. Prime, generator and
// public value go out in this order, each with a two-byte length. The private part stays in
// pending for ReadPublicValue.
int WriteDhParameters(TlsEngine& engine, WireWriter& out) {
  pubkey::DhKey& key = engine.pending.key_exchange;
  key.Reset();
  if (int error = pubkey::TlsPrepareEphemeralKey(
          key, {.number_or_bits = engine.settings.dh_group_bits, .is_number = false}))
    return error;
  for (const pubkey::BigInteger* number : {&key.p, &key.g, &key.own_public}) {
    String bytes;
    if (int error = number->ToUnsignedBytes(bytes)) return error;
    out.List(2, bytes);
  }
  return 0;
}

int WriteEcdhParameters(TlsEngine& engine, WireWriter& out) {
  constexpr uint32_t kNamedCurve = 3;
  pubkey::DhKey& key = engine.pending.key_exchange;
  // Unlike the variant above there is no reset before this, which would lose the group that
  // ChooseOldGroup put here. For secp256r1 and a point of 65 bytes the output is 03, 00 17, 41 and
  // the point.
  const int group = key.named_group;  // chosen with the suite
  String point;
  if (int error = TlsMakeKeyShare(group, key)) return error;
  if (int error = TlsPublicValue(key, point)) return error;
  out.Number(kNamedCurve, 1);
  out.Number(static_cast<uint32_t>(group), 2);
  out.List(1, point);
  return 0;
}

// Expects the body to hold the parameters and nothing else, since all of it is signed. Scheme and
// signature are appended only after signing.
int WriteSignature(TlsEngine& engine, WireWriter& body) {
  const TlsConnectionState& state = engine.pending;
  pki::CertificateOwnerBase& own = *engine.settings.own_certificate;
  TlsSignature signature;
  if (!TlsChooseSignature(
          {*own.list.Current(), state.version, state.Prf(), engine.settings.tls13_signature_algorithms},
          engine.offer.signature_schemes, &signature))
    return engine.Fail(TlsAlert::kHandshakeFailure);
  // The signature covers client random, server random and parameters, in this order. The randoms
  // bind it to this handshake, so it can't be used again in another.
  String content = state.client_random, bytes;
  if (int error = content.AppendBytes(state.server_random)) return error;
  if (int error = content.AppendBytes(body.View())) return error;
  if (int error = TlsSign(own, signature, content, bytes)) return error;
  // Before TLS 1.2 the message has no field for the scheme.
  if (state.version >= TlsVersion::kTls12) body.Number(static_cast<uint32_t>(signature.scheme), 2);
  body.List(2, bytes);
  engine.notes.own_signature_name = TlsSignatureText(state.version, *own.list.Current(), signature);
  return 0;
}

// ---- What the client answers with.

// A secret that doesn't open is replaced by a random one, and the client's Finished won't fit then. Until that shows, nothing
// tells whether it was replaced.
int ReadRsaSecret(TlsEngine& engine, ByteView body, TlsSecret& secret) {
  WireReader reader(body);
  // SSL 3.0 sends the encrypted secret without a length in front.
  const ByteView encrypted = engine.pending.version > TlsVersion::kSsl30 ? reader.List(2) : reader.Rest();
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  constexpr int kLength = 48;
  crypto::CryptoAlgorithm rsa;
  if (int error = rsa.SelectRsa(engine.settings.own_certificate->list.CurrentKey()->rsa)) return error;
  // The random secret is drawn before decryption, whatever comes of it, so both outcomes take the
  // same path. Decryption gets the version from the hello, not the chosen one, because that is
  // what a client puts into its secret.
  if (int error = crypto::RandomGenerator::FillString(kLength, secret)) return error;
  const TlsSecret random = secret;
  (void)rsa.GetRsa()->DecryptTlsSecret(encrypted, engine.offer.version,
                                       pubkey::TlsSecretBytes(secret.Bytes(), kLength));
  // If the buffer still equals the random copy, nothing was decrypted into it. The result is only
  // noted; the function returns 0 in either case.
  engine.notes.has_replaced_secret = crypto::BytesEqualConstantTime(random.Data(), secret.Data(), kLength);
  return 0;
}

int ReadPublicValue(TlsEngine& engine, ByteView body, TlsSecret& secret) {
  pubkey::DhKey& key = engine.pending.key_exchange;
  WireReader reader(body);
  // A point has a one-byte length, a finite-field value a two-byte one. is_ecdh has to be right by
  // now, which for static ECDH is the work of TakeStaticKey.
  const ByteView value = reader.List(key.is_ecdh ? 1 : 2);
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  // An empty value means that the client's key is in its certificate, so the report depends on
  // whether it sent one.
  if (value.empty())
    return engine.progress.has_peer_certificate
               ? engine.Fail(TlsAlert::kDecodeError, TlsResult::kProtocolViolated,
                             "Certificates with Fixed Diffie-Hellman keys not supported at this time")
               : engine.Fail(TlsAlert::kDecodeError, TlsResult::kHandshakeFailed,
                             "Client has no certificate and didn't provide DH keys");
  if (!TlsSetPeerPublic(key, value) || TlsSharedSecret(key, TlsLeadingZeros::kDropped, secret) != 0)
    return engine.Fail(TlsAlert::kIllegalParameter);
  return 0;
}

// The own half of the secret is the certificate's key.
void TakeStaticKey(TlsEngine& engine) {
  // No key was made for static ECDH, so the fields that ReadPublicValue needs are filled here. The
  // client's point has to lie on the certificate's curve.
  pubkey::DhKey& key = engine.pending.key_exchange;
  key.is_ecdh = true;
  key.own_key = engine.settings.own_certificate->list.CurrentKey()->ec;
  key.peer_key.curve_id = key.own_key.curve_id;
}

}  // namespace

int SendServerKeyExchange(TlsEngine& engine) {
  const TlsCipherSuite& suite = *engine.pending.suite;
  if (suite.key_exchange == Kind::kRsa || IsStaticEcdh(suite.key_exchange)) return 0;
  WireWriter body;
  if (int error =
          suite.IsEllipticCurve() ? WriteEcdhParameters(engine, body) : WriteDhParameters(engine, body))
    return error;
  // Anonymous suites have no certificate to sign with.
  if (!suite.IsAnonymous())
    if (int error = WriteSignature(engine, body)) return error;
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kServerKeyExchange, body.View())) return error;
  engine.FireSSLStatus("ServerKeyExchange message with Diffie-Hellman keys sent");
  return 0;
}

int OnClientKeyExchange(TlsEngine& engine, const TlsMessage& message) {
  const TlsCipherSuite& suite = *engine.pending.suite;
  const bool is_rsa = suite.key_exchange == Kind::kRsa;
  engine.FireSSLStatus(
      is_rsa ? "ClientKeyExchange message with rsa encrypted pre-master-secret received"
      : suite.IsEllipticCurve()
          ? "ClientKeyExchange with client's Elliptic Curve Diffie-Hellman public key received"
          : "ClientKeyExchange with client's diffie-hellman public key received");
  // Has to come before ReadPublicValue, which works on the key that is set up here.
  if (IsStaticEcdh(suite.key_exchange)) TakeStaticKey(engine);
  TlsSecret secret;
  if (int error = is_rsa ? ReadRsaSecret(engine, message.body, secret)
                         : ReadPublicValue(engine, message.body, secret))
    return error;
  if (int error = engine.GenerateMasterSecret(secret)) return error;
  return engine.DeriveKeyBlock();
}

}  // namespace tarn::tls
