/*
 * Runs the platform's secure channel against itself and against the library's own engine, over the
 * in-memory pair. A typical test builds a pair, changes settings, connects, and then compares what
 * each side received, reported and counted. Some go below that level: they send single handshake
 * messages through the engine, limit how much the connection takes, or alter the bytes in transit.
 * The credentials test works without a pair, and the last one hides entry points of the platform
 * to see how the channel copes.
 */
#include "netlib/tls/channel/platform_channel.h"

#include "netlib/tls/base/wire.h"
#include "netlib/tls/channel/security_library.h"
#include "pair.h"
#include "platform/modules/modules.h"
#include "platform/securechannel/old_versions.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

// Four versions with two kinds of server key make eight connections, each with a fresh pair, so
// that nothing is left over from the one before.
template <typename Client, typename Server>
void CheckVersions() {
  for (uint32_t version :
       {TlsProtocolMask::kTls10, TlsProtocolMask::kTls11, TlsProtocolMask::kTls12, TlsProtocolMask::kTls13})
    for (const char* key : {"ECDSA_P256", "RSA"}) {
      CAPTURE(version);
      CAPTURE(key);
      PairOf<Client, Server> pair(key);
      pair.SetVersion(version);
      pair.Connect();
      // Captured after the handshake, so that a failed Talk comes with the first error of either
      // side.
      CAPTURE(pair.client.error_text);
      CAPTURE(pair.server.error_text);
      CHECK(pair.Talk());
    }
}

}  // namespace

TEST_CASE("the secure channel understands itself and the library's own engine, in both roles") {
  SUBCASE("itself") {
    CheckVersions<PlatformChannel, PlatformChannel>();
  }
  SUBCASE("as a client") {
    CheckVersions<PlatformChannel, TlsEngine>();
  }
  SUBCASE("as a server") {
    CheckVersions<TlsEngine, PlatformChannel>();
  }
}

// A wrong name and a missing issuer are tried separately, each with and without the application's
// consent.
TEST_CASE("a server that nobody trusts is left, unless the application says otherwise") {
  struct {
    const char* authorities;
    const char* host;
    bool accepts_all;
    int error;
  } cases[] = {
      {"issuer", kHost, false, 0},
      {"issuer", "other.example", false, TlsResult::kHandshakeFailed},
      {"issuer", "other.example", true, 0},
      {"", kHost, false, TlsResult::kHandshakeFailed},
      {"", kHost, true, 0},
  };
  for (const auto& c : cases) {
    CAPTURE(c.host);
    CAPTURE(c.authorities);
    CAPTURE(c.accepts_all);
    PairOf<PlatformChannel, PlatformChannel> pair;
    pair.client.engine.settings.server_name = c.host;
    // The other value is just a label: it leaves the issuer that the pair has set.
    if (*c.authorities == 0) pair.client.engine.settings.ca_certificates.clear();
    pair.client.accepts_all = c.accepts_all;
    pair.Connect();
    // The application is asked even when the certificate is in order, and once only.
    CHECK(pair.client.certificates_seen == 1);
    CHECK(pair.client.error == c.error);
    CHECK(pair.client.engine.EndCode() == c.error);
    // A bool against a counter: one handshake on success, none on failure.
    CHECK(pair.client.times_done == (c.error == 0));
    CHECK(pair.Talk() == (c.error == 0));
  }
}

TEST_CASE("a server that authenticates its clients takes none without a trusted certificate") {
  struct {
    uint32_t version;
    bool has_certificate, is_trusted;
    const char* alert;
  } cases[] = {{TlsProtocolMask::kTls12, false, true, "HANDSHAKE_FAILURE"},
               {TlsProtocolMask::kTls13, false, true, "UNKOWN_ALERT"},  // certificate_required
               {TlsProtocolMask::kTls12, true, false, "CERTIFICATE_UNKNOWN"},
               {TlsProtocolMask::kTls13, true, false, "CERTIFICATE_UNKNOWN"},
               {TlsProtocolMask::kTls12, true, true, ""},
               {TlsProtocolMask::kTls13, true, true, ""}};
  for (const auto& c : cases) {
    CAPTURE(c.version);
    CAPTURE(c.alert);
    PairOf<TlsEngine, PlatformChannel> pair;
    pair.SetVersion(c.version);
    pair.server.engine.settings.authenticate_clients = true;
    // Without authorities the server can't trace the client's certificate to an issuer, though it
    // is the same one that signed its own.
    if (!c.is_trusted) pair.server.engine.settings.ca_certificates.clear();
    if (c.has_certificate) pair.client.engine.settings.own_certificate = Identity("ECDSA_P384");
    pair.Connect();
    // A client that sends no certificate is turned away without a question to the application.
    CHECK(pair.server.certificates_seen == c.has_certificate);
    // The client's counter isn't looked at: in TLS 1.3 a client can finish before the server has
    // judged its certificate.
    CHECK(pair.server.times_done == (*c.alert == 0));
    // The whole text is compared, so the names above must be spelled just as the engine writes
    // them.
    CHECK(pair.client.error_text == (*c.alert == 0 ? "" : std::string("Received fatal alert: ") + c.alert));
  }
}

