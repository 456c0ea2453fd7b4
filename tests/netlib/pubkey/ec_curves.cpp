/*
 * Checks the project's prime-curve code against libcrypto in both directions, then checks how
 * explicit curve parameters are matched to a known curve. ForEachCurve walks the curve ids that
 * have a libcrypto name and hands each to the test body. There a generated key is rebuilt as an
 * EVP_PKEY by ToLibcrypto, and raw signatures are turned into DER by DerOf, so that each side
 * judges what the other made. The random generator has a fixed seed and feeds only the digests;
 * the keys come from GenerateKey and differ from run to run.
 */
#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/param_build.h>

#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/ec/prime_curve.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/number_bytes.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

// Indexed by curve id, so the order has to follow the ids. A null entry, as at 3 to 6, makes
// ForEachCurve pass over that curve. An id added at the end without a name would be null as well,
// and go untested without a word.
constexpr const char* kLibcryptoNames[EcCurveId::kCount] = {
    "prime256v1",      "secp384r1",       "secp521r1",       nullptr,           nullptr,
    nullptr,           nullptr,           "secp160k1",       "secp192k1",       "secp224k1",
    "secp256k1",       "brainpoolP160r1", "brainpoolP192r1", "brainpoolP224r1", "brainpoolP256r1",
    "brainpoolP320r1", "brainpoolP384r1", "brainpoolP512r1", "brainpoolP160t1", "brainpoolP192t1",
    "brainpoolP224t1", "brainpoolP256t1", "brainpoolP320t1", "brainpoolP384t1", "brainpoolP512t1",
};

template <typename Use>
void ForEachCurve(Use use) {
  for (int id = 0; id < EcCurveId::kCount; ++id) {
    if (kLibcryptoNames[id] == nullptr) continue;
    CAPTURE(kLibcryptoNames[id]);
    use(id, *EcPrimeCurve::Of(id));
  }
}

struct Key {
  String d, x, y;
};

// Libcrypto wants the public point as one string, 04 then x then y, and tells the halves apart by
// length alone. So x and y must have the full width of the field, with leading zeros kept: 1 + 2 *
// 32 = 65 bytes on secp256r1.
Libcrypto<EVP_PKEY> ToLibcrypto(int curve_id, const Key& key) {
  String point("\x04");
  REQUIRE(point.Append(key.x.View()) == 0);
  REQUIRE(point.Append(key.y.View()) == 0);
  std::unique_ptr<OSSL_PARAM_BLD, decltype(&OSSL_PARAM_BLD_free)> build(OSSL_PARAM_BLD_new(),
                                                                        OSSL_PARAM_BLD_free);
  // The builder keeps only pointers to this number and to the point until OSSL_PARAM_BLD_to_param
  // copies them, so both must live at least that long.
  std::unique_ptr<BIGNUM, decltype(&BN_free)> d(BN_bin2bn(key.d.Bytes(), key.d.Length(), nullptr), BN_free);
  OSSL_PARAM_BLD_push_utf8_string(build.get(), OSSL_PKEY_PARAM_GROUP_NAME, kLibcryptoNames[curve_id], 0);
  OSSL_PARAM_BLD_push_octet_string(build.get(), OSSL_PKEY_PARAM_PUB_KEY, point.Data(), point.View().size());
  OSSL_PARAM_BLD_push_BN(build.get(), OSSL_PKEY_PARAM_PRIV_KEY, d.get());
  std::unique_ptr<OSSL_PARAM, decltype(&OSSL_PARAM_free)> params(OSSL_PARAM_BLD_to_param(build.get()),
                                                                 OSSL_PARAM_free);
  Libcrypto<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
  EVP_PKEY* made = nullptr;
  REQUIRE(EVP_PKEY_fromdata_init(context.get()) == 1);
  REQUIRE(EVP_PKEY_fromdata(context.get(), &made, EVP_PKEY_KEYPAIR, params.get()) == 1);
  return Libcrypto<EVP_PKEY>(made);
}

// A raw signature is r and s at equal width, so the middle of the string parts them.
// ECDSA_SIG_set0 takes over both numbers, and they are freed with the ECDSA_SIG.
String DerOf(const String& signature) {
  const int half = signature.Length() / 2;
  std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> parts(ECDSA_SIG_new(), ECDSA_SIG_free);
  ECDSA_SIG_set0(parts.get(), BN_bin2bn(signature.Bytes(), half, nullptr),
                 BN_bin2bn(signature.Bytes() + half, half, nullptr));
  // With a null pointer i2d_ECDSA_SIG allocates the buffer itself, which is why it has to be given
  // back with OPENSSL_free.
  uint8_t* der = nullptr;
  const int length = i2d_ECDSA_SIG(parts.get(), &der);
  String out;
  REQUIRE(out.Assign(length, der) == 0);
  OPENSSL_free(der);
  return out;
}

}  // namespace

