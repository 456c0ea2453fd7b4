/*
 * Compares the library's block cipher modes with libcrypto byte for byte, then checks which
 * setups, lengths and paddings are refused. RunInPieces feeds a message in random pieces,
 * EvpEncryption gives the expected ciphertext in one go, and decryption has to bring the message
 * back. Where an error code or the output after a failure matters, the tests call the cipher
 * directly. Output is appended to what the caller's string holds, and a refused call must leave
 * that string as it was.
 */
#include <doctest/doctest.h>

#include "../hex_of.h"
#include "cipher_runs.h"
#include "netlib/crypto/cipher/soft_cipher.h"
#include "netlib/crypto/errors.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::crypto;

TEST_CASE("every mode gives libcrypto's results, in pieces, and takes them back") {
  // Mode 0 is compared with CBC, so it has to act as CBC. The reference pads for kPkcs7 alone, and
  // libcrypto pads only in block modes, so the OFB row with kPkcs7 demands that the padding
  // changes nothing there. A message unit above 1 is the block size, for modes that need whole
  // blocks when nothing is padded.
  struct {
    int id, mode, padding;
    const char* options;
    const char* reference;
    size_t key_length, iv_length;
    size_t message_unit;  // of whole messages
    size_t piece_unit;
  } cases[] = {
      {AlgorithmId::kAes, CipherMode::kEcb, 1, nullptr, "AES-192-ECB", 24, 16, 16, 1},
      {AlgorithmId::kAes, CipherMode::kCbc, 1, nullptr, "AES-128-CBC", 16, 16, 16, 1},
      {AlgorithmId::kAes, 0, CipherPadding::kPkcs7, nullptr, "AES-256-CBC", 32, 16, 1, 1},
      {AlgorithmId::kAes, CipherMode::kOfb, 1, nullptr, "AES-256-OFB", 32, 16, 1, 1},
      {AlgorithmId::kAes, CipherMode::kOfb, CipherPadding::kPkcs7, nullptr, "AES-256-OFB", 32, 16, 1, 1},
      {AlgorithmId::kAes, CipherMode::kCfb, 1, nullptr, "AES-128-CFB", 16, 16, 1, 1},
      {AlgorithmId::kAes, CipherMode::kCfb, 1, "FeedbackSize=8", "AES-128-CFB8", 16, 16, 1, 1},
      {AlgorithmId::kAes, CipherMode::kCtr, 1, nullptr, "AES-256-CTR", 32, 16, 1, 1},
      {AlgorithmId::kAes, CipherMode::kCbcStealing, 1, nullptr, "AES-128-CBC-CTS", 16, 16, 1, 1},
      {AlgorithmId::kTripleDes, CipherMode::kCbc, 1, nullptr, "DES-EDE-CBC", 16, 8, 8, 1},
      {AlgorithmId::kTripleDes, 0, CipherPadding::kPkcs7, nullptr, "DES-EDE3-CBC", 24, 8, 1, 1},
      {AlgorithmId::kTripleDes, CipherMode::kCfb, 1, nullptr, "DES-EDE3-CFB", 24, 8, 1, 1},
  };
  // The parameter points into this array, which must therefore outlive each reference made with
  // it. CS3 swaps the last two blocks even if the message ends on a block boundary.
  char stealing[] = "CS3";
  OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_CIPHER_PARAM_CTS_MODE, stealing, 0),
                             OSSL_PARAM_construct_end()};
  for (auto& c : cases)
    for (size_t round = 0; round < 60; ++round) {
      // Rows of whole blocks begin with an empty message and reach 59 blocks. The others have 17
      // to 2076 bytes, because stealing needs more than one block of 16.
      const size_t length = c.message_unit > 1 ? round * c.message_unit : 17 + round + UpTo(2000);
      CAPTURE(std::string(c.reference));
      CAPTURE(length);
      const Bytes key = RandomBytes(c.key_length), message = RandomBytes(length);
      Bytes iv = RandomBytes(c.iv_length);
      // The first increment of a big-endian counter turns all these bytes to 0 and changes byte 0.
      // Odd rounds keep a random IV.
      if (round % 2 == 0) std::fill(iv.begin() + 1, iv.end(), uint8_t{0xFF});  // a counter that carries
      const bool is_cts = c.mode == CipherMode::kCbcStealing;
      EvpEncryption reference(c.reference, key, iv, is_cts ? parameters : nullptr);
      CipherSetup setup = {.key = key, .iv = iv, .mode = c.mode, .padding = c.padding, .options = c.options};
      const Bytes encrypted = RunInPieces(c.id, setup, message, c.piece_unit);
      REQUIRE(HexOf(encrypted) == HexOf(reference.Run(message, c.padding == CipherPadding::kPkcs7)));
      setup.decrypt = true;
      REQUIRE(RunInPieces(c.id, setup, encrypted, c.piece_unit) == message);
    }
}

