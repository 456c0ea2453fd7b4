// The published values of each encryption type, and ciphertexts that were changed.

#include "netlib/kerberos/base/enctypes.h"

#include <doctest/doctest.h>

#include "netlib/base/text/hex.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/hex_of.h"
#include "netlib/kerberos/base/aes_enctypes.h"
#include "netlib/kerberos/base/old_enctypes.h"
#include "platform/system/random.h"

using namespace tarn;

namespace {

String Bytes(const char* hex) {
  // REQUIRE ends the test case on bad hex, so a slip in a table can't pass for a fault of the
  // algorithm.
  String bytes;
  REQUIRE(BytesAppendFromHex(bytes, hex) == 0);
  return bytes;
}

KrbKey KeyOf(int enctype, const char* hex) {
  KrbKey key;
  key.enctype = enctype;
  key.bytes = Bytes(hex);
  return key;
}

// The number in the name is the encryption type the key belongs to: 16 bytes for 19 and 32 for 20.
constexpr char kKey19[] = "3705d96080c17728a0e800eab6e0d23c";
constexpr char kKey20[] = "6d404d37faf79f9df0d33568d320669800eb4836472ea8a026d16b7182460c52";

}  // namespace

TEST_CASE("keys from passwords") {
  // A single character that takes four bytes in UTF-8, to show that passwords beyond the basic
  // plane work.
  const std::string clef = "\xF0\x9D\x84\x9E";
  // The rows below hold views of this and of clef, so both have to outlive the table.
  const String salt_8009 =
      Bytes("10df9dd783e5bc8acea1730e74355f61415448454e412e4d49542e4544557261656275726e");
  const struct {
    int enctype;
    std::string_view password, salt;
    // In hex, the iteration count with the high byte first: 000004b0 is 1200, 00000032 is 50 and
    // 00008000 is 32768. Empty for type 19 leaves the count to the default, and types 3 and 23
    // don't iterate.
    const char* parameters;
    const char* key;
  } cases[] = {
      {3, "password", "ATHENA.MIT.EDUraeburn", "", "cbf6bd5355a3868d"},
      {3, "potatoe", "WHITEHOUSE.GOVdanny", "", "df3d32a74fd92a01"},
      {3, clef, "EXAMPLE.COMpianist", "", "4ffb26bab0cd9413"},
      {3, "\xC3\x9F", "ATHENA.MIT.EDUJuri\xC5\xA1i\xC4\x87", "", "62c81a5232b5e69d"},
      {3, "11119999", "AAAAAAAA", "", "984054d0f1a73e31"},  // both meet a weak key on the way
      {3, "NNNN6666", "FFFFAAAA", "", "c4bf6b25adf7a4f8"},
      {17, "password", "ATHENA.MIT.EDUraeburn", "00000001", "42a27ca8d938251dad4fdbbc35be9349"},
      {18, "password", "ATHENA.MIT.EDUraeburn", "000004b0",
       "55a6ac740ad17b4846941051e1e8b0a7548d93b0ab30a8bc3ff16280382b8c2a"},
      {18, clef, "EXAMPLE.COMpianist", "00000032",
       "4b6d9839f84406df1f09cc166db4b83c571848b784a3d6bdc346589a3e393f9e"},
      {19, "password", salt_8009.View(), "", "08044c054b7e7ae1ec7a0982797d8d4d"},
      {20, "password", salt_8009.View(), "00008000",
       "45bd806dbf6a833a9cffc1c94589a222367a79bc21c413718906e9f578a78467"},
      {23, "foo", "", "", "ac8e657f83df82beea5d43bdaf7800cc"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.key);
    ComponentBase owner;
    KrbKey key;
    REQUIRE(KrbStringToKey(c.enctype, c.password, c.salt, Bytes(c.parameters), &key, owner) == 0);
    CHECK(HexOf(key.bytes) == c.key);
  }
}

