// How a connection ends, and what its owner may do meanwhile.
#include <functional>

#include "pair.h"

using namespace tarn;
using namespace tarn::tls;
using namespace std::string_literals;

namespace {

constexpr int kNotConnected = platform::SocketError::kNotConnected;
constexpr int kWouldBlock = platform::SocketError::kWouldBlock;
constexpr char kPeerLeft[] = "Remote host disconnected during SSL negotiation.";

// Drops the count of bytes taken, for tests that only care about the result.
int Send(Side& side, std::string_view data) {
  size_t sent = 0;
  return side.engine.Send(BytesOf(data), &sent);
}

// An alert that the last record holds, which has to be a plain one.
int PlainAlert(const std::string& sent) {
  // A plain alert record is 7 bytes: type, two of version, two of length, level and description.
  // The type is therefore looked for 7 from the end, and the last byte is the answer: 15 03 01 00
  // 02 02 28 gives 40. Anything else gives -1.
  if (sent.size() < 7 || sent[sent.size() - 7] != TlsContentType::kAlert) return -1;
  return static_cast<uint8_t>(sent.back());
}

}  // namespace

TEST_CASE("what is no record, or none that may come, is refused at once") {
  // Here alert is what the side must send in plain, -1 for none, and code is both the result of
  // Receive and the reported error. Strings with zero bytes inside need the s suffix, or they
  // would end at the first zero. The long record claims 0x4001 bytes, one more than the 16384 that
  // a plain record may hold, and is refused from its header alone. A fatal alert gets no alert
  // back, while a farewell is answered with one of its own and is still an error this early.
  struct {
    const char* what;
    TlsEngine::Role role;
    std::string bytes;
    int alert, code;
    const char* text;
  } cases[] = {
      {"words", TlsEngine::kClient, "HTTP/1.1 400", 10, 276, "Unrecognized SSL packet data received."},
      {"words", TlsEngine::kServer, "GET / HTTP/1.1", 10, 278, "SSL data packet with unknown Content Type"},
      {"SSL 2.0", TlsEngine::kServer, "\x80\x2E\1\3\1", 40, 278, "SSL 3.0 and SSL 2.0 are not supported"},
      {"SSL 2.0's form", TlsEngine::kServer, "\x80\x2E\2\3\1", 10, 278,
       "SSL data packet with unknown Content Type"},
      {"a long record", TlsEngine::kServer, "\x16\3\1\x40\1", 22, 276,
       "Sent fatal alert: RECORD_OVERFLOW (22)"},
      {"nothing in it", TlsEngine::kServer, "\x16\3\1\0\0"s, 10, 276,
       "Sent fatal alert: UNEXPECTED_MESSAGE (10)"},
      {"data", TlsEngine::kServer, "\x17\3\1\0\1x"s, 10, 276, "ApplicationData"},
      {"new keys", TlsEngine::kServer, "\x14\3\1\0\1\1"s, 10, 276, "ChangeCipherSpec"},
      {"half an alert", TlsEngine::kClient, "\x15\3\1\0\1\1"s, 10, 276,
       "Sent fatal alert: UNEXPECTED_MESSAGE (10)"},
      {"a fatal alert", TlsEngine::kClient, "\x15\3\1\0\2\2\x28"s, -1, 286,
       "Received fatal alert: HANDSHAKE_FAILURE"},
      {"a farewell", TlsEngine::kServer, "\x15\3\1\0\2\1\0"s, 0, 276, kPeerLeft},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    Side side(c.role);
    REQUIRE(side.engine.Start() == 0);
    // Start may already have sent something, and PlainAlert should see only the reply.
    side.sent.clear();
    CHECK(side.Receive(c.bytes) == c.code);
    CHECK(PlainAlert(side.sent) == c.alert);
    CHECK(side.error == c.code);
    CHECK(side.error_text == c.text);
  }
}

TEST_CASE("four warnings in a row pass, a fifth doesn't") {
  Side side(TlsEngine::kServer);
  REQUIRE(side.engine.Start() == 0);
  // Level 1, a warning, with description 41. The same engine gets all five, since it is their run
  // that counts.
  const std::string warning = "\x15\3\1\0\2\1\x29"s;
  for (int i = 0; i < 4; ++i) CHECK(side.Receive(warning) == 0);
  CHECK(side.Receive(warning) == 276);
}

