// The engine talks with libssl, in memory, in both roles.
#include <openssl/pem.h>
#include <openssl/ssl.h>

#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/base/wire.h"
#include "pair.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

// The free function is a template argument, so the deleter holds no state and a unique_ptr can be
// made from the bare pointer alone.
template <auto kFree>
struct Freed {
  template <typename Object>
  void operator()(Object* object) const {
    kFree(object);
  }
};
using Context = std::shared_ptr<SSL_CTX>;

using Certificate = std::unique_ptr<X509, Freed<X509_free>>;
using Key = std::unique_ptr<EVP_PKEY, Freed<EVP_PKEY_free>>;
using Bytes = std::unique_ptr<BIO, Freed<BIO_free>>;

// Takes the certificate and key of one of ours.
void UseIdentity(SSL_CTX* context, const std::string& algorithm) {
  const pki::CertRef& item = *Identity(algorithm)->list.Current();
  const String key_text = pki::PrivateKeyPem(item);
  // d2i_X509 moves the pointer it is given past what it has read, so it gets this local copy and
  // not the certificate's own.
  const uint8_t* der = item.GetCertificate()->der.Bytes();
  const Certificate certificate(d2i_X509(nullptr, &der, item.GetCertificate()->der.Length()));
  // The BIO reads straight from key_text without copying it, so key_text has to live at least as
  // long as the BIO.
  const Bytes source(BIO_new_mem_buf(key_text.Data(), key_text.Length()));
  const Key key(PEM_read_bio_PrivateKey(source.get(), nullptr, nullptr, nullptr));
  // The certificate goes in first, so that libssl checks the key against it and refuses one that
  // doesn't belong. The context takes its own references, and the local owners may free theirs at
  // the end.
  REQUIRE(SSL_CTX_use_certificate(context, certificate.get()) == 1);
  REQUIRE(SSL_CTX_use_PrivateKey(context, key.get()) == 1);
}

Context NewContext(const std::string& algorithm) {
  const Context context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
  // Zero stands for the lowest version that the library was built with, which the tests of old
  // versions need.
  SSL_CTX_set_min_proto_version(context.get(), 0);
  // COMPLEMENTOFALL adds the suites that ALL leaves out, those without encryption. Level 0 lifts
  // the limits on key sizes and algorithms that would keep old suites from being agreed.
  SSL_CTX_set_cipher_list(context.get(), "ALL:COMPLEMENTOFALL:@SECLEVEL=0");
  // As a server, libssl refuses a handshake that the client begins anew unless the first option is
  // set. The second takes an end of the transport without a close_notify for an orderly one.
  SSL_CTX_set_options(context.get(), SSL_OP_ALLOW_CLIENT_RENEGOTIATION | SSL_OP_IGNORE_UNEXPECTED_EOF);
  // Without this a libssl server has no Diffie-Hellman parameters, and suites with ephemeral or
  // anonymous DH couldn't be agreed.
  SSL_CTX_set_dh_auto(context.get(), 1);
  // A server that asks for client certificates can't resume sessions without a context ID. The
  // value is free, but it has to be the same wherever a session is to be taken up.
  SSL_CTX_set_session_id_context(context.get(), reinterpret_cast<const uint8_t*>("test"), 4);
  UseIdentity(context.get(), algorithm);
  return context;
}

// One connection of libssl whose transport is a pair of memory BIOs. The caller carries the bytes,
// so both ends run in turn on one thread, without sockets.
class Libssl {
 public:
  Libssl(const Context& context, bool as_client) : ssl_(SSL_new(context.get())) {
    // The SSL object owns both BIOs from here on and frees them with itself. An empty memory BIO
    // asks for a retry instead of reporting an end, so libssl simply waits until the next Step.
    SSL_set_bio(ssl_.get(), BIO_new(BIO_s_mem()), BIO_new(BIO_s_mem()));
    if (as_client)
      SSL_set_connect_state(ssl_.get());
    else
      SSL_set_accept_state(ssl_.get());
  }

  SSL* Get() const { return ssl_.get(); }
  // Decrypted data piles up here over several steps until a caller takes it out.
  std::string received;

