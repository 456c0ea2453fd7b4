/*
 * Stands between a TcpClient and the protocol that secures its connection, which is either the
 * library's own engine or the platform's channel. Calls from the client go down through Run, which
 * keeps the protocol alive and holds back its failure until the outermost call is over; the
 * protocol's events come back through the OnTls functions. CheckSettings prepares the platform's
 * credentials, and Start uses them up when it builds a new protocol in place of the old one. The
 * client's options receive the negotiated parameters before it hears of a finished handshake.
 */
#include "netlib/tls/connection/connection.h"

#include <utility>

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

// Only the platform's channel needs credentials ahead of Start; a bad certificate or setting then
// shows up here as an error.
int TlsConnection::CheckSettings() {
  const TransportOptions options = client_.GetTransportOptions();
  if (int error = CheckProvider(client_, options)) return error;
  return options.security.UsesInternalEngine() ? 0 : AcquireCredentials(options);
}

int TlsConnection::AcquireCredentials(const TransportOptions& options) {
  if (int error = LoadCertificate(client_, options.certificate, &certificate_)) return error;
  TlsSettings settings = SettingsOf(options);
  settings.own_certificate = certificate_;
  const std::shared_ptr<const SspiCredential> last = Memory().credentials;
  std::string text;
  credentials_ = last;
  if (int error =
          AcquirePlatformCredentials(false, settings, PlatformSettingsOf(options), &credentials_, &text))
    return client_.SetError(error, text.c_str());
  // The same pointer means that the remembered credentials were kept. `last` holds on to the old
  // ones, so new ones can't turn up at their address and look the same.
  if (credentials_ == last) client_.OnTlsStatus("Resuming previous SSL session.");
  return 0;
}

// An event may begin another connection, or close this one: the engine stays until its functions have returned. The client
// learns of a failure when the outermost has.
template <typename Step>
int TlsConnection::Run(Step step) {
  // A copy of the pointer, because the step may replace running_ by starting another connection.
  // Nested calls for the same protocol only raise the count.
  const std::shared_ptr<Running> running = running_;
  if (running == nullptr) return SocketError::kNotConnected;
  ++running->calls;
  const int result = step(*running->protocol);
  if (--running->calls == 0 && running->failure.code != 0) {
    // Taken out before the client is told, so a call made from its event doesn't report the
    // failure again. Nothing is reported for a protocol that has been replaced meanwhile.
    const Failure failure = std::exchange(running->failure, {});
    if (running == running_) client_.OnTlsFailed(failure.code, failure.text.c_str());
  }
  return result;
}

int TlsConnection::Start() {
  const TransportOptions options = client_.GetTransportOptions();
  if (int error = CheckCipherSuites(client_, options)) return error;
  std::shared_ptr<pki::CertificateOwnerBase> certificate = certificate_;
  // A server uses certificate_ as it stands, and a client with credentials had it loaded along
  // with them. Otherwise it is loaded here into a local pointer, which leaves certificate_
  // untouched.
  const bool has_certificate = role_ == TlsEngine::kServer || credentials_ != nullptr;
  if (!has_certificate)
    if (int error = LoadCertificate(client_, options.certificate, &certificate)) return error;

  TlsBeginning beginning = {
      .settings = SettingsOf(options), .platform_settings = PlatformSettingsOf(options), .memory = Memory()};
  beginning.settings.own_certificate = std::move(certificate);
  // Drops only the session; remembered credentials are a separate matter.
  if (!options.security.reuse_session) beginning.memory.session = {};
  // Credentials serve one start. A client that starts again without acquiring any passes on null,
  // and the platform's channel then acquires its own.
  if (role_ == TlsEngine::kClient) beginning.memory.credentials = std::exchange(credentials_, nullptr);
  TlsOwner& owner = *this;
  auto next = std::make_shared<Running>();
  next->is_own = options.security.UsesInternalEngine();
  next->protocol =
      (next->is_own ? MakeOwnProtocol : MakePlatformProtocol)(owner, role_, std::move(beginning));
  // The old protocol is given up only after Memory() has been read and the new one made. An error
  // returned further up leaves it running.
  Abandon();
  running_ = std::move(next);
  if (running_->is_own) client_.OnTlsStatus("Using internal security API.");
  return Run([](TlsProtocol& protocol) { return protocol.Start(); });
}

void TlsConnection::Receive(ByteView data) {
  (void)Run([&](TlsProtocol& protocol) { return protocol.ReceiveData(data); });
}

