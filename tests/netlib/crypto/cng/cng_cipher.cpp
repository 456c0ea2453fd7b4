/*
 * Drives CngCipher, which encrypts through the Windows CNG functions of Bcrypt.dll. Init comes
 * first, then Encrypt or Decrypt, or for GCM an InitAead before each message. Results are checked
 * by decrypting them again and by comparing two ways to the same ciphertext, not against another
 * library. Objects such as HiddenFeature, HiddenEntryPoint and ScriptedRandom change what the
 * platform offers while they are in scope, which opens the paths for older or failing platforms.
 */
#include "netlib/crypto/cng/cng_cipher.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <numeric>
#include <optional>
#include <string>
#include <vector>

#include "netlib/base/errors.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/cng/entry_points.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::platform;

namespace {

constexpr int kAes = AlgorithmId::kAes;
constexpr int kTripleDes = AlgorithmId::kTripleDes;
constexpr int kAesGcm = AlgorithmId::kAesGcm;

// Counts from 1 and wraps around after 256 bytes, so longer sequences repeat.
std::string Sequence(int length) {
  std::string bytes(static_cast<size_t>(length), 0);
  std::iota(bytes.begin(), bytes.end(), '\1');
  return bytes;
}

const std::string kBytes = Sequence(64);  // keys, IVs and nonces are its beginning

// A view into kBytes, which outlives the setups made from it. The length can be 64 at most.
ByteView First(int length) {
  return BytesOf(kBytes).first(static_cast<size_t>(length));
}

// The IV length is that of an AES block, so these setups don't fit Triple DES.
CipherSetup Setup(int key_length, int mode, bool decrypt = false, const char* options = nullptr) {
  const int iv_length = mode == CipherMode::kEcb || mode == CipherMode::kXts ? 0 : 16;
  return {
      .key = First(key_length), .iv = First(iv_length), .decrypt = decrypt, .mode = mode, .options = options};
}

// The result of feeding the data in pieces, the last one as the final call.
std::string Run(const CipherSetup& setup, const std::string& data, const std::vector<int>& pieces) {
  CngCipher cipher;
  REQUIRE(cipher.Init(kAes, setup) == 0);
  String output;
  ByteView rest = BytesOf(data);
  // The lengths must add up to the size of the data, because the call that empties the rest is the
  // final one. Each piece has to be taken whole, so all but the last must suit the mode's unit.
  for (int length : pieces) {
    const ByteView piece = rest.first(static_cast<size_t>(length));
    rest = rest.subspan(piece.size());
    int done = 0;
    REQUIRE((setup.decrypt ? cipher.Decrypt(piece, rest.empty(), output, &done)
                           : cipher.Encrypt(piece, rest.empty(), output, &done)) == 0);
    CHECK(done == length);
  }
  return std::string(output.View());
}

}  // namespace

TEST_CASE("a setup that the platform can't serve is refused") {
  struct {
    int algorithm, key_length, iv_length, mode;
    const char* options;
    int error;
  } cases[] = {
      {1, 8, 8, CipherMode::kCbc, nullptr, CryptoError::kNotOnPlatform},
      {kAes, 20, 16, CipherMode::kCbc, nullptr, CryptoError::kPlatformKeyLength},
      {kTripleDes, 32, 8, CipherMode::kCbc, nullptr, CryptoError::kPlatformKeyLength},
      {kAes, 16, 8, CipherMode::kCbc, nullptr, CryptoError::kPlatformDataLength},
      {kAesGcm, 16, 17, CipherMode::kGcm, nullptr, CryptoError::kPlatformDataLength},
      {kAes, 16, 16, CipherMode::kOfb, nullptr, CryptoError::kPlatformMode},
      {kAes, 32, 0, CipherMode::kXts, "AESXTSDataUnitLength=15", CryptoError::kPlatformDataLength},
      {kAes, 32, 0, CipherMode::kXts, "AESXTSDataUnitLength=0", 0},
      {kAes, 16, 16, CipherMode::kCfb, "FeedbackSize=0", CryptoStatus::kInvalidParameter},
      {kAes, 16, 16, CipherMode::kCfb, "feedbacksize = 24", 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.algorithm);
    CAPTURE(c.mode);
    CAPTURE(c.options);
    CngCipher cipher;
    CHECK(cipher.Init(
              c.algorithm,
              {.key = First(c.key_length), .iv = First(c.iv_length), .mode = c.mode, .options = c.options}) ==
          c.error);
    String output;
    // 48 bytes are whole blocks in each accepted row, so decryption fails exactly where Init did.
    CHECK((cipher.Decrypt(First(48), false, output, nullptr) == 0) == (c.error == 0));
    // The GCM row fails in Init for its 17-byte IV, yet its key is in place and a nonce of 16
    // bytes is still accepted. In the other modes InitAead has to fail even after a successful
    // Init.
    CHECK((cipher.InitAead({.nonce = First(16)}) == 0) == (c.mode == CipherMode::kGcm));
  }
}