  // Takes what came, and answers what is to be sent.
  std::string Step(std::string_view input) {
    // Empty input adds nothing, and the step just lets libssl go on. That is how a client is
    // brought to write its first hello.
    BIO_write(SSL_get_rbio(ssl_.get()), input.data(), static_cast<int>(input.size()));
    char buffer[32768];
    // The result isn't looked at, because waiting for more input counts as an error here too. If
    // the handshake failed, its alert lies in the write BIO and goes out with the output, and Talk
    // fails later.
    if (!SSL_is_init_finished(ssl_.get())) SSL_do_handshake(ssl_.get());
    // Reading also works off what comes behind the handshake, such as tickets, key updates and new
    // handshakes. It goes on until libssl has no more data to give.
    for (int count; (count = SSL_read(ssl_.get(), buffer, sizeof buffer)) > 0;)
      received.append(buffer, static_cast<size_t>(count));
    return Output();
  }
  // Empties the write BIO. Besides serving Step, it fetches what libssl wrote between steps, for
  // example after SSL_write or SSL_renegotiate.
  std::string Output() {
    char buffer[65536];
    std::string output;
    for (int count; (count = BIO_read(SSL_get_wbio(ssl_.get()), buffer, sizeof buffer)) > 0;)
      output.append(buffer, static_cast<size_t>(count));
    return output;
  }

 private:
  std::unique_ptr<SSL, Freed<SSL_free>> ssl_;
};

// One of our ends, and libssl's.
struct Mixed {
  Side own;
  Libssl peer;

  // The role is the engine's, and libssl gets the opposite one. Tests change the settings after
  // this and before Connect.
  Mixed(TlsEngine::Role role, const Context& context) : own(role), peer(context, role == TlsEngine::kServer) {
    own.engine.settings.server_name = kHost;
    own.engine.settings.ca_certificates = IssuerText();
  }
  // Carries bytes back and forth until both ends are silent. It begins with what libssl wrote on
  // its own since the last step, which would otherwise wait in its BIO.
  void Pump() {
    std::string output = peer.Output();
    // The body has to run once even if libssl has nothing to say: after Start, a client engine's
    // hello is still in own.sent, and a libssl client writes its own only in Step.
    do {
      (void)own.Receive(output);
      // The exchange empties own.sent before the step, so nothing is delivered twice and the loop
      // condition sees new bytes alone.
      output = peer.Step(std::exchange(own.sent, {}));
    } while (!output.empty() || !own.sent.empty());
  }
  void Connect() {
    (void)own.engine.Start();
    Pump();
  }
  // Sends one message each way and compares exactly, so stray or missing bytes fail as well. Both
  // are written before the pump and cross on the way. What arrived is taken out, so that Talk can
  // be called again on the same pair.
  bool Talk() {
    size_t sent = 0;
    // The count has to be 1 even after a renegotiation, so a later handshake must not report the
    // connection as made once more.
    if (own.times_done != 1 || own.engine.Send(BytesOf("question"), &sent) != 0) return false;
    if (SSL_write(peer.Get(), "answer", 6) != 6) return false;
    Pump();
    return std::exchange(own.received, {}) == "answer" && std::exchange(peer.received, {}) == "question";
  }
  // Tells how far both ends got, for the message of a failed check.
  std::string What() const {
    return own.error_text + ", " + SSL_get_cipher(peer.Get()) + " " + SSL_get_version(peer.Get()) + ", " +
           SSL_state_string_long(peer.Get());
  }
};

constexpr TlsEngine::Role kRoles[] = {TlsEngine::kClient, TlsEngine::kServer};

}  // namespace

TEST_CASE("libssl and the engine agree in every suite that both have") {
  for (const char* algorithm : {"RSA", "DSA", "ECDSA_P256"}) {
    const Context context = NewContext(algorithm);
    const STACK_OF(SSL_CIPHER)* ciphers = SSL_CTX_get_ciphers(context.get());
    for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
      // The protocol ID is the two-byte number that stands in a hello. Suites that the engine
      // doesn't have give null and are skipped.
      const TlsCipherSuite* suite = TlsFindSuite(SSL_CIPHER_get_protocol_id(sk_SSL_CIPHER_value(ciphers, i)));
      // Each suite is tried with the key that its key exchange needs, and skipped in the rounds of
      // the other algorithms.
      if (suite == nullptr || KeyFor(suite->key_exchange) != std::string_view(algorithm)) continue;
      for (const TestVersion& row : kVersions)
        for (TlsEngine::Role role : kRoles) {
          if (!suite->Serves(row.version) || row.version == TlsVersion::kSsl30) continue;
          Mixed pair(role, context);
          pair.own.engine.settings.enabled_protocols = row.mask;
          // With a single suite enabled on the engine's side, a connection proves that very suite,
          // whatever else libssl allows.
          pair.own.engine.settings.enabled_cipher_suites = suite->name;
          pair.own.engine.settings.own_certificate = Identity(algorithm);
          pair.Connect();
          CHECK_MESSAGE(pair.Talk(), suite->name << " " << row.version << " " << role << ": " << pair.What());
        }
    }
  }
}