TEST_CASE("the first error is the last word") {
  Pair pair;
  pair.Connect();
  REQUIRE(pair.Talk());
  REQUIRE(Send(pair.client, "good") == 0);
  // Each message is taken out on its own, so that one of the three can be damaged without touching
  // its neighbours.
  std::string later = std::exchange(pair.client.sent, {});
  REQUIRE(Send(pair.client, "bad") == 0);
  std::string bad = std::exchange(pair.client.sent, {});
  // The last byte belongs to the authentication tag, so one flipped bit makes the whole record
  // fail to decrypt.
  bad.back() ^= 1;
  REQUIRE(Send(pair.client, "right again") == 0);
  pair.server.received.clear();

  // All three arrive in one call: the first is delivered, the second fails, and the third, though
  // undamaged, must not be read any more.
  const int code = pair.server.Receive(later + bad + pair.client.sent);
  CHECK(code != 0);
  CHECK(pair.server.received == "good");  // what came before it stays delivered
  CHECK(pair.server.error_text == "AEAD decrypt failed.");
  CHECK_FALSE(pair.server.engine.current.write.IsActive());
  // Emptied so that a second report of the error would show. From here each call must repeat the
  // first code, send nothing and deliver nothing.
  pair.server.error_text.clear();
  const size_t sent = pair.server.sent.size();
  CHECK(pair.server.Receive(pair.client.sent) == code);
  CHECK(Send(pair.server, "x") == code);
  CHECK(pair.server.engine.Flush() == code);
  CHECK(pair.server.engine.SendCloseNotify() == code);
  CHECK(pair.server.sent.size() == sent);
  CHECK(pair.server.received == "good");
  CHECK(pair.server.error_text.empty());

  // Emptied to show that the client doesn't answer a fatal alert.
  pair.client.sent.clear();
  CHECK(pair.client.Receive(pair.server.sent) == 286);
  CHECK(pair.client.error_text == "Received fatal alert: BAD_RECORD_MAC");
  CHECK(pair.client.sent.empty());
  CHECK(!pair.client.engine.session.IsUsable(pair.client.now));  // nobody takes up its session
}

TEST_CASE("both sides learn that nothing follows") {
  for (uint32_t version : {TlsProtocolMask::kTls13, TlsProtocolMask::kTls12}) {
    CAPTURE(version);
    Pair pair;
    pair.SetVersion(version);
    pair.Connect();
    REQUIRE(pair.Talk());
    pair.server.received.clear();
    REQUIRE(Send(pair.client, "the end") == 0);
    REQUIRE(pair.client.engine.SendCloseNotify() == 0);
    REQUIRE(pair.client.engine.SendCloseNotify() == 0);  // once
    CHECK(Send(pair.client, "x") == kNotConnected);
    // The client's bytes haven't been handed over yet, so the server can't know.
    CHECK(!pair.server.engine.IsClosedByPeer());

    // The second copy could not be decrypted, as its record numbers are used up; a result of 0
    // shows that nothing after the farewell is read.
    CHECK(pair.server.Receive(pair.client.sent + pair.client.sent) == 0);  // the rest is dropped
    CHECK(pair.server.received == "the end");
    CHECK(pair.server.engine.IsClosedByPeer());
    CHECK(Send(pair.server, "x") == kNotConnected);
    // The server was never told to close here; its farewell went out in answer to the client's,
    // and that ends the client's side as well.
    CHECK(pair.client.Receive(pair.server.sent) == 0);
    CHECK(pair.client.engine.IsClosedByPeer());
    CHECK(pair.client.error == 0);
    CHECK(pair.server.error == 0);
  }
}

TEST_CASE("who leaves during the handshake is told as an error") {
  Pair pair;
  REQUIRE(pair.server.engine.Start() == 0);
  REQUIRE(pair.client.engine.Start() == 0);
  REQUIRE(pair.client.engine.SendCloseNotify() == 0);
  // The farewell comes right behind the client's first message, before any handshake is done, so
  // it counts as an error and not as a normal end.
  CHECK(pair.server.Receive(pair.client.sent) == 276);
  CHECK(pair.server.error_text == kPeerLeft);
}

TEST_CASE("TLS can be stopped on a connection that goes on") {
  Pair pair;
  pair.Connect();
  REQUIRE(pair.Talk());
  pair.client.received.clear();
  // Stays in pair.server.sent for now, so the client stops TLS with protected data still on its
  // way.
  REQUIRE(Send(pair.server, "protected, ") == 0);
  REQUIRE(pair.client.engine.StopTls() == 0);
  CHECK(Send(pair.client, "x") == kNotConnected);
  // The client's plain text may be under way when this comes, which wants an answer.
  constexpr uint8_t kWantsAnswer[] = {1};
  // The message has to leave under the old keys, so the write keys change only after it.
  REQUIRE(pair.server.engine.SendMessageOutsideTranscript(TlsMessageType::kKeyUpdate, kWantsAnswer) == 0);
  REQUIRE(pair.server.engine.UpdateTls13Keys(TlsEngine::kWrite) == 0);
  const std::string last = std::exchange(pair.client.sent, {});
  CHECK(pair.server.Receive(last) == 0);
  // One call holds protected data, the key update, the server's farewell and the first plain text.
  // The client must switch to plain in the middle of the buffer and lose none of it.
  CHECK(pair.client.Receive(pair.server.sent + "then ") == 0);
  CHECK(pair.client.Receive("plain") == 0);
  CHECK(pair.client.received == "protected, then plain");
  // The key update asked for an answer, but a protected record would now land among the client's
  // plain text.
  CHECK(pair.client.sent.empty());
}

