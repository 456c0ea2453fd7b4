#include <algorithm>

#include "netlib/crypto/random/random_generator.h"
#include "netlib/pubkey/operations.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/keys/signatures.h"

namespace tarn::tls {

namespace {

using Kind = TlsKeyExchangeKind;
using pubkey::BigInteger;
using pubkey::KeyContainer;

bool IsEcdh(int kind) {
  return kind >= Kind::kEcdheEcdsa && kind <= Kind::kEcdhAnonymous;
}
bool IsRsa(int kind) {
  return kind == Kind::kRsa || kind == Kind::kRsaExport;
}

// ---- ServerKeyExchange. Each reads its parameters; what they mean is taken over once their signature is right.

// The key takes no part: the secret always goes to the one in the certificate.
int ReadRsaParameters(TlsEngine&, WireReader& reader, pubkey::DhKey&) {
  reader.List(2);
  reader.List(2);
  return 0;
}

int ReadDhParameters(TlsEngine& engine, WireReader& reader, pubkey::DhKey& key) {
  constexpr int kMinPrimeBits = 1024, kMaxPrimeBits = 8192;
  key.p = BigInteger::FromBytes(reader.List(2));
  key.g = BigInteger::FromBytes(reader.List(2));
  const ByteView peer_public = reader.List(2);
  if (reader.HasFailed()) return 0;
  if (key.p.GetBitLength() < kMinPrimeBits)
    return engine.Fail(TlsAlert::kIllegalParameter, TlsResult::kVerificationFailed,
                       "Received a weak ephemeral Diffie-Hellman key (less than 1024 bits) in Server Key "
                       "Exchange handshake message.");
  if (key.p.GetBitLength() > kMaxPrimeBits || !key.p.IsOdd() || !TlsSetPeerPublic(key, peer_public))
    return engine.Fail(TlsAlert::kIllegalParameter);
  return 0;
}

int ReadEcdhParameters(TlsEngine& engine, WireReader& reader, pubkey::DhKey& key) {
  constexpr uint32_t kNamedCurve = 3;
  const uint32_t curve_type = reader.Number(1);
  const int group = static_cast<int>(reader.Number(2));
  const ByteView point = reader.List(1);
  if (reader.HasFailed()) return 0;
  const bool is_offered = Contains(engine.offer.groups, group) && TlsIsEcGroup(group);
  if (curve_type != kNamedCurve || !is_offered)
    return engine.Fail(TlsAlert::kIllegalParameter, TlsResult::kProtocolViolated);
  engine.FireSSLStatus("Selected Group: " + TlsGroupName(group));
  if (int error = TlsMakeKeyShare(group, key)) return error;
  return TlsSetPeerPublic(key, point) ? 0 : engine.Fail(TlsAlert::kIllegalParameter);
}

const char* UnknownHashText(int kind) {
  if (IsRsa(kind)) return "OnServerRSAKeyExchange: Unknown hash algorithm value 0x%x";
  if (IsEcdh(kind)) return "onServerECDHKeyExchange: Unknown hash algorithm value 0x%x";
  return "OnServerDHKeyExchange:  Unknown hash algorithm value 0x%x";
}

int CheckSignature(TlsEngine& engine, WireReader& reader, ByteView parameters) {
  const TlsConnectionState& state = engine.pending;
  const int scheme = state.version >= TlsVersion::kTls12 ? static_cast<int>(reader.Number(2)) : 0;
  const ByteView bytes = reader.List(2);
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  const pki::CertRef& certificate = *state.peer_certificate->list.Current();
  TlsSignature signature;
  if (!TlsFindSignature(state.version, scheme, certificate, engine.offer.signature_schemes, &signature)) {
    String text;
    if (text.Format(UnknownHashText(state.suite->key_exchange), scheme) == 0)
      engine.FireSSLStatus(text.View());
    return engine.Fail(TlsAlert::kIllegalParameter);
  }
  String content = state.client_random;
  if (int error = content.AppendBytes(state.server_random)) return error;
  if (int error = content.AppendBytes(parameters)) return error;
  if (TlsVerifySignature(*state.peer_certificate, signature, content, bytes) != 0)
    return engine.Fail(TlsAlert::kDecryptError, TlsResult::kHandshakeFailed,
                       "Failed to verify key exchange signature");
  engine.notes.peer_signature_name = TlsSignatureText(state.version, certificate, signature);
  return 0;
}

// ---- ClientKeyExchange.

int SendMessage(TlsEngine& engine, int length_width, ByteView contents, const char* status) {
  WireWriter body;
  if (length_width == 0)
    body.Bytes(contents);
  else
    body.List(length_width, contents);
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kClientKeyExchange, body.View())) return error;
  engine.FireSSLStatus(status);
  return 0;
}

