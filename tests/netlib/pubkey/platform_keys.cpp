/*
 * Sets the platform's RSA, DSA and Diffie-Hellman against our own: the same key is imported into
 * both, and what one side makes the other must accept. The RSA tests share one key that the
 * platform makes on first use, and copy it before changing anything. Other tests cover damaged and
 * incomplete keys, key blobs and the platform's modules being absent. Import comes before use
 * throughout, since an object without a key answers kNoKeyHandle.
 */
#include <doctest/doctest.h>

#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/fips_mode.h"
#include "netlib/pubkey/bignum/primes.h"
#include "netlib/pubkey/cng/cng_dh.h"
#include "netlib/pubkey/cng/cng_dsa.h"
#include "netlib/pubkey/cng/cng_rsa.h"
#include "netlib/pubkey/cng/container_blob.h"
#include "netlib/pubkey/dh/dh_groups.h"
#include "netlib/pubkey/dh/dh_key.h"
#include "netlib/pubkey/dsa/soft_dsa.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "netlib/pubkey/rsa/soft_rsa.h"
#include "platform/modules/modules.h"

using namespace tarn;
using namespace tarn::pubkey;

namespace {

constexpr RsaSignaturePadding kPkcs1;

// Made when a test first asks for it, so that the REQUIRE inside runs within a test, and kept
// because making keys is slow. Others use it too, so change a copy.
const RsaKeyData& RsaKey() {
  static const RsaKeyData key = [] {
    CngRsa rsa;
    RsaKeyData made;
    REQUIRE(rsa.SetKeySize(1024, made) == 0);
    return made;
  }();
  return key;
}

}  // namespace

TEST_CASE("RSA on the platform and our own understand each other") {
  CngRsa platform;
  SoftRsa own;
  REQUIRE(platform.ImportKey(RsaKey()) == 0);
  REQUIRE(own.ImportKey(RsaKey()) == 0);
  // The digest has the length its hash demands: 36 for MD5SHA1 is 16 + 20. RAW gets 30 bytes,
  // which is none of the other lengths here.
  struct {
    const char* hash;
    int length;
    RsaSignaturePadding padding;
  } signatures[] = {{nullptr, 20, kPkcs1},
                    {"SHA256", 32, kPkcs1},
                    {"MD5SHA1", 36, kPkcs1},
                    {"RAW", 30, kPkcs1},
                    {"SHA256", 32, RsaSignaturePadding::Pss()},
                    {"SHA384", 48, RsaSignaturePadding::Pss(20)}};
  for (const auto& c : signatures) {
    CAPTURE(c.length);
    const String digest = RandomBytes(c.length);
    for (auto [signer, checker] :
         {std::pair<RsaAlgorithm*, RsaAlgorithm*>{&platform, &own}, {&own, &platform}}) {
      String signature;
      bool valid = false;
      REQUIRE(signer->Sign(digest, c.hash, c.padding, signature) == 0);
      REQUIRE(checker->Verify(digest, signature, c.hash, c.padding, &valid) == 0);
      CHECK(valid);
      signature.Bytes()[5] ^= 1;
      // One flipped bit must make the signature wrong. With PSS the checker may return an error as
      // well, but with the plain padding it has to return 0. The flag is still true from the check
      // above, so it has to be cleared in both cases.
      CHECK((checker->Verify(digest, signature, c.hash, c.padding, &valid) == 0 || c.padding.pss));
      CHECK(!valid);
    }
  }
  // PKCS #1 padding, OAEP with its defaults, and OAEP with a label and SHA256 for both hashes. The
  // last leaves room for 128 - 2 * 32 - 2 = 62 bytes, enough for the text below.
  const RsaEncryptionPadding paddings[] = {{}, {true}, {true, BytesOf("label"), "SHA256", "SHA256"}};
  for (const RsaEncryptionPadding& padding : paddings)
    for (auto [sender, receiver] :
         {std::pair<RsaAlgorithm*, RsaAlgorithm*>{&platform, &own}, {&own, &platform}}) {
      String sealed, opened;
      REQUIRE(sender->Encrypt(BytesOf("a secret"), padding, sealed) == 0);
      REQUIRE(receiver->Decrypt(sealed, padding, opened) == 0);
      CHECK(opened == "a secret");
    }
}