TEST_CASE("what is not a whole number of blocks is refused but where the mode takes any end") {
  // In CBC with PKCS7, 20 bytes become 32, and 32 become 48 because a full block still gets a
  // block of padding. CTR takes 20 bytes in the final call alone. XTS can steal for 20 bytes but
  // not for 15, which is less than one block.
  struct {
    int mode, padding, length;
    bool final;
    int error;
    int produced;
  } cases[] = {
      {CipherMode::kCbc, CipherPadding::kPkcs7, 20, false, 602, 0},
      {CipherMode::kCbc, CipherPadding::kPkcs7, 20, true, 0, 32},
      {CipherMode::kCbc, CipherPadding::kPkcs7, 32, true, 0, 48},
      {CipherMode::kCbc, CipherPadding::kNone, 20, true, 602, 0},
      {CipherMode::kCtr, CipherPadding::kNone, 20, false, 602, 0},
      {CipherMode::kCtr, CipherPadding::kNone, 20, true, 0, 20},
      {CipherMode::kCfb, CipherPadding::kNone, 20, true, 0, 20},
      {CipherMode::kXts, CipherPadding::kNone, 20, true, 0, 20},
      {CipherMode::kXts, CipherPadding::kNone, 15, true, 602, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.mode);
    CAPTURE(c.length);
    CipherSetup setup = Setup(32, c.mode);
    setup.padding = c.padding;
    CngCipher encrypting;
    REQUIRE(encrypting.Init(kAes, setup) == 0);
    String output("before");
    CHECK(encrypting.Encrypt(First(c.length), c.final, output, nullptr) == c.error);
    // The text from before is 6 bytes long, and the decryption below skips them.
    CHECK(output.Length() == 6 + c.produced);
    if (c.error != 0 || !c.final) continue;

    setup.decrypt = true;
    CngCipher decrypting;
    REQUIRE(decrypting.Init(kAes, setup) == 0);
    String plain;
    CHECK(decrypting.Decrypt(ByteView(output).subspan(6), true, plain, nullptr) == 0);
    CHECK(plain == std::string_view(kBytes).substr(0, static_cast<size_t>(c.length)));
  }
}

TEST_CASE("XTS is the same over the platform's own mode and over its single blocks") {
  // Two data units of 512 bytes and a third of 40, which ends in half a block and so needs
  // stealing.
  const std::string data = Sequence(1024 + 40);
  const char* options = "AESXTSInitialTweak=7,AESXTSDataUnitLength=520";  // 512 in whole blocks
  const std::string native = Run(Setup(32, CipherMode::kXts, false, options), data, {1064});
  // The unit's number has to go on from call to call, or the second piece would get the first
  // one's tweak.
  CHECK(Run(Setup(32, CipherMode::kXts, false, options), data, {512, 512, 40}) == native);
  // From here to the end of the test the platform's own mode is hidden. The last check decrypts
  // with single blocks what the platform's mode encrypted.
  HiddenFeature old_platform(u"XTS-AES");
  CHECK(Run(Setup(32, CipherMode::kXts, false, options), data, {1024, 40}) == native);
  CHECK(Run(Setup(32, CipherMode::kXts, true, options), native, {1064}) == data);
}

TEST_CASE("an older platform feeds back single bytes, and nothing pretends otherwise") {
  HiddenFeature old_platform(u"MessageBlockLength");
  CngCipher cipher;
  CHECK(cipher.Init(kAes, Setup(16, CipherMode::kCfb, false, "FeedbackSize=8")) == 0);
  // Falling back to single bytes would give a different ciphertext without a word, so Init fails
  // for 32 bits and also for the default size.
  CHECK(cipher.Init(kAes, Setup(16, CipherMode::kCfb, false, "FeedbackSize=32")) ==
        CryptoError::kNotOnPlatform);
  CHECK(cipher.Init(kAes, Setup(16, CipherMode::kCfb)) == CryptoError::kNotOnPlatform);
}

