/*
 * Replays recorded TLS 1.3 connections and compares every derived value and protected record with
 * the recording. The test reads a text file line by line and hands secrets, messages and records
 * to a Replay, which keeps the transcript and moves from handshake to application keys as messages
 * pass. The order of the lines matters: a secret must come before the record whose keys depend on
 * it, and an expected value after the message that completes it.
 */
#include <doctest/doctest.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/hex.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/tls/keys/key_schedule.h"
#include "netlib/tls/keys/prf.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

constexpr int kHmac = crypto::AlgorithmId::kHmacSha256;

String BytesOfHex(const std::string& hex) {
  String bytes;
  REQUIRE(BytesAppendFromHex(bytes, hex.c_str()) == 0);
  return bytes;
}

// Follows a connection from its records alone, as a key log lets one do, and writes every record again.
class Replay {
 public:
  Replay() {
    state_.version = TlsVersion::kTls13;
    // The suite is fixed rather than read from the server's hello, and the 32-byte hash below
    // relies on it.
    state_.suite = TlsFindSuite(0x1301);
  }

  String shared_secret, pre_shared_key;
  TlsConnectionState& State() { return state_; }

  void Record(bool is_client, const String& record) {
    const ByteView bytes = record;
    if (bytes[0] == TlsContentType::kChangeCipherSpec) return;
    if (bytes[0] == TlsContentType::kHandshake)
      return OnMessages(is_client, bytes.subspan(TlsRecordForm::kHeader));
    String room, again;
    const TlsOpenedRecord opened = Side(is_client).read.Open(record, room);
    REQUIRE(opened.alert == TlsAlert::kNone);
    // Must come before the messages are looked at: a Finished switches this side to new keys,
    // while its own record still belongs to the old ones.
    REQUIRE(Side(is_client).write.Protect(opened.type, opened.content, again) == 0);
    CHECK(HexText(again) == HexText(record));
    if (opened.type == TlsContentType::kHandshake) OnMessages(is_client, opened.content);
  }

  void OnMessages(bool is_client, ByteView messages) {
    while (!messages.empty()) {
      // A header of 14 00 00 20 gives 4 + 32 = 36 bytes. The record must hold whole messages; none
      // is carried over to the next.
      const size_t length = 4 + (LoadBig<uint32_t>(messages.data()) & 0xFFFFFF);
      OnMessage(is_client, messages.first(length));
      messages = messages.subspan(length);
    }
  }

 private:
  // Two states for one direction, since opening and protecting each count their own records.
  struct Keys {
    TlsDirectionState read, write;
  };
  Keys& Side(bool is_client) { return sides_[is_client ? 1 : 0]; }

  void Use(bool is_client, const TlsSecretPair& secrets) {
    TlsRecordKeys keys;
    REQUIRE(TlsTrafficKeys(*state_.suite, is_client ? secrets.client : secrets.server, &keys) == 0);
    Keys& side = Side(is_client);
    REQUIRE(side.read.SetKeys(*state_.suite, state_.version, keys, TlsDirectionState::kOpen) == 0);
    REQUIRE(side.write.SetKeys(*state_.suite, state_.version, keys, TlsDirectionState::kProtect) == 0);
  }

  void OnMessage(bool is_client, ByteView message) {
    const int type = message[0];
    if (type == TlsMessageType::kNewSessionTicket) return;
    // Checked before it is appended, because its value covers the messages up to but not including
    // itself.
    if (type == TlsMessageType::kFinished) CheckFinished(is_client, message.subspan(4));
    // A retry request has the type of a server's hello and is told apart by its random. The first
    // hello has to be replaced by its hash before the request is appended.
    if (type == TlsMessageType::kServerHello && IsRetry(message)) HashFirstHello();
    REQUIRE(transcript_.AppendBytes(message) == 0);
    if (type == TlsMessageType::kServerHello && !IsRetry(message)) {
      REQUIRE(TlsDeriveHandshakeSecrets(state_, pre_shared_key, shared_secret, transcript_) == 0);
      // From here both sides protect their handshake messages, so both get keys.
      for (bool side : {false, true}) Use(side, state_.handshake_traffic);
    }
    // The server's Finished completes the transcript for the application secrets, the client's the
    // one for resumption. Each side changes keys at its own Finished, so the client uses secrets
    // derived earlier.
    if (type != TlsMessageType::kFinished) return;
    if (is_client)
      REQUIRE(TlsDeriveResumptionSecret(state_, transcript_) == 0);
    else
      REQUIRE(TlsDeriveApplicationSecrets(state_, transcript_) == 0);
    Use(is_client, state_.application_traffic);
  }

