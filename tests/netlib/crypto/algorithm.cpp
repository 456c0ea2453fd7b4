/*
 * Drives CryptoAlgorithm through selection by number and by name, on its own code and on the
 * platform's. Known digests and MACs prove that the selected object is the right one, and error
 * codes and texts prove why a selection was refused. Further cases cover FIPS mode, which changes
 * where an algorithm runs, and copying or resetting a hash in mid-message. A selection must
 * succeed before the hasher or cipher is used.
 */
#include "netlib/crypto/algorithm.h"

#include <doctest/doctest.h>

#include "fips_mode.h"
#include "hex_of.h"
#include "netlib/base/errors.h"
#include "netlib/crypto/errors.h"
#include "platform/modules/modules.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

const ByteView kAbc = BytesOf("abc");

// The whole message goes in as a final piece, so the hasher is finished afterwards and needs a
// Reset before another message. Eight bytes give the 16 hex digits that the tables hold.
std::string DigestStart(CryptoAlgorithm& algorithm) {
  REQUIRE(algorithm.GetHasher()->Update(kAbc, true) == 0);
  return HexOf(algorithm.GetHasher()->GetDigest(), 8);
}

}  // namespace

TEST_CASE("every digest goes by its names, on the platform too where it serves it") {
  struct {
    int id;
    // Unused places are null and skipped by the loop; the last row has no name at all and is
    // reached by its number alone.
    const char* names[3];
    // In bytes. MD5SHA1 has 16 + 20 = 36 because it is both digests in a row, which is why its
    // start equals that of MD5.
    int size;
    const char* start;  // of the digest of "abc"
    bool is_on_platform = false;
  } cases[] = {
      {23, {"SHA1", "sha-1"}, 20, "a9993e364706816a", true},
      {24, {"md5"}, 16, "900150983cd24fb0"},
      {25, {"Sha256", "SHA-256"}, 32, "ba7816bf8f01cfea", true},
      {26, {"SHA224", "SHA-224"}, 28, "23097d223405d822"},
      {27, {"SHA512", "SHA-512"}, 64, "ddaf35a193617aba", true},
      {28, {"SHA512/224", "SHA-512/224"}, 28, "4634270f707b6a54"},
      {29, {"SHA512/256", "SHA-512/256"}, 32, "53048e2681941ef9"},
      {30, {"SHA384", "SHA-384"}, 48, "cb00753f45a35e8b", true},
      {31, {"RIPEMD160", "RIPEMD-160", "MD160"}, 20, "8eb208f7e05d987a"},
      {32, {"MD4"}, 16, "a448017aaf21d852"},
      {33, {"MD2"}, 16, "da853b0d3f88d99b"},
      {34, {"MD5SHA1"}, 36, "900150983cd24fb0"},
      {35, {"SHA3_224", "SHA-3-224", "SHA3-224"}, 28, "e642824c3f8cf24a"},
      {36, {"SHA3_256", "SHA-3-256", "SHA3-256"}, 32, "3a985da74fe225b2"},
      {37, {"SHA3_384", "SHA-3-384", "SHA3-384"}, 48, "ec01498288516fc9"},
      {38, {"SHA3_512", "SHA-3-512", "SHA3-512"}, 64, "b751850b1a57168a"},
      {39, {"SHAKE128"}, 32, "5881092dd818bf5c"},
      {40, {"SHAKE256"}, 64, "483366601360a877"},
      {42, {}, 32, "4e03657aea45a94f"},  // Keccak-256
  };
  for (auto& c : cases) {
    CAPTURE(c.id);
    for (const char* name : c.names)
      if (name != nullptr) CHECK(HashAlgorithmIdFromName(name) == c.id);
    CHECK(GetHashSize(c.id) == c.size);
    CryptoAlgorithm own, platform;
    REQUIRE(own.SelectHash(c.id) == 0);
    CHECK(DigestStart(own) == c.start);
    CHECK(own.GetHasher()->GetDigestSize() == c.size);
    // An explicit request for the platform is not quietly served by the own code: it fails with
    // kNotOnPlatform.
    const int on_platform = platform.SelectHash(c.id, CryptoPath::kPlatform);
    CHECK(on_platform == (c.is_on_platform ? 0 : CryptoError::kNotOnPlatform));
    if (c.is_on_platform) CHECK(DigestStart(platform) == c.start);
  }
  CryptoAlgorithm algorithm;
  CHECK(algorithm.SelectHashByName("SHA257") == CryptoError::kUnavailable);
}

TEST_CASE("HMACs go by any name that holds HMAC and the hash") {
  struct {
    // The hash must appear in its undashed spelling, so HMAC-SHA256 is found but HMAC-SHA-256 is
    // not. The truncated SHA-512 variants are refused too, rather than taken for the SHA512 that
    // their names contain.
    const char* name;
    int id;
    const char* start;  // RFC 2202 and 4231, the second case
  } cases[] = {
      {"hmacsha1", 45, "effcdf6ae5eb2fa2"},
      {"HmacMD5", 46, "750c783e6ab0b503"},
      {"HMAC-SHA256", 47, "5bdcc146bf60754e"},
      {"hmac_sha224", 48, "a30e01098bc6dbbf"},
      {"HMACSHA512", 49, "164b7a7bfcf819e2"},
      {"hmacsha384", 50, "af45d2e376484031"},
      {"HMAC-RIPEMD160", 51, "dda6c0213a485a9e"},
      {"HMAC-SHA-256", -1, nullptr},
      {"HMACSHA512/256", -1, nullptr},
      {"hmacsha512/224", -1, nullptr},
      {"SHA256", -1, nullptr},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    CHECK(HmacAlgorithmIdFromName(c.name) == c.id);
    for (int path : {CryptoPath::kOwn, CryptoPath::kPlatform}) {
      CryptoAlgorithm hmac;
      const int error = hmac.SelectHmacByName(c.name, BytesOf("Jefe"), path);
      // The exact code is fixed for the own path only. The platform may refuse more of these
      // hashes, but whatever it accepts must give the same MAC.
      if (path == CryptoPath::kOwn) CHECK(error == (c.id < 0 ? CryptoError::kUnavailable : 0));
      if (error != 0) continue;
      CHECK(hmac.GetMacHasher()->Update(BytesOf("what do ya want for nothing?"), true) == 0);
      CHECK(HexOf(hmac.GetMacHasher()->GetMac(), 8) == c.start);
    }
  }
}

