/*
 * Derives Schnorr keys on Curve448 from seeds, signs with them, and checks that a signature is
 * accepted only with its own key, message and bytes, and that malformed seeds and keys get
 * distinct errors.
 */
#include "netlib/pubkey/edwards/curve448_schnorr.h"

#include "netlib/pubkey/libcrypto_keys.h"

using namespace tarn;
using namespace tarn::pubkey;

TEST_CASE("Schnorr signatures fit their key and message, and no other") {
  std::mt19937 random(448);
  for (int round = 0; round < 10; ++round) {
    // The message has as many bytes as the round's number, so the first one is empty.
    const String seed = RandomBytes(random, 32), message = RandomBytes(random, round);
    String key, other_key, signature;
    REQUIRE(Curve448SchnorrDeriveKey(seed, key) == 0);
    REQUIRE(Curve448SchnorrDeriveKey(RandomBytes(random, 32), other_key) == 0);
    REQUIRE(Curve448SchnorrSign(message, key, signature) == 0);
    // The public key is the 56 bytes that start at offset 56 of the derived key.
    const ByteView public_key = ByteView(key).subspan(56, 56), other = ByteView(other_key).subspan(56, 56);
    CHECK(signature.Length() == 112);
    CHECK(Curve448SchnorrVerify(message, public_key, signature));
    CHECK_FALSE(Curve448SchnorrVerify(message, other, signature));
    CHECK_FALSE(Curve448SchnorrVerify(seed, public_key, signature));
    // The start moves by 3 each round, so different bytes are altered: 0, 37, 74 and 111 in the
    // first round, 3, 40 and 77 in the second.
    for (int i = 3 * round; i < 112; i += 37) {
      String altered = signature;
      altered.Bytes()[i] ^= 1 << i % 8;
      CHECK_FALSE(Curve448SchnorrVerify(message, public_key, altered));
    }
  }
}

TEST_CASE("a Schnorr key of the wrong form signs nothing") {
  String key, signature;
  CHECK(Curve448SchnorrDeriveKey(BytesOf("short"), key) == SchnorrError::kSeedLength);
  CHECK(Curve448SchnorrSign({}, BytesOf("short"), signature) == SchnorrError::kKeyLength);
  // This relies on the failed derivation having left key empty. The length then passes, and the
  // scalar made of ff bytes is what gets refused.
  REQUIRE(key.AppendRepeated(144, '\xff') == 0);
  CHECK(Curve448SchnorrSign({}, key, signature) == SchnorrError::kKeyScalar);
}
