// TLS between a client and a server in memory, beside libssl with the same certificate.
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <memory>
#include <string>

#include "netlib/asn1/pem.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pubkey/keys.h"
#include "netlib/tls/engine.h"
#include "plain_libcrypto.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

// Callers pass __LINE__, so the message shows which check failed.
void Stop(int line) {
  std::fprintf(stderr, "line %d failed\n", line);
  std::exit(1);
}

constexpr char kHost[] = "server.example";

// A certificate with a key on P-256, which issued itself.
struct Identity {
  // Holds the same identity in the forms that the sides need: the owner for our server, PEM for
  // our client and DER for libssl.
  Identity() {
    pki::KeyWithCertificate item;
    String pem;
    if (pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, item.key) != 0 ||
        pki::CertificateCreate(
            {.subject_key = &item.key, .subject = "CN=server.example", .serial = "01", .end_day = 100},
            item.certificate) != 0 ||
        pki::PemEncode(item.certificate.der, pki::PemLabel::kCertificate, pem) != 0)
      Stop(__LINE__);
    certificate = pem.View();
    certificate_der = item.certificate.der;
    if (pki::KeyToPkcs8(item.key, pki::KeyForm::kDer, key_der) != 0) Stop(__LINE__);
    // The item is moved away here, so what is read from it must be taken before this.
    owner->list.entries.emplace_back(std::move(item));
    owner->list.current = 0;
  }

  std::shared_ptr<pki::CertificateOwnerBase> owner = std::make_shared<pki::CertificateOwnerBase>();
  std::string certificate;
  String certificate_der, key_der;
};

// One end of a connection without a network. What the engine wants to send piles up in sent until
// Pump carries it over. Of the plaintext only the length is counted.
class Side : public TlsOwner {
 public:
  explicit Side(TlsEngine::Role role) : engine(*this, role) {}

  // Reports the whole block as taken, since a string has no limit like a socket's buffer.
  int SendTlsBytes(ByteView bytes, size_t* taken) override {
    *taken = bytes.size();
    sent.append(TextOf(bytes));
    return 0;
  }
  void OnTlsPlaintext(ByteView data) override { received += data.size(); }
  void OnTlsHandshakeDone() override { is_up = true; }
  void OnTlsError(int code, const char* text) override { std::printf("%d: %s\n", code, text); }

  TlsEngine engine;
  std::string sent;
  size_t received = 0;
  bool is_up = false;
};

struct Pair {
  Pair(const Identity& identity, const char* suite) {
    client.engine.settings.server_name = kHost;
    // The certificate issued itself, so the client can take it as its own authority.
    client.engine.settings.ca_certificates = identity.certificate;
    client.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
    client.engine.settings.SetEnabledCipherSuites(suite);
    server.engine.settings.own_certificate = identity.owner;
  }

  // Carries bytes both ways until neither side has more to say. An answer that the server gives to
  // the client's bytes goes back in the same turn.
  void Pump() {
    while (!client.sent.empty() || !server.sent.empty()) {
      std::string one, other;
      // The swap empties the buffer before the bytes are handed over. Otherwise the next turn
      // would deliver them a second time.
      one.swap(client.sent);
      if (!one.empty() && server.engine.ReceiveData(BytesOf(one)) != 0) Stop(__LINE__);
      other.swap(server.sent);
      if (!other.empty() && client.engine.ReceiveData(BytesOf(other)) != 0) Stop(__LINE__);
    }
  }
  void Connect() {
    if (server.engine.Start() != 0 || client.engine.Start() != 0) Stop(__LINE__);
    // Starting only fills the buffers. The handshake itself runs here, and both sides must have
    // reported its end when nothing is left to carry.
    Pump();
    if (!client.is_up || !server.is_up) Stop(__LINE__);
  }

  Side client{TlsEngine::kClient}, server{TlsEngine::kServer};
};

// The same with libssl.
struct Context {
  Context(const Identity& identity, const char* suite) {
    // The d2i functions move the pointer they are given, so they get copies and not the identity's
    // own.
    const uint8_t* der = identity.certificate_der.Bytes();
    const uint8_t* key = identity.key_der.Bytes();
    X509* certificate = d2i_X509(nullptr, &der, identity.certificate_der.Length());
    EVP_PKEY* private_key = d2i_AutoPrivateKey(nullptr, &key, identity.key_der.Length());
    for (SSL_CTX* context : {client, server}) {
      SSL_CTX_set_ciphersuites(context, suite);
      SSL_CTX_set1_groups_list(context, "X25519");
    }
    SSL_CTX_use_certificate(server, certificate);
    SSL_CTX_use_PrivateKey(server, private_key);
    // One ticket is enough to resume with. libssl would otherwise make two for a full handshake.
    SSL_CTX_set_num_tickets(server, 1);
    X509_STORE_add_cert(SSL_CTX_get_cert_store(client), certificate);
    SSL_CTX_set_verify(client, SSL_VERIFY_PEER, nullptr);
    // The contexts and the store hold references of their own, so the local ones can go.
    X509_free(certificate);
    EVP_PKEY_free(private_key);
  }
  ~Context() {
    SSL_CTX_free(client);
    SSL_CTX_free(server);
  }
  // These are made before the constructor's body runs, which sets up both.
  SSL_CTX* client = SSL_CTX_new(TLS_client_method());
  SSL_CTX* server = SSL_CTX_new(TLS_server_method());
};

