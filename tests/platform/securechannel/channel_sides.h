// Two ends of a secure channel in memory, and libssl as the other end where it has to do what the channel never does.
#pragma once

#include <doctest/doctest.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>

#include <string>
#include <utility>

#include "platform/certstore/certificate_records.h"
#include "platform/securechannel/secure_channel.h"

namespace tarn::platform {

// Certificates of "localhost" and of a user, each with its key, below one root.
struct TestCertificates {
  // The root is made first because it signs the other two. The store holds only the root, and both
  // contexts share it, so a chain from either ends there.
  TestCertificates() {
    root = Make("Root", nullptr);
    auto store = std::make_shared<CertificateStore>();
    (void)store->Add(root);
    server_record = Make("localhost", root.get());
    server = AddContext(server_record, store);
    user = AddContext(Make("User", root.get()), store);
  }
  // A null issuer gives a certificate that names itself as issuer and is signed with its own key.
  // The record keeps the key, so it can be passed as the issuer of a later call.
  static CertificateRecordPtr Make(const char* name, const CertificateRecord* issuer, int rsa_bits = 2048) {
    std::shared_ptr<EVP_PKEY> key(
        EVP_PKEY_Q_keygen(LibcryptoContext(), nullptr, "RSA", static_cast<size_t>(rsa_bits)), EVP_PKEY_free);
    const LibcryptoCertificate made(X509_new_ex(LibcryptoContext(), nullptr));
    X509_set_version(made.get(), X509_VERSION_3);
    // Static, so that no two certificates of one issuer share a serial number; issuer and serial
    // together identify a certificate.
    static long serial = 0;
    ASN1_INTEGER_set(X509_get_serialNumber(made.get()), ++serial);
    // Valid from an hour ago for 864000 seconds from now, which is ten days.
    X509_gmtime_adj(X509_getm_notBefore(made.get()), -3600);
    X509_gmtime_adj(X509_getm_notAfter(made.get()), 864000);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "CN", MBSTRING_ASC,
                               reinterpret_cast<const uint8_t*>(name), -1, -1, 0);
    X509_set_issuer_name(made.get(),
                         X509_get_subject_name(issuer != nullptr ? issuer->x509.get() : made.get()));
    X509_set_pubkey(made.get(), key.get());
    X509_sign(made.get(), issuer != nullptr ? issuer->key.get() : key.get(), EVP_sha256());
    return MakeRecord(DerOf(made.get()), key);
  }

  CertificateRecordPtr root, server_record;
  CryptoHandle server, user;
};
// Made at the first call and kept until the program ends, so the tests share the keys and only
// borrow the handles in it.
inline const TestCertificates& Certificates() {
  static const TestCertificates certificates;
  return certificates;
}

inline const SecurityFunctions& Table() {
  return *InitSecurityInterface();
}

// Received bytes wait in `input`; what it says goes to the end of `output`.
struct Side {
  // With kAllocateMemory the channel provides the output buffer itself, which is why Step passes a
  // null one and frees what comes back.
  Side(CredentialUse its_use, const SecureChannelOptions& options, uint32_t more = 0)
      : use(its_use), requirements(ContextRequirement::kAllocateMemory | more) {
    REQUIRE(Table().acquire_credentials(kSecureChannelName, use, nullptr, &options, &credentials) == 0);
  }
  // The context goes before the credentials it was made with. Copying is deleted because two
  // copies would release the same handles.
  ~Side() {
    Table().delete_context(&context);
    Table().free_credentials(&credentials);
  }
  Side(const Side&) = delete;

  // Offers all of `input` and keeps only the tail that the channel reports as extra: of 100 bytes
  // with 30 extra, the first 70 are erased. With no extra buffer, all of it counts as used.
  SecurityStatus Step(std::string* output) {
    SecurityBuffer in[2] = {{static_cast<uint32_t>(input.size()), SecurityBufferType::kToken, input.data()},
                            {}};
    SecurityBuffer out[1] = {{0, SecurityBufferType::kToken, nullptr}};
    const ContextStep step{"localhost", requirements, in, out};
    status = (use == CredentialUse::kInbound ? Table().accept_context : Table().initialize_context)(
        credentials, step, &context);
    if (out[0].data != nullptr) output->append(static_cast<const char*>(out[0].data), out[0].size);
    Table().free_context_buffer(out[0].data);
    // Here `input` stays whole: either more bytes must be added to it, or the same bytes are
    // offered again with other credentials.
    if (status == SecurityCode::kIncompleteMessage || status == SecurityCode::kIncompleteCredentials)
      return status;
    input.erase(0, input.size() - (in[1].type == SecurityBufferType::kExtra ? in[1].size : 0));
    return status;
  }

  // Header, data and trailer lie in one block, which is encrypted in place.
  std::string Encrypt(const std::string& data) {
    StreamSizes sizes;
    REQUIRE(Table().query_attribute(context, ChannelAttribute::kStreamSizes, &sizes) == 0);
    std::string block = std::string(sizes.header, ' ') + data + std::string(sizes.trailer, ' ');
    const auto length = static_cast<uint32_t>(data.size());
    SecurityBuffer buffers[] = {
        {sizes.header, SecurityBufferType::kStreamHeader, block.data()},
        {length, SecurityBufferType::kData, block.data() + sizes.header},
        {sizes.trailer, SecurityBufferType::kStreamTrailer, block.data() + sizes.header + length},
        {}};
    REQUIRE(Table().encrypt_message(context, SecurityBuffers(buffers)) == 0);
    // The trailer may come out shorter than the room reserved for it, so the length is taken from
    // its buffer after the call and not from `sizes`.
    return block.substr(0, sizes.header + length + buffers[2].size);
  }

