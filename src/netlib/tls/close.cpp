// The end of an engine: its own errors, the peer's alerts, and both sides' close_notify.
#include "netlib/base/errors.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/engine.h"

namespace tarn::tls {

int TlsEngine::Fail(int alert, int code, std::string_view text) {
  if (end_code_ != 0) return end_code_;
  end_code_ = code == 0 || code == Error::kRefused ? static_cast<int>(TlsResult::kHandshakeFailed) : code;
  std::string reason(text);
  if (alert != TlsAlert::kNone) {
    if (text.empty())
      reason = std::string("Sent fatal alert: ") + TlsAlertName(alert, IsTls13()) + " (" +
               std::to_string(alert) + ")";
    (void)SendAlert(TlsAlertLevel::kFatal, alert);  // who can't be told is left all the same
    (void)SendRaw();
  }
  sends_alerts_ = false;
  ForgetSession();
  if (notes.has_replaced_secret)
    FireSSLStatus("Failed to decrypt Client RSA pre-master-secret, generating new random one");
  if (reason.empty() || is_silent_) return end_code_;  // the network's error: the owner knows it
  owner_.OnTlsError(end_code_, reason.c_str());
  if (!is_silent_) owner_.SetTlsError(end_code_, reason.c_str());
  return end_code_;
}

int TlsEngine::FailUnexpectedMessage(std::string_view name) {
  FireSSLStatus("Unexpected " + std::string(name) + " message received from peer. Aborting.");
  return Fail(TlsAlert::kUnexpectedMessage, TlsResult::kHandshakeFailed, name);
}

int TlsEngine::SendAlert(int level, int description) {
  if (!sends_alerts_) return 0;
  if (level == TlsAlertLevel::kFatal) sends_alerts_ = false;
  const uint8_t alert[] = {static_cast<uint8_t>(level), static_cast<uint8_t>(description)};
  return WriteRecord(TlsContentType::kAlert, alert);
}

int TlsEngine::OnAlert(ByteView content) {
  constexpr int kMostWarnings = 4;  // in a row
  if (content.size() != 2) return Fail(TlsAlert::kUnexpectedMessage);
  const int level = content[0], description = content[1];
  const std::string name = TlsAlertName(description, IsTls13());
  if (description == TlsAlert::kCloseNotify) return OnCloseNotify();
  if (level == TlsAlertLevel::kFatal || (IsTls13() && description != TlsAlert::kUserCanceled))
    return Fail(TlsAlert::kNone, TlsResult::kVerificationFailed, "Received fatal alert: " + name);
  if (++warnings_ > kMostWarnings) return Fail(TlsAlert::kUnexpectedMessage);
  FireSSLStatus("Warning Alert: " + name);
  if (description == TlsAlert::kNoRenegotiation) OnRenegotiationDeclined();
  return 0;
}

// The connection goes on as it was.
void TlsEngine::OnRenegotiationDeclined() {
  if (phase_ != kEstablished || progress.state != TlsHandshakeState::kServerHello) return;
  progress.state = TlsHandshakeState::kDone;
  is_renegotiating = false;
  pending.Reset(is_client);
  transcript.Clear();
  if (!is_silent_) owner_.OnTlsReadyToSend();
}

int TlsEngine::OnCloseNotify() {
  FireSSLStatus("Received ALERT_CLOSE_NOTIFY, closing SSL connection");
  if (int error = SendCloseNotify()) return error;
  if (phase_ == kNegotiating) {
    if (int error = SendRaw()) return error;  // nothing leaves behind a failure
    return Fail(TlsAlert::kNone, TlsResult::kHandshakeFailed, kTlsPeerLeftText);
  }
  is_closed_by_peer_ = true;
  progress.state = TlsHandshakeState::kClosed;
  return 0;
}

// A session that an error ended is not to be taken up again (RFC 5246, 7.2.2), nor one that was offered when it came: the
// next connection would fail like this one.
void TlsEngine::ForgetSession() {
  if (!has_begun_session_ && !offer.session) return;
  if (session_cache != nullptr) session_cache->Forget(session.session_id);
  session = {};
}

void TlsEngine::Wipe() {
  current.Reset(is_client);
  pending.Reset(is_client);
  offer = {};
  notes = {};
  for (String* held : {&transcript, &half_message, &input_, &later_input_, &opened_, &output_}) {
    held->MakeSecure();
    held->Clear();
  }
}

}  // namespace tarn::tls
