/*
 * Checks the X25519, X448, Ed25519 and Ed448 functions in two ways: against the values published
 * in the RFCs, and against libcrypto with random keys. Agree wraps either agreement function, and
 * the other helpers fetch libcrypto's raw keys and signatures in a form that can be compared byte
 * by byte. That works for signatures because EdDSA is deterministic: the same key and message give
 * the same bytes. The later tests cover the edges: values of low order, unreduced encodings,
 * altered signatures and wrong lengths. The random generators have fixed seeds, so each run sees
 * the same inputs.
 */
#include <algorithm>

#include "netlib/pubkey/edwards/eddsa.h"
#include "netlib/pubkey/edwards/x25519.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

using Agreement = int (*)(ByteView, ByteView, std::span<uint8_t>);

// The secret is as long as u, 32 or 56 bytes, so the output is sized by it. A test for failure
// passes the error it expects, and the returned string is then of no interest.
String Agree(Agreement agreement, ByteView scalar, ByteView u, int expected = 0) {
  String out;
  REQUIRE(out.SetLength(static_cast<int>(u.size())) == 0);
  REQUIRE(agreement(scalar, u, {out.Bytes(), u.size()}) == expected);
  return out;
}

// The raw bytes are the seed for the Ed kinds and the unclamped scalar for the X kinds.
Libcrypto<EVP_PKEY> PrivateKey(int kind, const String& bytes) {
  return Libcrypto<EVP_PKEY>(EVP_PKEY_new_raw_private_key(kind, nullptr, bytes.Bytes(), bytes.View().size()));
}

// The first call, without a buffer, only asks for the length; the second fills the string.
String PublicKeyOf(const Libcrypto<EVP_PKEY>& key) {
  size_t length = 0;
  REQUIRE(EVP_PKEY_get_raw_public_key(key.get(), nullptr, &length) == 1);
  String bytes;
  REQUIRE(bytes.SetLength(static_cast<int>(length)) == 0);
  REQUIRE(EVP_PKEY_get_raw_public_key(key.get(), bytes.Bytes(), &length) == 1);
  return bytes;
}

String LibcryptoSign(const Libcrypto<EVP_PKEY>& key, ByteView message) {
  Libcrypto<EVP_MD_CTX> context(EVP_MD_CTX_new());
  // No digest is named because EdDSA hashes the message itself. For the same reason the message
  // goes in by the one-shot EVP_DigestSign and not by updates.
  REQUIRE(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
  size_t length = 0;
  REQUIRE(EVP_DigestSign(context.get(), nullptr, &length, message.data(), message.size()) == 1);
  String signature;
  REQUIRE(signature.SetLength(static_cast<int>(length)) == 0);
  REQUIRE(EVP_DigestSign(context.get(), signature.Bytes(), &length, message.data(), message.size()) == 1);
  return signature;
}

}  // namespace

TEST_CASE("X25519 and X448 give the published secrets (RFC 7748, 5.2)") {
  // The second u for X25519 ends in 93, which has the top bit set. That bit has to be dropped,
  // making it 13, or the secret comes out different.
  struct {
    Agreement agreement;
    const char *scalar, *u, *secret;
  } cases[] = {
      {X25519, "a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4",
       "e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c",
       "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552"},
      {X25519, "4b66e9d4d1b4673c5ad22691957d6af5c11b6421e0ea01d42ca4169e7918ba0d",
       "e5210f12786811d3f4b7959d0538ae2c31dbe7106fc03c3efc4cd549c715a493",
       "95cbde9476e8907d7aade45cb4b873f88b595a68799fa152e6f8f7647aac7957"},
      {X448,
       "3d262fddf9ec8e88495266fea19a34d28882acef045104d0d1aae121700a779c984c24f8cdd78fbff44943eba368f54b29259"
       "a4f"
       "1c600ad3",
       "06fce640fa3487bfda5f6cf2d5263f8aad88334cbd07437f020f08f9814dc031ddbdc38c19c6da2583fa5429db94ada18aa7a"
       "7fb"
       "4ef8a086",
       "ce3e4ff95a60dc6697da1db1d85e6afbdf79b50a2412d7546d5f239fe14fbaadeb445fc66a01b0779d98223961111e2176628"
       "2f7"
       "3dd96b6f"},
  };
  for (auto& c : cases) CHECK(Agree(c.agreement, FromHex(c.scalar), FromHex(c.u)) == FromHex(c.secret));
}

