/*
 * Exercises EcKeyData and SoftEcc over the whole range of curve ids: making and completing keys,
 * signing, verifying, key agreement with its derivation functions, and point encoding. A SoftEcc
 * gets its own key through ImportKey first; Sign and the DeriveSharedSecret calls then use that
 * key, with a peer's public key passed in for agreement. Failures come back as distinct error
 * codes, while a signature that doesn't fit is a successful call that sets a flag to false.
 * Several tests start with a marked output string to show that a failed call leaves it as it was.
 * Derived keys are compared with libcrypto's results for the same secret.
 */
#include <openssl/core_names.h>
#include <openssl/kdf.h>
#include <openssl/params.h>

#include <algorithm>

#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/errors.h"
#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/point_encoding.h"
#include "netlib/pubkey/ec/soft_ecc.h"
#include "netlib/pubkey/edwards/eddsa.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "platform/modules/modules.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

EcKeyData NewKey(int curve_id) {
  EcKeyData key;
  REQUIRE(key.GenerateKey(curve_id) == 0);
  return key;
}

// The false makes Assign leave out the private part. Such a key can verify or be a peer, but
// SoftEcc refuses to sign with it.
EcKeyData PublicOnly(const EcKeyData& key) {
  EcKeyData public_key;
  public_key.Assign(key, false);
  return public_key;
}

// Both calls must return 0, so a bad signature or a malformed public key has to show in the flag
// and not as an error. The flag starts as true, so a Verify that forgot to write it would fail the
// tests that expect false.
bool Verifies(const EcKeyData& key, ByteView digest, ByteView signature) {
  SoftEcc ecc;
  bool valid = true;
  REQUIRE(ecc.ImportKey(key) == 0);
  REQUIRE(ecc.Verify(digest, signature, &valid) == 0);
  return valid;
}

String PrimeOf(int curve_id) {
  return EcCurveOf(curve_id)->p;
}

}  // namespace

TEST_CASE("a key of every curve is whole, signs or agrees, and can be completed from its private part") {
  // 64 bytes, longer than the order of most curves here, so that signing has to cut the digest
  // down on them.
  const String digest = FromHex(
      "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f"
      "202122232425262728292a2b2c2d2e2f303132333435363738393a3b3c3d3e3f");
  for (int id = 0; id < EcCurveId::kCount; ++id) {
    CAPTURE(id);
    const EcKeyData key = NewKey(id);
    CHECK(key.IsValid(true));
    EcKeyData completed = key;
    // A public key is held either as coordinates or as an encoded string, depending on the curve.
    // Clearing x and the string covers both forms, and the comparison below holds for whichever
    // the curve uses.
    completed.x.Clear();
    completed.encoded_public_key.Clear();
    REQUIRE(completed.ComputePublicKey() == 0);
    CHECK(completed.x == key.x);
    CHECK(completed.encoded_public_key == key.encoded_public_key);

    SoftEcc ecc;
    REQUIRE(ecc.ImportKey(key) == 0);
    // These two curves serve for key agreement only, so the test ends for them with the import.
    if (id == EcCurveId::kX25519 || id == EcCurveId::kX448) continue;
    String signature;
    REQUIRE(ecc.Sign(digest, signature) == 0);
    CHECK(Verifies(PublicOnly(key), digest, signature));
    // A second key of the same curve must fail, or the check before it would also pass with a
    // Verify that accepts everything.
    CHECK_FALSE(Verifies(PublicOnly(NewKey(id)), digest, signature));
  }
  // kCount is one past the last id and kNone stands for no curve. Both have to be refused before
  // they are used as an index.
  EcKeyData none;
  CHECK(none.GenerateKey(EcCurveId::kCount) == PubkeyError::kEcUnsupported);
  CHECK(none.GenerateKey(EcCurveId::kNone) == PubkeyError::kEcUnsupported);
}