// `taken` is set before Run, so it holds 0 even when there is no protocol and the call ends with
// kNotConnected.
int TlsConnection::Send(ByteView data, size_t* taken) {
  *taken = 0;
  return Run([&](TlsProtocol& protocol) { return protocol.Send(data, taken); });
}

void TlsConnection::Flush() {
  (void)Run([](TlsProtocol& protocol) { return protocol.Flush(); });
}

void TlsConnection::SendCloseNotify() {
  (void)Run([](TlsProtocol& protocol) { return protocol.SendCloseNotify(); });
}

void TlsConnection::Stop() {
  (void)Run([](TlsProtocol& protocol) { return protocol.StopTls(); });
}

// running_ stays set, so the calls still under way and later questions find the protocol.
void TlsConnection::Abandon() {
  if (running_ != nullptr) running_->protocol->Abandon();
}

std::string_view TlsConnection::AlpnProtocol() const {
  return running_ != nullptr ? std::string_view(running_->protocol->Negotiated().alpn) : std::string_view();
}

std::string TlsConnection::ChannelBinding() const {
  return IsEstablished() ? running_->protocol->ChannelBinding() : std::string();
}

void TlsConnection::SetCipherSuites(std::string_view names) {
  if (running_ != nullptr) running_->protocol->SetCipherSuites(names);
}

// Another kind of transport security is ignored. An own protocol is dropped only when it isn't
// established and none of its functions is running.
void TlsConnection::CopySessionFrom(const TransportSecurity& other) {
  if (const auto* source = dynamic_cast<const TlsConnection*>(&other)) {
    memory_ = source->Memory();
    if (running_ != nullptr && !running_->protocol->IsEstablished() && running_->calls == 0)
      running_ = nullptr;
  }
}

platform::CryptoHandle TlsConnection::CertificateContext() {
  String error_text;
  // A client loads the certificate at each call, so a changed option counts; a server does so only
  // when it has none. A failed load shows below as a missing certificate, and the answer is 0.
  if (certificate_ == nullptr || role_ == TlsEngine::kClient)
    (void)LoadCertificate(client_, client_.GetTransportOptions().certificate, &certificate_);
  if (certificate_ == nullptr || certificate_->platform_form.Prepare(certificate_->list, error_text) != 0)
    return 0;
  return certificate_->platform_form.Certificate();
}

int TlsConnection::SendTlsBytes(ByteView bytes, size_t* taken) {
  return client_.SendRecords(bytes, taken);
}

void TlsConnection::OnTlsPlaintext(ByteView data) {
  client_.OnTlsPlaintext(data);
}

void TlsConnection::OnTlsHandshakeDone() {
  // Comes before the client's event because OnTlsError reads it: from here on a server's errors
  // are passed on again.
  running_->was_established = true;
  client_.GetTransportOptions().security.negotiated = running_->protocol->Negotiated();
  client_.OnTlsHandshakeDone();
}

void TlsConnection::OnTlsReadyToSend() {
  // A new negotiation may have changed the parameters, so they are copied again.
  client_.GetTransportOptions().security.negotiated = running_->protocol->Negotiated();
  client_.OnTlsReadyToSend();
}

void TlsConnection::OnTlsPeerCertificate(pki::CertificateOwnerBase& peer, const char* status, bool* accept) {
  // Needs a peer whose certificate has been read; PlatformChannel asks only after that succeeded.
  // The texts handed on belong to `peer` and to the local issuer, so the client may use them only
  // during the event.
  const pki::CertRef& item = *peer.list.Current();
  const String issuer = pki::IssuerText(item);
  client_.OnTlsPeerCertificate({.encoded = item.GetCertificate()->der,
                                .subject = peer.subject.Data(),
                                .issuer = issuer.Data(),
                                .status = status},
                               accept);
}

bool TlsConnection::OnTlsConnectionRequest(SecureConnectionRequest& request) {
  return client_.OnTlsConnectionRequest(request);
}

void TlsConnection::OnTlsStatus(const char* text) {
  client_.OnTlsStatus(text);
}

// A server tells by itself of a handshake that the own engine has ended.
void TlsConnection::OnTlsError(int code, const char* text) {
  // All four conditions must hold for silence. Errors of a client, of the platform's channel, of
  // an established connection, or from before the engine's end are passed on.
  const bool is_told = role_ == TlsEngine::kServer && running_->is_own && !running_->was_established &&
                       running_->protocol->EndCode() != 0;
  if (!is_told) client_.OnTlsError(code, text);
}

}  // namespace tls

}  // namespace tarn
