#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/tls/base/message_names.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/hello.h"
#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

namespace {

constexpr size_t kHeader = 4;
constexpr uint32_t kMaxBody = 256 * 1024;

// When a message counts for the transcript: most handlers hash it along, those that check a proof over what came before
// do not. One handler sees to it by itself.
enum class Transcript { kBefore, kAfter, kNever, kBeforeUpToTls12, kItsOwn };

struct Handler {
  int type;
  int (*run)(TlsEngine&, const TlsMessage&);
  Transcript transcript;
};
constexpr Handler kHandlers[] = {
    {TlsMessageType::kHelloRequest, OnHelloRequest, Transcript::kNever},
    {TlsMessageType::kClientHello, OnClientHello, Transcript::kBefore},
    {TlsMessageType::kServerHello, OnServerHello, Transcript::kBefore},
    {TlsMessageType::kHelloRetryRequest, OnHelloRetryRequest, Transcript::kItsOwn},
    {TlsMessageType::kNewSessionTicket, OnNewSessionTicket, Transcript::kBeforeUpToTls12},
    {TlsMessageType::kEncryptedExtensions, OnEncryptedExtensions, Transcript::kBefore},
    {TlsMessageType::kCertificate, OnCertificate, Transcript::kBefore},
    {TlsMessageType::kServerKeyExchange, OnServerKeyExchange, Transcript::kBefore},
    {TlsMessageType::kCertificateRequest, OnCertificateRequest, Transcript::kBefore},
    {TlsMessageType::kServerHelloDone, OnServerHelloDone, Transcript::kBefore},
    {TlsMessageType::kCertificateVerify, OnCertificateVerify, Transcript::kAfter},
    {TlsMessageType::kClientKeyExchange, OnClientKeyExchange, Transcript::kBefore},
    {TlsMessageType::kFinished, OnFinished, Transcript::kAfter},
    {TlsMessageType::kKeyUpdate, OnKeyUpdate, Transcript::kNever},
};

int Decline(TlsEngine& engine) {
  engine.FireSSLStatus(engine.is_client ? kHelloRequestText : kClientHelloText);
  engine.FireSSLStatus("Renegotiate is disabled. Send NO_RENEGOTIATION alert message.");
  return engine.SendAlert(TlsAlertLevel::kWarning, TlsAlert::kNoRenegotiation);
}

int Refuse(TlsEngine& engine, int type) {
  const bool is_known = std::ranges::find(kHandlers, type, &Handler::type) != std::end(kHandlers);
  if (!is_known) engine.FireSSLStatus("Unexpected Handshake message: " + std::to_string(type));
  return engine.FailUnexpectedMessage(TlsMessageName(type));
}

int RunHandler(TlsEngine& engine, const TlsMessage& message) {
  const Handler& handler = *std::ranges::find(kHandlers, message.type, &Handler::type);
  if (int error = TlsCheckRecordEnd(engine, message)) return error;
  const bool is_in_before = handler.transcript == Transcript::kBefore ||
                            (handler.transcript == Transcript::kBeforeUpToTls12 && !engine.progress.is_tls13);
  if (is_in_before) engine.AddToTranscript(message.whole);
  if (int error = handler.run(engine, message)) return error;
  if (handler.transcript == Transcript::kAfter) engine.AddToTranscript(message.whole);
  TlsGateMoveOn(engine.progress, message.type);
  return message.type == TlsMessageType::kFinished ? AfterFinished(engine) : 0;
}

int DispatchHandshakeMessage(TlsEngine& engine, TlsMessage message) {
  if (message.type == TlsMessageType::kServerHello && IsTlsRetryRequest(message.body))
    message.type = TlsMessageType::kHelloRetryRequest;
  switch (TlsGateMessage(engine.progress, message.type)) {
    case TlsGateAnswer::kRefuse:
      return Refuse(engine, message.type);
    case TlsGateAnswer::kDecline:
      return Decline(engine);
    case TlsGateAnswer::kIgnore:
      return 0;
    case TlsGateAnswer::kTake:
      break;
  }
  const bool begins = message.type == TlsMessageType::kClientHello && !engine.progress.has_retried;
  if (begins)
    if (int error = TlsBeginHandshake(engine)) return error;
  return RunHandler(engine, message);
}

// Takes whole messages from the front; `rest` gets what is left of a last one. Its header is looked at as soon as it is
// there: what the gate refuses, or what is too long, isn't waited for.
int TakeMessages(TlsEngine& engine, ByteView bytes, ByteView* rest) {
  while (!bytes.empty()) {
    const int type = bytes[0];
    if (TlsGateMessage(engine.progress, type) == TlsGateAnswer::kRefuse) return Refuse(engine, type);
    if (bytes.size() < kHeader) break;
    const uint32_t length = LoadBig<uint32_t>(bytes.data()) & 0xFFFFFF;
    if (length > kMaxBody) return engine.Fail(TlsAlert::kDecodeError);
    if (bytes.size() - kHeader < length) break;
    const ByteView whole = bytes.first(kHeader + length);
    bytes = bytes.subspan(whole.size());
    if (int error = DispatchHandshakeMessage(engine, {type, whole, whole.subspan(kHeader), bytes.empty()}))
      return error;
    if (int error = engine.EndCode()) return error;
  }
  *rest = bytes;
  return 0;
}

}  // namespace

