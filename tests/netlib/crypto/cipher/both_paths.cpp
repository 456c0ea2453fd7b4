/*
 * Encrypts random messages with the same key, IV and options along the kOwn and the kPlatform
 * path, requires equal ciphertexts, and then lets each path decrypt what the other one made. Run
 * puts a whole message through a fresh CryptoAlgorithm in a single final call, so the paths share
 * no cipher state and pieces play no part here.
 */
#include <doctest/doctest.h>

#include "netlib/crypto/algorithm.h"
#include "random_bytes.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

Bytes Run(int id, int path, const CipherSetup& setup, const Bytes& message) {
  CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipher(id, setup, path) == 0);
  String output;
  Cipher& cipher = *algorithm.GetCipher();
  if (id == AlgorithmId::kAesGcm) {
    // GCM gets its nonce here and not from the selection above. The tag length and the associated
    // data are the same for both directions, otherwise decryption would fail at the tag.
    REQUIRE(algorithm.InitAead({.nonce = setup.iv, .tag_length = 13, .auth_data = BytesOf("head")}) == 0);
    REQUIRE((setup.decrypt ? cipher.DecryptAead(message, true, output)
                           : cipher.EncryptAead(message, true, output)) == 0);
    return {output.Bytes(), output.Bytes() + output.Length()};
  }
  REQUIRE((setup.decrypt ? cipher.Decrypt(message, true, output, nullptr)
                         : cipher.Encrypt(message, true, output, nullptr)) == 0);
  return {output.Bytes(), output.Bytes() + output.Length()};
}

}  // namespace

TEST_CASE("own ciphers give what the platform's do") {
  struct {
    int id;
    // No IV goes to ECB, which has none, or to XTS, whose first tweak is in the options. That
    // tweak is 2^32, so it doesn't fit into 32 bits.
    size_t key_length, iv_length;
    int mode, padding;
    const char* options = nullptr;
  } cases[] = {
      {AlgorithmId::kAes, 16, 16, CipherMode::kCbc, CipherPadding::kPkcs7},
      {AlgorithmId::kAes, 24, 16, CipherMode::kCbc, CipherPadding::kAnsiX923},
      {AlgorithmId::kAes, 32, 0, CipherMode::kEcb, CipherPadding::kZeros},
      {AlgorithmId::kAes, 32, 16, CipherMode::kCfb, CipherPadding::kNone},
      {AlgorithmId::kAes, 32, 16, CipherMode::kCfb, CipherPadding::kNone, "FeedbackSize=8"},
      {AlgorithmId::kAes, 32, 16, CipherMode::kCtr, CipherPadding::kNone},
      {AlgorithmId::kAes, 32, 0, CipherMode::kXts, CipherPadding::kNone,
       "AESXTSInitialTweak=4294967296, AESXTSDataUnitLength=1000"},
      {AlgorithmId::kAesGcm, 32, 12, CipherMode::kGcm, CipherPadding::kNone},
      {AlgorithmId::kTripleDes, 16, 8, CipherMode::kCbc, CipherPadding::kPkcs7},
      {AlgorithmId::kTripleDes, 24, 0, CipherMode::kEcb, CipherPadding::kPkcs7},
  };
  for (auto& c : cases) {
    CAPTURE(c.id);
    CAPTURE(c.mode);
    for (int round = 0; round < 10; ++round) {
      const Bytes key = RandomBytes(c.key_length), iv = RandomBytes(c.iv_length);
      // XTS data units of 1000 bytes hold 62 whole blocks, 992 bytes. A message is up to three
      // such units and then 16 to 916 bytes, so the last unit has room for a block and back()
      // below has a byte to change.
      Bytes message = RandomBytes(992 * UpTo(3) + 16 + UpTo(900));
      message.back() = 1;  // zeros as padding take the message's own with them
      CipherSetup setup = {.key = key, .iv = iv, .mode = c.mode, .padding = c.padding, .options = c.options};
      const Bytes own = Run(c.id, CryptoPath::kOwn, setup, message);
      const Bytes platform = Run(c.id, CryptoPath::kPlatform, setup, message);
      REQUIRE(own == platform);
      setup.decrypt = true;
      CHECK(Run(c.id, CryptoPath::kOwn, setup, platform) == message);
      CHECK(Run(c.id, CryptoPath::kPlatform, setup, own) == message);
    }
  }
}