TEST_CASE("crafted signatures are not valid, and no error") {
  const String digest = FromHex("0123456789abcdef0123456789abcdef01234567");
  for (int id :
       {EcCurveId::kSecp256r1, EcCurveId::kSecp521r1, EcCurveId::kSecp160k1, EcCurveId::kBrainpoolP256r1}) {
    CAPTURE(id);
    const EcKeyData key = NewKey(id);
    SoftEcc ecc;
    String signature, der;
    REQUIRE(ecc.ImportKey(key) == 0);
    REQUIRE(ecc.Sign(digest, signature) == 0);
    // Verify takes a signature both as raw halves and as DER, so the same signature is tried in
    // the other form, too.
    REQUIRE(DsaRawSignatureToDer(signature, der) == 0);
    CHECK(Verifies(key, digest, der));
    REQUIRE(der.Append("behind") == 0);
    CHECK(Verifies(key, digest, der));
    // An empty digest makes the signature invalid when verifying, while Sign reports it as
    // kEcNoDigest.
    CHECK_FALSE(Verifies(key, {}, signature));

    const String n = EcCurveOf(id)->n;
    // ECDSA allows r and s only from 1 to n - 1. Zero and n are the nearest values outside, one on
    // either side.
    String zeros;
    REQUIRE(zeros.SetLength(n.Length()) == 0);
    // The halves are cut by the length of n and not by the field's: the order of secp160k1 has 161
    // bits and so needs 21 bytes, where a coordinate needs 20.
    const ByteView halves[] = {ByteView(signature).first(n.View().size()),
                               ByteView(signature).last(n.View().size())};
    for (const String& out_of_range : {n, zeros}) {
      // The bool doubles as an index. With true, the bad value is followed by halves[1], the real
      // s, so r is out of range. With false, Assign throws that string away and starts again from
      // halves[0], the real r, with the bad value behind it.
      for (bool first : {true, false}) {
        String crafted;
        REQUIRE(crafted.Append(out_of_range.View()) == 0);
        REQUIRE(crafted.AppendBytes(halves[first].data(), n.Length()) == 0);
        if (!first) {
          REQUIRE(crafted.Assign(n.Length(), halves[0].data()) == 0);
          REQUIRE(crafted.Append(out_of_range.View()) == 0);
        }
        CHECK_FALSE(Verifies(key, digest, crafted));
      }
    }
    // Lengths that fit no form, from 65536 bytes down to one and none, are also answered with
    // false and not with an error.
    String huge;
    REQUIRE(huge.AppendRepeated(65536, '\x7f') == 0);
    CHECK_FALSE(Verifies(key, digest, huge));
    CHECK_FALSE(Verifies(key, digest, BytesOf("x")));
    CHECK_FALSE(Verifies(key, digest, {}));
  }
}

TEST_CASE("points off the curve, at the prime or too long are no keys") {
  const String digest = FromHex("0123456789abcdef0123456789abcdef01234567");
  for (int id = 0; id < EcCurveId::kCount; ++id) {
    // The changes below are made to x and y, which curves with encoded keys don't use.
    if (HasEncodedKeys(id)) continue;
    CAPTURE(id);
    const EcKeyData own = NewKey(id), peer = PublicOnly(NewKey(id));
    SoftEcc ecc;
    String signature, secret;
    REQUIRE(ecc.ImportKey(own) == 0);
    REQUIRE(ecc.Sign(digest, signature) == 0);

    // Three ways to spoil a peer's key. Flipping the lowest bit moves y by one, and for a given x
    // only y and p - y are on the curve. A coordinate equal to the prime is out of range, as it
    // must be below it. The last x is 65536 bytes too long.
    EcKeyData off_curve = peer, at_prime = peer, too_long = peer;
    off_curve.y.Bytes()[off_curve.y.Length() - 1] ^= 1;
    at_prime.y = PrimeOf(id);
    REQUIRE(too_long.x.AppendRepeated(65536, 1) == 0);
    // ImportKey accepts these keys, as Verifies requires it to, so the check has to happen where a
    // key is used. Agreement reports a malformed peer just like a missing one, with
    // kEcNoPublicKey.
    for (const EcKeyData& crafted : {off_curve, at_prime, too_long}) {
      CHECK_FALSE(crafted.IsValid(true));
      CHECK_FALSE(Verifies(crafted, digest, signature));
      CHECK(ecc.DeriveSharedSecret(crafted, EcdhKdf::kRaw, {}, secret) == PubkeyError::kEcNoPublicKey);
    }
    // The refused peers leave the object usable: the same SoftEcc agrees with a good one. The raw
    // secret has the width of the field, 66 bytes on secp521r1.
    REQUIRE(ecc.DeriveSharedSecret(peer, EcdhKdf::kRaw, {}, secret) == 0);
    CHECK(secret.Length() == EcCurveFieldSize(id));
  }
}

