/*
 * Tests the secure channel against itself and against libssl, with no sockets: what one end
 * appends to a string is the other end's input. The tests can therefore cut, damage, hold back or
 * pile up bytes as they like. Each begins with a handshake, stepping both ends in turn until the
 * client or server reports an end, and then looks at data, attributes or certificates. The
 * certificates from Certificates() are shared by the tests, while contexts and credentials belong
 * to the Side that made them.
 */
#include "channel_sides.h"
#include "old_versions.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

namespace {

SecureChannelOptions ServerOptions(uint32_t protocols) {
  return {.protocols = protocols, .certificate = Certificates().server};
}

constexpr uint32_t kDhe = 0xAA02;

// Some machines' libssl comes without it.
bool HasDhe() {
  const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
  // libssl returns 1 if it knows at least one cipher of the list, and 0 if none is left.
  return SSL_CTX_set_cipher_list(context.get(), "DHE-RSA-AES256-SHA") == 1;
}

}  // namespace

TEST_CASE("a client and a server understand each other in every version") {
  struct {
    uint32_t protocols, client_bit;
    std::vector<uint32_t> algorithms;
    // What the connection must report, which can differ from what was asked for: 0x6611 in
    // `algorithms` comes back as 0x6610.
    uint32_t cipher, exchange;
  } cases[] = {
      {ChannelProtocol::kTls10, 0x80, {0x660E}, 0x660E, 0xAE06},
      {ChannelProtocol::kTls11, 0x200, {0x6610, kDhe}, 0x6610, kDhe},
      {ChannelProtocol::kTls12, 0x800, {0x6610, 0x800C, 0xA400}, 0x6610, 0xA400},
      {ChannelProtocol::kTls10 | ChannelProtocol::kTls12, 0x800, {0x660E}, 0x660E, 0xAE06},
      {ChannelProtocol::kTls12, 0x800, {0x6611}, 0x6610, 0xAE06},  // any AES
      {ChannelProtocol::kTls13, 0x2000, {0x660E}, 0x660E, 0xAE06},
  };
  for (const auto& c : cases) {
    CAPTURE(c.protocols);
    if (c.exchange == kDhe && !HasDhe()) continue;
    Side client(CredentialUse::kOutbound, {.protocols = c.protocols, .algorithms = c.algorithms});
    // The mask 0x3FC0 contains the client_bit of every case, so the client's protocols decide the
    // version. Where the client offers both TLS 1.0 and 1.2, the higher one must win.
    Side server(CredentialUse::kInbound, ServerOptions(0x3FC0));
    Connect(client, server);
    REQUIRE(client.status == 0);
    REQUIRE(server.status == 0);

    ConnectionInfo info, theirs_info;
    REQUIRE(Table().query_attribute(client.context, ChannelAttribute::kConnectionInfo, &info) == 0);
    CHECK(info.protocol == c.client_bit);
    CHECK(info.cipher == c.cipher);
    CHECK(info.exchange == c.exchange);
    REQUIRE(Table().query_attribute(server.context, ChannelAttribute::kConnectionInfo, &theirs_info) == 0);
    CHECK(info.exchange_strength > 0);
    CHECK(theirs_info.exchange_strength == info.exchange_strength);
    CryptoHandle certificate = 0;
    REQUIRE(Table().query_attribute(client.context, ChannelAttribute::kPeerCertificate, &certificate) == 0);
    CHECK(CertContextBytes(certificate) == Certificates().server_record->der);
    // The query hands out a certificate handle that the caller has to free.
    CertFreeCertificateContext(certificate);
    std::vector<uint8_t> ours, theirs;
    REQUIRE(Table().query_attribute(client.context, ChannelAttribute::kEndpointBindings, &ours) == 0);
    REQUIRE(Table().query_attribute(server.context, ChannelAttribute::kEndpointBindings, &theirs) == 0);
    // The binding is the prefix "tls-server-end-point:" with its 21 characters, then the 32 bytes
    // of a SHA-256 hash of the server's certificate. Both ends must arrive at the same bytes.
    CHECK(ours.size() == 21 + 32);
    CHECK(ours == theirs);

    std::string received;
    // 16384 bytes are the most that one TLS record may carry.
    const std::string whole_record(16384, 'b');
    // Three records wait in each direction before one is read, so Decrypt must stop at the end of
    // each record and hand back the rest.
    for (const std::string& data : {std::string("a"), whole_record, std::string("c")}) {
      client.input += server.Encrypt(data);
      server.input += client.Encrypt(data);
    }
    server.Control({ChannelControl::kShutdown}, &client.input);
    // Bytes behind the closing message are not the channel's and must remain in `input` untouched.
    client.input += "plain";
    while (client.Decrypt(&received) == 0) {
    }
    CHECK(received == "a" + whole_record + "c");
    CHECK(client.status == SecurityCode::kContextExpired);
    CHECK(client.input == "plain");
    received.clear();
    while (server.Decrypt(&received) == 0) {
    }
    CHECK(received == "a" + whole_record + "c");
    // The client never closed its direction, so the server merely runs out of bytes. Its three
    // records also survived the Step inside Control.
    CHECK(server.status == SecurityCode::kIncompleteMessage);
  }
}