int SendRsaSecret(TlsEngine& engine, TlsSecret& secret) {
  constexpr int kLength = 48;
  if (int error = crypto::RandomGenerator::FillString(kLength, secret)) return error;
  secret.Bytes()[0] = static_cast<uint8_t>(engine.offer.version >> 8);
  secret.Bytes()[1] = static_cast<uint8_t>(engine.offer.version);
  crypto::CryptoAlgorithm rsa;
  String encrypted;
  if (int error = rsa.SelectRsa(engine.pending.peer_certificate->list.CurrentKey()->rsa)) return error;
  if (int error = pubkey::RsaEncryptOaep(rsa, secret, {}, encrypted)) return error;
  const int length_width = engine.pending.version > TlsVersion::kSsl30 ? 2 : 0;
  return SendMessage(engine, length_width, encrypted,
                     "ClientKeyExchange message with encrypted pre-master-secret sent");
}

int SendPublicValue(TlsEngine& engine, TlsSecret& secret) {
  pubkey::DhKey& key = engine.pending.key_exchange;
  String value;
  if (!key.is_ecdh)
    if (int error = key.GenerateEphemeral()) return error;
  if (int error = TlsPublicValue(key, value)) return error;
  if (TlsSharedSecret(key, TlsLeadingZeros::kDropped, secret) != 0)
    return engine.Fail(TlsAlert::kIllegalParameter);
  return key.is_ecdh
             ? SendMessage(engine, 1, value,
                           "ClientKeyExchange message with Elliptic Curve Diffie-Hellman public key sent")
             : SendMessage(engine, 2, value, "ClientKeyExchange message with Diffie-Hellman public key sent");
}

// The server's public value stands in its certificate.
int TakeStaticKey(TlsEngine& engine) {
  const KeyContainer& key = *engine.pending.peer_certificate->list.CurrentKey();
  pubkey::DhKey& exchange = engine.pending.key_exchange;
  if (int error = TlsMakeKeyShare(TlsCurveIndexGroup(key.ec.curve_id), exchange)) return error;
  exchange.peer_key = key.ec;
  return 0;
}

}  // namespace

int OnServerKeyExchange(TlsEngine& engine, const TlsMessage& message) {
  engine.FireSSLStatus("ServerKeyExchange message received");
  const TlsCipherSuite& suite = *engine.pending.suite;
  const auto read = IsRsa(suite.key_exchange)    ? ReadRsaParameters
                    : IsEcdh(suite.key_exchange) ? ReadEcdhParameters
                                                 : ReadDhParameters;
  WireReader reader(message.body);
  pubkey::DhKey key;
  if (int error = read(engine, reader, key)) return error;
  const ByteView parameters = message.body.first(message.body.size() - reader.Left());
  if (reader.HasFailed() || (suite.IsAnonymous() && !reader.IsAtEnd()))
    return engine.Fail(TlsAlert::kDecodeError);
  if (!suite.IsAnonymous())
    if (int error = CheckSignature(engine, reader, parameters)) return error;
  engine.pending.key_exchange = std::move(key);
  return 0;
}

int SendClientKeyExchange(TlsEngine& engine) {
  const int kind = engine.pending.suite->key_exchange;
  TlsSecret secret;
  if (kind == Kind::kEcdhEcdsa || kind == Kind::kEcdhRsa)
    if (int error = TakeStaticKey(engine)) return error;
  if (int error = IsRsa(kind) ? SendRsaSecret(engine, secret) : SendPublicValue(engine, secret)) return error;
  if (int error = engine.GenerateMasterSecret(secret)) return error;
  return engine.DeriveKeyBlock();
}

int OnServerHelloDone(TlsEngine& engine, const TlsMessage& message) {
  if (!message.body.empty()) return engine.Fail(TlsAlert::kDecodeError);
  engine.FireSSLStatus("ServerHelloDone message received");
  const bool is_asked = engine.progress.has_certificate_request;
  if (is_asked)
    if (int error = SendCertificate(engine)) return error;
  if (int error = SendClientKeyExchange(engine)) return error;
  if (is_asked)
    if (int error = SendCertificateVerify(engine)) return error;
  if (int error = engine.SendChangeCipherSpec()) return error;
  return SendFinished(engine);
}

}  // namespace tarn::tls