TEST_CASE("libssl and the engine take each other's client certificates, retries, protocols and new keys") {
  for (const TestVersion& row : kVersions)
    for (const char* algorithm : {"RSA", "ECDSA_P256", "ED25519"}) {
      const bool is_new = row.version == TlsVersion::kTls13;
      // Of the three names only ED25519 has a D in second place, so that key is tried with TLS 1.3
      // alone.
      if (row.version == TlsVersion::kSsl30 || (algorithm[1] == 'D' && !is_new)) continue;
      CAPTURE(row.version);
      CAPTURE(algorithm);
      const Context context = NewContext(algorithm);
      // The callback accepts whatever chain comes, since the context was given no issuer to trust.
      // The second flag makes a libssl server fail if the engine sends no certificate; a libssl
      // client ignores it.
      SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                         [](int, X509_STORE_CTX*) { return 1; });
      // These groups and the engine's below are chosen to miss each other at first. An engine as
      // client sends a share of X25519 alone, which isn't in this list; a libssl client sends one
      // of P-384, while the engine as server takes P-256 alone. So TLS 1.3 needs a retry in both
      // roles.
      SSL_CTX_set1_groups_list(context.get(), "P-384:P-256");
      // The offer is a row of names, each behind a length byte: 2, "h2", 8, "http/1.1". The 8 is
      // at index 3 and its name starts at index 4, which holds as long as the first name has two
      // letters. Libssl calls this in the server's role only.
      SSL_CTX_set_alpn_select_cb(
          context.get(),
          [](SSL*, const uint8_t** chosen, uint8_t* length, const uint8_t* offered, unsigned, void*) {
            *chosen = offered + 4, *length = offered[3];  // the second one
            return SSL_TLSEXT_ERR_OK;
          },
          nullptr);
      for (TlsEngine::Role role : kRoles) {
        CAPTURE(role);
        const bool is_client = role == TlsEngine::kClient;
        // A server of TLS 1.2 asks for RSA and DSA alone.
        if (!is_client && row.version == TlsVersion::kTls12 && algorithm[0] == 'E') continue;
        Mixed pair(role, context);
        pair.own.engine.settings.enabled_protocols = row.mask;
        pair.own.engine.settings.own_certificate = Identity(algorithm);
        pair.own.engine.settings.authenticate_clients = true;
        pair.own.engine.settings.alpn_protocols = "h2,http/1.1";
        pair.own.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
        if (!is_client) pair.own.engine.settings.tls13_supported_groups = "ecdhe_secp256r1";
        pair.Connect();
        CAPTURE(pair.What());
        CHECK(pair.Talk());
        // As a client, libssl was given no protocols to offer, so a server engine has nothing to
        // choose from.
        CHECK(pair.own.engine.negotiated.alpn == (is_client ? "http/1.1" : ""));
        CHECK((pair.own.engine.notes.retry_suite != nullptr) == is_new);
        if (!is_new) continue;
        // This only marks the update, and the KeyUpdate goes out ahead of the next data. In the
        // first Talk the engine has already written its question under the old keys when the
        // request reaches it, so it takes a second Talk to use the new ones both ways.
        CHECK(SSL_key_update(pair.peer.Get(), SSL_KEY_UPDATE_REQUESTED) == 1);
        CHECK(pair.Talk());
        CHECK(pair.Talk());
      }
    }
}

