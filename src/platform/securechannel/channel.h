// One secure channel: libssl's state of a connection between two buffers in memory.
#pragma once

#include <string>

#include "platform/securechannel/credentials.h"

namespace tarn::platform {

class Channel final : public CryptoObject {
 public:
  Channel(std::shared_ptr<ChannelCredentials> credentials, const ContextStep& first);
  ~Channel() override;

  // As secure_channel.h tells. The credentials may be others than the first, with a certificate.
  SecurityStatus Step(const ChannelCredentials& credentials, const ContextStep& step);
  SecurityStatus Control(ByteSpan token);
  SecurityStatus Encrypt(SecurityBuffers message);
  SecurityStatus Decrypt(SecurityBuffers message);

  const SSL* Connection() const { return ssl_.get(); }
  bool IsServer() const { return credentials_->IsServer(); }
  int ExchangeBits() const { return exchange_bits_; }  // of a server's own key, which has gone; 0 without

  static int OnNewSession(SSL* ssl, SSL_SESSION* session);
  static int OnPeerCertificate(X509_STORE_CTX* verification, void*);

 private:
  static int OnCertificateWanted(SSL* ssl, void* channel);
  static void OnProgress(const SSL* ssl, int where, int result);

  // Record by record, as long as the handshake wants more.
  SecurityStatus Consume(ByteSpan offered, size_t* used);
  SecurityStatus Advance();
  SecurityStatus StatusOf(int result);
  void NoteExchangeKey();
  bool Take(ByteSpan record);
  SecurityStatus GiveOutput(const ContextStep& step);

  const std::shared_ptr<ChannelCredentials> credentials_;
  std::string target_;
  std::unique_ptr<SSL, FreedBy<SSL_free>> ssl_;
  BIO* input_ = nullptr;  // both are the connection's
  BIO* output_ = nullptr;

  const PeerJudge* judge_ = nullptr;            // of the step that runs
  SecurityStatus failure_ = SecurityCode::kOk;  // the first one is for good
  bool stands_ = false;                         // the first handshake is done
  bool asks_renegotiation_ = false;             // the peer, in the record at hand
  bool asked_for_certificate_ = false;
  int exchange_bits_ = 0;
  size_t repeated_ = 0;  // bytes that the caller offers again, and libssl has
  Bytes held_;           // data that came during a renegotiation
  Bytes delivered_;      // the part of it that the caller reads
};

}  // namespace tarn::platform
