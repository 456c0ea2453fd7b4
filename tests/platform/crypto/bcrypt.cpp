/*
 * Drives the BCrypt-style functions through their handles and checks the status that each call
 * returns. Providers come from Open, and hashes and keys are made from them. The cases cover the
 * lifetime and kind of handles, the point at which an impossible request is refused, and one known
 * encryption result.
 */
#include "platform/crypto/bcrypt.h"

#include <doctest/doctest.h>

#include <cstring>
#include <vector>

using namespace tarn::platform;

namespace {

CryptoHandle Open(const char16_t* name, uint32_t flags = 0) {
  CryptoHandle provider = 0;
  REQUIRE(BCryptOpenAlgorithmProvider(&provider, name, nullptr, flags) == CryptoStatus::kSuccess);
  return provider;
}

}  // namespace

TEST_CASE("a handle that is closed, unknown or of another kind is refused") {
  const CryptoHandle sha = Open(u"SHA256");
  CryptoHandle hash = 0;
  REQUIRE(BCryptCreateHash(sha, &hash, nullptr, 0, 0) == CryptoStatus::kSuccess);
  // The hash outlives its provider: it can still be finished below.
  CHECK(BCryptCloseAlgorithmProvider(sha, 0) == CryptoStatus::kSuccess);
  CHECK(BCryptCloseAlgorithmProvider(sha, 0) == CryptoStatus::kInvalidHandle);

  uint8_t digest[32];
  // Neither the wrong kind of call nor the wrong length uses up the hash, so finishing it with the
  // full 32 bytes still works.
  CHECK(BCryptDestroyKey(hash) == CryptoStatus::kInvalidHandle);
  CHECK(BCryptFinishHash(hash, digest, 20) == CryptoStatus::kInvalidLength);
  CHECK(BCryptFinishHash(hash, digest, 32) == CryptoStatus::kSuccess);
  CHECK(BCryptHashData(hash, digest, 32) == CryptoStatus::kInvalidHandle);  // spent
  CHECK(BCryptDestroyHash(hash) == CryptoStatus::kSuccess);
  CHECK(BCryptDestroyHash(hash) == CryptoStatus::kInvalidHandle);
}

TEST_CASE("what an algorithm can't do is refused when it is asked for") {
  CryptoHandle provider = 0;
  CHECK(BCryptOpenAlgorithmProvider(&provider, u"SHA3-256", nullptr, 0) == CryptoStatus::kUnknownAlgorithm);
  // AES is no hash, so it can't be opened for HMAC, and the handle stays 0 after both failures.
  CHECK(BCryptOpenAlgorithmProvider(&provider, u"AES", nullptr, BCryptFlag::kHmac) ==
        CryptoStatus::kInvalidParameter);
  CHECK(provider == 0);

  const CryptoHandle hmac = Open(u"SHA1", BCryptFlag::kHmac);
  const uint8_t text[] = "password";
  uint8_t key[16];
  // Zero rounds are refused, one is enough. The length 8 leaves out the zero that ends "password".
  CHECK(BCryptDeriveKeyPBKDF2(hmac, text, 8, text, 8, 0, key, sizeof key) == CryptoStatus::kInvalidParameter);
  CHECK(BCryptDeriveKeyPBKDF2(hmac, text, 8, text, 8, 1, key, sizeof key) == CryptoStatus::kSuccess);
  BCryptCloseAlgorithmProvider(hmac, 0);

  const CryptoHandle triple_des = Open(u"3DES");
  const uint32_t segment = 9;  // a block has 8 bytes
  const uint8_t secret[24] = {1, 2, 3};
  CryptoHandle des_key = 0;
  // The size is in bytes: 15 characters and the closing zero, 2 bytes each, make 32.
  CHECK(BCryptSetProperty(triple_des, u"ChainingMode", u"ChainingModeCFB", 32) == CryptoStatus::kSuccess);
  // The property itself is accepted. The segment is compared with the block only when a key is
  // made, so the error shows up there.
  CHECK(BCryptSetProperty(triple_des, u"MessageBlockLength", &segment, 4) == CryptoStatus::kSuccess);
  CHECK(BCryptGenerateSymmetricKey(triple_des, &des_key, secret, 24) == CryptoStatus::kInvalidParameter);
  BCryptCloseAlgorithmProvider(triple_des, 0);
}

// IEEE 1619, vector 1: a key whose halves are equal.
TEST_CASE("XTS-AES gives the standard's first vector") {
  const CryptoHandle xts = Open(u"XTS-AES");
  const uint8_t secret[32] = {};
  CryptoHandle key = 0;
  REQUIRE(BCryptGenerateSymmetricKey(xts, &key, secret, sizeof secret) == CryptoStatus::kSuccess);
  const std::vector<uint8_t> expected = {0x91, 0x7c, 0xf6, 0x9e, 0xbd, 0x68, 0xb2, 0xec, 0x9b, 0x9f, 0xe9,
                                         0xa3, 0xea, 0xdd, 0xa6, 0x92, 0xcd, 0x43, 0xd2, 0xf5, 0x95, 0x98,
                                         0xed, 0x85, 0x8c, 0x02, 0xc2, 0x65, 0x2f, 0xbf, 0x92, 0x2e};
  std::vector<uint8_t> data(32);
  uint8_t unit[8] = {};
  uint32_t length = 0;
  // Input and output are the same buffer, so this also checks that two blocks of 16 bytes can be
  // encrypted in place.
  CHECK(BCryptEncrypt(key, data.data(), 32, nullptr, unit, 8, data.data(), 32, &length) ==
        CryptoStatus::kSuccess);
  CHECK(length == 32);
  CHECK(data == expected);
  BCryptDestroyKey(key);
  BCryptCloseAlgorithmProvider(xts, 0);
}
