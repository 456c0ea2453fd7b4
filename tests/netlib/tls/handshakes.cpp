/*
 * Drives a TLS client and a TLS server against each other inside the test, mostly through Pair. A
 * case changes the settings of either engine first, since Connect runs the handshake with what it
 * finds there, and then judges the outcome by Talk, the error texts and the state left in the
 * engines. Cases about resumption hand the state of a finished pair to a fresh one and see whether
 * the client was shown a certificate again. A few go below that level and feed records or messages
 * to one engine by hand.
 */
#include <filesystem>
#include <fstream>

#include "netlib/asn1/der_writer.h"
#include "netlib/crypto/fips_mode.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/base/wire.h"
#include "netlib/tls/handshake/messages.h"
#include "pair.h"
#include "platform/clock/times.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

using Kind = TlsKeyExchangeKind;

}  // namespace

TEST_CASE("every suite runs in every version that has it") {
  for (uint16_t id : TlsSupportedSuiteList()) {
    const TlsCipherSuite& suite = *TlsFindSuite(id);
    if (suite.IsExport() || suite.key_exchange == Kind::kDhDss || suite.key_exchange == Kind::kDhRsa)
      continue;
    for (const auto& row : kVersions) {
      // A suite is tried only with versions that define it; those for TLS 1.2 alone skip the older
      // rows and TLS 1.3.
      if (!suite.Serves(row.version)) continue;
      Pair pair(KeyFor(suite.key_exchange));
      pair.SetSuites(suite.name);
      // Only the server is held to one version. The client keeps its own range, so the version
      // check after Connect shows that it went along with the server's choice.
      pair.server.engine.settings.enabled_protocols = row.mask;
      pair.Connect();
      // Put together before the check, so that a failure names the suite, the version and what
      // both sides said.
      const std::string what = std::string(suite.name) + " " + TlsVersionName(row.version) + ": " +
                               pair.client.error_text + " / " + pair.server.error_text;
      CHECK_MESSAGE(pair.Talk(), what);
      CHECK(pair.client.engine.current.version == row.version);
    }
  }
}

TEST_CASE("TLS 1.3 takes every kind of key that it has a signature for") {
  for (const char* algorithm : {"RSA", "ECDSA_P256", "ECDSA_P384", "ECDSA_P521", "ED25519", "ED448"}) {
    CAPTURE(algorithm);
    Pair pair(algorithm);
    pair.Connect();
    CAPTURE(pair.client.error_text);
    CHECK(pair.Talk());
    // No version was asked for, so this also shows that two engines with their default settings
    // meet at TLS 1.3.
    CHECK(pair.client.engine.negotiated.version == "TLS1.3");
  }
}

TEST_CASE("a client proves its certificate in every version") {
  for (const auto& row : kVersions)
    for (const char* algorithm : {"RSA", "DSA", "ECDSA_P256", "ED25519"}) {
      CAPTURE(row.version);
      CAPTURE(algorithm);
      Pair pair("RSA");
      pair.server.engine.settings.enabled_protocols = row.mask;
      pair.server.engine.settings.authenticate_clients = true;
      pair.client.engine.settings.own_certificate = Identity(algorithm);
      pair.Connect();
      CAPTURE(pair.client.error_text);
      CAPTURE(pair.server.error_text);
      // TLS 1.2 asks for RSA and DSA, TLS 1.3 knows no DSA.
      const std::string_view name = algorithm;
      // Whether a certificate fits depends on the version as much as on its key: ECDSA_P256 passes
      // in TLS 1.1 and 1.3 but not in 1.2, and DSA passes up to 1.2 but not in 1.3.
      const bool fits = row.version == TlsVersion::kTls13   ? name != "DSA"
                        : row.version == TlsVersion::kTls12 ? name == "RSA" || name == "DSA"
                                                            : name != "ED25519";
      CHECK(pair.Talk() == fits);
      // The count is compared with a bool: exactly one certificate where it fits, none where it
      // doesn't.
      CHECK(pair.server.certificates_seen == fits);
      // A client whose certificate doesn't fit sends an empty list instead of the wrong
      // certificate, which is why the server complains of a missing one and not of a bad one.
      if (!fits)
        CHECK(pair.server.error_text ==
              "Client did not send any certificates and SSLAuthenticateClients is true");
    }
}