TEST_CASE("XTS goes through data units and gives libcrypto's results") {
  // The option asks for 50 bytes, 50 / 16 is 3, and three blocks are 48 bytes. The other two bytes
  // of the length play no part.
  constexpr size_t kUnit = 48;  // what the length below has in whole blocks
  const Bytes key = RandomBytes(32);
  for (size_t length = 16; length < 300; ++length) {
    // Lengths 49 to 63 would leave 1 to 15 bytes after the first unit and are skipped, while 64
    // leaves a whole block.
    if (length % kUnit > 0 && length % kUnit < 16) continue;  // no room for a block in the last unit
    const Bytes message = RandomBytes(length);
    Bytes expected;
    // To libcrypto each data unit is a message of its own with its number as the tweak, so any
    // stealing stays within the last unit.
    for (size_t at = 0; at < length; at += kUnit) {
      Bytes number(16), unit(message.begin() + static_cast<ptrdiff_t>(at),
                             message.begin() + static_cast<ptrdiff_t>(std::min(at + kUnit, length)));
      // The number is little-endian and starts at 254 as in the options below. The third unit is
      // 256, bytes 00 01, so the range also covers the carry into the second byte.
      number[0] = static_cast<uint8_t>(0xFE + at / kUnit);
      number[1] = static_cast<uint8_t>((0xFE + at / kUnit) >> 8);
      const Bytes encrypted = EvpEncryption("AES-128-XTS", key, number).Run(unit);
      expected.insert(expected.end(), encrypted.begin(), encrypted.end());
    }
    CipherSetup setup = {
        .key = key, .mode = CipherMode::kXts, .options = "AESXTSInitialTweak=254,AESXTSDataUnitLength=50"};
    // Pieces are whole data units, so that only the final call can bring a shorter one.
    REQUIRE(HexOf(RunInPieces(AlgorithmId::kAes, setup, message, kUnit)) == HexOf(expected));
    setup.decrypt = true;
    REQUIRE(RunInPieces(AlgorithmId::kAes, setup, expected, kUnit) == message);
  }
}

TEST_CASE("a setup that makes no sense is refused") {
  const Bytes bytes(300);
  // Rows with error 0 mark where a rule ends. An IV of 8 bytes is wrong for AES in mode 0 but
  // accepted in ECB, which uses none, and a missing IV passes in CBC but not in CTR. XTS splits
  // its key into two AES keys, so 16 bytes are too few. The lower-case salsarounds has to be
  // recognised, or its 16 rounds would go unnoticed.
  struct {
    int id;
    size_t key, iv;
    int mode, padding;
    const char* options;
    int error;
  } cases[] = {
      {AlgorithmId::kAes, 15, 16, 0, 0, nullptr, CryptoError::kKeyLength},
      {AlgorithmId::kAes, 20, 16, 0, 0, nullptr, CryptoError::kKeyLength},
      {AlgorithmId::kBlowfish, 57, 8, 0, 0, nullptr, CryptoError::kKeyLength},
      {AlgorithmId::kAes, 16, 8, 0, 0, nullptr, CryptoError::kBlockLength},
      {AlgorithmId::kAes, 16, 8, CipherMode::kEcb, 0, nullptr, 0},
      {AlgorithmId::kAes, 16, 0, CipherMode::kCbc, 0, nullptr, 0},
      {AlgorithmId::kAes, 16, 0, CipherMode::kCtr, 0, nullptr, CryptoError::kBlockLength},
      {AlgorithmId::kAes, 16, 16, 0, 0, "BlockSize=192", CryptoError::kBlockLength},
      {AlgorithmId::kAes, 16, 16, 10, 0, nullptr, CryptoError::kUnknownMode},
      {AlgorithmId::kAes, 16, 16, CipherMode::kGcm, 0, nullptr, CryptoError::kUnknownMode},
      {AlgorithmId::kAes, 16, 0, CipherMode::kXts, 0, nullptr, CryptoError::kKeyLength},
      {AlgorithmId::kAes, 32, 0, CipherMode::kXts, 0, "AESXTSDataUnitLength=15", CryptoError::kBlockLength},
      {AlgorithmId::kTwofish, 32, 0, CipherMode::kXts, 0, nullptr, CryptoError::kUnknownMode},
      {AlgorithmId::kAesGcm, 16, 12, CipherMode::kCbc, 0, nullptr, CryptoError::kUnknownAlgorithm},
      {AlgorithmId::kXxtea, 16, 0, 0, CipherPadding::kPkcs7, "BlockSize=1024", CryptoError::kBlockLength},
      {AlgorithmId::kXxtea, 16, 0, 0, CipherPadding::kZeros, "BlockSize=1024", 0},
      {AlgorithmId::kTea, 16, 8, 0, 0, "TeaRounds=0", CryptoError::kRounds},
      {AlgorithmId::kSalsa20, 32, 24, 0, 0, "salsarounds=16", CryptoError::kRounds},
      {AlgorithmId::kSalsa20, 32, 8, 0, 0, nullptr, CryptoError::kStreamNonceLength},
      {AlgorithmId::kSalsa20, 16, 24, 0, 0, nullptr, CryptoError::kStreamKeyLength},
      {AlgorithmId::kChaCha20Poly1305, 32, 0, 0, 0, nullptr, CryptoError::kStreamNonceLength},
  };
  for (auto& c : cases) {
    CAPTURE(c.id);
    CAPTURE(c.options);
    CAPTURE(c.mode);
    CryptoAlgorithm algorithm;
    CHECK(algorithm.SelectCipher(c.id, {.key = ByteView(bytes).first(c.key),
                                        .iv = ByteView(bytes).first(c.iv),
                                        .mode = c.mode,
                                        .padding = c.padding,
                                        .options = c.options}) == c.error);
  }
}

