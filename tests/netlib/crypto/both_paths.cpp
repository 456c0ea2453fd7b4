/*
 * Compares the own code with the platform's on random messages, keys and piece lengths. Digests
 * and MACs go through Feed, ciphers through Crypt, and AES-GCM has its own loop. Both paths must
 * give the same bytes, and each must decrypt what the own path produced. The piece lengths are
 * drawn separately for each path, so a result that depended on the cutting would differ.
 */
#include <doctest/doctest.h>

#include <algorithm>

#include "cipher/random_bytes.h"
#include "hex_of.h"
#include "netlib/crypto/algorithm.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

// Feeds the message in pieces of any size, after a reset that drops the beginning of another.
template <typename Object>
void Feed(CryptoAlgorithm& algorithm, Object& object, ByteView message) {
  // The object is fetched once and used again after the Reset, so a Reset must keep the same
  // hasher and only drop what it has taken in.
  REQUIRE(object.Update(message.first(UpTo(message.size())), false) == 0);
  REQUIRE(algorithm.Reset() == 0);
  // The loop stops when the message is used up or by chance. The final Update below takes whatever
  // is left, which may be nothing, so empty final pieces are tested as well.
  while (!message.empty() && UpTo(8) > 0) {
    const ByteView piece = message.first(UpTo(std::min<size_t>(message.size(), 300)));
    REQUIRE(object.Update(piece, false) == 0);
    message = message.subspan(piece.size());
  }
  REQUIRE(object.Update(message, true) == 0);
}

}  // namespace

TEST_CASE("own digests and HMACs are those of the platform, for any message in any pieces") {
  struct {
    int hash;
    int hmac;
  } cases[] = {{AlgorithmId::kSha1, AlgorithmId::kHmacSha1},
               {AlgorithmId::kSha256, AlgorithmId::kHmacSha256},
               {AlgorithmId::kSha384, AlgorithmId::kHmacSha384},
               {AlgorithmId::kSha512, AlgorithmId::kHmacSha512}};
  for (auto& c : cases) {
    CAPTURE(c.hash);
    CryptoAlgorithm own, platform;
    REQUIRE(own.SelectHash(c.hash, CryptoPath::kOwn) == 0);
    REQUIRE(platform.SelectHash(c.hash, CryptoPath::kPlatform) == 0);
    for (int round = 0; round < 30; ++round) {
      const auto message = RandomBytes(UpTo(3000));
      for (CryptoAlgorithm* path : {&own, &platform}) Feed(*path, *path->GetHasher(), message);
      CHECK(HexOf(own.GetHasher()->GetDigest()) == HexOf(platform.GetHasher()->GetDigest()));

      // Up to 200 bytes goes past the 64-byte and 128-byte blocks of these hashes, so HMAC meets
      // both keys it fills up with zeros and keys it must hash first.
      const auto key = RandomBytes(UpTo(200));
      CryptoAlgorithm own_mac, platform_mac;
      REQUIRE(own_mac.SelectHmac(c.hmac, key, CryptoPath::kOwn) == 0);
      REQUIRE(platform_mac.SelectHmac(c.hmac, key, CryptoPath::kPlatform) == 0);
      for (CryptoAlgorithm* path : {&own_mac, &platform_mac}) Feed(*path, *path->GetMacHasher(), message);
      CHECK(HexOf(own_mac.GetMacHasher()->GetMac()) == HexOf(platform_mac.GetMacHasher()->GetMac()));
    }
  }
}

namespace {

// Without padding, CBC needs messages of whole blocks, which is what the last field provides;
// modes that take any length leave it at 1.
struct CipherCase {
  int id;
  size_t key_length;
  int mode;
  int padding = CipherPadding::kNone;
  const char* options = nullptr;
  size_t unit = 16;  // of every piece but the last
  size_t whole = 1;  // of the message, when nothing fills it up
};

// The message through one path, in random pieces of whole units.
std::string Crypt(const CipherCase& c, CipherSetup setup, int path, ByteView message) {
  CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipher(c.id, setup, path) == 0);
  Cipher& cipher = *algorithm.GetCipher();
  String output;
  for (bool final = false; !final;) {
    // Something is left for the final piece: of 96 bytes in units of 16, at most 95 / 16 * 16 = 80
    // go before it. The message must not be empty, or the subtraction would wrap.
    const size_t length = UpTo((message.size() - 1) / c.unit) * c.unit;
    final = UpTo(3) == 0;
    const ByteView piece = final ? message : message.first(length);
    REQUIRE((setup.decrypt ? cipher.Decrypt(piece, final, output, nullptr)
                           : cipher.Encrypt(piece, final, output, nullptr)) == 0);
    message = message.subspan(piece.size());
  }
  return std::string(output.View());
}

}  // namespace

