#include "netlib/crypto/random/random_generator.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "netlib/crypto/cng/entry_points.h"
#include "platform/random.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::platform;

TEST_CASE("a draw takes the first source that works, and only that") {
  struct {
    const char* failing;
    int opened;  // contexts by the first draw, one call failing since the container is new
    int error;
  } cases[] = {
      {nullptr, 0, 0},
      {"BCryptGenRandom", 2, 0},
      {"CryptGenRandom", 1, CryptoError::kNotOnPlatform},  // and BCryptGenRandom: its module is hidden
  };
  auto opened = [] { return CallCount("Advapi32.dll", "CryptAcquireContextA"); };
  for (auto& c : cases) {
    CAPTURE(c.failing);
    std::optional<HiddenModule> no_bcrypt;
    std::optional<ForcedResult> no_capi;
    if (c.failing != nullptr) no_bcrypt.emplace("Bcrypt.dll");
    if (c.error != 0) no_capi.emplace("Advapi32.dll", c.failing, 0);
    CngUnloadAll();

    RandomGenerator generator;
    std::vector<uint8_t> bytes(64);
    const int before = opened();
    CHECK(generator.GetBytes(bytes.data(), bytes.size()) == c.error);
    CHECK(opened() == before + c.opened);
    CHECK(generator.GetBytes(bytes.data(), bytes.size()) == c.error);
    CHECK(opened() == before + c.opened);
    CHECK(std::all_of(bytes.begin(), bytes.end(), [](uint8_t b) { return b == 0; }) == (c.error != 0));
  }
  CngUnloadAll();
}

TEST_CASE("without CryptoAPI's module there is no source at all") {
  HiddenModule hidden("Advapi32.dll");
  CngUnloadAll();
  String string("old");
  CHECK(RandomGenerator::FillString(32, string) == CryptoError::kNotOnPlatform);
  CHECK(string.IsEmpty());
  CngUnloadAll();
}

TEST_CASE("zero bytes are drawn again") {
  const uint8_t script[] = {7, 0, 9, 0, 0, 5};
  ScriptedRandom scripted(script);
  uint8_t bytes[3];
  RandomGenerator generator;
  REQUIRE(generator.GetNonZeroBytes(bytes, sizeof bytes) == 0);
  CHECK(bytes[1] == 5);
  CHECK(generator.GetNonZeroBytes(bytes, 1) == CryptoError::kNotOnPlatform);
  CHECK(generator.GetBytes(nullptr, 3) == 0);
}