struct LibsslPair {
  LibsslPair(const Context& context, SSL_SESSION* session)
      : client(SSL_new(context.client)), server(SSL_new(context.server)) {
    BIO *one, *other;
    // What one end writes the other reads. Each direction holds 65536 bytes, so a record of 16 KiB
    // with its overhead fits and SSL_write needn't wait for a reader.
    BIO_new_bio_pair(&one, kRoom, &other, kRoom);
    // The same BIO serves for reading and writing. From here on the SSL object owns it, and
    // SSL_free releases it.
    SSL_set_bio(client, one, one);
    SSL_set_bio(server, other, other);
    SSL_set1_host(client, kHost);
    if (session != nullptr) SSL_set_session(client, session);
    SSL_set_connect_state(client);
    SSL_set_accept_state(server);
    // The results are added and not joined with &&, so both sides take a step in each turn even
    // while the client isn't done.
    while ((SSL_do_handshake(client) == 1) + (SSL_do_handshake(server) == 1) < 2) {
    }
    char nothing;
    SSL_read(client, &nothing, 1);  // takes the ticket
    if (SSL_get_verify_result(client) != X509_V_OK) Stop(__LINE__);
  }
  ~LibsslPair() {
    SSL_set_shutdown(client, SSL_SENT_SHUTDOWN);  // else the session counts as broken
    SSL_free(client);
    SSL_free(server);
  }
  static constexpr size_t kRoom = 1 << 16;
  SSL *client, *server;
};

// The full handshakes come first because the resumed ones need what they leave behind: the session
// of the last connection on each side.
void Handshakes(const Identity& identity) {
  constexpr char kSuite[] = "TLS_AES_128_GCM_SHA256";
  const Context context(identity, kSuite);
  TlsSessionEntry session;
  SSL_SESSION* their_session = nullptr;
  const double full = NanosecondsPer(50, [&] {
    Pair pair(identity, kSuite);
    pair.Connect();
    // Taken after Connect, when what the server sent after its handshake has been delivered too.
    session = pair.client.engine.session;
  });
  const double their_full = NanosecondsPer(50, [&] {
    const LibsslPair pair(context, nullptr);
    SSL_SESSION_free(their_session);
    // This is a reference of our own, so the session outlives the pair. The one before it is freed
    // first, and freeing null at the start does nothing.
    their_session = SSL_get1_session(pair.client);
  });
  PrintBeside("full handshake", full, their_full);
  const double resumed = NanosecondsPer(50, [&] {
    Pair pair(identity, kSuite);
    // Must be set before Connect, as the client offers the session in its first message.
    pair.client.engine.session = session;
    pair.Connect();
  });
  const double their_resumed = NanosecondsPer(50, [&] {
    const LibsslPair pair(context, their_session);
    // A session that is refused leads to a full handshake without an error, so this checks that
    // the shorter one was measured.
    if (!SSL_session_reused(pair.client)) Stop(__LINE__);
  });
  PrintBeside("resumed", resumed, their_resumed);
  SSL_SESSION_free(their_session);
}

// From one application to the other, the same bytes each time.
void Records(const Identity& identity, const char* suite) {
  // 16384 bytes are the most that one TLS record may carry. One SSL_write therefore makes one
  // record, and one SSL_read gets all of it.
  const std::string data(16384, 'x');
  std::string room(data.size(), 0);
  Pair pair(identity, suite);
  pair.Connect();
  // The time covers encrypting in the client, the copies in Pump and decrypting in the server. The
  // handshake is done before.
  const double ours = NanosecondsPer(200, [&] {
    size_t sent;
    if (pair.client.engine.Send(BytesOf(data), &sent) != 0) Stop(__LINE__);
    pair.Pump();
  });
  const Context context(identity, suite);
  const LibsslPair other(context, nullptr);
  const double theirs = NanosecondsPer(200, [&] {
    if (SSL_write(other.client, data.data(), static_cast<int>(data.size())) <= 0 ||
        SSL_read(other.server, room.data(), static_cast<int>(room.size())) <= 0)
      Stop(__LINE__);
  });
  PrintBeside(suite, ours, theirs);
}

}  // namespace

int main(int, char** arguments) {
  UsePlainLibcrypto(arguments);
  const Identity identity;
  Handshakes(identity);
  std::printf("16 KiB written and read:\n");
  Records(identity, "TLS_AES_128_GCM_SHA256");
  Records(identity, "TLS_CHACHA20_POLY1305_SHA256");
}
