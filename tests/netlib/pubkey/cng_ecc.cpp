/*
 * Runs the same elliptic curve work through Windows' CNG and through the library's own
 * implementation and expects them to agree. One key is generated by the platform and imported into
 * the other side; signatures are then verified crosswise and derived secrets compared. The
 * remaining cases pin which error each unserved or incomplete request gets, and the layout of
 * CNG's key blobs.
 */
#include "netlib/pubkey/cng/cng_ecc.h"

#include "netlib/pubkey/cng/ecc_key_blob.h"
#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/ec/soft_ecc.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"

using namespace tarn;
using namespace tarn::pubkey;

TEST_CASE("the platform's keys and ours are the same: signatures, secrets and keys out of them") {
  std::mt19937 random(1);
  const String digest = RandomBytes(random, 32), seed = RandomBytes(random, 64);
  const String label("label"), key("key"), id("A"), u("U"), v("V");
  for (int curve_id : {EcCurveId::kSecp256r1, EcCurveId::kSecp384r1, EcCurveId::kSecp521r1}) {
    CAPTURE(curve_id);
    CngEcc platform;
    SoftEcc own;
    EcKeyData made, peer, completed;
    REQUIRE(platform.GenerateKey(curve_id, made) == 0);
    CHECK(made.IsValid(true));
    REQUIRE(own.ImportKey(made) == 0);
    // Only the private part is left in the copy, so the platform has to compute the point from it
    // and arrive at the same coordinates.
    completed = made;
    completed.x.Clear();
    completed.y.Clear();
    REQUIRE(platform.ComputePublicKey(completed) == 0);
    CHECK(completed.x == made.x);
    CHECK(completed.y == made.y);

    bool valid = false;
    String signature, der;
    // Two valid ECDSA signatures of one digest may differ, so each side verifies the other's
    // instead of comparing bytes.
    REQUIRE(platform.Sign(digest, signature) == 0);
    REQUIRE(own.Verify(digest, signature, &valid) == 0);
    CHECK(valid);
    REQUIRE(own.Sign(digest, signature) == 0);
    REQUIRE(DsaRawSignatureToDer(signature, der) == 0);
    // The platform side must accept both the raw pair of numbers and its DER form.
    for (const String& form : {signature, der}) {
      REQUIRE(platform.Verify(digest, form, &valid) == 0);
      CHECK(valid);
    }
    // Changing the last byte alters the second number of the raw signature. That is not an error
    // of the call: it returns 0 and reports the result through valid.
    ++signature.Bytes()[signature.Length() - 1];
    REQUIRE(platform.Verify(digest, signature, &valid) == 0);
    CHECK_FALSE(valid);

    REQUIRE(peer.GenerateKey(curve_id) == 0);
    // Both sides hold the same private key and get the same peer and inputs, so any difference
    // comes from the derivation. The list isn't contiguous, and each number in it must succeed on
    // both sides.
    for (int kdf : {0, 1, 2, 3, 6, 7, 8, 9, 10, 11, 12, 99}) {
      CAPTURE(kdf);
      String by_platform, by_own;
      REQUIRE(platform.DeriveSharedSecret(peer, kdf, {label, seed, key}, by_platform) == 0);
      REQUIRE(own.DeriveSharedSecret(peer, kdf, {label, seed, key}, by_own) == 0);
      CHECK(by_platform == by_own);
    }
    String by_platform, by_own;
    REQUIRE(platform.DeriveSharedSecretKdf(peer, nullptr, {id, u, v, key}, by_platform) == 0);
    REQUIRE(own.DeriveSharedSecretKdf(peer, nullptr, {id, u, v, key}, by_own) == 0);
    CHECK(by_platform == by_own);
  }
}

TEST_CASE("what the platform doesn't serve is refused") {
  // The object has no key until GenerateKey succeeds further down, and the checks for a missing
  // key depend on that order.
  CngEcc ecc;
  EcKeyData key;
  String out;
  bool valid;
  REQUIRE(key.GenerateKey(EcCurveId::kSecp256k1) == 0);
  CHECK(ecc.ImportKey(key) == PubkeyError::kEcUnsupported);
  CHECK(ecc.GenerateKey(EcCurveId::kEd25519, key) == PubkeyError::kEcUnsupported);
  CHECK(ecc.EdDsaSign({}, false, {}, out) == PubkeyError::kEcUnsupported);
  CHECK(ecc.Sign(BytesOf("digest"), out) == PubkeyError::kEcNoPrivateKey);
  CHECK(ecc.Verify(BytesOf("digest"), BytesOf("signature"), &valid) == PubkeyError::kEcNoPublicKey);
  // No key is set here either, so an empty digest or signature is reported ahead of the missing
  // key.
  CHECK(ecc.Verify({}, BytesOf("signature"), &valid) == PubkeyError::kEcNoDigest);
  CHECK(ecc.Verify(BytesOf("digest"), {}, &valid) == PubkeyError::kEcNoSignature);
  REQUIRE(ecc.GenerateKey(EcCurveId::kSecp256r1, key) == 0);
  CHECK(ecc.Sign({}, out) != 0);
}

TEST_CASE("a key's blob says its curve and part") {
  EcKeyData key, read;
  String blob;
  REQUIRE(key.GenerateKey(EcCurveId::kSecp384r1) == 0);
  REQUIRE(EcKeyToCngBlob(key, true, false, blob) == 0);
  CHECK(blob.StartsWith("ECS4"));
  // The header has 8 bytes, a four-letter magic and the length of one number. x, y and the private
  // number follow with 48 bytes each, 152 in all.
  CHECK(blob.Length() == 8 + 3 * 48);
  REQUIRE(EcKeyFromCngBlob(blob, read) == 0);
  CHECK((read.x == key.x && read.y == key.y && read.d == key.d));
  REQUIRE(EcKeyToCngBlob(key, false, true, blob) == 0);
  CHECK(blob.StartsWith("ECK3"));
  REQUIRE(EcKeyFromCngBlob(blob, read) == 0);
  CHECK(read.d.IsEmpty());
  // The blob is now the public one of 8 + 2 * 48 = 104 bytes, so 100 bytes cut off the end of y.
  CHECK(EcKeyFromCngBlob(ByteView(blob).first(100), read) == PubkeyError::kEcKeyBlob);
}