TEST_CASE("a record is taken once all of it is there") {
  Side client(CredentialUse::kOutbound, {.protocols = ChannelProtocol::kTls12});
  Side server(CredentialUse::kInbound, ServerOptions(ChannelProtocol::kTls12));
  std::string to_server, to_client;
  client.Step(&to_server);
  while (client.status != 0 || server.status != 0) {
    // Each string is emptied before its bytes are fed one at a time, so most steps see only part
    // of a record and must ask for more without losing what is there.
    for (auto [side, bytes, answer] :
         {std::tuple(&server, &to_server, &to_client), {&client, &to_client, &to_server}})
      for (char c : std::exchange(*bytes, {})) {
        side->input += c;
        // A step may take one message and leave others in `input`, so it is repeated until the
        // side needs bytes or has none.
        do side->Step(answer);
        while (side->status == SecurityCode::kContinueNeeded && !side->input.empty());
        REQUIRE((side->status >= 0 || side->status == SecurityCode::kIncompleteMessage));
      }
  }
  CHECK(client.input.empty());
}

TEST_CASE("a server that asks for a certificate gets the one of the second step, or none") {
  for (const uint32_t version : {ChannelProtocol::kTls12, ChannelProtocol::kTls13})
    for (const bool has_certificate : {false, true}) {
      CAPTURE(version);
      CAPTURE(has_certificate);
      Side client(CredentialUse::kOutbound, {.protocols = version});
      Side server(CredentialUse::kInbound, ServerOptions(version), ContextRequirement::kMutualAuthentication);
      Connect(client, server);
      // The client stops here because it was given no certificate. Its input still holds the
      // server's request, which the next Connect offers again.
      REQUIRE(client.status == SecurityCode::kIncompleteCredentials);
      Side other(CredentialUse::kOutbound, {.protocols = version, .certificate = Certificates().user});
      // Only the credentials change hands; the half-finished context stays with the client. Each
      // Side still frees the one handle it ends up with.
      if (has_certificate) std::swap(client.credentials, other.credentials);
      // Coming back with the same credentials means going on without a certificate, which this
      // server turns down.
      Connect(client, server);
      REQUIRE(server.status == (has_certificate ? SecurityCode::kOk : SecurityCode::kNoCredentials));
      if (!has_certificate) continue;
      CryptoHandle certificate = 0;
      REQUIRE(Table().query_attribute(server.context, ChannelAttribute::kPeerCertificate, &certificate) == 0);
      CHECK(CertContextBytes(certificate) == CertContextBytes(Certificates().user));
      CertFreeCertificateContext(certificate);
    }
}