TEST_CASE("a number of iterations that would take hours, or none, is refused") {
  // As counts these are 0, 4294967295 and 16777217. The last one is a single byte where four are
  // needed.
  for (const char* parameters : {"00000000", "ffffffff", "01000001", "02"}) {
    CAPTURE(parameters);
    ComponentBase owner;
    KrbKey key;
    CHECK(KrbStringToKey(KrbEnctype::kAes256Sha1, "x", "y", Bytes(parameters), &key, owner) ==
          KerberosError::kUnknownType);
    CHECK(owner.LastErrorText() == std::string("Unsupported encryption type."));
  }
}

TEST_CASE("encryption with SHA-2") {
  const struct {
    int enctype;
    const char *key, *confounder, *plaintext, *ciphertext;
  } cases[] = {
      {19, kKey19, "7bca285e2fd4130fb55b1a5c83bc5b24", "000102030405",
       "84d7f30754ed987bab0bf3506beb09cfb55402cef7e6877ce99e247e52d16ed4421dfdf8976c"},
      {19, kKey19, "56ab21713ff62c0a1457200f6fa9948f", "000102030405060708090a0b0c0d0e0f",
       "3517d640f50ddc8ad3628722b3569d2ae07493fa8263254080ea65c1008e8fc295fb4852e7d83e1e7c48c37eebe6b0d3"},
      {20, kKey20, "763e65367e864f02f55153c7e3b58af1", "000102030405060708090a0b0c0d0e0f1011121314",
       "40013e2df58e8751957d2878bcd2d6fe101ccfd556cb1eae79db3c3ee86429f2b2a602ac86fef6ecb647d6295fae077a1feb"
       "517508d2c16b4192e01f62"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.confounder);
    ComponentBase owner;
    String ciphertext, plaintext;
    {
      const String confounder = Bytes(c.confounder);
      // Encryption begins with 16 random bytes, so a published ciphertext can be matched only if
      // those bytes are the published ones. The inner scope ends the scripted source before the
      // decryption, and confounder, declared first, outlives it.
      platform::ScriptedRandom random({confounder.Bytes(), 16});
      REQUIRE(KrbEncrypt(KeyOf(c.enctype, c.key), 2, Bytes(c.plaintext), ciphertext, owner) == 0);
    }
    CHECK(HexOf(ciphertext) == c.ciphertext);
    // The usage, 2, goes into the derived keys, so it has to be the same as for the encryption.
    REQUIRE(KrbDecrypt(KeyOf(c.enctype, c.key), 2, ciphertext, plaintext, owner) == 0);
    CHECK(HexOf(plaintext) == c.plaintext);
  }
}

TEST_CASE("checksums") {
  const struct {
    // The checksum type that comes with the encryption type, which need not have the same number:
    // 23 gives 7. The unknown type 99 is no error but gives an empty checksum of type 0.
    int enctype, type;
    const char *key, *checksum;
  } cases[] = {
      {19, 19, kKey19, "d78367186643d67b411cba9139fc1dee"},
      {20, 20, kKey20, "45ee791567eefca37f4ac1e0222de80d43c3bfa06699672a"},
      {23, 7, "00112233445566778899aabbccddeeff", "7e437c81824d3982e70c88b5da8ea94b"},
      {99, 0, "00", ""},
  };
  for (const auto& c : cases) {
    CAPTURE(c.enctype);
    String checksum;
    // Starts at a value that no row expects, so the row with 0 also proves that the type was
    // written.
    int type = -1;
    const String data = Bytes("000102030405060708090a0b0c0d0e0f1011121314");
    REQUIRE(KrbChecksum(KeyOf(c.enctype, c.key), 2, data, checksum, &type) == 0);
    CHECK(HexOf(checksum) == c.checksum);
    CHECK(type == c.type);
  }
  String crc;
  // The CRC-32 of Kerberos starts from 0 and is not inverted at the end, so a common CRC-32
  // routine would give another value.
  REQUIRE(KrbCrc32(BytesOf("MASSACHVSETTS INSTITVTE OF TECHNOLOGY"), crc) == 0);
  CHECK(HexOf(crc) == "f78041e3");
}

