/*
 * Puts the library's engine and the platform's channel behind one interface, so that a connection
 * can hold either. ProtocolOf forwards the calls that both spell alike, and the two classes
 * derived from it answer where they differ. Each takes its own part of a TlsBeginning at
 * construction, before Start can run, and Memory hands back what the next connection may begin
 * with.
 */
#include "netlib/tls/connection/protocol.h"

#include <utility>

#include "netlib/auth/channel_binding.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/tls/channel/platform_channel.h"

namespace tarn::tls {

namespace {

// What both have under the same names.
template <typename Engine>
class ProtocolOf : public TlsProtocol {
 public:
  ProtocolOf(TlsOwner& owner, TlsEngine::Role role) : engine_(owner, role) {}

  // No common base ties the two engines together. The template needs these names and signatures
  // from both, so a change to one engine alone shows up here when compiling.
  int Start() override { return engine_.Start(); }
  int ReceiveData(ByteView data) override { return engine_.ReceiveData(data); }
  int Send(ByteView data, size_t* sent) override { return engine_.Send(data, sent); }
  int Flush() override { return engine_.Flush(); }
  bool HasOutput() const override { return engine_.HasOutput(); }
  int SendCloseNotify() override { return engine_.SendCloseNotify(); }
  int StopTls() override { return engine_.StopTls(); }
  void Abandon() override { engine_.Abandon(); }
  bool IsEstablished() const override { return engine_.IsEstablished(); }
  bool IsClosedByPeer() const override { return engine_.IsClosedByPeer(); }
  int EndCode() const override { return engine_.EndCode(); }
  // Writes straight into the engine's settings and starts nothing, so it has an effect only while
  // the engine has yet to read them.
  void SetCipherSuites(std::string_view names) override { engine_.settings.SetEnabledCipherSuites(names); }

 protected:
  Engine engine_;
};

class OwnProtocol : public ProtocolOf<TlsEngine> {
 public:
  // The platform's settings and credentials in the beginning are left unused here.
  OwnProtocol(TlsOwner& owner, TlsEngine::Role role, TlsBeginning beginning) : ProtocolOf(owner, role) {
    engine_.settings = std::move(beginning.settings);
    engine_.session = std::move(beginning.memory.session);
    engine_.session_cache = std::move(beginning.memory.sessions);
  }

  // Asks for the handshake's state and not for the first success, so a renegotiation counts too:
  // IsEstablished can be true at the same time. The other two conditions keep a connection that
  // ended halfway from looking busy.
  bool IsNegotiating() const override {
    return engine_.EndCode() == 0 && !engine_.IsClosedByPeer() &&
           engine_.progress.state != TlsHandshakeState::kDone;
  }
  const TlsNegotiated& Negotiated() const override { return engine_.negotiated; }
  // Both ends have to arrive at the same bytes, so both start from the server's certificate: a
  // client from the peer's, a server from its own. Empty until the connection is established, and
  // without a certificate.
  std::string ChannelBinding() const override {
    const auto& server =
        engine_.is_client ? engine_.current.peer_certificate : engine_.settings.own_certificate;
    const pki::X509Certificate* certificate = server != nullptr ? server->list.CurrentCertificate() : nullptr;
    std::string binding;
    if (certificate != nullptr && IsEstablished()) (void)TlsServerEndPointBinding(certificate->der, &binding);
    return binding;
  }
  // Copies the session, while the cache stays shared. The credentials are empty, since this engine
  // has none.
  TlsMemory Memory() const override {
    return {.session = engine_.session, .sessions = engine_.session_cache, .credentials = {}};
  }
};

class PlatformProtocol : public ProtocolOf<PlatformChannel> {
 public:
  // A session or a cache in the beginning is dropped: the channel is given credentials instead,
  // and Memory returns only those.
  PlatformProtocol(TlsOwner& owner, TlsEngine::Role role, TlsBeginning beginning) : ProtocolOf(owner, role) {
    engine_.settings = std::move(beginning.settings);
    engine_.platform_settings = std::move(beginning.platform_settings);
    engine_.credentials = std::move(beginning.memory.credentials);
  }

  bool IsNegotiating() const override { return engine_.IsNegotiating(); }
  const TlsNegotiated& Negotiated() const override { return engine_.Negotiated(); }
  std::string ChannelBinding() const override { return engine_.ChannelBinding(); }
  TlsMemory Memory() const override {
    return {.session = {}, .sessions = {}, .credentials = engine_.credentials};
  }
};

}  // namespace

std::unique_ptr<TlsProtocol> MakeOwnProtocol(TlsOwner& owner, TlsEngine::Role role, TlsBeginning beginning) {
  return std::make_unique<OwnProtocol>(owner, role, std::move(beginning));
}

std::unique_ptr<TlsProtocol> MakePlatformProtocol(TlsOwner& owner, TlsEngine::Role role,
                                                  TlsBeginning beginning) {
  return std::make_unique<PlatformProtocol>(owner, role, std::move(beginning));
}

}  // namespace tarn::tls
