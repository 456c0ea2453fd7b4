// What several channels have in common: the settings, the own certificate, and the sessions that a client may resume.
// Any thread may call.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/securechannel/own_certificate.h"
#include "platform/securechannel/secure_channel.h"

namespace tarn::platform {

using ChannelSession = std::unique_ptr<SSL_SESSION, FreedBy<SSL_SESSION_free>>;

class ChannelCredentials : public CryptoObject {
 public:
  static SecurityStatus Make(CredentialUse use, const SecureChannelOptions& options,
                             std::shared_ptr<ChannelCredentials>* made);

  SSL_CTX* Context() const { return context_.get(); }
  bool IsServer() const { return is_server_; }
  const OwnCertificate& Certificate() const { return certificate_; }
  bool PicksCertificate() const { return picks_certificate_; }
  bool SendsRoot() const { return sends_root_; }

  // One for each target, the last.
  void KeepSession(const std::string& target, ChannelSession session);
  ChannelSession SessionFor(const std::string& target);  // null without one

 private:
  std::unique_ptr<SSL_CTX, FreedBy<SSL_CTX_free>> context_;
  bool is_server_ = false, picks_certificate_ = false, sends_root_ = false;
  OwnCertificate certificate_;

  std::mutex mutex_;  // guards sessions_
  std::map<std::string, ChannelSession> sessions_;
};

}  // namespace tarn::platform
