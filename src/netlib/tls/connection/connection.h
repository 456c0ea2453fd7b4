// What stands behind the sockets' seam: protects one connection after the other of a client, or one of a server's.
//
// Each connection has an engine of its own. The last one's is kept for what can be asked about it, and for its session.
#pragma once

#include "netlib/sockets/tcp/hooks.h"
#include "netlib/tls/engine.h"

namespace tarn::tls {

// What a server's connections share.
struct ServerShare {
  std::shared_ptr<pki::CertificateOwnerBase> certificate;
  std::shared_ptr<SessionCache> sessions;  // null without ReuseSSLSession
};

class TlsConnection : public TransportSecurity, private TlsOwner {
 public:
  explicit TlsConnection(TcpClient& client) : client_(client), role_(TlsEngine::kClient) {}
  TlsConnection(TcpClient& connection, ServerShare server)
      : client_(connection), role_(TlsEngine::kServer), server_(std::move(server)) {}
  ~TlsConnection() override;

  int CheckSettings() override;
  int Start() override;
  void Receive(ByteView data) override;
  int Send(ByteView data, size_t* taken) override;
  void Flush() override;
  bool HasOutput() const override { return running_ != nullptr && running_->engine.HasOutput(); }
  void SendCloseNotify() override;
  void Stop() override;
  void Abandon() override;

  bool IsNegotiating() const override;
  bool IsEstablished() const override { return running_ != nullptr && running_->engine.IsEstablished(); }
  std::string_view AlpnProtocol() const override;
  std::string ChannelBinding() const override;
  bool IsEndSigned() const override { return running_ != nullptr && running_->engine.IsClosedByPeer(); }

  void SetCipherSuites(std::string_view names) override;
  void CopySessionFrom(const TransportSecurity& other) override;
  platform::CryptoHandle CertificateContext() override;

 private:
  int SendTlsBytes(ByteView bytes, size_t* taken) override;
  void OnTlsPlaintext(ByteView data) override;
  void OnTlsHandshakeDone() override;
  void OnTlsReadyToSend() override;
  void OnTlsPeerCertificate(const TlsPeerCertificate& peer, bool* accept) override;
  bool OnTlsConnectionRequest(TlsConnectionRequest& request) override;
  void OnTlsStatus(const char* text) override;
  void OnTlsError(int code, const char* text) override;
  void SetTlsError(int code, const char* text) override { running_->failure = {code, text}; }

  struct Failure {
    int code = 0;
    std::string text;
  };
  struct Running {
    Running(TlsOwner& owner, TlsEngine::Role role) : engine(owner, role) {}
    TlsEngine engine;
    int calls = 0;    // of its functions that run now, one inside the other
    Failure failure;  // that the client doesn't know of yet
  };
  template <typename Step>
  int Run(Step step);

  TcpClient& client_;
  const TlsEngine::Role role_;
  ServerShare server_;
  std::shared_ptr<Running> running_;  // or ended; null before the first connection
  TlsSessionEntry session_;           // that another client had
};

}  // namespace tarn::tls