TEST_CASE("what is no whole number of blocks, or no padding, leaves the output as it was") {
  const Bytes bytes = RandomBytes(64), key = RandomBytes(16);
  // Padded ciphertext is whole blocks even in CTR, so 20 bytes can't be right for decryption.
  // Stealing borrows from the block before the last one, which a message of exactly 16 bytes
  // doesn't have.
  struct {
    int mode, padding;
    bool decrypt;
    size_t length;
    int error;
  } cases[] = {
      {CipherMode::kCbc, CipherPadding::kNone, false, 20, CryptoError::kNotWholeBlocks},
      {CipherMode::kCbc, CipherPadding::kPkcs7, true, 20, CryptoError::kNotWholeBlocks},
      {CipherMode::kCtr, CipherPadding::kPkcs7, true, 20, CryptoError::kNotWholeBlocks},
      {CipherMode::kCbcStealing, CipherPadding::kNone, false, 16, CryptoError::kNothingToSteal},
      {CipherMode::kCbcStealing, CipherPadding::kNone, true, 16, CryptoError::kNothingToSteal},
  };
  for (auto& c : cases) {
    CAPTURE(c.mode);
    CryptoAlgorithm algorithm;
    REQUIRE(algorithm.SelectCipher(AlgorithmId::kAes, {.key = key,
                                                       .iv = ByteView(bytes).first(16),
                                                       .decrypt = c.decrypt,
                                                       .mode = c.mode,
                                                       .padding = c.padding}) == 0);
    String output("before");
    CHECK(algorithm.GetCipher()->Encrypt(ByteView(bytes).first(c.length), true, output, nullptr) == c.error);
    // The text from before makes both appended and removed bytes visible.
    CHECK(output == "before");
  }
}

TEST_CASE("a new message takes nothing over from one that was left unfinished") {
  const Bytes key = RandomBytes(16), message = RandomBytes(40);
  const CipherSetup setup = {.key = key, .iv = key, .mode = CipherMode::kCbcStealing};
  // Used directly because the same object has to go through Init twice.
  SoftCipher cipher;
  String dropped, output;
  REQUIRE(cipher.Init(LocalCipher::kAes, setup) == 0);
  // Stealing depends on where the message ends, so a call over two and a half blocks that isn't
  // final can leave bytes waiting as well as a chaining value. The second Init has to drop both.
  REQUIRE(cipher.Encrypt(message, false, dropped, nullptr) == 0);
  REQUIRE(cipher.Init(LocalCipher::kAes, setup) == 0);
  REQUIRE(cipher.Encrypt(message, true, output, nullptr) == 0);
  // With a unit of 40 the message goes into a new cipher in a single final call, which gives a
  // result without any history.
  CHECK(BytesFrom(output) == RunInPieces(AlgorithmId::kAes, setup, message, 40));
}