TEST_CASE("the peer may want new keys any number of times while this side has nothing to say") {
  PairOf<PlatformChannel, TlsEngine> pair;
  pair.SetVersion(TlsProtocolMask::kTls13);
  pair.Connect();
  // The value by which a key update asks the peer to renew its writing keys too.
  constexpr uint8_t kWantsAnswer[] = {1};
  for (int i = 0; i < 20; ++i) {
    // The message must go out under the old keys and the writing keys change right after it. The
    // other way round, the client would meet a record that it has no key for yet.
    REQUIRE(pair.server.engine.SendMessageOutsideTranscript(TlsMessageType::kKeyUpdate, kWantsAnswer) == 0);
    REQUIRE(pair.server.engine.UpdateTls13Keys(TlsEngine::kWrite) == 0);
    REQUIRE(pair.server.engine.Flush() == 0);
    pair.Pump();
  }
  // Data in both directions shows that the keys still match on both sides after 20 changes.
  CHECK(pair.Talk());
  CHECK(pair.client.error_text == "");
}

TEST_CASE("who asks again and again and never reads is left") {
  PairOf<TlsEngine, PlatformChannel> pair;
  pair.SetVersion(TlsProtocolMask::kTls12);
  // Makes each further hello a request that the server has to turn down.
  pair.server.engine.settings.allow_renegotiation = false;
  pair.Connect();
  REQUIRE(pair.Talk());
  // From here on nothing that the server writes gets through, so its answers can only pile up.
  pair.server.room = 0;
  const std::string hello(100, '\0');
  // A bound for the loop: if the server never gives up, its error is still 0 at the end and the
  // check fails.
  constexpr int kMost = 50'000;
  int count = 0;
  while (pair.server.error == 0 && count++ < kMost) {
    REQUIRE(pair.client.engine.SendMessageOutsideTranscript(TlsMessageType::kClientHello, BytesOf(hello)) ==
            0);
    REQUIRE(pair.client.engine.Flush() == 0);
    (void)pair.server.Receive(std::exchange(pair.client.sent, {}));
  }
  CHECK(pair.server.error == 276);
}

TEST_CASE("a server learns nothing of a client that doesn't trust it") {
  for (const bool trusts : {true, false}) {
    PairOf<PlatformChannel, TlsEngine> pair;
    pair.SetVersion(TlsProtocolMask::kTls12);
    pair.server.engine.settings.authenticate_clients = true;
    pair.client.engine.settings.own_certificate = Identity("RSA");
    // The client now rejects the server before its own certificate is due, so the server must not
    // get to see it.
    if (!trusts) pair.client.engine.settings.ca_certificates.clear();
    pair.Connect();
    CHECK(pair.server.certificates_seen == trusts);
    CHECK(pair.server.error_text == (trusts ? "" : "Received fatal alert: CERTIFICATE_UNKNOWN"));
  }
}

// The second request passes in the pointer that the first one filled. It stays the same only if
// sessions are reused and the strength is equal: 40 and 40 keep it, 40 and 128 don't.
TEST_CASE("credentials are kept for the same settings, when sessions are to be taken up again") {
  struct {
    bool reuses_session;
    int cipher_strength;
    bool are_kept;
  } cases[] = {{true, 40, true}, {true, 128, false}, {false, 40, false}};
  for (const auto& c : cases) {
    CAPTURE(c.reuses_session);
    CAPTURE(c.cipher_strength);
    std::shared_ptr<const SspiCredential> credentials;
    std::string text;
    TlsSettings settings;
    REQUIRE(AcquirePlatformCredentials(false, settings, {.cipher_strength = 40}, &credentials, &text) == 0);
    // This copy keeps the first credentials alive, so new ones can't turn up at the same address
    // and look like the old.
    const auto first = credentials;
    settings.reuse_session = c.reuses_session;
    REQUIRE(AcquirePlatformCredentials(false, settings, {.cipher_strength = c.cipher_strength}, &credentials,
                                       &text) == 0);
    CHECK((credentials == first) == c.are_kept);
  }
}

