#include "platform/securechannel/attributes.h"

#include <openssl/objects.h>

#include "platform/securechannel/suites.h"

namespace tarn::platform {

namespace {

using Key = std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>>;

// Both sides know it, but it is only ever the other's for a client.
Key ExchangeKey(const SSL* connection) {
  EVP_PKEY* key = nullptr;
  if (SSL_get_peer_tmp_key(const_cast<SSL*>(connection), &key) != 1)
    (void)SSL_get_tmp_key(const_cast<SSL*>(connection), &key);
  return Key(key);
}

ConnectionInfo InfoOf(const Channel& channel) {
  constexpr uint32_t kRsa = 0xA400, kDhe = 0xAA02, kEcdhe = 0xAE06;
  const SSL* connection = channel.Connection();
  ConnectionInfo info{.protocol = ProtocolBit(SSL_version(connection), channel.IsServer())};
  const SSL_CIPHER* suite = SSL_get_current_cipher(connection);
  if (suite == nullptr) return info;
  const SuiteAlgorithms algorithms = AlgorithmsOf(suite);
  info.cipher = algorithms.cipher;
  info.cipher_strength = static_cast<uint32_t>(SSL_CIPHER_get_bits(suite, nullptr));
  info.hash = algorithms.hash;
  info.exchange = algorithms.exchange;
  if (const Key key = ExchangeKey(connection); key != nullptr && info.exchange != kRsa) {
    info.exchange =
        EVP_PKEY_is_a(key.get(), "DH") == 1 || EVP_PKEY_is_a(key.get(), "DHX") == 1 ? kDhe : kEcdhe;
    info.exchange_strength = static_cast<uint32_t>(EVP_PKEY_get_bits(key.get()));
  } else if (info.exchange == kRsa) {
    const X509* certificate =
        channel.IsServer() ? SSL_get_certificate(connection) : SSL_get0_peer_certificate(connection);
    if (certificate != nullptr)
      info.exchange_strength = static_cast<uint32_t>(EVP_PKEY_get_bits(X509_get0_pubkey(certificate)));
  } else {
    info.exchange_strength = static_cast<uint32_t>(channel.ExchangeBits());
  }
  return info;
}

SecurityStatus PeerCertificate(const SSL* connection, CryptoHandle* context) {
  X509* own = SSL_get0_peer_certificate(connection);
  if (own == nullptr) return SecurityCode::kNoCredentials;
  *context = PeerContext(own, SSL_get_peer_cert_chain(connection));
  return *context != 0 ? SecurityCode::kOk : SecurityCode::kIllegalMessage;
}

// The certificate's own hash function, but for those that are too weak, and for signatures without one.
SecurityStatus EndpointBindings(const Channel& channel, Bytes* bindings) {
  const SSL* connection = channel.Connection();
  const X509* certificate =
      channel.IsServer() ? SSL_get_certificate(connection) : SSL_get0_peer_certificate(connection);
  if (certificate == nullptr) return SecurityCode::kUnknownCredentials;
  int hash = NID_undef;
  (void)X509_get_signature_info(const_cast<X509*>(certificate), &hash, nullptr, nullptr, nullptr);
  const bool is_weak = hash == NID_undef || hash == NID_md5 || hash == NID_sha1;
  const Digest digest(EVP_MD_fetch(LibcryptoContext(), OBJ_nid2sn(is_weak ? NID_sha256 : hash), nullptr));
  uint8_t value[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  if (digest == nullptr || X509_digest(certificate, digest.get(), value, &length) != 1)
    return SecurityCode::kNotSupported;
  constexpr std::string_view kPrefix = "tls-server-end-point:";
  bindings->assign(kPrefix.begin(), kPrefix.end());
  bindings->insert(bindings->end(), value, value + length);
  return SecurityCode::kOk;
}

}  // namespace

CryptoHandle PeerContext(X509* certificate, const STACK_OF(X509) * sent) {
  auto store = std::make_shared<CertificateStore>();
  CertificateRecordPtr record = MakeRecord(DerOf(certificate));
  if (record == nullptr) return 0;
  (void)store->Add(record);
  for (int i = 0; i < sk_X509_num(sent); ++i) {
    CertificateRecordPtr other = MakeRecord(DerOf(sk_X509_value(sent, i)));
    if (other != nullptr && other->der != record->der) (void)store->Add(std::move(other));
  }
  return AddContext(std::move(record), std::move(store));
}

SecurityStatus QueryChannel(const Channel& channel, uint32_t attribute, void* value) {
  const SSL* connection = channel.Connection();
  switch (attribute) {
    case ChannelAttribute::kStreamSizes:
      *static_cast<StreamSizes*>(value) = {.header = 5, .trailer = 128, .message = 16384};
      return SecurityCode::kOk;
    case ChannelAttribute::kEndpointBindings:
      return EndpointBindings(channel, static_cast<Bytes*>(value));
    case ChannelAttribute::kApplicationProtocol: {
      const uint8_t* name = nullptr;
      unsigned length = 0;
      SSL_get0_alpn_selected(connection, &name, &length);
      static_cast<std::string*>(value)->assign(reinterpret_cast<const char*>(name), length);
      return SecurityCode::kOk;
    }
    case ChannelAttribute::kPeerCertificate:
      return PeerCertificate(connection, static_cast<CryptoHandle*>(value));
    case ChannelAttribute::kConnectionInfo:
      *static_cast<ConnectionInfo*>(value) = InfoOf(channel);
      return SecurityCode::kOk;
    default:
      return SecurityCode::kNotSupported;
  }
}

}  // namespace tarn::platform