TEST_CASE("without random bytes nothing is padded with them") {
  const Bytes key = RandomBytes(16);
  CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipher(AlgorithmId::kAes, {.key = key, .padding = CipherPadding::kIso10126}) == 0);
  // ISO 10126 fills all but the last byte of its padding with random bytes, and this source has
  // none to give. The key serves as a message of one full block, which needs a whole block of
  // padding, and the check below shows that not even the message's own block is put out.
  platform::ScriptedRandom nothing({});
  String output;
  CHECK(algorithm.GetCipher()->Encrypt(key, true, output, nullptr) == CryptoError::kNotOnPlatform);
  CHECK(output.IsEmpty());
}

TEST_CASE("the last byte alone tells how much padding goes") {
  const Bytes key = RandomBytes(16);
  // PKCS7 with 5 leaves 16 - 5 = 11 bytes although the bytes before it are 0x77 and not 5. A count
  // of 17 is more than the block and is refused, and ISO 10126 with 0 removes nothing. Zeros have
  // no count: one trailing zero goes, and 15 bytes stay.
  struct {
    int padding;
    uint8_t last_byte;
    int error;
    int length;  // what is left of 16 bytes
  } cases[] = {
      {CipherPadding::kPkcs7, 5, 0, 11},      {CipherPadding::kAnsiX923, 16, 0, 0},
      {CipherPadding::kIso10126, 0, 0, 16},   {CipherPadding::kPkcs7, 17, CryptoError::kBadPadding, 0},
      {CipherPadding::kPkcs7, 0x80, 2004, 0}, {CipherPadding::kZeros, 0, 0, 15},
  };
  for (auto& c : cases) {
    CAPTURE(c.padding);
    CAPTURE(c.last_byte);
    Bytes block(16, 0x77);
    block.back() = c.last_byte;
    CryptoAlgorithm algorithm;
    // No padding is set for encryption, so the block stays 16 bytes long and its last byte is what
    // the decryption below takes for the count.
    CipherSetup setup = {.key = key, .mode = CipherMode::kEcb};
    const Bytes encrypted = RunInPieces(AlgorithmId::kAes, setup, block, 16);
    setup.decrypt = true;
    setup.padding = c.padding;
    REQUIRE(algorithm.SelectCipher(AlgorithmId::kAes, setup) == 0);
    String output;
    CHECK(algorithm.GetCipher()->Decrypt(encrypted, true, output, nullptr) == c.error);
    CHECK(output.Length() == c.length);
  }
}

TEST_CASE("a padding is the message's own, whatever the pieces and whatever the output held before") {
  const Bytes key = RandomBytes(16), message = RandomBytes(45);
  for (int mode : {CipherMode::kCbc, CipherMode::kCfb, CipherMode::kCtr}) {
    CAPTURE(mode);
    CipherSetup setup = {.key = key, .iv = key, .mode = mode, .padding = CipherPadding::kPkcs7};
    const Bytes encrypted = RunInPieces(AlgorithmId::kAes, setup, message, 1);
    // Three bytes fill the third block, in the counter and feedback modes too.
    CHECK(encrypted.size() == 48);
    setup.decrypt = true;
    for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform}) {
      CryptoAlgorithm algorithm;
      REQUIRE(algorithm.SelectCipher(AlgorithmId::kAes, setup, path) == 0);
      // These five bytes end in what looks like a padding count of 4. Padding has to be judged by
      // decrypted bytes and not by the end of the output.
      String output("head\x04");
      // The cipher can't know yet that the last block is the last. The padding has to be gone
      // after the empty final call, which leaves 45 bytes behind the five.
      REQUIRE(algorithm.GetCipher()->Decrypt(encrypted, false, output, nullptr) == 0);
      REQUIRE(algorithm.GetCipher()->Decrypt({}, true, output, nullptr) == 0);
      CHECK(output.Length() == 5 + 45);
      REQUIRE(algorithm.SelectCipher(AlgorithmId::kAes, setup, path) == 0);
      String untouched("head\x04");
      // Without any ciphertext there is no padding to check, so this succeeds and the 4 at the end
      // stays.
      CHECK(algorithm.GetCipher()->Decrypt({}, true, untouched, nullptr) == 0);
      CHECK(untouched == "head\x04");
    }
  }
}