namespace {

// The second connection takes along what the first has kept.
template <typename Client, typename Keep>
void CheckAfterLongTicket(Keep keep) {
  // The first server sends a ticket made by hand, the client keeps it, and a second client
  // inherits it. As the ticket can't be used, the second connection has to do a full handshake.
  // What is handed over differs by engine, which is why the caller passes it as a function.
  PairOf<Client, TlsEngine> first, second;
  for (auto* pair : {&first, &second}) {
    pair->SetVersion(TlsProtocolMask::kTls13);
    pair->client.engine.settings.reuse_session = true;
  }
  first.Connect();
  REQUIRE(first.Talk());
  WireWriter ticket;
  // The second argument is the width of the field in bytes.
  ticket.Number(3600, 4);
  ticket.Number(0, 4);  // is added to its age
  ticket.List(1, {});   // no nonce
  // Fits its own two-byte length but not a hello, whose extensions together may have 65'535 bytes.
  // That leaves 35, and a binder of 32 bytes with the length fields around it needs more.
  ticket.List(2, BytesOf(std::string(65'500, 'x')));
  ticket.Number(0, 2);
  REQUIRE(first.server.engine.SendMessageOutsideTranscript(TlsMessageType::kNewSessionTicket,
                                                           ticket.View()) == 0);
  REQUIRE(first.server.engine.Flush() == 0);
  // The client must have read the ticket before anything is taken over from it.
  first.Pump();
  keep(first.client.engine, second.client.engine);
  second.Connect();
  CHECK(second.Talk());
}

}  // namespace

TEST_CASE("a ticket that no hello has room for doesn't keep a client from coming back") {
  CheckAfterLongTicket<TlsEngine>([](auto& first, auto& second) { second.session = first.session; });
  CheckAfterLongTicket<PlatformChannel>(
      [](auto& first, auto& second) { second.credentials = first.credentials; });
}

TEST_CASE("both ends can say that nothing follows, and go on in plain text") {
  PairOf<PlatformChannel, PlatformChannel> pair;
  pair.Connect();
  size_t sent = 0;
  SUBCASE("the connection ends") {
    REQUIRE(pair.server.engine.Send(BytesOf("last words"), &sent) == 0);
    REQUIRE(pair.server.engine.SendCloseNotify() == 0);
    pair.Pump();
    CHECK(pair.client.received == "last words");
    CHECK(pair.client.engine.IsClosedByPeer());
    // The test never closes the client's side: the client has answered the server's notice with
    // its own.
    CHECK(pair.server.engine.IsClosedByPeer());
    CHECK(pair.client.engine.Send(BytesOf("too late"), &sent) == platform::SocketError::kNotConnected);
  }
  SUBCASE("TLS ends") {
    REQUIRE(pair.client.engine.StopTls() == 0);
    // Put straight behind the closing record, so the server gets both in one piece and must find
    // where TLS stops.
    pair.client.sent += "plain";
    REQUIRE(pair.server.engine.Send(BytesOf("protected"), &sent) == 0);
    REQUIRE(pair.server.engine.StopTls() == 0);
    pair.server.sent += " and plain";
    pair.Pump();
    CHECK(pair.server.received == "plain");
    // The server wrote before it had seen the client's end, and that data still arrives, followed
    // by the plain text.
    CHECK(pair.client.received == "protected and plain");
  }
}

TEST_CASE("what the connection doesn't take is sent later, in order") {
  PairOf<PlatformChannel, PlatformChannel> pair;
  pair.Connect();
  const std::string data(100'000, 'x');
  size_t sent = 0, total = 0;
  pair.client.room = 30'000;
  // total tells how much of the data the engine has taken over, which can be more than the
  // connection took.
  CHECK(pair.client.engine.Send(BytesOf(data), &total) == platform::SocketError::kWouldBlock);
  CHECK(pair.client.engine.HasOutput());
  while (total < data.size()) {
    pair.client.room = 20'000;
    REQUIRE(pair.client.engine.Flush() == 0);
    (void)pair.client.engine.Send(BytesOf(data).subspan(total), &sent);
    total += sent;
    pair.Pump();
  }
  pair.client.room = SIZE_MAX;
  // The loop ends once the engine has all the data, while some of it may still wait for room.
  REQUIRE(pair.client.engine.Flush() == 0);
  pair.Pump();
  // The letters are all alike, but a lost or swapped record would fail to decrypt, since its
  // number is part of its protection.
  CHECK(pair.server.received == data);
}

TEST_CASE("an error is final, and damaged records reach nobody") {
  PairOf<PlatformChannel, PlatformChannel> pair;
  pair.Connect();
  size_t sent = 0;
  REQUIRE(pair.server.engine.Send(BytesOf("first"), &sent) == 0);
  REQUIRE(pair.server.engine.Send(BytesOf("second"), &sent) == 0);
  // Ten bytes from the end lies within the record of "second"; the one before it stays whole.
  pair.server.sent[pair.server.sent.size() - 10] ^= 1;
  pair.Pump();
  CHECK(pair.client.received == "first");
  CHECK(pair.client.error == TlsResult::kDecryptionFailed);
  // The client's alert has ended the server's side as well.
  CHECK(pair.server.engine.EndCode() != 0);
  CHECK(pair.client.Receive("more") == TlsResult::kDecryptionFailed);
  CHECK(pair.client.engine.Send(BytesOf("x"), &sent) == TlsResult::kDecryptionFailed);
  // Neither call after the error produced any output.
  CHECK(pair.client.sent.empty());
}

// What somebody on the way changes ends the connection or is a lost alert; it never becomes data.
TEST_CASE("bytes changed on the way become nobody's data") {
  uint32_t state = 1;
  // A fixed start makes each run the same. The multiplication wraps at 32 bits, and the division
  // drops the low bits, which repeat after few steps. The result is below the given bound, which
  // must not be 0.
  const auto random = [&](size_t below) { return (state = state * 1664525 + 1013904223) / 256 % below; };
  for (int round = 0; round < 150; ++round) {
    CAPTURE(round);
    PairOf<PlatformChannel, PlatformChannel> pair;
    pair.SetVersion(round % 2 == 0 ? TlsProtocolMask::kTls13 : TlsProtocolMask::kTls12);
    (void)pair.server.engine.Start();
    (void)pair.client.engine.Start();
    // A position in the traffic of both directions together. If less than that passes, the round
    // runs unchanged.
    const size_t change_at = random(3000);
    size_t passed = 0, sent = 0;
    const auto carry = [&](auto& from, auto& to) {
      std::string bytes = std::exchange(from.sent, {});
      // With change_at 1'200, 1'000 bytes passed and 500 at hand, byte 200 of these is changed.
      // The mask is between 1 and 255, so the byte really differs.
      if (change_at >= passed && change_at - passed < bytes.size())
        bytes[change_at - passed] ^= static_cast<char>(1 + random(255));
      passed += bytes.size();
      // Either part may be empty; the cut makes the receiver put records together from pieces.
      const size_t cut = random(bytes.size() + 1);
      (void)to.Receive(bytes.substr(0, cut));
      (void)to.Receive(bytes.substr(cut));
    };
    for (int i = 0; i < 8; ++i) {
      carry(pair.client, pair.server);
      carry(pair.server, pair.client);
      (void)pair.client.engine.Send(BytesOf("question"), &sent);
      (void)pair.server.engine.Send(BytesOf("answer"), &sent);
    }
    // Nothing received is fine, but what there is must be whole words: "answeransw" fails at its
    // second step.
    for (const auto& [received, words] : {std::pair(pair.client.received, std::string("answer")),
                                          std::pair(pair.server.received, std::string("question"))})
      for (size_t at = 0; at < received.size(); at += words.size())
        CHECK(received.substr(at, words.size()) == words);
  }
}

TEST_CASE("what the platform lacks is said, or done without") {
  PairOf<PlatformChannel, TlsEngine> pair;
  pair.client.engine.settings.alpn_protocols = "h2, " + std::string(300, 'x');
  SUBCASE("an old version has no ALPN") {
    // Shows that both are there to begin with; otherwise the check after hiding would prove
    // nothing.
    CHECK((PlatformHasAlpn() && PlatformHasTls13()));
    // Has a name so that it lasts to the end of the block; a temporary would be gone at once.
    const platform::HiddenEntryPoint version("ntdll.dll", "RtlGetVersion");
    CHECK_FALSE((PlatformHasAlpn() || PlatformHasTls13()));
    pair.Connect();
    CHECK(pair.Talk());
    CHECK(pair.client.status.find("WARNING: The ALPN extension is not supported") != std::string::npos);
  }
  SUBCASE("no security library") {
    const platform::HiddenEntryPoint table("secur32.dll", "InitSecurityInterfaceA");
    CHECK(pair.client.engine.Start() == TlsResult::kNoSecurityLibrary);
    CHECK(pair.client.error_text == "The security library could not be loaded");
  }
  SUBCASE("no such package") {
    pair.client.engine.platform_settings.provider = "Nobody's";
    CHECK(pair.client.engine.Start() == TlsResult::kNoCredentials);
    CHECK(pair.client.error_text == "Could not acquire security credentials: error 0x80090305.");
  }
  SUBCASE("a server that leaves at once") {
    // The hello stays in sent and is never delivered; the bytes below stand in for the server's
    // reply.
    REQUIRE(pair.client.engine.Start() == 0);
    CHECK(pair.client.Receive(std::string("\x15\x03\x03\x00\x02\x01\x00", 7)) == TlsResult::kHandshakeFailed);
    CHECK(pair.client.error_text == "Remote host disconnected during SSL negotiation.");
  }
}
