// What stands behind the sockets' seam: protects one connection after the other of a client, or one of a server's.
//
// Each connection has a protocol object of its own. The last one is kept for what can be asked about it, and for its session.
#pragma once

#include "netlib/sockets/tcp/hooks.h"
#include "netlib/tls/connection/protocol.h"

namespace tarn::tls {

// What a server's connections have in common.
struct ServerShare {
  std::shared_ptr<pki::CertificateOwnerBase> certificate;
  TlsMemory memory;
};

class TlsConnection : public TransportSecurity, private TlsOwner {
 public:
  explicit TlsConnection(TcpClient& client) : client_(client), role_(TlsEngine::kClient) {}
  TlsConnection(TcpClient& connection, ServerShare server)
      : client_(connection),
        role_(TlsEngine::kServer),
        certificate_(std::move(server.certificate)),
        memory_(std::move(server.memory)) {}
  ~TlsConnection() override;

  int CheckSettings() override;
  int Start() override;
  void Receive(ByteView data) override;
  int Send(ByteView data, size_t* taken) override;
  void Flush() override;
  bool HasOutput() const override { return running_ != nullptr && running_->protocol->HasOutput(); }
  void SendCloseNotify() override;
  void Stop() override;
  void Abandon() override;

  bool IsNegotiating() const override { return running_ != nullptr && running_->protocol->IsNegotiating(); }
  bool IsEstablished() const override { return running_ != nullptr && running_->protocol->IsEstablished(); }
  std::string_view AlpnProtocol() const override;
  std::string ChannelBinding() const override;
  bool IsEndSigned() const override { return running_ != nullptr && running_->protocol->IsClosedByPeer(); }

  void SetCipherSuites(std::string_view names) override;
  void CopySessionFrom(const TransportSecurity& other) override;
  platform::CryptoHandle CertificateContext() override;

 private:
  int SendTlsBytes(ByteView bytes, size_t* taken) override;
  void OnTlsPlaintext(ByteView data) override;
  void OnTlsHandshakeDone() override;
  void OnTlsReadyToSend() override;
  void OnTlsPeerCertificate(pki::CertificateOwnerBase& peer, const char* status, bool* accept) override;
  bool OnTlsConnectionRequest(SecureConnectionRequest& request) override;
  void OnTlsStatus(const char* text) override;
  void OnTlsError(int code, const char* text) override;
  void SetTlsError(int code, const char* text) override { running_->failure = {code, text}; }

  struct Failure {
    int code = 0;
    std::string text;
  };
  struct Running {
    std::unique_ptr<TlsProtocol> protocol;
    bool is_own = false;
    bool was_established = false;
    int calls = 0;    // of its functions that run now, one inside the other
    Failure failure;  // that the client doesn't know of yet
  };
  template <typename Step>
  int Run(Step step);
  int AcquireCredentials(const TransportOptions& options);
  TlsMemory Memory() const { return running_ != nullptr ? running_->protocol->Memory() : memory_; }

  TcpClient& client_;
  const TlsEngine::Role role_;
  std::shared_ptr<pki::CertificateOwnerBase>
      certificate_;   // a server's; a client's when somebody has asked for it
  TlsMemory memory_;  // a server's, or another client's
  std::shared_ptr<const SspiCredential> credentials_;  // for the next connection, when it is the platform's
  std::shared_ptr<Running> running_;                   // or ended; null before the first connection
};

}  // namespace tarn::tls