int OnHandshakeRecord(TlsEngine& engine, ByteView content) {
  if (content.empty()) return engine.Fail(TlsAlert::kUnexpectedMessage);
  String& held = engine.half_message;
  ByteView rest;
  if (held.IsEmpty()) {
    if (int error = TakeMessages(engine, content, &rest)) return error;
    if (int error = held.Assign(rest)) return error;
  } else {
    if (int error = held.AppendBytes(content)) return error;
    // A handler may lead to a new handshake, whose first message must find nothing here.
    String joined = std::move(held);
    held.Clear();
    if (int error = TakeMessages(engine, joined, &rest)) return error;
    joined.DeleteFront(joined.Length() - static_cast<int>(rest.size()));
    held = std::move(joined);
  }
  engine.progress.has_half_message = !held.IsEmpty();
  return 0;
}

int TlsCheckRecordEnd(TlsEngine& engine, const TlsMessage& message) {
  if (message.is_last || !TlsEndsRecord(engine.progress, message.type)) return 0;
  return engine.FailUnexpectedMessage(TlsMessageName(message.type));
}

std::string TlsSelectedVersionText(int version) {
  return "Selected TLS Version: " + std::string(TlsVersionName(version));
}

std::string TlsSuiteDisplayName(const TlsCipherSuite& suite) {
  String text;
  if (text.Format("%s (0x%X)", suite.name, int{suite.id}) != 0) throw std::bad_alloc();
  return std::string(text.View());
}

int TlsRandomWithTime(const TlsEngine& engine, int count, ByteString& out) {
  if (int error = crypto::RandomGenerator::FillString(count, out)) return error;
  StoreBig(out.Bytes(), static_cast<uint32_t>(engine.Now() / 1000));
  return 0;
}

int TlsBeginHandshake(TlsEngine& engine) {
  const bool is_client = engine.is_client, is_established = engine.progress.is_established;
  engine.progress = {
      .is_client = is_client,
      .state = is_client ? TlsHandshakeState::kServerHello : TlsHandshakeState::kClientHello,
      // A connection keeps its version, and TLS 1.3 knows no second handshake.
      .offers_tls13 = !is_established && engine.settings.IsVersionEnabled(TlsVersion::kTls13),
      .is_established = is_established,
  };
  engine.pending.Reset(is_client);
  engine.offer = {};
  engine.notes = {};
  engine.transcript.Clear();
  engine.negotiated.alpn.clear();
  return TlsRandomWithTime(engine, 32,
                           is_client ? engine.pending.client_random : engine.pending.server_random);
}

int TlsRewriteTranscript(TlsEngine& engine, const TlsCipherSuite& suite) {
  String hash;
  if (int error =
          crypto::HashBufferByName(engine.transcript, crypto::HmacAlgorithmHashName(suite.hmac_id), hash))
    return error;
  const uint8_t header[] = {TlsMessageType::kMessageHash, 0, 0, static_cast<uint8_t>(hash.Length())};
  if (int error = engine.transcript.Assign(ByteView(header))) return error;
  return engine.transcript.AppendBytes(hash);
}

}  // namespace tarn::tls