TEST_CASE("a wrong number in an RSA key gives no prime away") {
  // What is wrong in one prime's half alone makes gcd(signature ^ e - block, n) the other prime.
  struct {
    const char* what;
    String RsaKeyData::*wrong;
    bool is_alone;  // no other number says what it should be
  } cases[] = {
      {"p", &RsaKeyData::p, false},
      {"q", &RsaKeyData::q, false},
      {"dp", &RsaKeyData::dp, false},
      {"dq", &RsaKeyData::dq, false},
      {"1 / q", &RsaKeyData::q_inverse, false},
      {"d", &RsaKeyData::d, false},
      {"n", &RsaKeyData::n, true},
  };
  const String digest = RandomBytes(32);
  SoftRsa checker;
  REQUIRE(checker.ImportKey(RsaKey()) == 0);
  for (const auto& c : cases) {
    CAPTURE(c.what);
    // One bit is flipped in a copy, as the checker and the other tests rely on the shared key.
    RsaKeyData key = RsaKey();
    (key.*c.wrong).Bytes()[20] ^= 4;
    CngRsa platform;
    SoftRsa own;
    for (RsaAlgorithm* signer : {static_cast<RsaAlgorithm*>(&platform), static_cast<RsaAlgorithm*>(&own)}) {
      String signature;
      bool valid = false;
      REQUIRE(signer->ImportKey(key) == 0);
      // Importing works in each case, so the fault has to be caught while signing. With a wrong n
      // nothing may come out; with the others the signature must still hold under the unchanged
      // key.
      CHECK((signer->Sign(digest, "SHA256", kPkcs1, signature) != 0) == c.is_alone);
      CHECK(signature.IsEmpty() == c.is_alone);
      if (!c.is_alone) CHECK(checker.Verify(digest, signature, "SHA256", kPkcs1, &valid) == 0);
      // For a wrong n Verify isn't called, and the flag stays at its initial false.
      CHECK(valid == !c.is_alone);
    }
  }
}

TEST_CASE("an RSA key of three primes signs and decrypts") {
  BigInteger n = 1, phi = 1, d;
  RsaKeyData key;
  String none;
  // The third prime goes into n and phi but not into the key, which has room for two. So p * q is
  // not n here, and a result put together from p and q alone would be wrong; the signers have to
  // notice and use d.
  for (String* prime : {&key.p, &key.q, &none}) {
    BigInteger number;
    // Three primes of 342 bits give a modulus of about 1024.
    REQUIRE(RandomPrime(342, 5, number) == 0);
    REQUIRE(number.ToUnsignedBytes(*prime) == 0);
    n = n.Mul(number);
    phi = phi.Mul(number.Sub(1));
  }
  key.e = RsaKey().e;
  // d is the inverse of e modulo the product of all three numbers prime - 1.
  REQUIRE(BigInteger::FromBytes(key.e).ModInverse(phi, d) == 0);
  REQUIRE(n.ToUnsignedBytes(key.n) == 0);
  REQUIRE(d.ToUnsignedBytes(key.d) == 0);
  REQUIRE(RsaKeyCompleteCrt(key) == 0);
  const String digest = RandomBytes(32);
  CngRsa platform;
  SoftRsa own;
  for (RsaAlgorithm* rsa : {static_cast<RsaAlgorithm*>(&platform), static_cast<RsaAlgorithm*>(&own)}) {
    String signature, sealed, opened;
    bool valid = false;
    REQUIRE(rsa->ImportKey(key) == 0);
    REQUIRE(rsa->Sign(digest, "SHA256", kPkcs1, signature) == 0);
    CHECK(rsa->Verify(digest, signature, "SHA256", kPkcs1, &valid) == 0);
    CHECK(valid);
    REQUIRE(rsa->Encrypt(digest, {}, sealed) == 0);
    CHECK(rsa->Decrypt(sealed, {}, opened) == 0);
    CHECK(opened == digest);
  }
}