TEST_CASE("keys, signatures and secrets are those of libcrypto") {
  std::mt19937 random(25519);
  // Length is that of the private key, and only for Ed448 does it differ from the scalar's size:
  // 57 bytes against X448's 56.
  struct {
    int kind, length;
    int (*make_public)(ByteView, ByteString&);
  } cases[] = {
      {EVP_PKEY_ED25519, 32, Ed25519PublicFromSeed},
      {EVP_PKEY_ED448, 57, Ed448PublicFromSeed},
      {EVP_PKEY_X25519, 32, X25519PublicFromPrivate},
      {EVP_PKEY_X448, 56, X448PublicFromPrivate},
  };
  for (auto& c : cases) {
    // The message grows by 9 bytes a round, from empty to 171, so it passes the 128-byte block of
    // SHA-512 and the 136 bytes that SHAKE256 takes in at once.
    for (int round = 0; round < 20; ++round) {
      CAPTURE(c.kind);
      const String secret = RandomBytes(random, c.length), message = RandomBytes(random, 9 * round);
      const Libcrypto<EVP_PKEY> key = PrivateKey(c.kind, secret);
      String public_key, signature;
      REQUIRE(c.make_public(secret, public_key) == 0);
      CHECK(public_key == PublicKeyOf(key));
      if (c.kind == EVP_PKEY_X25519 || c.kind == EVP_PKEY_X448) {
        const Libcrypto<EVP_PKEY> peer = PrivateKey(c.kind, RandomBytes(random, c.length));
        // Our function gets the private bytes and the peer's public key, while libcrypto works
        // from its own objects. Equal secrets show that both clamp the scalar alike.
        CHECK(Agree(c.kind == EVP_PKEY_X448 ? X448 : X25519, secret, PublicKeyOf(peer)) ==
              LibcryptoAgree(key, peer));
      } else if (c.kind == EVP_PKEY_ED25519) {
        REQUIRE(Ed25519Sign(message, public_key, secret, signature) == 0);
        CHECK(signature == LibcryptoSign(key, message));
        CHECK(Ed25519Verify(message, public_key, signature));
      } else {
        // Ed448 takes a context in every signature, and the empty one is the plain case. Ed25519
        // has a separate function for contexts.
        REQUIRE(Ed448Sign(message, {}, public_key, secret, signature) == 0);
        CHECK(signature == LibcryptoSign(key, message));
        CHECK(Ed448Verify(message, {}, public_key, signature));
      }
    }
  }
}

TEST_CASE("signatures with a context or of a digest are the published ones (RFC 8032, 7.2 to 7.5)") {
  const String message = FromHex("f726936d19c800494e3fdaff20b276a8"), context("foo"), abc("abc");
  String public_key, signature;

  String seed = FromHex("0305334e381af78f141cb666f6199f57bc3495335a256a95bd2a55bf546663f6");
  REQUIRE(Ed25519PublicFromSeed(seed, public_key) == 0);
  REQUIRE(Ed25519CtxSign(message, context, public_key, seed, signature) == 0);
  CHECK(signature == FromHex("55a4cc2f70a54e04288c5f4cd1e45a7bb520b36292911876cada7323198dd87a"
                             "8b36950b95130022907a7fb7c4e9b2d5f6cca685a587b4b21f4b888e4e7edb0d"));
  CHECK(Ed25519CtxVerify(message, context, public_key, signature));
  // The context goes into the hash, so a signature made with one must not pass as a plain
  // signature of the same message.
  CHECK_FALSE(Ed25519Verify(message, public_key, signature));

  seed = FromHex("833fe62409237b9d62ec77587520911e9a759cec1d19755b7da901b96dca3d42");
  REQUIRE(Ed25519PublicFromSeed(seed, public_key) == 0);
  // The false says that abc is the message itself and still has to be hashed. With true the input
  // would have to be a finished digest of 64 bytes.
  REQUIRE(Ed25519PhSign(abc, false, {}, public_key, seed, signature) == 0);
  CHECK(signature == FromHex("98a70222f0b8121aa9d30f813d683f809e462b469c7ff87639499bb94e6dae41"
                             "31f85042463c2a355a2003d062adf5aaa10b8c61e636062aaad11c2a26083406"));
  CHECK(Ed25519PhVerify(abc, false, {}, public_key, signature));
  // The prehashed form is bound to its context, too: a signature made with the empty one fails
  // under "foo".
  CHECK_FALSE(Ed25519PhVerify(abc, false, context, public_key, signature));

  seed = FromHex(
      "c4eab05d357007c632f3dbb48489924d552b08fe0c353a0d4a1f00acda2c463afbea67c5e8d2877c5e3bc397a659949ef8"
      "021e954e0a12274e");
  REQUIRE(Ed448PublicFromSeed(seed, public_key) == 0);
  REQUIRE(Ed448Sign(FromHex("03"), context, public_key, seed, signature) == 0);
  CHECK(signature == FromHex("d4f8f6131770dd46f40867d6fd5d5055de43541f8c5e35abbcd001b32a89f7d2151f7647f11d8ca"
                             "2ae279fb842d607217fce"
                             "6e042f6815ea000c85741de5c8da1144a6a1aba7f96de42505d7a7298524fda538fccbbb754f578"
                             "c1cad10d54d0d5428407e"
                             "85dcbc98a49155c13764e66c3c00"));
  CHECK(Ed448Verify(FromHex("03"), context, public_key, signature));

  seed = FromHex(
      "833fe62409237b9d62ec77587520911e9a759cec1d19755b7da901b96dca3d42ef7822e0d5104127dc05d6dbefde69e3ab"
      "2cec7c867c6e2c49");
  REQUIRE(Ed448PublicFromSeed(seed, public_key) == 0);
  REQUIRE(Ed448PhSign(abc, false, {}, public_key, seed, signature) == 0);
  CHECK(signature == FromHex("822f6901f7480f3d5f562c592994d9693602875614483256505600bbc281ae381f54d6bce2ea911"
                             "574932f52a4e6cadd7876"
                             "9375ec3ffd1b801a0d9b3f4030cd433964b6457ea39476511214f97469b57dd32dbc560a9a94d00"
                             "bff07620464a3ad203df7"
                             "dc7ce360c3cd3696d9d9fab90f00"));
  CHECK(Ed448PhVerify(abc, false, {}, public_key, signature));
}