TEST_CASE("GCM gives out nothing that its tag doesn't vouch for") {
  const AeadSetup message = {.nonce = First(12), .tag_length = 16, .auth_data = BytesOf("head")};
  CipherSetup setup = {.key = First(16)};
  CngCipher encrypting;
  REQUIRE(encrypting.Init(kAesGcm, setup) == 0);
  // GCM in CNG takes tags of 12 to 16 bytes. The refusal leaves the key usable for the next
  // InitAead.
  CHECK(encrypting.InitAead({.nonce = First(12), .tag_length = 8}) == CryptoError::kBadTagLength);
  REQUIRE(encrypting.InitAead(message) == 0);
  String sealed;
  CHECK(encrypting.EncryptAead(First(32), false, sealed) == 0);
  CHECK(encrypting.EncryptAead(First(41).subspan(32), true, sealed) == 0);
  CHECK(sealed.Length() == 41 + 16);
  // A second message under one nonce would break GCM's secrecy and its tags, so the final call
  // ends the message until InitAead is called again.
  CHECK(encrypting.EncryptAead(First(4), true, sealed) != 0);  // under the same nonce

  setup.decrypt = true;
  // Of the 57 bytes, 0 and 40 are the first and last of the ciphertext, 56 is the last of the tag,
  // and -1 changes nothing.
  for (int flipped : {-1, 0, 40, 56}) {
    CAPTURE(flipped);
    String changed = sealed;
    if (flipped >= 0) changed.Data()[flipped] ^= 1;
    CngCipher decrypting;
    REQUIRE(decrypting.Init(kAesGcm, setup) == 0);
    REQUIRE(decrypting.InitAead(message) == 0);
    String plain;
    const ByteView bytes = changed;
    // Succeeds even if byte 0 was changed, as the tag comes at the end. Nothing from this piece
    // may be left in the output once the tag has failed.
    CHECK(decrypting.DecryptAead(bytes.first(16), false, plain) == 0);
    CHECK(decrypting.DecryptAead(bytes.subspan(16), true, plain) == (flipped < 0 ? 0 : CryptoError::kBadTag));
    CHECK(plain == (flipped < 0 ? std::string_view(kBytes).substr(0, 41) : ""));
    REQUIRE(decrypting.InitAead(message) == 0);
    // 15 bytes are too short to hold the tag of 16.
    CHECK(decrypting.DecryptAead(bytes.first(15), true, plain) == CryptoError::kBadTag);
  }
}

TEST_CASE("a function that the platform lacks ends a cipher's setup") {
  for (const char* missing : {"BCryptOpenAlgorithmProvider", "BCryptGetProperty", "BCryptImportKey"}) {
    CAPTURE(missing);
    // Makes the next Init look up its functions again, so that the hidden one is missed even if an
    // earlier test had found it.
    CngUnloadAll();
    HiddenEntryPoint hidden("Bcrypt.dll", missing);
    CngCipher cipher;
    CHECK(cipher.Init(kAes, Setup(16, CipherMode::kCbc)) == CryptoError::kNotOnPlatform);
  }
  // Drops what was loaded while a function was hidden, so that later tests start afresh.
  CngUnloadAll();
}

TEST_CASE("padding that can't be made or isn't one leaves the output as it was") {
  CipherSetup setup = Setup(16, CipherMode::kCbc);
  setup.padding = CipherPadding::kIso10126;
  String output("kept");
  {
    // Five bytes need eleven of padding, and the empty source can't supply them. It is in force
    // for this block alone.
    ScriptedRandom nothing({});
    CngCipher cipher;
    REQUIRE(cipher.Init(kAes, setup) == 0);
    CHECK(cipher.Encrypt(First(5), true, output, nullptr) == CryptoError::kNotOnPlatform);
  }
  setup.padding = CipherPadding::kNone;
  // Encrypted without padding, so the decrypted block ends in 0x80. As a PKCS7 count that is 128,
  // more than the 16 bytes of a block.
  const std::string sealed = Run(setup, std::string(16, '\x80'), {16});
  setup.padding = CipherPadding::kPkcs7;
  setup.decrypt = true;
  CngCipher cipher;
  REQUIRE(cipher.Init(kAes, setup) == 0);
  CHECK(cipher.Decrypt(BytesOf(sealed), true, output, nullptr) == Error::kRefused);
  CHECK(output == "kept");
}