TEST_CASE("RSA on the platform refuses what nobody could verify, and works only with a key") {
  CngRsa rsa;
  String signature;
  CHECK(rsa.Sign(RandomBytes(20), "SHA1", kPkcs1, signature) == PubkeyError::kNoKeyHandle);
  REQUIRE(rsa.ImportKey(RsaKey()) == 0);
  CHECK(rsa.Sign(RandomBytes(28), "SHA224", kPkcs1, signature) == PubkeyError::kRsaUnknownHash);
  CHECK(rsa.Sign(RandomBytes(16), "MD2", kPkcs1, signature) != 0);

  RsaKeyData key = RsaKey();
  // What is left, n, e, p and q, determines the other numbers.
  for (String* number : {&key.dp, &key.dq, &key.q_inverse, &key.d}) number->Clear();
  REQUIRE(rsa.CompleteKey(key) == 0);
  CHECK(key.dp == RsaKey().dp);
  CHECK(key.q_inverse == RsaKey().q_inverse);
  // Completing a key leaves the object without one, so the key has to be imported again before
  // signing.
  CHECK(rsa.Sign(RandomBytes(20), "SHA1", kPkcs1, signature) == PubkeyError::kNoKeyHandle);

  REQUIRE(rsa.ImportKey(key) == 0);
  // A false prime makes the import fail, and the good key held before is gone as well rather than
  // still signing.
  key.p = key.n;
  CHECK(rsa.ImportKey(key) != 0);
  CHECK(rsa.Sign(RandomBytes(20), "SHA1", kPkcs1, signature) == PubkeyError::kNoKeyHandle);
}

TEST_CASE("a container's key comes back out of its blob") {
  KeyContainer rsa, ec, copy;
  rsa.kind = KeyContainer::kRsa;
  rsa.rsa = RsaKey();
  ec.kind = KeyContainer::kEllipticCurve;
  REQUIRE(ec.ec.GenerateKey(EcCurveId::kSecp384r1) == 0);
  String blob;
  REQUIRE(KeyToCngPrivateBlob(rsa, blob) == 0);
  // 24 bytes of header, 3 of exponent, 128 of modulus and 64 for each prime, 283 in all. The other
  // private numbers aren't in the blob, so q_inverse below has been computed again on reading.
  CHECK(blob.Length() == 24 + 3 + 128 + 2 * 64);
  REQUIRE(KeyFromCngBlob(blob, copy) == 0);
  CHECK(copy.rsa.q_inverse == RsaKey().q_inverse);
  CHECK(KeyFromCngBlob(ByteView(blob).first(100), copy) == PubkeyError::kDamagedBlob);
  // The copy still holds the RSA key from before, so reading must change its kind.
  REQUIRE(KeyToCngPrivateBlob(ec, blob) == 0);
  REQUIRE(KeyFromCngBlob(blob, copy) == 0);
  CHECK(copy.kind == KeyContainer::kEllipticCurve);
  CHECK(copy.ec.d == ec.ec.d);

  ec.ec.d.Clear();
  CHECK(KeyToCngPrivateBlob(ec, blob) == PubkeyError::kNoPrivatePart);
  KeyContainer dsa;
  dsa.kind = KeyContainer::kDsa;
  // All the numbers are present, the private one too, so it is the kind that gets refused and not
  // a missing part.
  dsa.dsa.p = dsa.dsa.q = dsa.dsa.g = dsa.dsa.x = RandomBytes(20);
  CHECK(KeyToCngPrivateBlob(dsa, blob) == PubkeyError::kKeyKindRefused);
}

TEST_CASE("DSA on the platform and our own understand each other") {
  for (int bits : {512, 1024}) {
    CAPTURE(bits);
    CngDsa platform, copy;
    SoftDsa own;
    DsaKeyData key;
    REQUIRE(platform.SetKeySize(bits, key) == 0);
    REQUIRE(own.ImportKey(key) == 0);
    key.y.Clear();  // the platform wants it, a key file need not have it
    REQUIRE(copy.ImportKey(key) == 0);
    const String digest = RandomBytes(20);
    for (DsaAlgorithm* signer : {static_cast<DsaAlgorithm*>(&platform), static_cast<DsaAlgorithm*>(&own)}) {
      String signature;
      REQUIRE(signer->Sign(digest, signature) == 0);
      // The copy was imported without y, so its success shows that y was computed from the private
      // number.
      for (DsaAlgorithm* checker : {static_cast<DsaAlgorithm*>(&copy), static_cast<DsaAlgorithm*>(&own)}) {
        bool valid = false;
        CHECK(checker->Verify(digest, signature, &valid) == 0);
        CHECK(valid);
        CHECK(checker->Verify(RandomBytes(20), signature, &valid) == 0);
        CHECK(!valid);
      }
      // An empty digest is an error, not a signature over nothing.
      CHECK(signer->Sign({}, signature) != 0);
    }
  }
}

