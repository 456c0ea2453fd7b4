/*
 * Protects records with one TlsDirectionState and opens them with another that has the same keys,
 * for suites from SSL 3.0 to TLS 1.3. Both ends of a Way move on with each record, so records have
 * to be opened in the order they were written. The keys are fixed bytes, so a record from one new
 * Way can be opened by another new one, and the tests use that wherever a reader must start
 * afresh.
 */
#include <doctest/doctest.h>

#include <vector>

#include "netlib/base/text/hex.h"
#include "netlib/crypto/fips_mode.h"
#include "netlib/tls/base/errors.h"
#include "netlib/tls/record/direction.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

String Filled(int length, char byte) {
  String bytes;
  REQUIRE(bytes.AppendRepeated(length, byte) == 0);
  return bytes;
}

// The two ends of one direction.
struct Way {
  // The suite must be in the table, as the pointer is followed unchecked. Both ends get the same
  // keys, since a Way is one direction and has no client or server side.
  Way(int suite_id, int version) {
    const TlsCipherSuite& suite = *TlsFindSuite(suite_id);
    TlsRecordKeys keys;
    keys.key = Filled(suite.key_length == 5 ? 8 : suite.key_length, 1);
    if (!suite.IsAead()) keys.mac_key = Filled(suite.HashLength(), 2);
    // An AEAD nonce is 12 bytes: TLS 1.3 derives all of them, while TLS 1.2 derives 4 and sends
    // the other 8 in each record.
    if (suite.IsAead())
      keys.fixed_iv = Filled(version == TlsVersion::kTls13 ? 12 : 4, 3);
    else
      keys.iv = Filled(suite.IvLength(), 3);
    REQUIRE(write.SetKeys(suite, version, keys, TlsDirectionState::kProtect) == 0);
    REQUIRE(read.SetKeys(suite, version, keys, TlsDirectionState::kOpen) == 0);
  }

  String Write(ByteView content, int type = TlsContentType::kApplicationData) {
    String wire;
    REQUIRE(write.Protect(type, content, wire) == 0);
    return wire;
  }

  TlsDirectionState write, read;
};

struct Protection {
  int suite, version;
  int fragment_of_10;  // how long a record with ten bytes gets
};
// With AES-CBC and SHA-1, 10 bytes and a MAC of 20 make 30, which padding fills up to 32; from TLS
// 1.1 on an explicit IV of 16 makes it 48. RC4 with MD5 has no padding: 10 + 16 = 26. TLS 1.3 adds
// a type byte and a tag of 16, and sends no nonce.
constexpr Protection kProtections[] = {
    {0x002F, TlsVersion::kSsl30, 32},          {0x0004, TlsVersion::kSsl30, 26},
    {0x002F, TlsVersion::kTls10, 32},          {0x000A, TlsVersion::kTls10, 32},
    {0x0005, TlsVersion::kTls10, 30},          {0x0009, TlsVersion::kTls10, 32},
    {0x002F, TlsVersion::kTls11, 48},          {0x0004, TlsVersion::kTls11, 26},
    {0x003D, TlsVersion::kTls12, 64},          {0xC024, TlsVersion::kTls12, 80},
    {0x000A, TlsVersion::kTls12, 40},          {0xC02F, TlsVersion::kTls12, 8 + 10 + 16},
    {0xC030, TlsVersion::kTls12, 8 + 10 + 16}, {0x1301, TlsVersion::kTls13, 10 + 1 + 16},
    {0x1302, TlsVersion::kTls13, 10 + 1 + 16}, {0x1303, TlsVersion::kTls13, 10 + 1 + 16},
};

}  // namespace

TEST_CASE("records of every protection and length come out as they went in") {
  for (const Protection& c : kProtections) {
    CAPTURE(c.suite);
    CAPTURE(c.version);
    Way way(c.suite, c.version);
    CHECK(way.Write(Filled(10, 'x')).Length() == 5 + c.fragment_of_10);
    String room;
    // The record measured above was never opened, so the reader would be one behind the writer.
    way = Way(c.suite, c.version);
    // The lengths lie around the cipher's and the hash's block sizes and end at the limit of 2^14
    // bytes. One Way carries them all, which also tests the state that passes from record to
    // record.
    for (int length : {0, 1, 10, 15, 16, 17, 63, 64, 65, 300, 16383, 16384}) {
      CAPTURE(length);
      // Zeros are the hard case for TLS 1.3, where zeros behind the type byte are padding:
      // removing them has to stop at the type and leave the content's own zeros alone.
      const String content = Filled(length, 0), wire = way.Write(content, TlsContentType::kHandshake);
      const TlsOpenedRecord opened = way.read.Open(wire, room);
      CHECK(opened.alert == TlsAlert::kNone);
      CHECK(opened.type == TlsContentType::kHandshake);
      CHECK(HexText(opened.content) == HexText(content));
    }
  }
}

TEST_CASE("whatever is changed in a record, it is refused with the same alert") {
  for (const Protection& c : kProtections) {
    CAPTURE(c.suite);
    CAPTURE(c.version);
    for (int length : {0, 20, 300}) {
      const String wire = Way(c.suite, c.version).Write(Filled(length, 'x'));
      const bool is_tls13 = c.version == TlsVersion::kTls13;
      String room;
      // The header of TLS 1.3 is authenticated as it stands, so changes begin at byte 0; for older
      // versions they begin behind the 5 bytes of the header.
      for (int at = is_tls13 ? 0 : 5; at < wire.Length(); ++at) {
        // Nobody looks at the padding of SSL 3.0.
        if (c.version == TlsVersion::kSsl30 && at > 5 + length) break;
        CAPTURE(at);
        String changed = wire;
        changed.Bytes()[at] ^= 0x41;
        Way way(c.suite, c.version);
        const TlsOpenedRecord opened = way.read.Open(changed, room);
        // Wrong padding, a wrong MAC and a wrong tag must look the same to the peer.
        CHECK(opened.alert == TlsAlert::kBadRecordMac);
        CHECK(opened.code != 0);
      }
    }
  }
}