TEST_CASE("halves that don't belong together sign nothing") {
  std::mt19937 random(1);
  for (int id : {EcCurveId::kSecp256r1, EcCurveId::kEd25519, EcCurveId::kEd448}) {
    CAPTURE(id);
    // The private part stays that of the first key, while every form of the public part is taken
    // from the second.
    EcKeyData mixed = NewKey(id);
    const EcKeyData other = NewKey(id);
    mixed.x = other.x;
    mixed.y = other.y;
    mixed.encoded_public_key = other.encoded_public_key;
    CHECK_FALSE(mixed.IsValid(true));
    SoftEcc ecc;
    String signature("kept");
    const String digest = RandomBytes(random, 64);
    // The import succeeds; it is signing that compares the halves. This matters for EdDSA, where
    // the nonce depends on the private key and the message but not on the public key: one message
    // signed under two public keys would use one nonce twice and give away the private scalar.
    REQUIRE(ecc.ImportKey(mixed) == 0);
    CHECK(ecc.Sign(digest, signature) == PubkeyError::kEcInvalidKey);
    // EdDsaSign is a second way to a signature on the Edwards curves, so it needs the same check
    // as Sign.
    if (id != EcCurveId::kSecp256r1)
      CHECK(ecc.EdDsaSign(digest, false, {}, signature) == PubkeyError::kEcInvalidKey);
    CHECK(signature == "kept");
  }
}

TEST_CASE("what a key lacks is told apart") {
  const String digest("digest");
  const EcKeyData key = NewKey(EcCurveId::kSecp384r1);
  EcKeyData no_curve = key, private_only = key;
  no_curve.curve_id = EcCurveId::kNone;
  // Clearing x alone is enough for the key to count as one without a public part, though y is
  // still there.
  private_only.x.Clear();
  SoftEcc ecc;
  String out;
  CHECK(ecc.ImportKey(no_curve) == PubkeyError::kEcInvalidKey);
  CHECK(ecc.ImportKey(EcKeyData()) == PubkeyError::kEcInvalidKey);
  REQUIRE(ecc.ImportKey(PublicOnly(key)) == 0);
  // The imported key has no private part either, so this also fixes the order: the digest is
  // looked at before the key.
  CHECK(ecc.Sign({}, out) == PubkeyError::kEcNoDigest);
  CHECK(ecc.Sign(digest, out) == PubkeyError::kEcNoPrivateKey);
  CHECK(ecc.DeriveSharedSecret(key, EcdhKdf::kRaw, {}, out) == PubkeyError::kEcNoPrivateKey);
  REQUIRE(ecc.ImportKey(private_only) == 0);
  CHECK(ecc.Sign(digest, out) == PubkeyError::kEcNoPublicKey);
  CHECK(ecc.DeriveSharedSecret(private_only, EcdhKdf::kRaw, {}, out) == PubkeyError::kEcNoPublicKey);
  // The imported key still lacks its public part here. Agreement doesn't complain of that, as it
  // needs only the private part of its own key and the public part of the peer's.
  CHECK(ecc.DeriveSharedSecret(NewKey(EcCurveId::kSecp256r1), EcdhKdf::kRaw, {}, out) ==
        PubkeyError::kEcCurvesDiffer);
}