TEST_CASE("on every curve, keys, signatures and secrets go both ways with libcrypto") {
  std::mt19937 random(5639);
  ForEachCurve([&](int id, const EcPrimeCurve& curve) {
    // The lengths lie on both sides of the group order's: on secp256r1 20 bytes are shorter than
    // the order and 64 are longer, so both libraries must cut a long digest alike.
    for (int digest_length : {20, 32, 64}) {
      Key own, peer;
      REQUIRE(curve.GenerateKey(own.d, own.x, own.y) == 0);
      REQUIRE(curve.GenerateKey(peer.d, peer.x, peer.y) == 0);
      CHECK(own.x.Length() == EcCurveFieldSize(id));
      CHECK(curve.IsOnCurve(own.x, own.y));
      const Libcrypto<EVP_PKEY> theirs = ToLibcrypto(id, own);

      const String digest = RandomBytes(random, digest_length);
      String signature;
      REQUIRE(curve.Sign(digest, own.d, signature) == 0);
      Libcrypto<EVP_PKEY_CTX> verify(EVP_PKEY_CTX_new(theirs.get(), nullptr)),
          sign(EVP_PKEY_CTX_new(theirs.get(), nullptr));
      REQUIRE(EVP_PKEY_verify_init(verify.get()) == 1);
      const String der = DerOf(signature);
      CHECK(EVP_PKEY_verify(verify.get(), der.Bytes(), der.View().size(), digest.Bytes(),
                            digest.View().size()) == 1);

      // Room for the longest DER signature, that of secp521r1: two integers of 2 + 66 bytes and a
      // header of 3 make 139.
      uint8_t made[160];
      size_t length = sizeof made;
      REQUIRE(EVP_PKEY_sign_init(sign.get()) == 1);
      REQUIRE(EVP_PKEY_sign(sign.get(), made, &length, digest.Bytes(), digest.View().size()) == 1);
      const uint8_t* at = made;
      std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> parts(
          d2i_ECDSA_SIG(nullptr, &at, static_cast<long>(length)), ECDSA_SIG_free);
      // 66 bytes hold 521 bits. On smaller curves BN_bn2binpad fills up with zeros in front, so
      // Verify also has to cope with halves wider than the curve.
      uint8_t r[66], s[66];
      BN_bn2binpad(ECDSA_SIG_get0_r(parts.get()), r, sizeof r);
      BN_bn2binpad(ECDSA_SIG_get0_s(parts.get()), s, sizeof s);
      CHECK(curve.Verify(digest, r, s, own.x, own.y));
      r[65] ^= 1;
      CHECK_FALSE(curve.Verify(digest, r, s, own.x, own.y));

      String secret;
      REQUIRE(curve.SharedSecret(own.d, peer.x, peer.y, secret) == 0);
      CHECK(secret == LibcryptoAgree(theirs, ToLibcrypto(id, peer)));

      String y;
      // The parity of y is enough to choose it: the two roots for one x are y and p - y, and as p
      // is odd, exactly one of them is odd.
      CHECK(curve.DecompressY((own.y.Bytes()[own.y.Length() - 1] & 1) != 0, own.x, y));
      CHECK(y == own.y);
    }
  });
}

TEST_CASE("explicit parameters are recognised whatever their seed, cofactor and leading zeros") {
  EcCurveParams explicit_curve = *EcCurveOf(EcCurveId::kSecp256r1), predefined;
  EcCurveParams unknown;
  unknown.p = explicit_curve.p;
  CHECK(unknown.GetId() == EcTableId::kUnknown);

  // Loading kUnknown succeeds but leaves parameters that aren't valid, whereas an id that isn't
  // supported is an error.
  REQUIRE(unknown.Load(EcTableId::kUnknown) == 0);
  CHECK_FALSE(unknown.IsValid());
  CHECK(predefined.Load(33) == PubkeyError::kEcUnsupported);

  EcCurveParams read;  // as a certificate's parameters are
  read.p = explicit_curve.p;
  read.a = explicit_curve.a;
  read.b = explicit_curve.b;
  read.gx = explicit_curve.gx;
  read.gy = explicit_curve.gy;
  // A leading zero byte, as DER puts before a number whose top bit is set, must not hinder the
  // comparison.
  REQUIRE(read.n.Concat(String(std::string_view("\0", 1)), explicit_curve.n) == 0);
  // A wrong cofactor doesn't hinder it either. GetId puts the known curve's value in its place, so
  // it changes the object that it is called on.
  read.h = 7;
  CHECK(read.GetId() == EcTableId::kSecp256r1);
  CHECK(read.h == 1);
}
