/*
 * Runs the CNG hash and HMAC classes against a Bcrypt.dll whose calls can be counted, hidden or
 * forced to fail. A message goes through Init, Update with true on its last piece, and GetDigest;
 * Reset then opens the next one. Providers and looked-up functions belong to the whole process, so
 * the cases that hide or count entry points call CngUnloadAll first, or they would meet what an
 * earlier case left open.
 */
#include "netlib/crypto/cng/cng_hasher.h"

#include <doctest/doctest.h>

#include <optional>
#include <string>

#include "netlib/base/errors.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/hex_of.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::platform;

namespace {

constexpr int kSha1 = 0;
constexpr int kSha256 = 1;

// FIPS 180-4's example.
constexpr char kAbc[] = "a9993e364706816aba3e25717850c26c9cd0d89d";

std::string Digest(const Hasher& hasher) {
  return HexOf(hasher.GetDigest());
}

}  // namespace

TEST_CASE("a reset drops what was fed, on a platform with reusable hashes and without") {
  for (bool is_old : {false, true}) {
    CAPTURE(is_old);
    CngUnloadAll();
    std::optional<HiddenFeature> old_platform;
    // Declared before the hasher, so the feature stays hidden until the hasher is gone.
    if (is_old) old_platform.emplace(u"ReusableHash");
    CngHasher hasher;
    REQUIRE(hasher.Init(kSha1) == 0);
    REQUIRE(hasher.Update(BytesOf("xyz"), false) == 0);
    REQUIRE(hasher.Reset() == 0);
    // The first round follows a message left unfinished, the second one that was finished, so
    // Reset is tried from both states.
    for (int message = 0; message < 2; ++message) {
      CHECK(hasher.Update(BytesOf("abc"), true) == 0);
      CHECK(Digest(hasher) == kAbc);
      REQUIRE(hasher.Reset() == 0);
    }
  }
  CngUnloadAll();
}

TEST_CASE("a clone goes on by itself in the middle of a message") {
  CngHasher hasher;
  REQUIRE(hasher.Init(kSha1) == 0);
  REQUIRE(hasher.Update(BytesOf("ab"), false) == 0);
  auto clone = hasher.Clone();
  REQUIRE(clone != nullptr);
  // Finishing the original first would spoil the clone's digest if the two shared any state.
  CHECK(hasher.Update(BytesOf("d"), true) == 0);
  CHECK(clone->Update(BytesOf("c"), true) == 0);
  CHECK(Digest(*clone) == kAbc);
  CHECK(Digest(hasher) != kAbc);
}

TEST_CASE("a provider serves the whole process until the functions are unloaded") {
  auto opened = [] { return CallCount("Bcrypt.dll", "BCryptOpenAlgorithmProvider"); };
  auto closed = [] { return CallCount("Bcrypt.dll", "BCryptCloseAlgorithmProvider"); };
  CngUnloadAll();
  const int opened_before = opened();
  const int closed_before = closed();
  const int loads = LoadCount("Bcrypt.dll");
  {
    CngHasher a, b;
    CngHmac mac;
    CHECK(a.Init(kSha256) == 0);
    CHECK(b.Init(kSha256) == 0);
    CHECK(mac.Init(kSha256, BytesOf("key")) == 0);
  }
  // Three Inits open two providers: a and b share one, and the HMAC takes another.
  CHECK(opened() == opened_before + 2);
  CngUnloadAll();
  CHECK(closed() == closed_before + 2);
  CHECK(LoadCount("Bcrypt.dll") == loads);
}

TEST_CASE("what the platform lacks is an error, and no digest") {
  // Without opening or creating, Init fails and Update repeats its error. A missing hash or finish
  // function shows only in Update, and a missing duplicate function only as a null Clone.
  struct {
    const char* missing;
    int init;
    int update;
    bool clones;
  } cases[] = {
      {"BCryptOpenAlgorithmProvider", 600, 600, true},
      {"BCryptCreateHash", 600, 600, true},
      {"BCryptHashData", 0, 600, true},
      {"BCryptFinishHash", 0, 600, true},
      {"BCryptDuplicateHash", 0, 0, false},
  };
  for (auto& c : cases) {
    CAPTURE(c.missing);
    CngUnloadAll();
    HiddenEntryPoint hidden("Bcrypt.dll", c.missing);
    CngHasher hasher;
    CHECK(hasher.Init(kSha1) == c.init);
    CHECK((hasher.Clone() != nullptr) == c.clones);
    CHECK(hasher.Update(BytesOf("abc"), true) == c.update);
    CHECK(hasher.GetDigestSize() == (c.update == 0 ? 20 : 0));
  }
  // A provider still open from the loop would spare Init the call that is forced to fail below.
  CngUnloadAll();

  CngHasher hasher;
  CHECK(hasher.Init(4) == CryptoError::kNotOnPlatform);
  ForcedResult forced("Bcrypt.dll", "BCryptOpenAlgorithmProvider", CryptoStatus::kFailed);
  CHECK(hasher.Init(kSha1) == Error::kRefused);
}
