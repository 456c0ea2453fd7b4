#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/keys/key_schedule.h"
#include "netlib/tls/keys/prf.h"

namespace tarn::tls {

namespace {

int ComputeVerifyData(const TlsEngine& engine, bool of_client, String& out) {
  constexpr int kLength = 12;
  const TlsConnectionState& state = engine.pending;
  if (state.version == TlsVersion::kSsl30)
    return Ssl3HandshakeMac(of_client ? "CLNT" : "SRVR", state.master_secret, engine.transcript, out);
  String hash;
  if (int error = TlsHashWithPrfHash(state, engine.transcript, hash)) return error;
  if (state.IsTls13()) {
    const TlsSecretPair& secrets = state.handshake_traffic;
    return Tls13VerifyData(*state.suite, of_client ? secrets.client : secrets.server, hash, out);
  }
  return TlsPrf(state, state.master_secret, of_client ? "client finished" : "server finished", hash, kLength,
                out);
}

// ---- The report.

const char* ReportedVersion(int version) {
  switch (version) {
    case TlsVersion::kSsl30:
      return "SSL3";
    case TlsVersion::kTls10:
      return "TLS1";
    default:
      return TlsVersionName(version);
  }
}

int RsaBits(const pki::CertificateOwnerBase* holder) {
  const pubkey::KeyContainer* key = holder != nullptr ? holder->list.CurrentKey() : nullptr;
  return key != nullptr && key->kind == pubkey::KeyContainer::kRsa ? key->KeyBits() : 0;
}

int KeyExchangeStrength(const TlsEngine& engine) {
  if (engine.pending.key_exchange.bits != 0) return engine.pending.key_exchange.bits;
  return RsaBits(
      (engine.is_client ? engine.pending.peer_certificate : engine.settings.own_certificate).get());
}

std::string OrNone(const std::string& name) {
  return name.empty() ? "None" : name;
}

std::string MacText(const TlsCipherSuite& suite) {
  if (suite.IsAead()) return "";
  String length;
  if (length.Format("0x%x", suite.HashLength()) != 0) throw std::bad_alloc();
  return std::string(" Hash: ") + crypto::HmacAlgorithmHashName(suite.hmac_id) +
         " Hash Strength: " + std::string(length.View());
}

// Also what the settings SSLNegotiated… tell.
void ReportParameters(TlsEngine& engine) {
  const TlsConnectionState& state = engine.pending;
  const TlsCipherSuite& suite = *state.suite;
  TlsNegotiated& negotiated = engine.negotiated;
  negotiated.version = ReportedVersion(state.version);
  negotiated.cipher = suite.cipher;
  negotiated.cipher_suite = suite.name;
  negotiated.key_size = suite.key_length * 8;
  negotiated.key_exchange =
      state.IsTls13() ? TlsGroupName(state.key_exchange.named_group) : suite.KeyExchangeName();
  negotiated.key_exchange_size = KeyExchangeStrength(engine);
  engine.FireSSLStatus("Negotiated SSL parameters: Protocol: " + negotiated.version + " Cipher: " +
                       negotiated.cipher + " Cipher strength: " + std::to_string(negotiated.key_size) +
                       MacText(suite) + " Key exchange: " + negotiated.key_exchange +
                       " Key exchange strength: " + std::to_string(negotiated.key_exchange_size) +
                       " Local Signature scheme: " + OrNone(engine.notes.own_signature_name) +
                       " Remote Signature scheme: " + OrNone(engine.notes.peer_signature_name));
}

int Complete(TlsEngine& engine) {
  ReportParameters(engine);
  engine.progress.may_renegotiate =
      engine.settings.allow_renegotiation && (!engine.is_client || engine.has_secure_renegotiation);
  if (engine.is_renegotiating) engine.FireSSLStatus("Rehandshake done");
  engine.is_renegotiating = false;
  engine.CompleteHandshake();
  return 0;
}

// ---- What follows the peer's Finished.

int FinishTls13Client(TlsEngine& engine) {
  if (int error = engine.DeriveApplicationSecrets()) return error;
  if (int error = engine.InstallTls13Keys(TlsEngine::kRead)) return error;
  if (engine.progress.has_certificate_request) {
    if (int error = SendCertificate(engine)) return error;
    if (int error = SendCertificateVerify(engine)) return error;
  }
  if (int error = SendFinished(engine)) return error;
  if (int error = engine.InstallTls13Keys(TlsEngine::kWrite)) return error;
  if (int error = engine.DeriveResumptionSecret()) return error;
  return Complete(engine);
}

int FinishTls13Server(TlsEngine& engine) {
  if (int error = engine.InstallTls13Keys(TlsEngine::kRead)) return error;
  if (int error = engine.DeriveResumptionSecret()) return error;
  if (int error = Complete(engine)) return error;
  return SendNewSessionTicket(engine);
}

int FinishOld(TlsEngine& engine) {
  const bool speaks_last = engine.is_client == engine.progress.is_resumed;
  if (speaks_last) {
    if (int error = engine.SendChangeCipherSpec()) return error;
    if (int error = SendFinished(engine)) return error;
  }
  TlsRememberSession(engine);
  return Complete(engine);
}

}  // namespace

int SendFinished(TlsEngine& engine) {
  String& data = engine.is_client ? engine.client_verify_data : engine.server_verify_data;
  if (int error = ComputeVerifyData(engine, engine.is_client, data)) return error;
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kFinished, data)) return error;
  engine.FireSSLStatus("Finished message sent");
  return 0;
}

int OnFinished(TlsEngine& engine, const TlsMessage& message) {
  constexpr char kText[] = "Could not verify the Finished message received";
  String expected;
  if (int error = ComputeVerifyData(engine, !engine.is_client, expected)) return error;
  const ByteView data = message.body;
  if (static_cast<int>(data.size()) != expected.Length())
    return engine.Fail(TlsAlert::kDecodeError, TlsResult::kVerificationFailed, kText);
  if (!crypto::BytesEqualConstantTime(data.data(), expected.Data(), data.size()))
    return engine.Fail(
        engine.pending.version == TlsVersion::kSsl30 ? TlsAlert::kHandshakeFailure : TlsAlert::kDecryptError,
        TlsResult::kVerificationFailed, kText);
  engine.FireSSLStatus("Finished message received and verified successfully");
  return expected.CopyTo(engine.is_client ? engine.server_verify_data : engine.client_verify_data);
}

int AfterFinished(TlsEngine& engine) {
  if (!engine.progress.is_tls13) return FinishOld(engine);
  return engine.is_client ? FinishTls13Client(engine) : FinishTls13Server(engine);
}

int SendKeyUpdate(TlsEngine& engine) {
  constexpr uint8_t kWantsNoAnswer[] = {0};
  if (int error = engine.SendMessageOutsideTranscript(TlsMessageType::kKeyUpdate, kWantsNoAnswer))
    return error;
  return engine.UpdateTls13Keys(TlsEngine::kWrite);
}

int OnKeyUpdate(TlsEngine& engine, const TlsMessage& message) {
  constexpr uint8_t kWantsAnswer = 1;
  if (message.body.size() != 1) return engine.Fail(TlsAlert::kDecodeError);
  if (message.body[0] > kWantsAnswer) return engine.Fail(TlsAlert::kIllegalParameter);
  if (int error = engine.UpdateTls13Keys(TlsEngine::kRead)) return error;
  if (message.body[0] != kWantsAnswer || engine.has_key_update_waiting) return 0;
  engine.has_key_update_waiting = true;
  return SendKeyUpdate(engine);
}

}  // namespace tarn::tls