TEST_CASE("what one path encrypts the other encrypts alike and decrypts") {
  constexpr int kAes = AlgorithmId::kAes;
  constexpr int kTripleDes = AlgorithmId::kTripleDes;
  // The two large tweaks are 2^63, which no signed 64-bit number holds, and 2^64 - 1, after which
  // the number of the next data unit needs more than 64 bits.
  const CipherCase cases[] = {
      {kAes, 16, CipherMode::kCbc, CipherPadding::kNone, nullptr, 16, 16},
      {kAes, 24, CipherMode::kCbc, CipherPadding::kPkcs7},
      {kAes, 32, CipherMode::kEcb, CipherPadding::kAnsiX923},
      {kAes, 16, CipherMode::kCfb},
      {kAes, 16, CipherMode::kCfb, CipherPadding::kNone, "FeedbackSize=8", 1},
      {kAes, 32, CipherMode::kCtr},
      {kAes, 32, CipherMode::kXts, CipherPadding::kNone, nullptr, 512},
      {kAes, 32, CipherMode::kXts, CipherPadding::kNone, "AESXTSInitialTweak=9,AESXTSDataUnitLength=40", 32},
      {kAes, 32, CipherMode::kXts, CipherPadding::kNone, "AESXTSInitialTweak=9223372036854775808", 512},
      {kAes, 32, CipherMode::kXts, CipherPadding::kNone, "AESXTSInitialTweak=18446744073709551615", 512},
      {kTripleDes, 16, CipherMode::kCbc, CipherPadding::kPkcs7, nullptr, 8},
      {kTripleDes, 24, CipherMode::kCtr, CipherPadding::kNone, nullptr, 8},
  };
  for (const CipherCase& c : cases) {
    CAPTURE(c.id);
    CAPTURE(c.mode);
    CAPTURE(c.key_length);
    for (int round = 0; round < 20; ++round) {
      // At least 16 bytes, then a multiple of the required length: a draw of 100 with 16 gives 16
      // + 96 = 112. For XTS with units of 512, 1030 bytes would leave a tail of 6 and are cut to
      // 1024.
      auto message = RandomBytes(16 + UpTo(3000) / c.whole * c.whole);
      // The end of a data unit that is shorter than a block has none to steal from.
      if (c.mode == CipherMode::kXts && message.size() % c.unit < 16)
        message.resize(message.size() / c.unit * c.unit);
      const auto key = RandomBytes(c.key_length);
      // XTS gets no IV here because its tweak comes from the options; the others get one block,
      // which is 8 bytes for triple DES.
      const auto iv = RandomBytes(c.mode == CipherMode::kXts ? 0 : c.id == kTripleDes ? 8 : 16);
      CipherSetup setup = {.key = key, .iv = iv, .mode = c.mode, .padding = c.padding, .options = c.options};
      const std::string own = Crypt(c, setup, CryptoPath::kOwn, message);
      CHECK(HexOf(BytesOf(own)) == HexOf(BytesOf(Crypt(c, setup, CryptoPath::kPlatform, message))));
      setup.decrypt = true;
      // The ciphertexts were just found equal, so decrypting the own one on both paths covers both
      // directions between them.
      for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform})
        CHECK(HexOf(BytesOf(Crypt(c, setup, path, BytesOf(own)))) == HexOf(message));
    }
  }
}

TEST_CASE("both paths seal and open the same AES-GCM messages") {
  for (int round = 0; round < 60; ++round) {
    const auto key = RandomBytes(16 + 8 * UpTo(2));
    const auto nonce = RandomBytes(12);
    const auto head = RandomBytes(UpTo(50));
    const auto message = RandomBytes(UpTo(700));
    const AeadSetup aead = {.nonce = nonce, .tag_length = static_cast<int>(12 + UpTo(4)), .auth_data = head};
    // Indexed by path, which needs the two path values to be 0 and 1.
    String sealed[2];
    for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform}) {
      CryptoAlgorithm gcm;
      REQUIRE(gcm.SelectCipher(AlgorithmId::kAesGcm, {.key = key}, path) == 0);
      REQUIRE(gcm.InitAead(aead) == 0);
      // The cut may fall inside a block or at either end, so an empty first or last piece occurs
      // too. Both calls append to one string, and the final one adds the tag.
      const size_t first = UpTo(message.size());
      CHECK(gcm.GetCipher()->EncryptAead(ByteView(message).first(first), false, sealed[path]) == 0);
      CHECK(gcm.GetCipher()->EncryptAead(ByteView(message).subspan(first), true, sealed[path]) == 0);
    }
    CHECK(HexOf(sealed[0]) == HexOf(sealed[1]));
    for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform}) {
      CryptoAlgorithm gcm;
      String opened;
      REQUIRE(gcm.SelectCipher(AlgorithmId::kAesGcm, {.key = key, .decrypt = true}, path) == 0);
      REQUIRE(gcm.InitAead(aead) == 0);
      CHECK(gcm.GetCipher()->DecryptAead(sealed[0], true, opened) == 0);
      CHECK(HexOf(opened) == HexOf(message));
    }
  }
}