TEST_CASE("what the connection doesn't take waits, in its order") {
  for (uint32_t version : {TlsProtocolMask::kTls13, TlsProtocolMask::kTls12})
    for (size_t room : {1, 7, 100, 5000}) {
      CAPTURE(version);
      CAPTURE(room);
      Pair pair;
      pair.SetVersion(version);
      // Gives both sides the same little room again in each turn, flushes and delivers, until
      // neither engine holds anything back. With a room of 1 the output leaves in very small
      // steps.
      const auto carry = [&] {
        do {
          for (Side* side : {&pair.client, &pair.server}) side->room = room;
          REQUIRE(pair.client.engine.Flush() == 0);
          REQUIRE(pair.server.engine.Flush() == 0);
          pair.Pump();
        } while (pair.client.engine.HasOutput() || pair.server.engine.HasOutput());
      };
      // No room at all, so even the first handshake messages have to wait in the engines.
      pair.client.room = pair.server.room = 0;
      pair.Connect();
      carry();
      REQUIRE(pair.client.times_done == 1);
      REQUIRE(pair.server.times_done == 1);

      const std::string data(200'000, 'x');
      pair.client.room = 0;
      size_t sent = 0;
      // kWouldBlock doesn't mean that nothing was taken: sent tells how much the engine accepted
      // and will deliver later. The caller must offer only the rest again.
      CHECK(pair.client.engine.Send(BytesOf(data), &sent) == kWouldBlock);
      CHECK(sent > 0);
      size_t more = 0;
      CHECK(pair.client.engine.Send(BytesOf(data), &more) == kWouldBlock);  // the first part still waits
      CHECK(more == 0);
      // Accepted although data still waits. It has to queue behind that data, or the server would
      // see the end before all of the sent bytes.
      REQUIRE(pair.client.engine.SendCloseNotify() == 0);
      carry();
      CHECK(pair.server.received.size() == sent);
      CHECK(pair.server.engine.IsClosedByPeer());
    }
}

TEST_CASE("a connection that breaks while it sends is over") {
  struct Broken : Side {
    using Side::Side;
    // The connection's own error code must come back from Start unchanged, and again from a later
    // Flush.
    int SendTlsBytes(ByteView, size_t*) override { return 10054; }
  } client(TlsEngine::kClient);
  CHECK(client.engine.Start() == 10054);
  CHECK(client.engine.Flush() == 10054);
}

namespace {

// Does something inside one of its events, counted from 0.
struct Busy : Side {
  using Side::Side;
  int countdown = -1;
  std::function<void()> act;

  void Count() {
    // Counts down before it acts, so events raised inside act find a negative number and don't
    // start it again. With 2 at first, the third event acts and leaves -1; a start of -1 never
    // acts.
    if (countdown-- == 0) act();
  }
  // Side notes the event first, so act already finds it in status or received.
  void OnTlsStatus(const char* text) override { Side::OnTlsStatus(text), Count(); }
  void OnTlsPlaintext(ByteView data) override { Side::OnTlsPlaintext(data), Count(); }
  void OnTlsHandshakeDone() override { Side::OnTlsHandshakeDone(), Count(); }
  void OnTlsPeerCertificate(pki::CertificateOwnerBase& peer, const char* text, bool* accept) override {
    Side::OnTlsPeerCertificate(peer, text, accept), Count();
  }
};

}  // namespace

TEST_CASE("inside any event the owner may close, send, receive, or give the connection up") {
  // Each action is tried inside the first event, then the second, and so on, with a fresh pair
  // each time. The loop ends at the first number that no event reached, so it needs no fixed count
  // of events.
  for (int action = 0; action < 4; ++action) {
    bool has_acted = true;
    for (int event = 0; has_acted; ++event) {
      CAPTURE(action);
      CAPTURE(event);
      Pair pair;
      Busy client(TlsEngine::kClient);
      TakeOver(client.engine, pair.client.engine);
      client.countdown = event;
      std::string seen;
      client.act = [&] {
        size_t sent;
        if (action == 0) client.engine.Abandon();
        if (action == 1) CHECK(client.engine.SendCloseNotify() == 0);
        if (action == 2) (void)client.engine.Send(BytesOf("x"), &sent);
        // The waiting bytes are taken out before Receive is entered again, so no nested event can
        // deliver them twice.
        if (action == 3) CHECK(client.Receive(std::exchange(pair.server.sent, {})) == 0);
        // Taken after the action, so it includes whatever the action itself caused.
        seen = client.status + client.received;
      };
      REQUIRE(pair.server.engine.Start() == 0);
      (void)client.engine.Start();
      for (int i = 0; i < 10; ++i) {
        (void)pair.server.Receive(std::exchange(client.sent, {}));
        (void)client.Receive(std::exchange(pair.server.sent, {}));
        // Sent halfway, once the server has finished its handshake, which leaves rounds on both
        // sides for late messages.
        if (i == 5 && pair.server.times_done == 1) (void)Send(pair.server, "data");
      }
      // A countdown still at 0 or above means that fewer events came than this number.
      has_acted = client.countdown < 0;
      if (!has_acted) continue;
      if (action == 0) CHECK(client.status + client.received == seen);  // not a word more
      // Sending or receiving inside an event must not disturb the session, so the data arrives
      // exactly once. After a close this isn't asked, since the data may come or not.
      if (action > 1) CHECK(client.received == "data");
    }
  }
}