TEST_CASE("a peer's value of low order gives no secret") {
  std::mt19937 random(7748);
  for (const auto& [agreement, length] : {std::pair<Agreement, int>{X25519, 32}, {X448, 56}}) {
    const String scalar = RandomBytes(random, length);
    String u;
    REQUIRE(u.SetLength(length) == 0);
    // 0 and 1 are u-coordinates of low order. A clamped scalar is a multiple of the cofactor, 8
    // for X25519 and 4 for X448, so the product is zero whatever the scalar. Such a secret would
    // depend on nobody's key and has to be reported as an error.
    for (uint8_t value : {0, 1}) {
      u.Bytes()[0] = value;
      Agree(agreement, scalar, u, KeyAgreementError::kLowOrderPoint);
    }
    // u still holds the low-order value 1, so the length of the output is checked before the
    // outcome of the multiplication.
    CHECK(agreement(scalar, u, {u.Bytes(), 31}) == KeyAgreementError::kWrongLength);
  }
}

TEST_CASE("the base point's short cut gives what any other way gives") {
  std::mt19937 random(9);
  const String scalar = RandomBytes(random, 32), scalar448 = RandomBytes(random, 56);
  // 9 is the base point's u, little-endian, so multiplying it by the scalar has to give the public
  // key.
  String u = FromHex("0900000000000000000000000000000000000000000000000000000000000000"), public_key;
  REQUIRE(X25519PublicFromPrivate(scalar, public_key) == 0);
  // The value stays 9, but the bytes are no longer those of the base point.
  u.Bytes()[31] = 0x80;  // a bit that doesn't count
  CHECK(Agree(X25519, scalar, u) == public_key);

  // 5 + p
  String u448 = FromHex(
      "04000000000000000000000000000000000000000000000000000000ffffffffffffffffffffffffffffffffffffff"
      "ffffffffffffffffff");
  // p is 2^448 - 2^224 - 1, so 5 + p is 2^448 - 2^224 + 4: a byte 04, 27 zero bytes and 28 of ff.
  // It still fits into 56 bytes, and X448 has to reduce it to the base point's 5 rather than
  // refuse it.
  REQUIRE(X448PublicFromPrivate(scalar448, public_key) == 0);
  CHECK(Agree(X448, scalar448, u448) == public_key);
}