TEST_CASE("a request for another handshake is refused or followed, and no data are lost") {
  for (const bool allows : {false, true}) {
    CAPTURE(allows);
    // TLS 1.3 has no renegotiation, so the version is fixed at 1.2.
    PlainSide server(TLS_server_method(), TLS1_2_VERSION);
    server.Open();
    Side client(CredentialUse::kOutbound,
                {.protocols = ChannelProtocol::kTls12, .allows_renegotiation = allows});
    do {
      client.Step(&server.input);
      server.Step(&client.input);
    } while (client.status != 0);

    std::string read;
    server.Say("before ", &client.input);
    // This only marks the connection; SSL_do_handshake writes the request. It thus lies between
    // the records of "before " and "behind ".
    SSL_renegotiate(server.ssl.get());
    SSL_do_handshake(server.ssl.get());
    server.Take(&client.input);
    server.Say("behind ", &client.input);
    REQUIRE(client.Decrypt(&read) == 0);
    REQUIRE(client.Decrypt(&read) == SecurityCode::kRenegotiate);
    // The request is still in `input`, so the first Step reads it and begins the new handshake.
    // The loop ends before the server has read the client's last output, hence the extra server
    // step.
    if (allows) {
      while (client.Step(&server.input) != 0) server.Step(&client.input);
      server.Step(&client.input);
      REQUIRE(client.Decrypt(&read) == 0);
      server.Say("anew", &client.input);
    } else {
      // Skips the request and leaves the record of "behind ", which must still be readable after
      // the refusal.
      client.input = client.extra;
      client.Control({ChannelControl::kAlert, 1, 100}, &server.input);
      // A TLS record begins with its content type, which is readable even when the rest is
      // encrypted; 21 is an alert.
      CHECK(server.input[0] == 21);
    }
    while (client.Decrypt(&read) == 0) {
    }
    CHECK(read == (allows ? "before behind anew" : "before behind "));
  }
}

TEST_CASE("a client resumes its session with the same server, and still knows its certificates") {
  for (const int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    CAPTURE(version);
    PlainSide server(TLS_server_method(), version);
    // The server sends the root too, so the client sees two certificates.
    SSL_CTX_add1_chain_cert(server.settings.get(), Certificates().root->x509.get());
    // One Side serves both connections, since the session is found again through the same
    // credentials.
    Side client(CredentialUse::kOutbound, {.protocols = 0x3FC0});
    for (const bool is_second : {false, true}) {
      server.Open();
      do {
        client.Step(&server.input);
        server.Step(&client.input);
      } while (client.status != 0);
      std::string read;
      // A TLS 1.3 server sends its session tickets after the handshake, so the client must read on
      // to have something to resume.
      while (client.Decrypt(&read) == 0) {
      }
      CHECK(SSL_session_reused(server.ssl.get()) == is_second);
      CryptoHandle certificate = 0;
      REQUIRE(Table().query_attribute(client.context, ChannelAttribute::kPeerCertificate, &certificate) == 0);
      const auto context = CryptoObjectOf<CertificateContext>(certificate);
      CHECK(context->record->der == Certificates().server_record->der);
      // In the second round the server sends no certificates, so these two must come from the
      // remembered session.
      CHECK(context->store->Records().size() == 2);
      CertFreeCertificateContext(certificate);
      // Ends the connection but not the credentials; the next Step then starts a new context, and
      // bytes left from the old one must not reach it.
      Table().delete_context(&client.context);
      client.input.clear();
    }
  }
}

TEST_CASE("a key update is answered, and a changed record ends the channel with an alert") {
  PlainSide server(TLS_server_method(), TLS1_3_VERSION);
  server.Open();
  Side client(CredentialUse::kOutbound, {.protocols = ChannelProtocol::kTls13});
  do {
    client.Step(&server.input);
    server.Step(&client.input);
  } while (client.status != 0);
  std::string read;
  while (client.Decrypt(&read) == 0) {
  }
  // The update is sent with the next write, so "data" arrives as two records. The first one
  // decrypts to nothing, which is not an error.
  SSL_key_update(server.ssl.get(), SSL_KEY_UPDATE_REQUESTED);
  server.Say("data", &client.input);
  REQUIRE(client.Decrypt(&read) == 0);
  CHECK(read.empty());
  REQUIRE(client.Decrypt(&read) == 0);
  CHECK(read == "data");
  // The server can read this only if both ends agree on the keys after the update.
  server.input += client.Encrypt("answer");
  server.Step(&client.input);
  CHECK(server.read == "answer");

  server.Say("more", &client.input);
  // One changed bit in the last byte is enough to make the record's authentication fail.
  client.input.back() ^= 1;
  CHECK(client.Decrypt(&read) == SecurityCode::kDecryptFailure);
  client.input.clear();
  // With no input, this step only fetches the alert; libssl reports it as a fatal error.
  client.Step(&server.input);
  CHECK(!server.input.empty());
  CHECK(server.Step(&client.input) == SSL_ERROR_SSL);
}