TEST_CASE("libssl and the engine resume each other's sessions") {
  for (const TestVersion& row : kVersions)
    for (bool has_tickets : {true, false})
      for (TlsEngine::Role role : kRoles) {
        if (row.version == TlsVersion::kSsl30) continue;
        CAPTURE(row.version);
        CAPTURE(has_tickets);
        CAPTURE(role);
        const Context context = NewContext("ECDSA_P256");
        // Without tickets libssl keeps the session itself and hands out a mere reference to it, so
        // the server has to find it in its cache.
        if (!has_tickets) SSL_CTX_set_options(context.get(), SSL_OP_NO_TICKET);
        SSL_CTX_set_session_cache_mode(context.get(), SSL_SESS_CACHE_BOTH);
        // Both connections hang on one context and so share libssl's session cache and ticket
        // keys.
        Mixed first(role, context), second(role, context);
        first.own.engine.settings.enabled_protocols = row.mask;
        first.own.engine.settings.own_certificate = Identity("ECDSA_P256");
        first.own.engine.session_cache = std::make_shared<SessionCache>();
        // Neither has a share of the other's group: tickets have to survive a retry.
        SSL_CTX_set1_groups_list(context.get(), "P-256:P-384");
        first.own.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
        if (role == TlsEngine::kServer) first.own.engine.settings.tls13_supported_groups = "ecdhe_secp384r1";
        first.Connect();
        CAPTURE(first.What());
        CHECK(first.Talk());
        TakeOver(second.own.engine, first.own.engine);
        if (role == TlsEngine::kServer) {
          // A libssl client doesn't look for a session by itself, so it has to be handed over. It
          // is fetched after Talk because the tickets of TLS 1.3 arrive behind the handshake. Both
          // calls count references, so freeing this one is right.
          const std::unique_ptr<SSL_SESSION, Freed<SSL_SESSION_free>> session(
              SSL_get1_session(first.peer.Get()));
          SSL_set_session(second.peer.Get(), session.get());
        }
        // Marks the first connection as ended in order. Its close_notify stays in the BIO, as
        // nothing pumps that pair again.
        SSL_shutdown(first.peer.Get());
        second.Connect();
        CAPTURE(second.What());
        CHECK(second.Talk());
        // Talk would pass after a full handshake too, so the resumption has to be asked for.
        CHECK(SSL_session_reused(second.peer.Get()) == 1);
      }
}

TEST_CASE("libssl and the engine renegotiate") {
  const Context context = NewContext("ECDSA_P256");
  for (TlsEngine::Role role : kRoles) {
    CAPTURE(role);
    Mixed pair(role, context);
    // TLS 1.3 has no renegotiation, so the version is held at 1.2.
    pair.own.engine.settings.enabled_protocols = TlsProtocolMask::kTls12;
    pair.own.engine.settings.own_certificate = Identity("ECDSA_P256");
    pair.Connect();
    CHECK(pair.Talk());
    // The second round starts under keys that a renegotiation brought, and has to bind to that
    // handshake instead of the very first.
    for (int i = 0; i < 2; ++i) {
      // SSL_renegotiate only notes the wish. SSL_do_handshake writes the first message, a
      // HelloRequest or a ClientHello by role, and Pump fetches it from the BIO.
      SSL_renegotiate(pair.peer.Get());
      SSL_do_handshake(pair.peer.Get());
      pair.Pump();
      CAPTURE(pair.What());
      CHECK(pair.Talk());
      CHECK(SSL_total_renegotiations(pair.peer.Get()) == i + 1);
    }
  }
}

TEST_CASE("libssl takes a hello in the form of SSL 2.0") {
  // The context is a temporary, which works because SSL_new takes a reference of its own.
  Mixed pair(TlsEngine::kClient, NewContext("RSA"));
  pair.own.engine.settings.enabled_protocols =
      TlsProtocolMask::kSsl30 | TlsProtocolMask::kTls10 | TlsProtocolMask::kTls12;
  pair.Connect();
  CAPTURE(pair.What());
  // The log is what proves the form of the hello, since Talk would succeed with an ordinary one
  // too.
  CHECK(pair.own.status.find("ClientHello (SSL2) message sent") != std::string::npos);
  CHECK(pair.Talk());
}