TEST_CASE("a key without a certificate proves nobody") {
  const auto key_alone = std::make_shared<pki::CertificateOwnerBase>();
  // The entry is made from a bare key, so there is something to sign with but no chain to show.
  key_alone->list.entries.emplace_back(NewKey("ECDSA_P256"));
  key_alone->list.current = 0;
  Pair pair;
  // doctest runs the whole case anew for each subcase, so each one starts with a fresh Pair and
  // only one side has the bare key.
  SUBCASE("a client's") {
    pair.server.engine.settings.authenticate_clients = true;
    pair.client.engine.settings.own_certificate = key_alone;
  }
  SUBCASE("a server's") {
    pair.server.engine.settings.own_certificate = key_alone;
  }
  pair.Connect();
  CHECK_FALSE(pair.Talk());
  // The server is the side with an error both times: it either gets no certificate from the client
  // or has none to present itself.
  CHECK(pair.server.error != 0);
}

TEST_CASE("a server asks for a share of another group, once") {
  Pair pair;
  // The only share that the client sends is for x25519, which the server's list lacks, so the
  // handshake can't go on without a second hello.
  pair.client.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
  pair.server.engine.settings.tls13_supported_groups = "ffdhe_2048,ecdhe_secp384r1";
  pair.Connect();
  CAPTURE(pair.client.error_text);
  CHECK(pair.Talk());
  CHECK(pair.client.engine.negotiated.key_exchange == "ecdhe_secp384r1");  // the client's order
  CHECK(pair.server.status.find("HelloRetryRequest message sent") != std::string::npos);
}

namespace {

// A second connection of the same two, which may resume.
void Reconnect(Pair& next, const Pair& last) {
  // The state has to be in place before Connect, because the first hello already offers the
  // session. Cases that must change something between the two steps call TakeOver and Connect
  // themselves.
  TakeOver(next.client.engine, last.client.engine);
  TakeOver(next.server.engine, last.server.engine);
  next.Connect();
}

// In a resumed handshake the server sends no certificate. A connection that broke off early would
// have seen none either, so the handshake must also have been completed, once.
bool WasResumed(const Pair& pair) {
  return pair.client.certificates_seen == 0 && pair.client.times_done == 1;
}

}  // namespace

TEST_CASE("sessions are resumed by id and by ticket, in the version that made them") {
  for (const auto& row : kVersions)
    for (bool retries : {false, true}) {
      CAPTURE(row.version);
      // The third connection resumes from what the second one left, which shows that a resumed
      // connection leaves a session as good as that of a full handshake.
      Pair first, second, third;
      first.server.engine.settings.enabled_protocols = row.mask;
      first.server.engine.session_cache = std::make_shared<SessionCache>();
      // Leaves the server a single group, to make TLS 1.3 go through a second hello. The setting
      // passes on with the engine's state, so the resumed connections meet it as well.
      if (retries) first.server.engine.settings.tls13_supported_groups = "ecdhe_secp521r1";
      first.Connect();
      CHECK(first.Talk());
      Reconnect(second, first);
      CAPTURE(second.client.error_text);
      CHECK(second.Talk());
      CHECK(WasResumed(second));
      // No certificate came over the wire this time, so the client must have it from the session.
      CHECK(second.client.engine.current.peer_certificate != nullptr);
      Reconnect(third, second);
      CHECK(third.Talk());
      CHECK(WasResumed(third));
    }
}