  // One record, whose data are added to `data`.
  SecurityStatus Decrypt(std::string* data) {
    // The three empty buffers give the channel room to report other parts, such as the bytes
    // behind the record.
    SecurityBuffer buffers[4] = {
        {static_cast<uint32_t>(input.size()), SecurityBufferType::kData, input.data()}, {}, {}, {}};
    status = Table().decrypt_message(context, SecurityBuffers(buffers));
    // Errors are negative and leave `input` alone, so an incomplete record can be finished by
    // adding bytes. Positive codes, such as an expired context, go on and take the record out.
    if (status < 0) return status;
    if (status == 0) data->append(static_cast<const char*>(buffers[0].data), buffers[0].size);
    size_t rest = 0;
    for (const SecurityBuffer& buffer : buffers)
      if (buffer.type == SecurityBufferType::kExtra) rest = buffer.size;
    extra = input.substr(input.size() - rest);
    // A request for a handshake stays in `input` because the next Step has to read it. A caller
    // that refuses it continues with `extra`, which begins behind it.
    if (status != SecurityCode::kRenegotiate) input = extra;
    return status;
  }

  // The token only tells the channel what to do; the Step after it produces the bytes. Received
  // records are set aside meanwhile, or that Step would take them for handshake data.
  void Control(std::initializer_list<uint32_t> words, std::string* output) {
    SecurityBuffer token{static_cast<uint32_t>(words.size() * 4), SecurityBufferType::kToken,
                         const_cast<uint32_t*>(words.begin())};
    REQUIRE(Table().apply_control_token(context, {&token, 1}) == 0);
    const std::string waiting = std::exchange(input, {});
    (void)Step(output);
    input = waiting;
  }

  const CredentialUse use;
  const uint32_t requirements;
  SecurityHandle credentials, context;
  SecurityStatus status = 0;
  std::string input, extra;
};

// Until both are done, or one needs more than the other's words.
inline void Connect(Side& client, Side& server) {
  // The server steps after the client in the same round, so it still reads the last words of a
  // client that is already done. An empty answer ends the loop, as neither side could go on.
  do {
    client.Step(&server.input);
    if (!server.input.empty()) server.Step(&client.input);
  } while (client.status == SecurityCode::kContinueNeeded && !client.input.empty());
}

// libssl without the channel around it.
struct PlainSide {
  // Version 0 leaves libssl's own range; another value becomes both the lowest and the highest
  // version.
  explicit PlainSide(const SSL_METHOD* method, int version = 0)
      : settings(SSL_CTX_new_ex(LibcryptoContext(), nullptr, method)) {
    if (version != 0) {
      SSL_CTX_set_min_proto_version(settings.get(), version);
      SSL_CTX_set_max_proto_version(settings.get(), version);
    }
    SSL_CTX_use_certificate(settings.get(), Certificates().server_record->x509.get());
    SSL_CTX_use_PrivateKey(settings.get(), Certificates().server_record->key.get());
    // A libssl server that asks for client certificates refuses to resume sessions unless this is
    // set.
    SSL_CTX_set_session_id_context(settings.get(), reinterpret_cast<const uint8_t*>("x"), 1);
  }
  // Starts a new connection with the same settings, which is what lets a later connection resume a
  // session of an earlier one. The SSL object owns both BIOs.
  void Open() {
    ssl.reset(SSL_new(settings.get()));
    SSL_set_bio(ssl.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    if (SSL_is_server(ssl.get()))
      SSL_set_accept_state(ssl.get());
    else
      SSL_set_connect_state(ssl.get());
  }
  // Reads what came, and takes what it has to say.
  int Step(std::string* output) {
    BIO_write(SSL_get_rbio(ssl.get()), input.data(), static_cast<int>(input.size()));
    input.clear();
    char data[16384];
    int length = 0;
    // SSL_read also carries the handshake forward, so one loop serves both handshake and data. It
    // stops at the first result that is not positive, from which the return value is derived.
    while ((length = SSL_read(ssl.get(), data, sizeof data)) > 0)
      read.append(data, static_cast<size_t>(length));
    Take(output);
    return SSL_get_error(ssl.get(), length);
  }
  void Take(std::string* output) {
    char* bytes = nullptr;
    // `bytes` points into the BIO, so they are copied before the reset.
    const long length = BIO_get_mem_data(SSL_get_wbio(ssl.get()), &bytes);
    output->append(bytes, static_cast<size_t>(length));
    (void)BIO_reset(SSL_get_wbio(ssl.get()));
  }
  void Say(const std::string& data, std::string* output) {
    SSL_write(ssl.get(), data.data(), static_cast<int>(data.size()));
    Take(output);
  }

  std::unique_ptr<SSL_CTX, FreedBy<SSL_CTX_free>> settings;
  std::unique_ptr<SSL, FreedBy<SSL_free>> ssl;
  std::string input, read;
};

}  // namespace tarn::platform