TEST_CASE(
    "machines on the way see a ChangeCipherSpec behind a server's first message, if the client wants it") {
  for (bool wants : {true, false})
    for (bool retries : {false, true}) {
      CAPTURE(wants);
      CAPTURE(retries);
      const Context context = NewContext("ECDSA_P256");
      // The option is on by default. With it a libssl client sends a session ID that isn't empty,
      // by which a server of TLS 1.3 sees the wish.
      if (!wants) SSL_CTX_clear_options(context.get(), SSL_OP_ENABLE_MIDDLEBOX_COMPAT);
      Mixed pair(TlsEngine::kServer, context);
      pair.own.engine.settings.own_certificate = Identity("ECDSA_P256");
      if (retries) pair.own.engine.settings.tls13_supported_groups = "ecdhe_secp384r1";
      REQUIRE(pair.own.engine.Start() == 0);
      std::string plain;  // the server's records, by type
      // The bytes are carried by hand instead of by Pump, so that each flight of the server can be
      // looked at before libssl gets it.
      for (std::string bytes = pair.peer.Step(""); !bytes.empty();) {
        REQUIRE(pair.own.Receive(bytes) == 0);
        bytes = std::exchange(pair.own.sent, {});
        // The body reads a record's type; the step of the loop then skips the version and the
        // content behind its two-byte length.
        for (WireReader records(BytesOf(bytes)); !records.IsAtEnd(); records.Number(2), records.List(2)) {
          const auto type = records.Number(1);
          // Encrypted records go out under the type of application data, so the string gets
          // letters for plain ones alone.
          if (type != TlsContentType::kApplicationData)
            plain += type == TlsContentType::kHandshake ? 'h' : 'c';
        }
        bytes = pair.peer.Step(bytes);
      }
      // With both wishes this is "hch": the retry request, the ChangeCipherSpec right behind it,
      // and the real ServerHello without a second one.
      CHECK(plain == std::string("h") + (wants ? "c" : "") + (retries ? "h" : ""));
      CHECK(pair.Talk());
    }
}

TEST_CASE("early data that a client sends for another server is passed over") {
  for (bool retries : {false, true}) {
    CAPTURE(retries);
    // The two contexts have different ticket keys. The visitor gets its ticket from a server on
    // the other one, so the engine later sees a ticket that it can't open.
    const Context context = NewContext("ECDSA_P256"), other = NewContext("ECDSA_P256");
    SSL_CTX_set_max_early_data(other.get(), 16384);
    Libssl visitor(context, true), host(other, false);
    // Runs until the visitor has nothing left to answer. By then it has read the tickets, without
    // which its session couldn't carry early data.
    for (std::string bytes = visitor.Step(""); !bytes.empty();) bytes = visitor.Step(host.Step(bytes));
    const std::unique_ptr<SSL_SESSION, Freed<SSL_SESSION_free>> session(SSL_get1_session(visitor.Get()));
    REQUIRE(SSL_SESSION_get_max_early_data(session.get()) == 16384);

    Mixed pair(TlsEngine::kServer, context);
    pair.own.engine.settings.own_certificate = Identity("ECDSA_P256");
    // Without a retry the early records arrive when the server already has handshake keys, which
    // don't fit them. With one they arrive before it has any.
    if (retries) pair.own.engine.settings.tls13_supported_groups = "ecdhe_secp384r1";
    REQUIRE(SSL_set_session(pair.peer.Get(), session.get()) == 1);
    const std::string early(10000, 'e');
    size_t written = 0;
    // The hello and the early data wait in libssl's BIO, and Connect starts the engine before it
    // pumps them over. The 10000 bytes stay below the 16384 that the session allows.
    REQUIRE(SSL_write_early_data(pair.peer.Get(), early.data(), early.size(), &written) == 1);
    pair.Connect();
    CAPTURE(pair.What());
    // The exact comparison in Talk also shows that none of the early bytes reached the engine's
    // caller.
    CHECK(pair.Talk());
    CHECK(SSL_get_early_data_status(pair.peer.Get()) == SSL_EARLY_DATA_REJECTED);
  }
}

namespace {

// A key that signs by RSA-PSS and does nothing else, maybe with one hash, and a certificate that it signed itself.
struct PssIdentity {
  Key key;
  Certificate certificate{X509_new()};
  std::string pem, certificate_pem;