TEST_CASE("whoever changes what a certificate was judged by, or the version or suite, gets a new check") {
  struct {
    const char* what;
    // Runs on the second pair after the session was taken over, so that the session and the new
    // settings disagree. The lambdas capture nothing, which lets them turn into plain function
    // pointers.
    void (*change)(Pair&);
    bool is_resumed;
  } cases[] = {
      {"nothing", [](Pair&) {}, true},
      {"host", [](Pair& pair) { pair.client.engine.settings.server_name = "Server.example"; }, false},
      {"revocation", [](Pair& pair) { pair.client.engine.settings.check_crl = 1; }, false},
      {"own certificate",
       [](Pair& pair) { pair.client.engine.settings.own_certificate = Identity("ECDSA_P256"); }, false},
      {"reuse", [](Pair& pair) { pair.client.engine.settings.reuse_session = false; }, false},
      {"server's reuse", [](Pair& pair) { pair.server.engine.session_cache = nullptr; }, false},
      {"version", [](Pair& pair) { pair.client.engine.settings.enabled_protocols = TlsProtocolMask::kTls11; },
       false},
      {"suite", [](Pair& pair) { pair.SetSuites("TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256"); }, false},
      {"master secret", [](Pair& pair) { pair.server.engine.settings.use_extended_master_secret = false; },
       false},
      {"client certificates",
       [](Pair& pair) {
         pair.server.engine.settings.authenticate_clients = true;
         pair.client.engine.settings.own_certificate = Identity("RSA");
       },
       false},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    Pair first, second;
    // The first connection settles on TLS 1.2. TLS 1.1 has to be allowed too, or the row that
    // holds the client to it would fail to connect instead of getting a full handshake.
    first.server.engine.settings.enabled_protocols = TlsProtocolMask::kTls12 | TlsProtocolMask::kTls11;
    first.server.engine.session_cache = std::make_shared<SessionCache>();
    first.Connect();
    TakeOver(second.client.engine, first.client.engine);
    TakeOver(second.server.engine, first.server.engine);
    c.change(second);
    second.Connect();
    CAPTURE(second.client.error_text);
    // Holds for each row: a session that no longer fits costs a full handshake, never the
    // connection.
    CHECK(second.Talk());
    CHECK(WasResumed(second) == c.is_resumed);
  }
}

TEST_CASE("changed files of trusted issuers end what was judged by them") {
  const platform::TempFolder machine;
  std::filesystem::create_directories(machine.Host("etc/ssl/certs"));
  std::filesystem::last_write_time(machine.Host("etc/ssl/certs"), {});  // so that the next one is another
  const auto write = [&](const char* name, std::string_view text) {
    std::ofstream(machine.Host(name)) << text;
  };
  write("ca.pem", IssuerText());
  Pair first, second, third, fourth;
  first.client.engine.settings.ca_certificates = machine.Host("ca.pem");
  first.Connect();
  CHECK(first.Talk());
  // Nothing has changed yet, so this one must resume; otherwise the refusal further down would
  // prove nothing.
  Reconnect(second, first);
  CHECK(WasResumed(second));
  // An empty file adds no issuer and takes none away, but it changes the folder's time. That alone
  // ends the session, while ca.pem still lets the full handshake of the third connection succeed.
  write("etc/ssl/certs/other.pem", "");
  // A ticket that comes later is still for what was judged before.
  third.server.on_status = [&](std::string_view text) {
    // By now the client has judged the certificate with the old ca.pem. If it marked the ticket
    // with the state of the files at the ticket's arrival, the emptied file would look unchanged
    // next time and the fourth connection would resume.
    if (text == "NewSessionTicket message sent") write("ca.pem", "");
  };
  Reconnect(third, second);
  CHECK(third.Talk());
  CHECK(!WasResumed(third));
  Reconnect(fourth, third);
  // Without a resumption the certificate is judged again, this time with no issuer in ca.pem, and
  // is refused.
  CHECK(fourth.client.error == TlsResult::kCertificateRefused);
}

TEST_CASE("a session ends with the server's certificate, and isn't taken up where revocation counts") {
  platform::ManualClock clock(platform::GetSystemTimeAsFileTime());
  for (int check_crl : {0, 1}) {
    CAPTURE(check_crl);
    Pair first, second;
    first.client.engine.settings.check_crl = check_crl;
    first.Connect();
    Reconnect(second, first);
    CHECK(second.Talk());
    // With revocation checks on, the session is left aside even though nothing else differs; the
    // connection itself still works.
    CHECK(WasResumed(second) == (check_crl == 0));
  }
  Pair first, second;
  first.Connect();
  // 101 days are 8,726,400,000 milliseconds, more than 32 bits can hold, so the product is made in
  // 64 bits.
  clock.Advance(uint64_t{101} * 86'400'000);
  Reconnect(second, first);
  // Had the session been resumed, no certificate would have been looked at; the refusal shows that
  // the expired one was judged again.
  CHECK(second.client.error == TlsResult::kCertificateRefused);
}

TEST_CASE("a session with which a server has refused a client isn't offered to it again") {
  Pair first;
  first.Connect();
  Side client(TlsEngine::kClient);
  TakeOver(client.engine, first.client.engine);
  REQUIRE(client.engine.Start() == 0);
  // Makes sure that the hello did offer the session. Without this the empty ticket at the end
  // could simply mean that there never was one.
  REQUIRE(client.engine.offer.session);
  // The server's refusal, written out as a whole record. The length is given because the text
  // contains a zero byte, at which it would otherwise end after three bytes.
  CHECK(client.Receive(std::string("\x15\3\3\0\2\2\x28", 7)) == TlsResult::kVerificationFailed);
  CHECK(client.engine.session.ticket.IsEmpty());
}

