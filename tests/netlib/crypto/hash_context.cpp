/*
 * Checks that the hash and HMAC contexts stay usable after an unknown name, a refused allocation,
 * a repeated Final or a dropped message. The order is Init, Update, Final and then reading the
 * result, and a new HashContext starts out with SHA-1.
 */
#include "netlib/crypto/hash/hash_context.h"

#include <doctest/doctest.h>

#include "hex_of.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/mac/hmac_context.h"
#include "refused_memory.h"

using namespace tarn;
using namespace tarn::crypto;

TEST_CASE("a hash context chooses by number and by name, and keeps its choice when the name is unknown") {
  HashContext hash;
  REQUIRE(hash.Update(BytesOf("abc")) == 0);
  REQUIRE(hash.Final() == 0);
  // A second Final has to leave the digest alone and not pad and hash once more.
  REQUIRE(hash.Final() == 0);
  CHECK(HexOf(hash.GetDigest()) == "a9993e364706816aba3e25717850c26c9cd0d89d");

  CHECK(hash.InitByName("sha512/256") == 0);
  for (const char* unknown : {"SHA3-256", "SHA257", ""}) {
    CHECK(hash.InitByName(unknown) == CryptoError::kUnknownAlgorithm);
    CHECK(hash.Index() == LocalHash::kSha512_256);
  }
  // Unlike an unknown name, an unknown number does replace the choice, and the error comes from
  // Update and Final.
  hash.Init(18);
  CHECK(hash.Update(BytesOf("abc")) == CryptoError::kUnknownAlgorithm);
  CHECK(hash.Final() == CryptoError::kUnknownAlgorithm);
}

TEST_CASE("a hash context that finds no memory for another digest goes on with its own") {
  HashContext hash;
  bool is_refused = false;
  test::until_refusal = 1;
  try {
    hash.Init(LocalHash::kSha256);
  } catch (const std::bad_alloc&) {
    is_refused = true;
  }
  REQUIRE(is_refused);
  // This works only if the old digest is kept until the new one has its memory.
  REQUIRE(hash.Update(BytesOf("abc")) == 0);
  REQUIRE(hash.Final() == 0);
  CHECK(HexOf(hash.GetDigest()) == "a9993e364706816aba3e25717850c26c9cd0d89d");
}

TEST_CASE("the padding of Keccak outlives a reset, not a new choice") {
  HashContext hash;
  const auto digest_start = [&] {
    REQUIRE(hash.Final() == 0);
    return HexOf(hash.GetDigest(), 4);
  };
  hash.Init(LocalHash::kSha3_256);
  // It has to follow Init, which puts the standard SHA-3 padding back, as the last check shows.
  hash.SetKeccakPadding(true);
  CHECK(digest_start() == "c5d24601");
  hash.Reset();
  CHECK(digest_start() == "c5d24601");
  hash.Init(LocalHash::kSha3_256);
  CHECK(digest_start() == "a7ffc6f8");
}

TEST_CASE("an HMAC context is ready for the next message, an empty one too") {
  HmacContext hmac;
  CHECK(hmac.Init(18, {}) == CryptoError::kUnknownAlgorithm);
  REQUIRE(hmac.Init(LocalHash::kSha256, BytesOf("key")) == 0);
  std::string empty;
  for (int message = 0; message < 2; ++message) {
    REQUIRE(hmac.Final() == 0);
    CHECK(HexOf(hmac.GetMac(), 8) == "5d5d139563c95b59");
    REQUIRE(hmac.Update(BytesOf("dropped")) == 0);
    hmac.Reset();
  }
  String with_length, plain;
  REQUIRE(hmac.FinalWithBitLength(BytesOf("ab"), true, with_length) == 0);
  // The flag adds the length in bits as eight big-endian bytes: "ab" is 16 bits, so 0x10 comes
  // last.
  REQUIRE(hmac.FinalWithBitLength(BytesOf({"ab\0\0\0\0\0\0\0\x10", 10}), false, plain) == 0);
  CHECK(with_length == plain);
}
