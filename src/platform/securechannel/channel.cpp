#include "platform/securechannel/channel.h"

#include <openssl/err.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/securechannel/attributes.h"
#include "platform/sockets/ip_octets.h"

namespace tarn::platform {

namespace {

constexpr size_t kHeader = 5, kMostFragment = 16384 + 2048;

// The first record's length, 0 until all of it is there. What can't be a record is libssl's to refuse, at once.
size_t RecordLength(ByteSpan bytes) {
  constexpr uint8_t kFirstType = 20, kLastType = 23;
  if (bytes.empty()) return 0;
  if (bytes[0] < kFirstType || bytes[0] > kLastType) return bytes.size();
  if (bytes.size() < kHeader) return 0;
  const size_t fragment = static_cast<size_t>(bytes[3] << 8 | bytes[4]);
  if (fragment > kMostFragment) return bytes.size();
  return bytes.size() >= kHeader + fragment ? kHeader + fragment : 0;
}

SecurityBuffer* FindBuffer(SecurityBuffers buffers, uint32_t type) {
  const auto found = std::ranges::find(buffers, type, &SecurityBuffer::type);
  return found != buffers.end() ? &*found : nullptr;
}

ByteSpan BytesOf(const SecurityBuffer* buffer) {
  return buffer != nullptr ? ByteSpan(static_cast<const uint8_t*>(buffer->data), buffer->size) : ByteSpan();
}

void GiveExtra(SecurityBuffers buffers, ByteSpan rest) {
  SecurityBuffer* empty = FindBuffer(buffers, SecurityBufferType::kEmpty);
  if (empty == nullptr || rest.empty()) return;
  *empty = {static_cast<uint32_t>(rest.size()), SecurityBufferType::kExtra,
            const_cast<uint8_t*>(rest.data())};
}

ByteSpan Content(BIO* memory) {
  const uint8_t* bytes = nullptr;
  const long length = BIO_get_mem_data(memory, &bytes);
  return {bytes, static_cast<size_t>(std::max(length, 0L))};
}

struct Reason {
  int reason;
  SecurityStatus status;
};
constexpr Reason kReasons[] = {
    {SSL_R_PEER_DID_NOT_RETURN_A_CERTIFICATE, SecurityCode::kNoCredentials},
    {SSL_R_NO_SHARED_CIPHER, SecurityCode::kAlgorithmMismatch},
    {SSL_R_NO_CIPHERS_AVAILABLE, SecurityCode::kAlgorithmMismatch},
    {SSL_R_NO_PROTOCOLS_AVAILABLE, SecurityCode::kAlgorithmMismatch},
    {SSL_R_UNSUPPORTED_PROTOCOL, SecurityCode::kAlgorithmMismatch},
    {SSL_R_TLSV1_ALERT_PROTOCOL_VERSION, SecurityCode::kAlgorithmMismatch},
    {SSL_R_WRONG_VERSION_NUMBER, SecurityCode::kInvalidToken},
    {SSL_R_HTTP_REQUEST, SecurityCode::kInvalidToken},
    {SSL_R_DECRYPTION_FAILED_OR_BAD_RECORD_MAC, SecurityCode::kDecryptFailure},
};

}  // namespace

Channel::Channel(std::shared_ptr<ChannelCredentials> credentials, const ContextStep& first)
    : credentials_(std::move(credentials)),
      target_(first.target != nullptr ? first.target : ""),
      ssl_(SSL_new(credentials_->Context())) {
  if (ssl_ == nullptr) throw std::bad_alloc();
  SSL* ssl = ssl_.get();
  input_ = BIO_new(BIO_s_mem());
  output_ = BIO_new(BIO_s_mem());
  SSL_set_bio(ssl, input_, output_);
  SSL_set_app_data(ssl, this);
  SSL_set_info_callback(ssl, OnProgress);
  if (credentials_->Certificate()) (void)Present(ssl, credentials_->Certificate());
  if (credentials_->IsServer()) {
    SSL_set_accept_state(ssl);
    if (first.requirements & ContextRequirement::kMutualAuthentication) {
      SSL_set_verify(ssl, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
      SSL_set_options(ssl, SSL_OP_NO_TICKET);  // each client proves itself anew
      SSL_set_num_tickets(ssl, 0);
    }
    return;
  }
  SSL_set_connect_state(ssl);
  SSL_set_verify(ssl, SSL_VERIFY_PEER, nullptr);
  SSL_set_cert_cb(ssl, OnCertificateWanted, this);
  if (!target_.empty() && IpOctetsFromText(target_.c_str()).empty())
    SSL_set_tlsext_host_name(ssl, target_.c_str());
  if (const ChannelSession session = credentials_->SessionFor(target_)) SSL_set_session(ssl, session.get());
  // Behind the sizes and the kind stands the list as the extension has it.
  constexpr size_t kListOffset = 10;
  const ByteSpan protocols = BytesOf(FindBuffer(first.input, SecurityBufferType::kApplicationProtocols));
  if (protocols.size() > kListOffset)
    SSL_set_alpn_protos(ssl, protocols.data() + kListOffset,
                        static_cast<unsigned>(protocols.size() - kListOffset));
}

Channel::~Channel() {
  // A connection that just ends leaves its session for the next; a failed one doesn't.
  if (stands_ && failure_ == SecurityCode::kOk)
    SSL_set_shutdown(ssl_.get(), SSL_SENT_SHUTDOWN | SSL_RECEIVED_SHUTDOWN);
}

int Channel::OnNewSession(SSL* ssl, SSL_SESSION* session) {
  auto* channel = static_cast<Channel*>(SSL_get_app_data(ssl));
  if (channel == nullptr || channel->credentials_->IsServer()) return 0;
  channel->credentials_->KeepSession(channel->target_, ChannelSession(session));
  return 1;
}

// How strong its key has to be here is no matter of the caller's judgement.
int Channel::OnPeerCertificate(X509_STORE_CTX* verification, void*) {
  constexpr int kBitsOfLevel[] = {0, 80, 112, 128, 192, 256};
  constexpr int kRefused = X509_V_ERR_NO_EXPLICIT_POLICY;  // one for which libssl sends certificate_unknown
  const auto* ssl =
      static_cast<const SSL*>(X509_STORE_CTX_get_ex_data(verification, SSL_get_ex_data_X509_STORE_CTX_idx()));
  X509* certificate = X509_STORE_CTX_get0_cert(verification);
  const EVP_PKEY* key = X509_get0_pubkey(certificate);
  const int bits = kBitsOfLevel[std::clamp(SSL_get_security_level(ssl), 0, 5)];
  if (key == nullptr || EVP_PKEY_get_security_bits(key) < bits) {
    X509_STORE_CTX_set_error(verification, X509_V_ERR_EE_KEY_TOO_SMALL);
    return 0;
  }
  const PeerJudge* judge = static_cast<Channel*>(SSL_get_app_data(ssl))->judge_;
  if (judge == nullptr) return 1;
  const CryptoHandle context = PeerContext(certificate, X509_STORE_CTX_get0_untrusted(verification));
  const bool is_accepted = context != 0 && (*judge)(context);
  RemoveCryptoObject(context);
  ERR_clear_error();  // what the judge's own work left would count as the handshake's
  if (!is_accepted) X509_STORE_CTX_set_error(verification, kRefused);
  return is_accepted ? 1 : 0;
}

// The first time the caller is asked; without an answer the handshake goes on without a certificate.
int Channel::OnCertificateWanted(SSL* ssl, void* channel) {
  auto& self = *static_cast<Channel*>(channel);
  if (SSL_get_certificate(ssl) != nullptr || self.asked_for_certificate_) return 1;
  if (!self.credentials_->PicksCertificate()) return -1;
  const OwnCertificate picked = PickCertificate(SSL_get_client_CA_list(ssl), self.credentials_->SendsRoot());
  if (picked) (void)Present(ssl, picked);
  return 1;
}

void Channel::OnProgress(const SSL* ssl, int where, int) {
  auto& self = *static_cast<Channel*>(SSL_get_app_data(ssl));
  if ((where & SSL_CB_HANDSHAKE_START) && self.stands_) self.asks_renegotiation_ = true;
}

SecurityStatus Channel::StatusOf(int result) {
  switch (SSL_get_error(ssl_.get(), result)) {
    case SSL_ERROR_NONE:
      return SecurityCode::kOk;
    case SSL_ERROR_WANT_READ:
      return SecurityCode::kContinueNeeded;
    case SSL_ERROR_WANT_X509_LOOKUP:
      return SecurityCode::kIncompleteCredentials;
    case SSL_ERROR_ZERO_RETURN:
      return SecurityCode::kContextExpired;
    default:
      break;
  }
  const int reason = ERR_GET_REASON(ERR_peek_error());
  const auto* row = std::ranges::find(kReasons, reason, &Reason::reason);
  ERR_clear_error();
  return failure_ = row != std::end(kReasons) ? row->status : SecurityStatus{SecurityCode::kIllegalMessage};
}

bool Channel::Take(ByteSpan record) {
  return BIO_write(input_, record.data(), static_cast<int>(record.size())) == static_cast<int>(record.size());
}

// As far as libssl comes with what it has. In a renegotiation the peer may still send data, which only reading lets pass.
SecurityStatus Channel::Advance() {
  ERR_clear_error();
  if (!stands_) {
    const SecurityStatus status = StatusOf(SSL_do_handshake(ssl_.get()));
    stands_ = status == SecurityCode::kOk;
    NoteExchangeKey();
    return status;
  }
  uint8_t data[16384];
  int length = 0;
  while ((length = SSL_read(ssl_.get(), data, sizeof data)) > 0)
    held_.insert(held_.end(), data, data + length);
  const SecurityStatus status = StatusOf(length);
  const bool is_done = status == SecurityCode::kContinueNeeded && SSL_is_init_finished(ssl_.get());
  return is_done ? SecurityStatus{SecurityCode::kOk} : status;
}

// Up to TLS 1.2 libssl forgets a server's key as soon as the client has answered with its own.
void Channel::NoteExchangeKey() {
  EVP_PKEY* key = nullptr;
  if (!IsServer() || SSL_get_tmp_key(ssl_.get(), &key) != 1) return;
  exchange_bits_ = EVP_PKEY_get_bits(key);
  EVP_PKEY_free(key);
}

SecurityStatus Channel::GiveOutput(const ContextStep& step) {
  const ByteSpan bytes = Content(output_);
  SecurityBuffer* token = FindBuffer(step.output, SecurityBufferType::kToken);
  if (token == nullptr) return SecurityCode::kOk;
  if (bytes.empty()) {
    token->size = 0;
    return SecurityCode::kOk;
  }
  if (step.requirements & ContextRequirement::kAllocateMemory)
    token->data = AllocateContextBuffer(bytes);
  else if (token->size >= bytes.size())
    memcpy(token->data, bytes.data(), bytes.size());
  else
    token->data = nullptr;
  if (token->data == nullptr) return SecurityCode::kInternalError;
  token->size = static_cast<uint32_t>(bytes.size());
  (void)BIO_reset(output_);
  return SecurityCode::kOk;
}

SecurityStatus Channel::Consume(ByteSpan offered, size_t* used) {
  SecurityStatus status = failure_ != SecurityCode::kOk ? failure_ : Advance();
  while (status == SecurityCode::kContinueNeeded) {
    const size_t length = RecordLength(offered.subspan(*used));
    if (length == 0) break;
    if (!Take(offered.subspan(*used, length))) return SecurityCode::kInternalError;
    *used += length;
    status = Advance();
  }
  return status;
}

SecurityStatus Channel::Step(const ChannelCredentials& credentials, const ContextStep& step) {
  const ByteSpan offered = BytesOf(FindBuffer(step.input, SecurityBufferType::kToken));
  size_t used = std::min(std::exchange(repeated_, 0), offered.size());
  const size_t used_before = used;
  if (asked_for_certificate_ && SSL_get_certificate(ssl_.get()) == nullptr && credentials.Certificate())
    (void)Present(ssl_.get(), credentials.Certificate());
  const SecurityBuffer* judge = FindBuffer(step.input, kPeerJudge);
  judge_ = judge != nullptr ? static_cast<const PeerJudge*>(judge->data) : nullptr;

  const SecurityStatus status = Consume(offered, &used);
  judge_ = nullptr;

  const bool says_something = !Content(output_).empty();
  if (status == SecurityCode::kIncompleteCredentials) {
    asked_for_certificate_ = true;
    repeated_ = used;
    return status;
  }
  if (status == SecurityCode::kContinueNeeded && used == used_before && !says_something) {
    repeated_ = used;
    return SecurityCode::kIncompleteMessage;
  }
  GiveExtra(step.input, offered.subspan(used));
  const SecurityStatus given = GiveOutput(step);
  return given != SecurityCode::kOk ? given : status;
}

SecurityStatus Channel::Control(ByteSpan token) {
  constexpr uint32_t kWarning = 1, kNoRenegotiation = 100;
  uint32_t words[3] = {};
  memcpy(words, token.data(), std::min(token.size(), sizeof words));
  ERR_clear_error();
  repeated_ = 0;
  // The refusal was written when the request came.
  const bool refuses =
      words[0] == ChannelControl::kAlert && words[1] == kWarning && words[2] == kNoRenegotiation;
  if (!refuses) (void)SSL_shutdown(ssl_.get());
  ERR_clear_error();
  return SecurityCode::kOk;
}

SecurityStatus Channel::Encrypt(SecurityBuffers message) {
  const SecurityBuffer* header = FindBuffer(message, SecurityBufferType::kStreamHeader);
  const SecurityBuffer* data = FindBuffer(message, SecurityBufferType::kData);
  SecurityBuffer* trailer = FindBuffer(message, SecurityBufferType::kStreamTrailer);
  if (header == nullptr || data == nullptr || trailer == nullptr) return SecurityCode::kInvalidToken;
  if (failure_ != SecurityCode::kOk) return failure_;
  ERR_clear_error();
  const int written = SSL_write(ssl_.get(), data->data, static_cast<int>(data->size));
  if (written <= 0) return failure_ = SecurityCode::kInternalError;
  const ByteSpan record = Content(output_);
  const size_t without_trailer = header->size + data->size;
  if (record.size() < without_trailer || record.size() > without_trailer + trailer->size)
    return failure_ = SecurityCode::kInternalError;
  memcpy(header->data, record.data(), record.size());
  trailer->size = static_cast<uint32_t>(record.size() - without_trailer);
  (void)BIO_reset(output_);
  return SecurityCode::kOk;
}

SecurityStatus Channel::Decrypt(SecurityBuffers message) {
  SecurityBuffer* data = FindBuffer(message, SecurityBufferType::kData);
  if (data == nullptr) return SecurityCode::kInvalidToken;
  const ByteSpan offered = BytesOf(data);
  if (!held_.empty()) {
    delivered_ = std::exchange(held_, {});
    *data = {static_cast<uint32_t>(delivered_.size()), SecurityBufferType::kData, delivered_.data()};
    GiveExtra(message, offered);
    return SecurityCode::kOk;
  }
  if (failure_ != SecurityCode::kOk) return failure_;
  const size_t length = RecordLength(offered);
  if (length == 0) return SecurityCode::kIncompleteMessage;
  if (!Take(offered.first(length))) return SecurityCode::kInternalError;
  ERR_clear_error();
  asks_renegotiation_ = false;
  repeated_ = 0;
  // The data are shorter than their record, which libssl has read.
  const int result = SSL_read(ssl_.get(), data->data, static_cast<int>(length));
  SecurityStatus status = result > 0 ? SecurityStatus{SecurityCode::kOk} : StatusOf(result);
  data->size = static_cast<uint32_t>(std::max(result, 0));
  GiveExtra(message, offered.subspan(length));
  if (status != SecurityCode::kContinueNeeded) return status;
  if (!asks_renegotiation_) return SecurityCode::kOk;
  repeated_ = length;
  return SecurityCode::kRenegotiate;
}

}  // namespace tarn::platform