TEST_CASE("a ticket counts for a week, with its own hash") {
  struct {
    int64_t days;
    const char* suites;
    bool retries;
    bool is_resumed;
  } cases[] = {{6, "*", false, true},
               {8, "*", false, false},
               {0, "TLS_CHACHA20_POLY1305_SHA256", false, false},
               {0, "TLS_CHACHA20_POLY1305_SHA256", true, false},
               {0, "TLS_AES_256_GCM_SHA384", true, true}};
  for (auto& c : cases) {
    CAPTURE(c.days);
    Pair first, second;
    first.Connect();
    TakeOver(second.client.engine, first.client.engine);
    // With 100 days on the client's side the session is still offered after 8, so it is the server
    // that turns the ticket down.
    second.client.engine.session.lifetime = 100 * 86400;  // the client would go on for longer
    // Both clocks move together, so the two sides agree on the age of the ticket.
    second.client.now += c.days * 86'400'000, second.server.now = second.client.now;
    // In TLS 1.3 a ticket is bound to the hash of the suite it came from. The rows show that the
    // first connection used SHA-384: a server left with a SHA-256 suite can't resume it, one with
    // TLS_AES_256_GCM_SHA384 can.
    second.server.engine.settings.enabled_cipher_suites = c.suites;
    if (c.retries) second.server.engine.settings.tls13_supported_groups = "ecdhe_secp521r1";
    second.Connect();
    CHECK(second.Talk());
    CHECK(WasResumed(second) == c.is_resumed);
    // A second hello has nothing that the first one hadn't.
    if (c.retries) CHECK(!Contains(second.server.engine.offer.extensions, TlsExtensionType::kSessionTicket));
  }
}

TEST_CASE("however often a session is renewed, the server's certificate is looked at once a week") {
  for (uint32_t version : {TlsProtocolMask::kTls12, TlsProtocolMask::kTls13}) {
    CAPTURE(version);
    auto last = std::make_unique<Pair>();
    last->SetVersion(version);
    last->server.engine.session_cache = std::make_shared<SessionCache>();
    last->Connect();
    for (int day = 1; day <= 15; ++day) {
      CAPTURE(day);
      auto next = std::make_unique<Pair>();
      // The sides of a pair have their own time, so each new pair is set one day after the last
      // one before it connects.
      next->client.now = next->server.now = last->client.now + 86'400'000;
      Reconnect(*next, *last);
      CHECK(next->Talk());
      // Days 7 and 14 bring a full handshake. Each session is only a day old when it is used, so
      // the week must be counted from the last look at the certificate; if a renewal started it
      // afresh, day 7 would resume too.
      CHECK(WasResumed(*next) == (day % 7 != 0));
      last = std::move(next);
    }
  }
}

TEST_CASE("a ticket of TLS 1.2 for which the server names no time counts for a day") {
  Pair pair;
  pair.SetVersion(TlsProtocolMask::kTls12);
  pair.Connect();
  TlsEngine& client = pair.client.engine;
  WireWriter body;
  // The lifetime comes first, in four bytes; zero means that the server names none.
  body.Number(0, 4);
  body.List(2, BytesOf("ticket"));
  REQUIRE(OnNewSessionTicket(client, {TlsMessageType::kNewSessionTicket, {}, body.View(), true}) == 0);
  // The handshake is over and its state has moved to current. It goes back to pending, so that
  // TlsRememberSession finds it as it would during a handshake.
  client.pending = std::move(client.current);
  TlsRememberSession(client);
  CHECK(client.session.ticket == "ticket");
  // The end is exclusive: one second before the full day the session still counts, at 86,400,000
  // milliseconds it doesn't.
  CHECK(client.session.IsUsable(pair.client.now + 86'399'000));
  CHECK(!client.session.IsUsable(pair.client.now + 86'400'000));
}