TEST_CASE("points are encoded in every form and read back") {
  for (int id : {EcCurveId::kSecp256r1, EcCurveId::kSecp521r1, EcCurveId::kSecp224k1}) {
    CAPTURE(id);
    const EcKeyData key = NewKey(id);
    const int length = EcCurveFieldSize(id);
    // A leading byte tells the form, and the compressed form drops y. On secp256r1 that makes 65,
    // 33 and 65 bytes, on secp521r1 133, 67 and 133.
    for (const auto& [form, encoded_length] : {std::pair{EcPointForm::kUncompressed, 2 * length + 1},
                                               {EcPointForm::kCompressed, length + 1},
                                               {EcPointForm::kHybrid, 2 * length + 1}}) {
      String encoded, x, y;
      REQUIRE(EcPointEncode(key.x, key.y, id, form, encoded) == 0);
      CHECK(encoded.Length() == encoded_length);
      REQUIRE(EcDecodePoint(encoded, id, x, y));
      CHECK(x == key.x);
      CHECK(y == key.y);
      // A single byte too many is refused, so the length has to match the form exactly.
      REQUIRE(encoded.Append("x") == 0);
      CHECK_FALSE(EcDecodePoint(encoded, id, x, y));
    }
  }
  // One zero byte is the encoding of the point at infinity. Decoding it succeeds and empties both
  // coordinates, which is why they start as "old"; no bytes at all are a failure instead. The
  // explicit length of 1 is needed because a C string would end at the zero.
  String x("old"), y("old"), short_x("\x01");
  CHECK(EcDecodePoint(BytesOf({"\0", 1}), EcCurveId::kSecp256r1, x, y));
  CHECK((x.IsEmpty() && y.IsEmpty()));
  CHECK_FALSE(EcDecodePoint({}, EcCurveId::kSecp256r1, x, y));
  // 4 is no point's x on secp256r1.
  CHECK_FALSE(
      EcDecodePoint(FromHex("020000000000000000000000000000000000000000000000000000000000000004"), 0, x, y));
  // Short coordinates are filled up with zeros to the field's 32 bytes, and the odd y of 1 gives
  // the prefix 03. The encoder doesn't ask whether the point is on the curve: (1, 1) isn't.
  REQUIRE(EcPointEncode(short_x, short_x, 0, EcPointForm::kCompressed, x) == 0);
  CHECK(x == FromHex("030000000000000000000000000000000000000000000000000000000000000001"));
}

TEST_CASE("a signature key serves for key agreement, too") {
  // The conversion is a pointer to a member, so one loop body serves both pairs of curves.
  struct {
    int curve_id, montgomery_id;
    int (EcKeyData::*convert)(EcKeyData&) const;
  } cases[] = {
      {EcCurveId::kEd25519, EcCurveId::kX25519, &EcKeyData::Ed25519ToX25519},
      {EcCurveId::kEd448, EcCurveId::kX448, &EcKeyData::Ed448ToX448},
  };
  for (auto& c : cases) {
    EcKeyData key = NewKey(c.curve_id), converted;
    REQUIRE((key.*c.convert)(converted) == 0);
    CHECK(converted.curve_id == c.montgomery_id);
    CHECK(converted.IsValid(true));  // both halves were converted on their own
    // The result is already a Montgomery key, so converting it again has to be refused.
    CHECK((converted.*c.convert)(converted) == PubkeyError::kEcUnsupported);
    // About half of all values of y belong to no point, so counting up the lowest byte soon meets
    // one that can't be converted. That none of 56 steps does so is as unlikely as about 1 in
    // 2^56.
    for (int i = 0; i < 56 && (key.*c.convert)(converted) == 0; ++i) ++key.encoded_public_key.Bytes()[0];
    CHECK((key.*c.convert)(converted) == PubkeyError::kEcInvalidKey);
  }
}