TEST_CASE("FIPS mode runs approved algorithms on the platform and refuses all others") {
  CryptoAlgorithm algorithm;
  // Selected before FIPS mode begins, so that there is an own object which the refusals below must
  // leave in place.
  REQUIRE(algorithm.SelectHash(AlgorithmId::kSha1, CryptoPath::kOwn) == 0);
  FipsMode fips;
  CHECK(algorithm.SelectHash(AlgorithmId::kMd5) == CryptoError::kRefusedInFips);
  CHECK(algorithm.SelectHmac(AlgorithmId::kHmacMd5, {}) == CryptoError::kRefusedInFips);
  CHECK(algorithm.Id() == AlgorithmId::kSha1);
  CHECK_FALSE(algorithm.IsOnPlatform());

  // The own object was made with another number for the algorithm than the platform has.
  REQUIRE(algorithm.SelectHash(AlgorithmId::kSha1, CryptoPath::kOwn) == 0);
  // In FIPS mode even an explicit kOwn ends up on the platform.
  CHECK(algorithm.IsOnPlatform());
  CHECK(DigestStart(algorithm) == "a9993e364706816a");
  // SHA-224 gets another code than MD5: it is approved, but the platform doesn't serve it. A Reset
  // after this failed selection reports kOutOfMemory.
  CHECK(algorithm.SelectHash(AlgorithmId::kSha224) == CryptoError::kNotOnPlatform);
  CHECK(algorithm.Reset() == Error::kOutOfMemory);

  const CipherSetup triple_des = {.key = BytesOf("0123456789abcdef01234567"), .mode = CipherMode::kEcb};
  // Blanks around the name and its case don't matter; the error text shows the name as it was
  // looked up, trimmed and in lower case.
  CHECK(algorithm.SelectCipherByName(" 3DES ", triple_des) == CryptoError::kRefusedInFips);
  CHECK(std::string(algorithm.LastErrorText()) ==
        "The symmetrical algorithm 3des is not supported in FIPS mode.");
  // The setting is shared by the whole process, so it is put back right after the one call that
  // needs it. CHECK goes on after a failure, so the line that restores it is still reached.
  ProcessSettings::allow_3des_in_fips = true;
  CHECK(algorithm.SelectCipherByName("tripledes", triple_des) == 0);
  ProcessSettings::allow_3des_in_fips = false;
  CHECK(algorithm.SelectCipherByName("aes128", {}) == CryptoError::kRefusedInFips);
  CHECK(algorithm.SelectCipherByName("aes", {.mode = CipherMode::kOfb}) == CryptoError::kUnavailable);
  CHECK(std::string(algorithm.LastErrorText()) ==
        "The cipher mode is not supported in Windows CNG implementation.");
}

TEST_CASE("a nonce that the platform's AES-GCM can't use is refused with its reason") {
  CryptoAlgorithm gcm;
  REQUIRE(gcm.SelectCipher(AlgorithmId::kAesGcm, {.key = BytesOf("0123456789abcdef")},
                           CryptoPath::kPlatform) == 0);
  CHECK(gcm.InitAead({.nonce = BytesOf("0123456789ab")}) == 0);
  // The nonce of 12 bytes above is the 96 bits the platform asks for; these 8 bytes are only 64.
  CHECK(gcm.InitAead({.nonce = BytesOf("01234567")}) == CryptoError::kUnavailable);
  CHECK(std::string(gcm.LastErrorText()) ==
        "Invalid IV size: Windows CNG requires that the IV size for AES-GCM must be 96 bits.");
}

TEST_CASE("a hash can be dropped and copied in the middle of a message") {
  for (int id : {int{AlgorithmId::kSha256}, int{AlgorithmId::kKeccak256}}) {
    CryptoAlgorithm first, second;
    REQUIRE(first.SelectHash(id) == 0);
    const std::string expected = DigestStart(first);
    REQUIRE(first.Reset() == 0);
    REQUIRE(first.GetHasher()->Update(BytesOf("x"), false) == 0);
    REQUIRE(first.Reset() == 0);
    REQUIRE(first.GetHasher()->Update(BytesOf("ab"), false) == 0);
    // The copy is taken after "ab". One object then finishes "abd" and the other "abc", so shared
    // state would spoil at least one digest. The "x" before the Reset must leave no trace either.
    REQUIRE(second.CopyFrom(first) == 0);
    REQUIRE(first.GetHasher()->Update(BytesOf("d"), true) == 0);
    REQUIRE(second.GetHasher()->Update(BytesOf("c"), true) == 0);
    CHECK(HexOf(second.GetHasher()->GetDigest(), 8) == expected);
    CHECK(HexOf(first.GetHasher()->GetDigest(), 8) != expected);
  }
  CryptoAlgorithm empty, target;
  REQUIRE(target.SelectHash(AlgorithmId::kMd5) == 0);
  // Copying from an object without a selection succeeds and clears the target's selection.
  CHECK(target.CopyFrom(empty) == 0);
  CHECK(target.Id() == AlgorithmId::kNone);
}