TEST_CASE("altered signatures and crafted points are refused") {
  std::mt19937 random(8032);
  const String message("message");
  const String seed = RandomBytes(random, 32), seed448 = RandomBytes(random, 57);
  String public_key, public_key448, signature, signature448;
  REQUIRE(Ed25519PublicFromSeed(seed, public_key) == 0);
  REQUIRE(Ed25519Sign(message, public_key, seed, signature) == 0);
  REQUIRE(Ed448PublicFromSeed(seed448, public_key448) == 0);
  REQUIRE(Ed448Sign(message, {}, public_key448, seed448, signature448) == 0);

  // R is in bytes 0 to 31 and S in 32 to 63, so the steps reach both. At i = 33, for example, bit
  // 1 of the second byte of S is flipped.
  for (int i = 0; i < 64; i += 3) {
    String altered = signature;
    altered.Bytes()[i] ^= 1 << i % 8;
    CHECK_FALSE(Ed25519Verify(message, public_key, altered));
  }
  // The same for Ed448, where R and S take 57 bytes each.
  for (int i = 0; i < 114; i += 3) {
    String altered = signature448;
    altered.Bytes()[i] ^= i % 57 == 56 ? 0x80 : 1 << i % 8;
    CHECK_FALSE(Ed448Verify(message, {}, public_key448, altered));
  }

  // S = q
  String altered = signature448;
  const String order = FromHex(
      "f34458ab92c27823558fc58d72c26c219036d6ae49db4ec4e923ca7cffffffffffffffffffffffffffffff"
      "ffffffffffffffffffffffff3f");
  // S starts at byte 57 and must be below the order q. Only 56 bytes are copied, as q fits into
  // them; the last byte of S is zero in a proper signature and stays so.
  std::copy_n(order.Bytes(), 56, altered.Bytes() + 57);
  CHECK_FALSE(Ed448Verify(message, {}, public_key448, altered));

  // The points of order 4, as a key and as R.
  for (uint8_t sign : {0x00, 0x80}) {
    String small;
    REQUIRE(small.SetLength(57) == 0);
    small.Bytes()[56] = sign;
    // The signature was made for another key, so it must fail under this one. Below, the point
    // replaces R while S stays, and the equation no longer holds either.
    CHECK_FALSE(Ed448Verify(message, {}, small, signature448));
    altered = signature448;
    std::copy_n(small.Bytes(), 57, altered.Bytes());
    CHECK_FALSE(Ed448Verify(message, {}, public_key448, altered));
  }
}

TEST_CASE("a small-order part of an Ed448 key does not matter, as the equation is checked four times over") {
  // R = (1, 0) and S = 0: 4·(R + k·A) is neutral for every k when A has order 4, too.
  String key, signature;
  REQUIRE(key.SetLength(57) == 0);
  REQUIRE(signature.SetLength(114) == 0);
  // The contrast to the test before: a key of small order isn't refused as such, only when the
  // equation fails.
  CHECK(Ed448Verify(BytesOf("any"), {}, key, signature));
}

TEST_CASE("lengths that don't fit are told apart") {
  std::mt19937 random(1);
  const String seed = RandomBytes(random, 32), seed448 = RandomBytes(random, 57);
  const String long_context = RandomBytes(random, 256), short_digest = RandomBytes(random, 63);
  String signature("kept");
  // The seeds stand in for public keys in these calls. That will do, as the lengths are checked
  // before the keys are used.
  CHECK(Ed25519Sign({}, seed448, seed, signature) == EdDsaError::kKeyLength);
  // The context variant of Ed25519 refuses an empty context, while the prehashed one and Ed448
  // allow it and refuse only what exceeds 255 bytes, the most that the one byte for its length can
  // tell.
  CHECK(Ed25519CtxSign({}, {}, seed, seed, signature) == EdDsaError::kContextLength);
  CHECK(Ed25519PhSign({}, false, long_context, seed, seed, signature) == EdDsaError::kContextLength);
  // With true the input counts as a finished digest, which must have 64 bytes; 63 are refused and
  // not hashed again.
  CHECK(Ed25519PhSign(short_digest, true, {}, seed, seed, signature) == EdDsaError::kPrehashLength);
  CHECK(Ed448Sign({}, long_context, seed448, seed448, signature) == EdDsaError::kContextLength);
  CHECK(Ed448PhSign(short_digest, true, {}, seed448, seed448, signature) == EdDsaError::kPrehashLength);
  CHECK(signature == "kept");
  // The X functions report a wrong length with the general key error, not with one of EdDsaError.
  CHECK(X25519PublicFromPrivate(seed448, signature) == PubkeyError::kEcInvalidKey);
}