TEST_CASE("a shared secret becomes the key that libcrypto's functions make of it") {
  const EcKeyData own = NewKey(EcCurveId::kSecp256r1), peer = PublicOnly(NewKey(EcCurveId::kSecp256r1));
  const String before("before"), after("after"), hmac_key("key");
  SoftEcc ecc;
  String secret, derived;
  REQUIRE(ecc.ImportKey(own) == 0);
  REQUIRE(ecc.DeriveSharedSecret(peer, EcdhKdf::kRaw, {}, secret) == 0);
  // The hash runs over the bytes before, the raw secret and the bytes after, in this order.
  // Building that message here lets libcrypto hash it in one call.
  String message = before;
  REQUIRE(message.Append(secret.View()) == 0);
  REQUIRE(message.Append(after.View()) == 0);

  struct {
    int kdf;
    const char* hash;
    bool is_hmac;
  } cases[] = {
      {EcdhKdf::kSha1, "SHA1", false},        {EcdhKdf::kSha256, "SHA256", false},
      {EcdhKdf::kSha384, "SHA384", false},    {EcdhKdf::kSha512, "SHA512", false},
      {EcdhKdf::kMd5, "MD5", false},          {EcdhKdf::kHmacSha1, "SHA1", true},
      {EcdhKdf::kHmacSha256, "SHA256", true}, {EcdhKdf::kHmacSha384, "SHA384", true},
      {EcdhKdf::kHmacSha512, "SHA512", true}, {EcdhKdf::kHmacMd5, "MD5", true},
  };
  for (auto& c : cases) {
    CAPTURE(c.kdf);
    uint8_t expected[EVP_MAX_MD_SIZE];
    size_t length = 0;
    const auto* bytes = message.Bytes();
    const size_t count = message.View().size();
    if (c.is_hmac)
      REQUIRE(EVP_Q_mac(nullptr, "HMAC", nullptr, c.hash, nullptr, hmac_key.Data(), 3, bytes, count, expected,
                        sizeof expected, &length) != nullptr);
    else
      REQUIRE(EVP_Q_digest(nullptr, c.hash, nullptr, bytes, count, expected, &length) == 1);
    // The HMAC key is passed for the plain hashes as well. Their expected value is computed
    // without it, so they must ignore it.
    REQUIRE(ecc.DeriveSharedSecret(peer, c.kdf, {before, after, hmac_key}, derived) == 0);
    CHECK(std::ranges::equal(ByteView(derived), ByteView(expected, length)));
  }
}