TEST_CASE("a ticket that was changed anywhere leads to a full handshake") {
  Pair first;
  first.Connect();
  const String ticket = first.client.engine.session.ticket;
  const auto try_with = [&](const String& changed) {
    Pair pair;
    TakeOver(pair.client.engine, first.client.engine);
    pair.client.engine.session.ticket = changed;
    pair.Connect();
    // A ticket that the server can't use must not break the connection, only lead to a full
    // handshake.
    CHECK(pair.Talk());
    return WasResumed(pair);
  };
  // The untouched ticket has to resume first, or the failures below would say nothing about the
  // changes.
  CHECK(try_with(ticket));
  for (int at : {0, 16, 32, 33, 40, ticket.Length() - 1}) {
    CAPTURE(at);
    String changed = ticket;
    // One flipped bit is enough, at the start, at the end or between.
    changed.Bytes()[at] ^= 1;
    CHECK(!try_with(changed));
  }
  String shorter = ticket, longer = ticket;
  REQUIRE(shorter.SetLength(20) == 0);
  REQUIRE(longer.Append("x") == 0);
  CHECK(!try_with(shorter));
  CHECK(!try_with(longer));
}

TEST_CASE("keys are updated on either side's wish, and one answer is enough for many") {
  Pair pair;
  pair.Connect();
  for (Side* side : {&pair.client, &pair.server}) {
    const uint8_t kWantsAnswer[] = {1};
    for (int i = 0; i < 3; ++i) {
      // The message still goes out under the old key and the next record under the new one, so the
      // key must change after each message and not once after all three.
      REQUIRE(side->engine.SendMessageOutsideTranscript(TlsMessageType::kKeyUpdate, kWantsAnswer) == 0);
      REQUIRE(side->engine.UpdateTls13Keys(TlsEngine::kWrite) == 0);
    }
    REQUIRE(side->engine.Flush() == 0);
    Side& other = side == &pair.client ? pair.server : pair.client;
    // Handed over directly instead of by Pump, so that the answer stays in the other side's sent
    // and can be measured. The exchange empties this side's buffer, so the records aren't
    // delivered twice.
    REQUIRE(other.Receive(std::exchange(side->sent, {})) == 0);
    // Record header, message header, the one byte of the update, the inner content type and the
    // tag: 27 bytes, so one answer. Three answers would take 81.
    CHECK(other.sent.size() == 5 + 4 + 1 + 1 + 16);
    CHECK(pair.Talk());
  }
}

TEST_CASE("a key that has protected enough is replaced, by TLS 1.3 alone") {
  for (const TestVersion& row : {kVersions[3], kVersions[4]}) {
    const bool is_new = row.version == TlsVersion::kTls13;
    CAPTURE(row.version);
    Pair pair;
    pair.SetVersion(row.mask);
    pair.Connect();
    pair.server.engine.most_records_with_key = 100;
    const TlsSecret before = pair.server.engine.current.application_traffic.server;
    const std::string data(1'000'000, 'x');
    size_t sent = 0;
    // A record holds at most 16,384 bytes of data, so the three million bytes need at least 184
    // records, well past the limit of 100.
    for (int i = 0; i < 3; ++i) REQUIRE(pair.server.engine.Send(BytesOf(data), &sent) == 0);
    pair.Pump();
    CHECK(pair.client.received.size() == 3 * data.size());
    // After a change of key the count starts again and stays low. TLS 1.2 can't change keys this
    // way, so its count passes 104 and its secret stays as it was.
    CHECK((pair.server.engine.current.write.CountRecords() < 104) == is_new);
    CHECK(std::ranges::equal(ByteView(before),
                             ByteView(pair.server.engine.current.application_traffic.server)) == !is_new);
    CHECK(pair.Talk());
  }
}

TEST_CASE("a client names protocols, and a server renegotiates") {
  for (bool allows : {true, false}) {
    CAPTURE(allows);
    Pair pair;
    pair.SetVersion(TlsProtocolMask::kTls12);
    pair.client.engine.settings.allow_renegotiation = allows;
    pair.Connect();
    CHECK(pair.Talk());
    for (int i = 0; i < 2; ++i) {
      // A HelloRequest is no part of the handshake's hash, hence the way around the transcript. A
      // client that doesn't allow renegotiation goes on with the connection it has.
      REQUIRE(pair.server.engine.SendMessageOutsideTranscript(TlsMessageType::kHelloRequest, {}) == 0);
      REQUIRE(pair.server.engine.Flush() == 0);
      pair.Pump();
      CAPTURE(pair.client.error_text);
      CAPTURE(pair.server.error_text);
      CHECK(pair.Talk());
      CHECK((pair.client.status.find("Rehandshake done") != std::string::npos) == allows);
    }
  }
}