  explicit PssIdentity(const EVP_MD* only_hash) {
    const std::unique_ptr<EVP_PKEY_CTX, Freed<EVP_PKEY_CTX_free>> maker(
        EVP_PKEY_CTX_new_id(EVP_PKEY_RSA_PSS, nullptr));
    EVP_PKEY* made = nullptr;
    REQUIRE(EVP_PKEY_keygen_init(maker.get()) == 1);
    // A hash set here becomes part of the key, which then signs with that one alone. Without it
    // the key leaves the hash open.
    if (only_hash != nullptr) {
      REQUIRE(EVP_PKEY_CTX_set_rsa_pss_keygen_md(maker.get(), only_hash) == 1);
      REQUIRE(EVP_PKEY_CTX_set_rsa_pss_keygen_mgf1_md(maker.get(), only_hash) == 1);
    }
    REQUIRE(EVP_PKEY_keygen(maker.get(), &made) == 1);
    key.reset(made);
    X509* const x509 = certificate.get();
    // Versions count from zero, so 2 means X.509 v3.
    X509_set_version(x509, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(x509), 1);
    X509_gmtime_adj(X509_getm_notBefore(x509), -3600);
    X509_gmtime_adj(X509_getm_notAfter(x509), 86400);
    X509_NAME_add_entry_by_txt(X509_get_subject_name(x509), "CN", MBSTRING_ASC,
                               reinterpret_cast<const uint8_t*>(kHost), -1, -1, 0);
    // Issuer and subject are the same, so the certificate can serve as its own issuer in the
    // engine's settings.
    X509_set_issuer_name(x509, X509_get_subject_name(x509));
    X509_set_pubkey(x509, made);
    // A key bound to one hash refuses others, so its own certificate has to be signed with that
    // hash as well. The result is the signature's length, not 1.
    REQUIRE(X509_sign(x509, made, only_hash != nullptr ? only_hash : EVP_sha256()) > 0);
    const Bytes text(BIO_new(BIO_s_mem()));
    // Copies what the BIO holds without emptying it. So the first call gives the certificate
    // alone, and the second gives the certificate with the key behind it, which is what pem needs
    // to serve as a whole store.
    const auto take = [&] {
      char* data = nullptr;
      const long length = BIO_get_mem_data(text.get(), &data);
      return std::string(data, static_cast<size_t>(length));
    };
    PEM_write_bio_X509(text.get(), x509);
    certificate_pem = take();
    PEM_write_bio_PrivateKey(text.get(), made, nullptr, nullptr, 0, nullptr, nullptr);
    pem = take();
  }
};

}  // namespace

TEST_CASE("libssl and the engine sign by RSA-PSS where the key or the peer knows nothing else") {
  constexpr char kPssOnly[] = "rsa_pss_rsae_sha256:rsa_pss_pss_sha256:rsa_pss_pss_sha384";
  const PssIdentity any(nullptr), sha384(EVP_sha384());
  struct {
    const char* what;
    const PssIdentity* identity;  // of both sides; null for an ordinary key
  } cases[] = {{"ordinary key", nullptr}, {"PSS key", &any}, {"PSS key for SHA-384", &sha384}};
  for (const TestVersion& row : {kVersions[3], kVersions[4]})
    for (auto& c : cases)
      for (TlsEngine::Role role : kRoles) {
        CAPTURE(c.what);
        CAPTURE(row.version);
        CAPTURE(role);
        // A context has room for a key of each kind, and this one only for the key in question.
        const Context context = NewContext(c.identity != nullptr ? "ECDSA_P256" : "RSA");
        CertificatePtr own = Identity("RSA");
        if (c.identity != nullptr) {
          REQUIRE(SSL_CTX_use_certificate(context.get(), c.identity->certificate.get()) == 1);
          REQUIRE(SSL_CTX_use_PrivateKey(context.get(), c.identity->key.get()) == 1);
          own = std::make_shared<pki::CertificateOwnerBase>();
          REQUIRE(own->SetStore(pki::StoreType::kPemBytes, c.identity->pem, "", "*") == 0);
        }
        // The list governs both what libssl signs with and what it accepts. No scheme in it suits
        // an ECDSA key, so in the PSS cases the key that NewContext put in can't be chosen.
        REQUIRE(SSL_CTX_set1_sigalgs_list(context.get(), kPssOnly) == 1);
        SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT,
                           [](int, X509_STORE_CTX*) { return 1; });
        Mixed pair(role, context);
        pair.own.engine.settings.enabled_protocols = row.mask;
        pair.own.engine.settings.own_certificate = own;
        pair.own.engine.settings.authenticate_clients = true;
        // Replaces the issuer that Mixed had set, as a self-signed certificate has no other.
        if (c.identity != nullptr) pair.own.engine.settings.ca_certificates = c.identity->certificate_pem;
        pair.Connect();
        CAPTURE(pair.What());
        CHECK(pair.Talk());
      }
}