TEST_CASE("a client can pick the certificate whose issuer the server names") {
  const TempFolder machine;
  const CryptoHandle store = CertOpenStore(CertStoreProvider::kSystem, CertStoreFlag::kUser, "MY");
  const CertificateRecordPtr stranger = TestCertificates::Make("Stranger", nullptr);
  // The stranger's certificate lies in the same store but has another issuer, so taking just any
  // certificate would show.
  for (const CryptoHandle context : {AddContext(stranger, nullptr), Certificates().user})
    REQUIRE(CertAddCertificateContextToStore(store, context, CertDisposition::kReplace, nullptr) == 1);
  CertCloseStore(store, 0);
  const CertificateRecordPtr other = TestCertificates::Make("Other root", nullptr);
  for (const CertificateRecordPtr& named : {Certificates().root, other}) {
    PlainSide server(TLS_server_method(), TLS1_3_VERSION);
    SSL_CTX_add_client_CA(server.settings.get(), named->x509.get());
    // The server trusts no root of its own, so this callback accepts whatever the client sends.
    SSL_CTX_set_cert_verify_callback(
        server.settings.get(), [](X509_STORE_CTX*, void*) { return 1; }, nullptr);
    // Asks for a certificate without insisting on one, so the handshake also succeeds when the
    // client finds no match.
    SSL_CTX_set_verify(server.settings.get(), SSL_VERIFY_PEER, nullptr);
    server.Open();
    Side client(CredentialUse::kOutbound, {.protocols = ChannelProtocol::kTls13, .picks_certificate = true});
    do {
      client.Step(&server.input);
      server.Step(&client.input);
    } while (client.status == SecurityCode::kContinueNeeded);
    CHECK(client.status == 0);
    const X509* picked = SSL_get0_peer_certificate(server.ssl.get());
    CHECK((picked != nullptr) == (named == Certificates().root));
    if (picked != nullptr) CHECK(DerOf(const_cast<X509*>(picked)) == CertContextBytes(Certificates().user));
  }
}

TEST_CASE("a server sends its issuers, and the root only when it is told to") {
  const CertificateRecordPtr middle = TestCertificates::Make("Middle", Certificates().root.get());
  const CertificateRecordPtr own = TestCertificates::Make("localhost", middle.get());
  const auto store = std::make_shared<CertificateStore>();
  // Added out of chain order, so the server has to find each issuer by itself.
  for (const CertificateRecordPtr& record : {Certificates().root, own, middle}) (void)store->Add(record);
  for (const bool sends_root : {false, true}) {
    Side server(CredentialUse::kInbound, {.protocols = ChannelProtocol::kTls12,
                                          .certificate = AddContext(own, store),
                                          .sends_root = sends_root});
    PlainSide client(TLS_client_method());
    client.Open();
    do {
      client.Step(&server.input);
      server.Step(&client.input);
    } while (server.status == SecurityCode::kContinueNeeded);
    REQUIRE(server.status == 0);
    const STACK_OF(X509)* sent = SSL_get_peer_cert_chain(client.ssl.get());
    // On the client's side libssl counts the server's own certificate too: localhost and Middle
    // make two, and Root the third.
    REQUIRE(sk_X509_num(sent) == (sends_root ? 3 : 2));
    CHECK(DerOf(sk_X509_value(sent, 1)) == middle->der);
  }
}