namespace {

// In the message that came last.
int CountCertificates(const TlsEngine& engine) {
  // Walks over all messages, each a type byte and a body with a three-byte length. The body is
  // taken in the loop's last clause, after the type, so the final message is the one that remains.
  ByteView body;
  for (WireReader messages(engine.transcript); !messages.IsAtEnd(); body = messages.List(3))
    messages.Number(1);
  WireReader reader(body);
  // TLS 1.3 puts a request context ahead of the list, and extensions behind each certificate;
  // older versions have neither.
  if (engine.progress.is_tls13) reader.List(1);
  int count = 0;
  for (WireReader list(reader.List(3)); !list.IsAtEnd(); ++count) {
    list.List(3);
    if (engine.progress.is_tls13) list.List(2);
  }
  return count;
}

}  // namespace

TEST_CASE(
    "a server sends its issuers as far as it knows them, but not the last one, and however long they are") {
  // In the row without a root the server can't look the root up but still has Between from its own
  // chain, so two are sent. Where Between is missing too, the client can't reach its root, and
  // only accepts_all lets the handshake finish.
  struct {
    const char* what;
    bool has_between, knows_root;
    int filler;  // bytes in the server's own certificate
    int sent;
    bool is_trusted;
  } cases[] = {{"all", true, true, 0, 2, true},
               {"no root", true, false, 0, 2, true},
               {"alone", false, false, 0, 1, false},
               {"40 KB", true, true, 40000, 2, true}};
  for (const TestVersion& row : {kVersions[1], kVersions[4]})
    for (auto& c : cases) {
      CAPTURE(c.what);
      const pubkey::KeyContainer between_key = NewKey("ECDSA_P256");
      const Issuer root{"CN=Issuer", IssuerKey()}, between{"CN=Between", between_key};
      pki::KeyWithChain item;
      item.key = NewKey("ECDSA_P256");
      std::vector<pki::X509Extension> extensions;
      // 40,000 bytes don't fit in one record, so the message has to be split and put together
      // again.
      if (c.filler != 0) {
        pki::DerWriter value;
        value.AppendTlv(BytesOf(std::string(static_cast<size_t>(c.filler), 'x')), pki::DerTag::kOctetString);
        extensions.push_back({String("1.2.3.4"), false, {}});
        REQUIRE(value.AssignTo(extensions[0].value) == 0);
      }
      // The server's own certificate comes first, then the one that issued it.
      item.chain.push_back(NewCertificate(item.key, "CN=server.example", false, &between, extensions));
      if (c.has_between) item.chain.push_back(NewCertificate(between_key, "CN=Between", true, &root));
      Pair pair;
      pair.server.engine.settings.enabled_protocols = row.mask;
      if (!c.knows_root) pair.server.engine.settings.ca_certificates.clear();
      const auto holder = std::make_shared<pki::CertificateOwnerBase>();
      holder->list.entries.emplace_back(std::move(item));
      holder->list.current = 0;
      pair.server.engine.settings.own_certificate = holder;
      pair.client.accepts_all = !c.is_trusted;
      int sent = 0;
      // Counted at this moment because the Certificate message is then the last in the transcript;
      // later messages would take its place.
      pair.client.on_status = [&](std::string_view text) {
        if (text == "Certificate message received") sent = CountCertificates(pair.client.engine);
      };
      pair.Connect();
      CAPTURE(pair.client.error_text);
      CHECK(pair.Talk());
      CHECK(sent == c.sent);
    }
}

TEST_CASE("with UseFIPSCompliantAPI TLS 1.2 and 1.3 run, while older versions have no hash") {
  for (const char* algorithm : {"RSA", "ECDSA_P256"})
    for (const TestVersion& row : kVersions) {
      CAPTURE(algorithm);
      CAPTURE(row.version);
      Pair pair(algorithm);
      // Starts after the Pair is built and ends before the Pair does, as locals go in reverse
      // order, so each round of the loop has a FipsMode of its own.
      const FipsMode fips;
      pair.server.engine.settings.enabled_protocols = row.mask;
      pair.Connect();
      // The handshakes before TLS 1.2 rest on MD5 together with SHA-1, and FIPS has no MD5.
      CHECK(pair.Talk() == (row.version >= TlsVersion::kTls12));
    }
}