TEST_CASE("TLS's function and the concatenation KDF get what they need, and are those of libcrypto") {
  const EcKeyData own = NewKey(EcCurveId::kX25519), peer = PublicOnly(NewKey(EcCurveId::kX25519));
  std::mt19937 random(1);
  const String label("master secret"), seed = RandomBytes(random, 64), id("A"), u("U"), v("V"), more("more");
  SoftEcc ecc;
  String secret, derived;
  REQUIRE(ecc.ImportKey(own) == 0);
  REQUIRE(ecc.DeriveSharedSecret(peer, EcdhKdf::kRaw, {}, secret) == 0);

  // Runs a libcrypto derivation over the raw secret. It reads secret by reference, so it must not
  // be called before the raw agreement has filled it. The info is taken by value because the
  // parameter constructors want pointers that aren't const.
  const auto expected = [&](const char* kdf, const char* digest, const char* secret_name,
                            const char* info_name, String info, size_t length) {
    std::unique_ptr<EVP_KDF, decltype(&EVP_KDF_free)> algorithm(EVP_KDF_fetch(nullptr, kdf, nullptr),
                                                                EVP_KDF_free);
    std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(EVP_KDF_CTX_new(algorithm.get()),
                                                                      EVP_KDF_CTX_free);
    const OSSL_PARAM params[] = {
        OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(digest), 0),
        OSSL_PARAM_construct_octet_string(secret_name, secret.Data(), secret.View().size()),
        OSSL_PARAM_construct_octet_string(info_name, info.Data(), info.View().size()),
        OSSL_PARAM_construct_end()};
    String out;
    REQUIRE(out.SetLength(static_cast<int>(length)) == 0);
    REQUIRE(EVP_KDF_derive(context.get(), out.Bytes(), length, params) == 1);
    return out;
  };
  // libcrypto's TLS1-PRF has no parameter for the label; it expects label and seed joined as one
  // seed.
  String label_and_seed;
  REQUIRE(label_and_seed.Concat(label, seed) == 0);
  REQUIRE(ecc.DeriveSharedSecret(peer, EcdhKdf::kTlsPrf, {label, seed}, derived) == 0);
  CHECK(derived ==
        expected("TLS1-PRF", "MD5-SHA1", OSSL_KDF_PARAM_SECRET, OSSL_KDF_PARAM_SEED, label_and_seed, 48));
  // Without a hash name SHA-256 is used, and the key is as long as the hash: 32 bytes here, 48
  // with SHA384 below. The fields are joined in their order without separators, so A, U, V and
  // more become "AUVmore".
  REQUIRE(ecc.DeriveSharedSecretKdf(peer, nullptr, {id, u, v, more}, derived) == 0);
  CHECK(derived ==
        expected("SSKDF", "SHA256", OSSL_KDF_PARAM_SECRET, OSSL_KDF_PARAM_INFO, String("AUVmore"), 32));
  REQUIRE(ecc.DeriveSharedSecretKdf(peer, "SHA384", {id, u, v}, derived) == 0);
  CHECK(derived ==
        expected("SSKDF", "SHA384", OSSL_KDF_PARAM_SECRET, OSSL_KDF_PARAM_INFO, String("AUV"), 48));

  // The TLS function takes a seed of exactly 64 bytes, so one byte less must be an error and not
  // be filled up.
  const ByteView short_seed = ByteView(seed).first(63);
  CHECK(ecc.DeriveSharedSecret(peer, EcdhKdf::kTlsPrf, {label, short_seed}, derived) ==
        PubkeyError::kEcPrfSeedLength);
  CHECK(ecc.DeriveSharedSecret(peer, EcdhKdf::kTlsPrf, {{}, seed}, derived) == PubkeyError::kEcPrfNoLabel);
  // Algorithm id, party U and party V are each required and have an error of their own. The fourth
  // field may be left out, as the SHA384 case above does.
  CHECK(ecc.DeriveSharedSecretKdf(peer, nullptr, {{}, u, v}, derived) == PubkeyError::kEcNoAlgorithmId);
  CHECK(ecc.DeriveSharedSecretKdf(peer, nullptr, {id, {}, v}, derived) == PubkeyError::kEcNoPartyUInfo);
  CHECK(ecc.DeriveSharedSecretKdf(peer, nullptr, {id, u, {}}, derived) == PubkeyError::kEcNoPartyVInfo);
}

TEST_CASE("without random bytes nothing is made that looks like a key or a signature") {
  SoftEcc ecc;
  REQUIRE(ecc.ImportKey(NewKey(EcCurveId::kSecp256r1)) == 0);
  String signature("kept");
  // Both keys have to be made before the module is hidden, as making them takes random bytes.
  EcKeyData key = NewKey(EcCurveId::kSecp384r1);
  const String d = key.d;
  {
    platform::HiddenModule no_random("Advapi32.dll");
    // Unloading has to follow the hiding, or entry points that were loaded earlier could go on
    // serving.
    crypto::CngUnloadAll();
    for (int id = 0; id < EcCurveId::kCount; ++id)
      CHECK(key.GenerateKey(id) == crypto::CryptoError::kNotOnPlatform);
    CHECK(ecc.Sign(BytesOf("digest"), signature) == crypto::CryptoError::kNotOnPlatform);
  }
  // Once the module can be found again, a second unload lets later tests start with a fresh load.
  crypto::CngUnloadAll();
  // GenerateKey failed for every curve id and still left the old key whole, curve and private part
  // alike.
  CHECK(key.curve_id == EcCurveId::kSecp384r1);
  CHECK(key.d == d);
  CHECK(signature == "kept");
}
