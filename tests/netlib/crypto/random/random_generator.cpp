/*
 * Checks where random bytes come from and what callers see when a source fails. Modules are
 * hidden, results forced or bytes scripted, and then a generator or one of its users draws. CNG is
 * tried before CryptoAPI, and a scripted source stands in for the platform in the later cases. The
 * CNG entry points and the chosen source are shared by the process, so the tests reset them around
 * their changes.
 */
#include "netlib/crypto/random/random_generator.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/kdf/zip_aes_keys.h"
#include "netlib/crypto/random/hash_drbg.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::platform;

TEST_CASE("a draw takes the first source that works, and only that") {
  struct {
    bool has_cng;
    bool has_capi;
    // The count stays the same after the second draw, even where that draw fails: a generator
    // opens its context once.
    int opened;  // contexts, by the first draw
    int error;
  } cases[] = {
      {false, true, 1, 0},
      {true, true, 0, 0},
      {false, false, 1, CryptoError::kNotOnPlatform},
  };
  // The count runs on through the whole process, so the loop compares it with its value before the
  // first draw.
  auto opened = [] { return CallCount("Advapi32.dll", "CryptAcquireContextA"); };
  {
    ForcedResult no_cng("Bcrypt.dll", "BCryptGenRandom", CryptoStatus::kFailed);
    uint8_t byte;
    REQUIRE(RandomGenerator().GetBytes(&byte, 1) == 0);  // makes the key container, which stays
  }
  for (auto& c : cases) {
    CAPTURE(c.has_cng);
    CAPTURE(c.has_capi);
    // Held as optionals so that each row undoes its own hiding when the round ends.
    std::optional<HiddenModule> no_cng;
    std::optional<ForcedResult> no_capi;
    if (!c.has_cng) no_cng.emplace("Bcrypt.dll");
    // CryptGenRandom returns a BOOL, so 0 makes it fail although a context could be opened.
    if (!c.has_capi) no_capi.emplace("Advapi32.dll", "CryptGenRandom", 0);
    // Drops entry points loaded in an earlier round, which would otherwise still be usable while
    // the module is hidden.
    CngUnloadAll();

    RandomGenerator generator;
    std::vector<uint8_t> bytes(64);
    const int before = opened();
    for (int draw = 0; draw < 2; ++draw) {
      CHECK(generator.GetBytes(bytes.data(), bytes.size()) == c.error);
      CHECK(opened() == before + c.opened);
    }
    CHECK(std::all_of(bytes.begin(), bytes.end(), [](uint8_t b) { return b == 0; }) == (c.error != 0));
  }
  CngUnloadAll();
}

TEST_CASE("without CryptoAPI's module there is no source at all") {
  HiddenModule hidden("Advapi32.dll");
  CngUnloadAll();
  // Starts with text, so that the empty result shows that a failure clears it.
  String string("old");
  CHECK(RandomGenerator::FillString(32, string) == CryptoError::kNotOnPlatform);
  CHECK(string.IsEmpty());
  CngUnloadAll();
}

TEST_CASE("zero bytes are drawn again") {
  // The first three bytes give 7, 0, 9. The zero at index 1 is drawn again past two more zeros
  // until 5 comes, which uses up the script, so the next draw fails.
  const uint8_t script[] = {7, 0, 9, 0, 0, 5};
  ScriptedRandom scripted(script);
  uint8_t bytes[3];
  RandomGenerator generator;
  REQUIRE(generator.GetNonZeroBytes(bytes, sizeof bytes) == 0);
  CHECK(bytes[1] == 5);
  CHECK(generator.GetNonZeroBytes(bytes, 1) == CryptoError::kNotOnPlatform);
  CHECK(generator.GetBytes(nullptr, 3) == 0);
}

TEST_CASE("bytes of the library's own generator need a seed of the platform's, once") {
  RandomSource::current = RandomSource::kHashDrbg;
  const std::vector<uint8_t> seed(32, 5);
  // More than one request may ask for, so the draw has to be split; the last byte shows that the
  // rest was filled too.
  std::vector<uint8_t> bytes(HashDrbg::kMaxRequest + 9);
  {
    ScriptedRandom scripted(seed);
    RandomGenerator generator;
    CHECK(generator.GetBytes(bytes.data(), bytes.size()) == 0);
    CHECK(bytes.back() != 0);
    RandomGenerator second;
    // The first generator took all 32 seed bytes, and a second one needs a seed of its own.
    CHECK(second.GetBytes(bytes.data(), 1) == CryptoError::kNotOnPlatform);
  }
  RandomSource::current = RandomSource::kPlatform;
}

TEST_CASE("without random bytes there is neither a salt nor random padding") {
  ScriptedRandom nothing({});
  ZipAesKeys keys;
  CHECK(keys.DeriveWithNewSalt("password", 8) == CryptoError::kNotOnPlatform);
  CHECK(keys.Key().IsEmpty());
  CryptoAlgorithm aes;
  const ByteView key = BytesOf("0123456789abcdef");
  // This padding holds random bytes: "text" leaves 12 of the 16 bytes in the block to fill.
  REQUIRE(aes.SelectCipher(AlgorithmId::kAes, {.key = key, .iv = key, .padding = CipherPadding::kIso10126}) ==
          0);
  String output;
  CHECK(aes.GetCipher()->Encrypt(BytesOf("text"), true, output, nullptr) == CryptoError::kNotOnPlatform);
  CHECK(output.IsEmpty());
}