TEST_CASE("a record that is too short for its protection is refused") {
  for (const Protection& c : kProtections)
    for (int length = 0; length < 200; ++length) {
      CAPTURE(c.suite);
      CAPTURE(length);
      String wire, room;
      // The header is right and the fragment was never protected, so lengths that would be long
      // enough have to fail as well.
      REQUIRE(TlsWritePlainRecord(TlsContentType::kHandshake, TlsVersion::kTls12, Filled(length, 7), wire) ==
              0);
      CHECK(Way(c.suite, c.version).read.Open(wire, room).alert == TlsAlert::kBadRecordMac);
    }
}

TEST_CASE("a record is refused out of its order, with another type, and a second time") {
  for (const Protection& c : kProtections) {
    CAPTURE(c.suite);
    CAPTURE(c.version);
    Way way(c.suite, c.version);
    String room;
    const String first = way.Write(Filled(10, 'x')), second = way.Write(Filled(10, 'x'));
    // The contents are equal, so it is the position in the sequence alone that gives the second
    // record away to a new reader.
    CHECK(Way(c.suite, c.version).read.Open(second, room).alert == TlsAlert::kBadRecordMac);
    REQUIRE(way.read.Open(first, room).alert == TlsAlert::kNone);
    CHECK(way.read.Open(first, room).alert == TlsAlert::kBadRecordMac);
    String retyped = first;
    retyped.Bytes()[0] = TlsContentType::kAlert;
    CHECK(Way(c.suite, c.version).read.Open(retyped, room).alert == TlsAlert::kBadRecordMac);
  }
}

TEST_CASE("a longer padding than needed is right up to TLS 1.2, and of TLS 1.3 it counts") {
  // Ciphers without a chain make such records simple: the contents are known.
  const TlsCipherSuite& suite = *TlsFindSuite(0x1301);
  TlsRecordKeys keys;
  keys.key = Filled(16, 1);
  keys.fixed_iv = Filled(12, 3);
  // Content, type byte and zeros together may have 16385 bytes. 16384 + 1 + 0 just fits, while
  // 16384 + 1 + 1 and 10 + 1 + 16375 both make 16386.
  struct {
    int content, zeros, alert, type;
  } cases[] = {
      {10, 1000, TlsAlert::kNone, TlsContentType::kAlert}, {0, 0, TlsAlert::kNone, TlsContentType::kAlert},
      {16384, 0, TlsAlert::kNone, TlsContentType::kAlert}, {16384, 1, TlsAlert::kRecordOverflow, 0},
      {10, 16375, TlsAlert::kRecordOverflow, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.content);
    CAPTURE(c.zeros);
    String plain = Filled(c.content, 'x'), wire, room;
    REQUIRE(plain.AppendRepeated(1, TlsContentType::kAlert) == 0);
    REQUIRE(plain.AppendRepeated(c.zeros, 0) == 0);
    crypto::CryptoAlgorithm cipher;
    const auto length = static_cast<uint16_t>(plain.Length() + 16);
    // The outer type is application data and the version that of TLS 1.2, as TLS 1.3 demands; the
    // true type is inside. For 1000 zeros the length is 1011 + 16 = 1027, written as 4, 3.
    const uint8_t header[] = {23, 3, 3, static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length)};
    REQUIRE(cipher.SelectCipherByName("AES-GCM", {.key = keys.key}) == 0);
    // The first record has sequence number 0, and XOR with that leaves the fixed IV as the nonce.
    REQUIRE(cipher.InitAead({.nonce = keys.fixed_iv, .tag_length = 16, .auth_data = header}) == 0);
    REQUIRE(wire.AppendBytes(header) == 0);
    REQUIRE(cipher.GetCipher()->EncryptAead(plain, true, wire) == 0);
    TlsDirectionState read;
    REQUIRE(read.SetKeys(suite, TlsVersion::kTls13, keys, TlsDirectionState::kOpen) == 0);
    const TlsOpenedRecord opened = read.Open(wire, room);
    CHECK(opened.alert == c.alert);
    CHECK(opened.type == c.type);
    if (c.alert == TlsAlert::kNone) CHECK(opened.content.size() == static_cast<size_t>(c.content));
  }
}

TEST_CASE("with UseFIPSCompliantAPI the platform protects records the same way") {
  for (const Protection& c : kProtections) {
    CAPTURE(c.suite);
    Way own(c.suite, c.version);
    std::unique_ptr<Way> on_platform;
    {
      // Suites that can't be found while this object lives are passed over. The second Way has to
      // be made inside this block, but is used after it, hence the pointer.
      FipsMode fips;
      if (TlsFindSuite(c.suite) == nullptr) continue;
      on_platform = std::make_unique<Way>(c.suite, c.version);
    }
    Way& platform = *on_platform;
    for (int length : {0, 10, 64, 1000, 16384}) {
      CAPTURE(length);
      String room;
      const String content = Filled(length, 'x');
      CHECK(HexText(platform.read.Open(own.Write(content), room).content) == HexText(content));
      CHECK(HexText(own.read.Open(platform.Write(content), room).content) == HexText(content));
    }
  }
}
