/*
 * Builds the libssl context that the channels of one set of credentials share, and keeps a
 * client's sessions for later connections. Make configures a new object and hands it out only at
 * the end, so a failure leaves the caller's pointer as it was. From then on the code here changes
 * only the session map, and does so under the mutex.
 */
#include "platform/securechannel/credentials.h"

#include <openssl/err.h>

#include "platform/securechannel/channel.h"
#include "platform/securechannel/suites.h"

namespace tarn::platform {

namespace {

constexpr uint64_t kOptions = SSL_OP_NO_COMPRESSION |              //
                              SSL_OP_DONT_INSERT_EMPTY_FRAGMENTS;  // a message is one record
constexpr uint8_t kSessionContext[] = "securechannel";

using Connection = std::unique_ptr<SSL, FreedBy<SSL_free>>;

}  // namespace

SecurityStatus ChannelCredentials::Make(CredentialUse use, const SecureChannelOptions& options,
                                        std::shared_ptr<ChannelCredentials>* made) {
  constexpr uint32_t kAll = 0x3FFC;
  const auto credentials = std::make_shared<ChannelCredentials>();
  const bool is_server = use == CredentialUse::kInbound;
  ERR_clear_error();
  credentials->context_.reset(
      SSL_CTX_new_ex(LibcryptoContext(), nullptr, is_server ? TLS_server_method() : TLS_client_method()));
  SSL_CTX* context = credentials->context_.get();
  if (context == nullptr) return SecurityCode::kInternalError;
  credentials->is_server_ = is_server;
  credentials->picks_certificate_ = options.picks_certificate;
  credentials->sends_root_ = options.sends_root;

  // With a version other than 4 the mask names what to leave out: 0x03C0 turns into 0x3C3C here,
  // which has neither TLS 1.0 nor 1.1.
  const uint32_t protocols = options.version == 4 ? options.protocols : ~options.protocols & kAll;
  SSL_CTX_set_options(context, kOptions | OptionsWithout(protocols, is_server));
  if (!LimitSuites(context, options)) return SecurityCode::kAlgorithmMismatch;
  if (!options.allows_renegotiation)
    SSL_CTX_set_options(context, SSL_OP_NO_RENEGOTIATION);
  else if (is_server)
    SSL_CTX_set_options(context, SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
  // When the certificate comes without issuers, libssl would otherwise look for them in its trust
  // store, and sends_root would not decide.
  SSL_CTX_set_mode(context, SSL_MODE_NO_AUTO_CHAIN | SSL_MODE_RELEASE_BUFFERS);  // idle channels have none
  SSL_CTX_set_dh_auto(context, 1);
  SSL_CTX_set_cert_verify_callback(context, Channel::OnPeerCertificate, nullptr);
  SSL_CTX_set_session_id_context(context, kSessionContext, sizeof kSessionContext);
  // A server's sessions travel in tickets; a client's are kept here.
  SSL_CTX_set_session_cache_mode(
      context, is_server ? SSL_SESS_CACHE_OFF : SSL_SESS_CACHE_CLIENT | SSL_SESS_CACHE_NO_INTERNAL);
  SSL_CTX_sess_set_new_cb(context, Channel::OnNewSession);

  if (options.certificate != 0) {
    const auto certificate = CryptoObjectOf<CertificateContext>(options.certificate);
    if (certificate == nullptr) return SecurityCode::kUnknownCredentials;
    credentials->certificate_ = WithIssuers(*certificate, options.sends_root);
    // The trial connection is thrown away. It lets libssl refuse a bad pair of certificate and key
    // now, not in the first handshake.
    const Connection trial(SSL_new(context));
    if (trial == nullptr || !Present(trial.get(), credentials->certificate_))
      return SecurityCode::kUnknownCredentials;
  } else if (is_server) {
    return SecurityCode::kUnknownCredentials;
  }
  *made = credentials;
  return SecurityCode::kOk;
}

void ChannelCredentials::KeepSession(const std::string& target, ChannelSession session) {
  constexpr size_t kMostTargets = 200, kMostTicket = 32768;
  const unsigned char* ticket = nullptr;
  size_t length = 0;
  SSL_SESSION_get0_ticket(session.get(), &ticket, &length);
  if (length > kMostTicket) return;  // no hello has room for it
  std::lock_guard lock(mutex_);
  // The map never passes 200 targets: a known target just replaces its session, but number 201
  // empties the map first and then stands alone.
  if (sessions_.size() >= kMostTargets && !sessions_.contains(target)) sessions_.clear();
  sessions_[target] = std::move(session);
}

ChannelSession ChannelCredentials::SessionFor(const std::string& target) {
  std::lock_guard lock(mutex_);
  const auto found = sessions_.find(target);
  if (found == sessions_.end() || SSL_SESSION_is_resumable(found->second.get()) != 1) return nullptr;
  // The map and the returned pointer each free one reference, hence the second one. It is taken
  // under the lock, since KeepSession on another thread could free the session in between.
  SSL_SESSION_up_ref(found->second.get());
  return ChannelSession(found->second.get());
}

}  // namespace tarn::platform
