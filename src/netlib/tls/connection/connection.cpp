#include "netlib/tls/connection/connection.h"

#include "netlib/auth/channel_binding.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/sockets/tcp/tcp_client.h"
#include "netlib/tls/connection/options.h"

namespace tarn {

std::unique_ptr<TransportSecurity> MakeTransportSecurity(TcpClient& client) {
  return std::make_unique<tls::TlsConnection>(client);
}

namespace tls {

using platform::SocketError;

TlsConnection::~TlsConnection() {
  Abandon();
}

int TlsConnection::CheckSettings() {
  return CheckProvider(client_, client_.GetTransportOptions());
}

// An event may begin another connection, or close this one: the engine stays until its functions have returned. The client
// learns of a failure when the outermost has.
template <typename Step>
int TlsConnection::Run(Step step) {
  const std::shared_ptr<Running> running = running_;
  if (running == nullptr) return SocketError::kNotConnected;
  ++running->calls;
  const int result = step(running->engine);
  if (--running->calls == 0 && running->failure.code != 0) {
    const Failure failure = std::exchange(running->failure, {});
    if (running == running_) client_.OnTlsFailed(failure.code, failure.text.c_str());
  }
  return result;
}

int TlsConnection::Start() {
  const TransportOptions options = client_.GetTransportOptions();
  if (int error = CheckCipherSuites(client_, options)) return error;
  std::shared_ptr<pki::CertificateOwnerBase> certificate = server_.certificate;
  if (role_ == TlsEngine::kClient)
    if (int error = LoadCertificate(client_, options.certificate, &certificate)) return error;

  TlsOwner& owner = *this;
  auto next = std::make_shared<Running>(owner, role_);
  next->engine.settings = SettingsOf(options);
  next->engine.settings.own_certificate = std::move(certificate);
  next->engine.session_cache = server_.sessions;
  if (options.security.reuse_session)
    next->engine.session = running_ != nullptr ? running_->engine.session : session_;
  Abandon();
  running_ = std::move(next);
  client_.OnTlsStatus("Using internal security API.");
  return Run([](TlsEngine& engine) { return engine.Start(); });
}

void TlsConnection::Receive(ByteView data) {
  (void)Run([&](TlsEngine& engine) { return engine.ReceiveData(data); });
}

int TlsConnection::Send(ByteView data, size_t* taken) {
  *taken = 0;
  return Run([&](TlsEngine& engine) { return engine.Send(data, taken); });
}

void TlsConnection::Flush() {
  (void)Run([](TlsEngine& engine) { return engine.Flush(); });
}

void TlsConnection::SendCloseNotify() {
  (void)Run([](TlsEngine& engine) { return engine.SendCloseNotify(); });
}

void TlsConnection::Stop() {
  (void)Run([](TlsEngine& engine) { return engine.StopTls(); });
}

void TlsConnection::Abandon() {
  if (running_ != nullptr) running_->engine.Abandon();
}

bool TlsConnection::IsNegotiating() const {
  return running_ != nullptr && running_->engine.EndCode() == 0 && !running_->engine.IsClosedByPeer() &&
         running_->engine.progress.state != TlsHandshakeState::kDone;
}

std::string_view TlsConnection::AlpnProtocol() const {
  return running_ != nullptr ? std::string_view(running_->engine.negotiated.alpn) : std::string_view();
}

std::string TlsConnection::ChannelBinding() const {
  if (!IsEstablished()) return {};
  const TlsEngine& engine = running_->engine;
  const auto& server =
      role_ == TlsEngine::kClient ? engine.current.peer_certificate : engine.settings.own_certificate;
  const pki::X509Certificate* certificate = server != nullptr ? server->list.CurrentCertificate() : nullptr;
  std::string binding;
  if (certificate != nullptr) (void)TlsServerEndPointBinding(certificate->der, &binding);
  return binding;
}

void TlsConnection::SetCipherSuites(std::string_view names) {
  if (running_ != nullptr) running_->engine.settings.SetEnabledCipherSuites(names);
}

void TlsConnection::CopySessionFrom(const TransportSecurity& other) {
  const auto* source = dynamic_cast<const TlsConnection*>(&other);
  if (source == nullptr) return;
  session_ = source->running_ != nullptr ? source->running_->engine.session : source->session_;
  if (running_ != nullptr) running_->engine.session = session_;
}

platform::CryptoHandle TlsConnection::CertificateContext() {
  std::shared_ptr<pki::CertificateOwnerBase> certificate = server_.certificate;
  String error_text;
  if (certificate == nullptr)
    (void)LoadCertificate(client_, client_.GetTransportOptions().certificate, &certificate);
  if (certificate == nullptr || certificate->platform_form.Prepare(certificate->list, error_text) != 0)
    return 0;
  server_.certificate = certificate;  // keeps the handle
  return certificate->platform_form.Certificate();
}

int TlsConnection::SendTlsBytes(ByteView bytes, size_t* taken) {
  return client_.SendRecords(bytes, taken);
}

void TlsConnection::OnTlsPlaintext(ByteView data) {
  client_.OnTlsPlaintext(data);
}

void TlsConnection::OnTlsHandshakeDone() {
  SecuritySettings& security = client_.GetTransportOptions().security;
  const TlsNegotiated& negotiated = running_->engine.negotiated;
  security.negotiated_version = negotiated.protocol;
  security.negotiated_cipher = negotiated.cipher;
  security.negotiated_cipher_suite = negotiated.cipher_suite;
  security.negotiated_key_exchange = negotiated.key_exchange;
  security.negotiated_key_size = negotiated.cipher_strength;
  security.negotiated_key_exchange_size = negotiated.key_exchange_strength;
  client_.OnTlsHandshakeDone();
}

void TlsConnection::OnTlsReadyToSend() {
  client_.OnTlsReadyToSend();
}

void TlsConnection::OnTlsPeerCertificate(const TlsPeerCertificate& peer, bool* accept) {
  const pki::CertRef* item = peer.certificate.list.Current();
  const String issuer = item != nullptr ? pki::IssuerText(*item) : String();
  client_.OnTlsPeerCertificate({.encoded = peer.der,
                                .subject = peer.certificate.subject.Data(),
                                .issuer = issuer.Data(),
                                .status = peer.text},
                               accept);
}

bool TlsConnection::OnTlsConnectionRequest(TlsConnectionRequest& request) {
  SecureConnectionRequest asked = {
      .server_name = request.server_name,
      .suites = request.suites,
      .signature_schemes = request.signature_schemes,
      .certificate = {request.store_type, request.store, request.store_password, request.subject}};
  if (!client_.OnTlsConnectionRequest(asked)) return false;
  request.store_type = asked.certificate.store_type;
  request.store = asked.certificate.store;
  request.store_password = asked.certificate.password;
  request.subject = asked.certificate.subject;
  return true;
}

void TlsConnection::OnTlsStatus(const char* text) {
  client_.OnTlsStatus(text);
}

// A server tells by itself of a handshake that has failed.
void TlsConnection::OnTlsError(int code, const char* text) {
  const bool ends_handshake = running_->engine.EndCode() != 0 && !running_->engine.progress.is_established;
  if (role_ == TlsEngine::kClient || !ends_handshake) client_.OnTlsError(code, text);
}

}  // namespace tls

}  // namespace tarn