TEST_CASE("what was changed or cut is not decrypted") {
  const struct {
    // The length at which a cut message holds just the 16 bytes of confounder and the checksum: 16
    // + 12 = 28 for types 17 and 18, 16 + 16 = 32 for 19, 16 + 24 = 40 for 20. The cipher is then
    // left with one lone block and reports an error of its own.
    int enctype, length_of_nothing;  // -1: it can be encrypted
  } cases[] = {{3, -1}, {17, 28}, {18, 28}, {19, 32}, {20, 40}, {23, -1}};
  for (const auto& [enctype, length_of_nothing] : cases) {
    CAPTURE(enctype);
    ComponentBase owner;
    KrbKey key;
    String ciphertext, plaintext;
    REQUIRE(KrbMakeRandomKey(enctype, &key, owner) == 0);
    REQUIRE(KrbEncrypt(key, KrbUsage::kTicket, BytesOf("a message of 24 bytes..."), ciphertext, owner) == 0);
    REQUIRE(KrbDecrypt(key, KrbUsage::kTicket, ciphertext, plaintext, owner) == 0);
    CHECK(plaintext.View().starts_with("a message of 24 bytes..."));
    // Each position serves twice: one bit of that byte is flipped in a copy, and the message is
    // cut to that length, from 0 to one byte less than the whole.
    for (int i = 0; i < ciphertext.Length(); ++i) {
      CAPTURE(i);
      String changed = ciphertext;
      changed.Bytes()[i] ^= 0x40;
      CHECK(KrbDecrypt(key, KrbUsage::kTicket, changed, plaintext, owner) == KerberosError::kWrongKey);
      const ByteView cut = ByteView(ciphertext).first(static_cast<size_t>(i));
      CHECK(KrbDecrypt(key, KrbUsage::kTicket, cut, plaintext, owner) ==
            (i == length_of_nothing ? int{crypto::CryptoError::kNothingToSteal} : KerberosError::kWrongKey));
    }
  }
}

TEST_CASE("a message in pieces is the message as a whole") {
  // 100 bytes are six AES blocks and 4 bytes more, so the last block is a partial one. The piece
  // sizes lie below, at and above the block size of 16.
  const std::string message(100, 'm');
  for (int enctype : {17, 18, 19, 20})
    for (size_t piece : {1, 15, 16, 17, 33}) {
      CAPTURE(enctype);
      CAPTURE(piece);
      ComponentBase owner;
      KrbKey key;
      String ciphertext, plaintext;
      REQUIRE(KrbMakeRandomKey(enctype, &key, owner) == 0);
      const auto run = [&](KerberosKeyEntryEx::Direction direction, std::string_view text, ByteString& out) {
        KerberosKeyEntryEx entry;
        REQUIRE(entry.Init(key, KrbUsage::kInitiatorSeal, direction) == 0);
        // Stops while something is left, because the final call has to carry the last piece. With
        // pieces of 33 that makes 33, 33, 33 and then 1.
        for (; text.size() > piece; text.remove_prefix(piece))
          REQUIRE(entry.Update(BytesOf(text.substr(0, piece)), false, out) == 0);
        REQUIRE(entry.Update(BytesOf(text), true, out) == 0);
      };
      // Each direction in pieces is checked against the whole: first KrbDecrypt reads what was
      // encrypted piecewise, then the same ciphertext is decrypted piecewise.
      run(KerberosKeyEntryEx::kEncrypt, message, ciphertext);
      REQUIRE(KrbDecrypt(key, KrbUsage::kInitiatorSeal, ciphertext, plaintext, owner) == 0);
      CHECK(plaintext == message);
      // Update adds to its output, so the text of the first decryption has to go before the next
      // run.
      plaintext.Clear();
      run(KerberosKeyEntryEx::kDecrypt, ciphertext.View(), plaintext);
      CHECK(plaintext == message);
    }
}