TEST_CASE("a DSA key of 2048 bits takes the second form of blob") {
  SoftDsa own;
  CngDsa platform;
  DsaKeyData key, exported;
  REQUIRE(own.SetKeySize(2048, key) == 0);
  REQUIRE(platform.ImportKey(key) == 0);
  // The object already holds the imported key, so the 512 makes no new one, and the key comes back
  // with its 2048 bits.
  REQUIRE(platform.SetKeySize(512, exported) == 0);                          // the held one
  CHECK(BigInteger::FromBytes(exported.x) == BigInteger::FromBytes(key.x));  // its zeros in front may differ
  CHECK(exported.seed.IsEmpty());
  // With q and x replaced by 28 random bytes the platform takes no key, and the import says so.
  key.q = key.x = RandomBytes(28);
  CHECK(platform.ImportKey(key) == PubkeyError::kNoKeyHandle);
}

TEST_CASE("Diffie-Hellman has one result on both paths") {
  const BigInteger p = DhGroupPrime(1024, false), g = kDhGenerator;
  DhKey own;
  own.p = p;
  own.g = g;
  REQUIRE(own.GenerateEphemeral() == 0);

  // The mode switches GenerateEphemeral to the platform, which is why one key is made before this
  // line and the other after it.
  FipsMode fips;
  DhKey platform;
  platform.p = p;
  platform.g = g;
  REQUIRE(platform.GenerateEphemeral() == 0);
  BigInteger power, z, short_value = 2;
  // Raising g to the exported private number must give the platform's public one, which shows that
  // the two belong together.
  REQUIRE(g.ModPow(platform.x, p, power) == 0);
  CHECK(power == platform.own_public);
  REQUIRE(own.own_public.ModPow(platform.x, p, power) == 0);
  REQUIRE(DhComputeSharedSecretCng(own.own_public, platform.x, p, z) == 0);
  CHECK(z == power);
  REQUIRE(short_value.ModPow(platform.x, p, power) == 0);  // the peer's value doesn't decide the length
  REQUIRE(DhComputeSharedSecretCng(short_value, platform.x, p, z) == 0);
  CHECK(z == power);
  // p - 1 to the power x is 1 for an even x and p - 1 for an odd one, so the secret would be one
  // of two known values.
  CHECK(DhComputeSharedSecretCng(p.Sub(1), platform.x, p, z) == PubkeyError::kEcNoPublicKey);

  String hashed, secret, expected;
  REQUIRE(DhAgreeCngWithKdf(own.own_public, platform.own_public, platform.x, {p, g},
                            {u"HASH", "sha256", BytesOf("a"), BytesOf("b")}, hashed) == 0);
  REQUIRE(own.own_public.ModPow(platform.x, p, power) == 0);
  // The platform hashes the secret at the full length of the prime, 128 bytes. Without the zeros
  // in front this would fail for about one secret in 256.
  REQUIRE(power.ToUnsignedBytes(secret, 128) == 0);
  // The two extra texts go before and after the secret, and libcrypto hashes the whole as a check
  // from outside.
  const std::string message = "a" + std::string(secret.View()) + "b";
  uint8_t digest[32];
  REQUIRE(EVP_Q_digest(nullptr, "SHA256", nullptr, message.data(), message.size(), digest, nullptr) == 1);
  REQUIRE(expected.Assign(32, digest) == 0);
  CHECK(hashed == expected);

  DhKey large;
  // FIPS mode is still on here, and the group of 6144 bits is refused.
  CHECK(TlsPrepareEphemeralKey(large, {TlsNamedGroup::kFfdhe6144, true}) == PubkeyError::kDhGroupRefused);
}

TEST_CASE("without the platform's functions every operation fails and nothing is called") {
  CngRsa rsa;
  CngDsa dsa;
  RsaKeyData rsa_key;
  DsaKeyData dsa_key;
  platform::HiddenModule no_ncrypt("Ncrypt.dll"), no_bcrypt("Bcrypt.dll");
  // Earlier tests may have loaded the functions already, and hiding the modules matters only if
  // they are looked up again.
  crypto::CngUnloadAll();
  CHECK(rsa.SetKeySize(1024, rsa_key) == -1);
  CHECK(dsa.SetKeySize(512, dsa_key) == crypto::CryptoError::kNotOnPlatform);
  // Forgets the failed lookups, so that later tests load the functions anew once the modules are
  // visible again.
  crypto::CngUnloadAll();
}