  void CheckFinished(bool is_client, ByteView contents) {
    String hash, expected;
    const TlsSecretPair& secrets = state_.handshake_traffic;
    REQUIRE(TlsHashWithPrfHash(state_, transcript_, hash) == 0);
    REQUIRE(Tls13VerifyData(*state_.suite, is_client ? secrets.client : secrets.server, hash, expected) == 0);
    CHECK(HexText(contents) == HexText(expected));
  }

  static bool IsRetry(ByteView server_hello) {
    // Four bytes of message header and two of version come before the random.
    return HexText(server_hello.subspan(6, 4)) == "cf21ad74";  // the random's first bytes
  }
  void HashFirstHello() {
    String hash;
    REQUIRE(TlsHashWithPrfHash(state_, transcript_, hash) == 0);
    constexpr uint8_t kMessageHash[] = {TlsMessageType::kMessageHash, 0, 0, 32};
    // The hash is taken first, as this overwrites the messages it is made from.
    REQUIRE(transcript_.Assign(ByteView(kMessageHash)) == 0);
    REQUIRE(transcript_.AppendBytes(hash) == 0);
  }

  TlsConnectionState state_;
  String transcript_;
  Keys sides_[2];
};

}  // namespace

TEST_CASE("the published traces of TLS 1.3 can be read and written byte for byte") {
  // The variable must be set. If the file can't be opened, no line is read and the count at the
  // end fails.
  std::ifstream file(std::string(std::getenv("TARN_SOURCE_DIR")) + "/tests/netlib/tls/rfc8448.txt");
  std::unique_ptr<Replay> replay;
  int records = 0;
  std::string section;
  CAPTURE(section);
  for (std::string line; std::getline(file, line);) {
    std::istringstream words(line);
    std::string kind, hex, more;
    words >> kind >> hex >> more;
    // An empty line passes this and then matches no kind.
    if (kind[0] == '#') continue;
    if (kind == "section") {
      // Keys and transcript start anew, so a section line has to come before all others that use
      // them.
      replay = std::make_unique<Replay>();
      section = line;
      continue;
    }
    const String bytes = BytesOfHex(hex);
    if (kind == "dh") replay->shared_secret = bytes;
    if (kind == "psk") replay->pre_shared_key = bytes;
    // Goes into the transcript without a record, as no keys for early data are set here.
    if (kind == "eoed") replay->OnMessages(true, bytes);
    if (kind == "exp") CHECK(HexText(replay->State().exporter_secret) == hex);
    if (kind == "res") CHECK(HexText(replay->State().resumption_secret) == hex);
    if (kind == "binder") {
      String binder;
      REQUIRE(TlsPskBinder(kHmac, replay->pre_shared_key, bytes, binder) == 0);
      CHECK(HexText(binder) == more);
    }
    if (kind == "c" || kind == "s") {
      replay->Record(kind == "c", bytes);
      ++records;
    }
  }
  // Guards against a recording that is cut short, which would otherwise pass with fewer checks.
  CHECK(records == 39);

  // The key in the second trace is that of the ticket in the first.
  String key;
  constexpr uint8_t kNonce[] = {0, 0};
  REQUIRE(TlsResumptionKey(kHmac,
                           BytesOfHex("7df235f2031d2a051287d02b0241b0bfdaf86cc856231f2d5aba46c434ec196c"),
                           kNonce, key) == 0);
  CHECK(HexText(key) == "4ecd0eb6ec3b4d87f5d6028f922ca4c5851a277fd41311c9e62d2c9492e1c4f3");
}
