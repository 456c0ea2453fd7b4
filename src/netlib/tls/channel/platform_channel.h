// TLS for one connection by the platform's secure channel. Its owner uses it as he uses a TlsEngine: the same calls in the
// same order, and the first error is as final.
//
//   PlatformChannel channel(owner, TlsEngine::kClient);
//   channel.settings.server_name = "example.org";
//   if (int error = channel.Start()) …
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "netlib/tls/channel/credentials.h"
#include "netlib/tls/channel/peer_check.h"
#include "netlib/tls/engine.h"
#include "netlib/tls/owner.h"

namespace tarn::tls {

class PlatformChannel {
 public:
  // The owner must outlive the channel.
  PlatformChannel(TlsOwner& owner, TlsEngine::Role role)
      : owner_(owner), is_client_(role == TlsEngine::kClient) {}
  ~PlatformChannel();
  PlatformChannel(const PlatformChannel&) = delete;
  PlatformChannel& operator=(const PlatformChannel&) = delete;

  // Before Start.
  TlsSettings settings;
  PlatformSettings platform_settings;
  // Of these settings; Start acquires some where there are none. With those of an earlier connection its session can be
  // taken up again.
  std::shared_ptr<const SspiCredential> credentials;

  [[nodiscard]] int Start();
  [[nodiscard]] int ReceiveData(ByteView bytes);
  [[nodiscard]] int Send(ByteView data, size_t* sent);
  [[nodiscard]] int Flush();
  bool HasOutput() const { return !output_.empty(); }
  [[nodiscard]] int SendCloseNotify();
  [[nodiscard]] int StopTls();
  void Abandon();

  bool IsNegotiating() const { return is_handshaking_ && end_code_ == 0; }
  bool IsEstablished() const { return is_established_ && end_code_ == 0; }
  bool IsClosedByPeer() const { return is_closed_by_peer_; }
  int EndCode() const { return end_code_; }
  const TlsNegotiated& Negotiated() const { return negotiated_; }
  // "tls-server-end-point:" and the hash of the server's certificate (RFC 5929, 4); empty unless IsEstablished.
  std::string ChannelBinding() const;

 private:
  using Buffer = std::vector<uint8_t>;

  template <typename Step>
  int Run(Step step);
  void Release();

  // One step with received bytes each; true when there may be another at once.
  void ProcessInput();
  bool PlatformHandshake();
  bool PlatformDecrypt();
  bool OnCertificateRequest();
  bool OnHandshakeDone();
  bool OnRenegotiationRequest(size_t rest);
  bool OnPeerClosed(size_t rest);

  bool AcceptsPeer(platform::CryptoHandle certificate);
  bool AcceptsOldPeer();
  bool CheckAndAsk(platform::CryptoHandle certificate);
  bool AskOwner(pki::CertificateOwnerBase& peer, const std::string& status, bool accept);
  void FailRefused(platform::SecurityStatus status);

  void StartPlatformHandshake();
  void PlatformEncrypt(ByteView data, size_t* sent);
  platform::SecurityStatus EncryptOne(ByteView data, size_t* filled);
  size_t MessageRoom() const { return size_t{header_size_} + maximum_message_size_ + trailer_size_; }
  void PlatformSendAlert(uint32_t level, uint32_t number);
  void PlatformShutdown();
  void ApplyControlToken(std::initializer_list<uint32_t> words);
  void SendAnswer();
  // The platform's step of a handshake. What is to be said to the peer goes to the end of the output.
  platform::SecurityStatus PlatformStep(platform::SecurityBuffers input);
  bool QueryStreamSizes();

  void SendRaw();
  void SendBytes(ByteView bytes);
  size_t Offer(ByteView bytes);  // how many the owner has taken
  void Say(const std::string& text);
  void LogServerHello(ByteView records);
  // A warning is an event of its own; without one the owner learns the reason alone.
  int Fail(int code, const std::string& reason, const std::string& warning);
  std::string ConnectionName() const;  // of a server's, for its texts

  TlsOwner& owner_;
  const bool is_client_;
  const platform::SecurityFunctions* table_ = nullptr;  // from Start on
  platform::SecurityHandle context_;

  Buffer input_;  // received; the first `used_` bytes are done with
  size_t used_ = 0;
  Buffer later_input_;  // what came while an event ran
  Buffer output_;       // what the owner didn't take yet
  Buffer block_;        // messages, each between its header and its trailer
  uint32_t header_size_ = 0, maximum_message_size_ = 0, trailer_size_ = 0;

  bool is_handshaking_ = false;  // also while an established channel renegotiates
  bool is_established_ = false;
  bool is_stepping_ = false;  // the platform works on the context, which nobody else may use meanwhile
  bool is_judged_ = false;    // the peer, in the handshake that runs
  bool is_refused_ = false;
  bool is_receiving_ = false;
  bool is_sending_ = false;
  bool is_silent_ = false;  // the owner gave it up
  bool is_closed_by_us_ = false;
  bool is_closed_by_peer_ = false;
  bool passes_plain_text_ = false;  // what comes behind the peer's close_notify is the owner's
  int end_code_ = 0;
  int calls_ = 0;
  TlsNegotiated negotiated_;
};

}  // namespace tarn::tls
