/*
 * Tests DSA from key generation through signing and verifying to the encodings of a signature. The
 * cases share a few keys that are generated on first use, and they copy a key before spoiling it.
 * Results are checked by the mathematics of the domain and by passing signatures to and from
 * libcrypto. Two kinds of failure are kept apart throughout: an unusable key or missing random
 * bytes give an error, while a bad signature is merely reported as invalid.
 */
#include <doctest/doctest.h>

#include "netlib/crypto/errors.h"
#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/dsa/dsa_key_generation.h"
#include "netlib/pubkey/dsa/nonce.h"
#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/dsa/soft_dsa.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::pubkey;
using namespace std::string_view_literals;

namespace {

// bits is the size of p, while q_length counts bytes. is_seeded selects which of the two
// generation functions makes the key.
struct SizedKey {
  int bits, q_length;
  bool is_seeded;
  DsaKeyData key;
};

// One for each length of q; made once, since that takes a while.
const std::vector<SizedKey>& Keys() {
  // The first call generates the keys, so it needs working random bytes. If a REQUIRE throws in
  // here, the static stays uninitialized and the next call tries again.
  static const std::vector<SizedKey> keys = [] {
    std::vector<SizedKey> made = {{512, 20, false, {}}, {2048, 32, false, {}}, {576, 20, true, {}}};
    for (SizedKey& sized : made) {
      SoftDsa dsa;
      REQUIRE((sized.is_seeded ? DsaGenerateParameters(sized.bits, sized.key)
                               : dsa.SetKeySize(sized.bits, sized.key)) == 0);
    }
    return made;
  }();
  return keys;
}

String Signature(SoftDsa& dsa, const String& digest) {
  String signature;
  REQUIRE(dsa.Sign(digest, signature) == 0);
  return signature;
}

// A signature that doesn't fit must still make the call return 0, so an unexpected error fails the
// test instead of passing for "not valid".
bool Verifies(SoftDsa& dsa, ByteView digest, ByteView signature) {
  bool valid = false;
  REQUIRE(dsa.Verify(digest, signature, &valid) == 0);
  return valid;
}

}  // namespace

TEST_CASE("a new DSA key has a domain and a public value that belong together") {
  for (const auto& [bits, q_length, is_seeded, key] : Keys()) {
    CAPTURE(bits);
    const BigInteger p = BigInteger::FromBytes(key.p), q = BigInteger::FromBytes(key.q);
    BigInteger power;
    CHECK(p.GetBitLength() == bits);
    CHECK(q.GetBitLength() == q_length * 8);
    // q has to divide p - 1, or there would be no subgroup of order q. The power below shows that
    // g lies in it: g^q is 1 modulo p.
    CHECK(p.Sub(1).Rem(q) == 0);
    REQUIRE(BigInteger::FromBytes(key.g).ModPow(q, p, power) == 0);
    CHECK(power == 1);
    CHECK(BigInteger::FromBytes(key.x) < q);

    // y is g^x modulo p, so it can be recomputed when only the private number is there.
    DsaKeyData private_only = key;
    private_only.y.Clear();
    REQUIRE(private_only.CompletePublicKey() == 0);
    CHECK(private_only.y == key.y);
  }
  SoftDsa dsa;
  DsaKeyData key;
  // 448 is below 512, 4160 is above 4096, and 1000 is no multiple of 64.
  for (int bits : {448, 1000, 4160}) CHECK(dsa.SetKeySize(bits, key) == PubkeyError::kKeySize);
}

TEST_CASE("DSA signatures pass between us and libcrypto, whatever the digest's length") {
  for (const auto& [bits, q_length, is_seeded, key] : Keys()) {
    const Libcrypto<EVP_PKEY> other = ToLibcrypto(key);
    SoftDsa dsa;
    REQUIRE(dsa.ImportKey(key) == 0);
    // DSA uses only the leftmost bits of a digest, up to the length of q. With q of 20 and 32
    // bytes, these lengths cover digests that are shorter, equal and longer.
    for (int digest_length : {20, 32, 64}) {
      CAPTURE(bits);
      CAPTURE(digest_length);
      const String digest = RandomBytes(digest_length);
      const String raw = Signature(dsa, digest);
      CHECK(raw.Length() == 2 * q_length);
      CHECK(Verifies(dsa, digest, raw));
      String der, back;
      REQUIRE(DsaRawSignatureToDer(raw, der) == 0);
      CHECK(Verifies(dsa, digest, der));
      CHECK(LibcryptoVerifies(BeginWith(other, EVP_PKEY_verify_init).get(), digest, der));
      // DER drops leading zeros, so q_length is needed to pad both numbers back to the raw form.
      REQUIRE(DerDecodeDsaSignature(der, q_length, back) == 0);
      CHECK(back == raw);

      const String theirs = LibcryptoSignature(BeginWith(other, EVP_PKEY_sign_init).get(), digest);
      CHECK(Verifies(dsa, digest, theirs));
      String altered = digest;
      // The first byte is altered because it counts for every q; the end of a 64-byte digest would
      // be cut off.
      altered.Bytes()[0] ^= 1;
      CHECK(!Verifies(dsa, altered, theirs));
    }
  }
}

TEST_CASE("what a signature computes takes as long for a short secret number as for a long one") {
  const DsaKeyData& key = Keys()[0].key;
  const BigInteger p = BigInteger::FromBytes(key.p), q = BigInteger::FromBytes(key.q),
                   g = BigInteger::FromBytes(key.g);
  // These are the smallest number possible, a short one and the largest.
  for (const BigInteger& k : {BigInteger(1), BigInteger(12345), q.Sub(1)}) {
    BigInteger exponent, inverse, power, expected;
    REQUIRE(DsaHideExponent(k, q, exponent) == 0);
    // With q of 160 bits the exponent must have at least 224 bits, even for k = 1.
    CHECK(exponent.GetBitLength() > q.GetBitLength() + 63);
    REQUIRE(g.ModPow(exponent, p, power) == 0);
    REQUIRE(g.ModPow(k, p, expected) == 0);
    // g has order q, so exponents that differ by a multiple of q give the same power. The longer
    // exponent may therefore replace k.
    CHECK(power == expected);
    REQUIRE(DsaInvertHidden(k, q, inverse) == 0);
    CHECK(k.Mul(inverse).Rem(q) == 1);
  }
  // Nothing is signed without what hides the number: these bytes are enough for itself alone.
  SoftDsa dsa;
  String signature;
  REQUIRE(dsa.ImportKey(key) == 0);
  const std::vector<uint8_t> number(24, 1);
  platform::ScriptedRandom script(number);
  // The script's 24 bytes run out during signing, and the missing rest has to surface as an error,
  // not as a signature made with less.
  CHECK(dsa.Sign(BytesOf("digest"), signature) == crypto::CryptoError::kNotOnPlatform);
}

TEST_CASE("crafted DSA signatures are refused without an error") {
  const SizedKey& sized = Keys()[0];
  SoftDsa dsa;
  REQUIRE(dsa.ImportKey(sized.key) == 0);
  const String digest = RandomBytes(20), good = Signature(dsa, digest);
  const String r(good.View().substr(0, 20)), s(good.View().substr(20)), zero(std::string(20, '\0'));
  // s + q equals s modulo q, so it would satisfy the verification equation; only the check that s
  // is below q refuses it. The sum may need a 21st byte, which is why r gets a zero in front when
  // the two are joined.
  String s_above_q;
  REQUIRE(BigInteger::FromBytes(s).Add(BigInteger::FromBytes(sized.key.q)).ToUnsignedBytes(s_above_q, 21) ==
          0);
  String wrong_length;
  REQUIRE(DsaRawSignatureToDer(good, wrong_length) == 0);
  // The second byte of the DER form is the length of the sequence, which now disagrees with what
  // follows.
  wrong_length.Bytes()[1] -= 1;
  // Zero or too large numbers come first, then wrong lengths and broken DER. In one of the DER
  // forms an integer claims 7f, or 127, bytes where 4 are left. The last entry is far longer than
  // any signature for this key.
  const std::string signatures[] = {
      std::string(zero.View()) + std::string(s.View()),
      std::string(r.View()) + std::string(zero.View()),
      std::string(r.View()) + std::string(sized.key.q.View()),
      std::string(1, '\0') + std::string(r.View()) + std::string(s_above_q.View()),
      std::string(r.View()),
      std::string(wrong_length.View()),
      std::string("\x30\x06\x02\x01\x00\x02\x01\x00", 8),
      std::string("\x30\x06\x02\x7f\x01\x02\x01\x01", 8),
      "x",
      std::string(65536, '\x7f'),
  };
  for (const std::string& signature : signatures) {
    CAPTURE(signature.size());
    CHECK(!Verifies(dsa, digest, BytesOf(signature)));
  }
}

TEST_CASE("a signature as long as a raw one is raw, also when it looks like DER") {
  DsaKeyData key;
  key.p = FromHex("151816f8a9598f5e85");
  key.q = FromHex("9600a35a099950d9");
  key.g = FromHex("1000000000");
  key.y = FromHex("0b62952532848ddc0a");
  SoftDsa dsa;
  REQUIRE(dsa.ImportKey(key) == 0);
  // q has 8 bytes, so 16 bytes are a raw signature with r = 300a02094e166c40 and s =
  // 7374696c6c020161. The leading 30 and the 02 after it are also DER's tags for a sequence and an
  // integer, so the length has to decide before the content does.
  CHECK(Verifies(dsa, FromHex("6e63eb1c3a730015"), FromHex("300a02094e166c407374696c6c020161")));
}

TEST_CASE("an unusable DSA key is an error") {
  const DsaKeyData& good = Keys()[0].key;
  struct {
    const char* what;
    void (*spoil)(DsaKeyData&);
    // When the import fails, nothing of the key is kept and signing reports missing parameters. A
    // key without x is imported, since y is enough to verify, and a q of 1 only shows when
    // signing. The 33 bytes of value 1 make 32 * 8 + 1 = 257 bits.
    int import_error, sign_error;
  } cases[] = {
      {"no g", [](DsaKeyData& key) { key.g.Clear(); }, PubkeyError::kDsaIncompleteKey,
       PubkeyError::kDsaNoParameters},
      {"neither x nor y", [](DsaKeyData& key) { key.x.Clear(), key.y.Clear(); },
       PubkeyError::kDsaIncompleteKey, PubkeyError::kDsaNoParameters},
      {"q is 0", [](DsaKeyData& key) { key.q = String("\0"sv); }, PubkeyError::kDsaIncompleteKey,
       PubkeyError::kDsaNoParameters},
      {"q is 1", [](DsaKeyData& key) { key.q = String("\1"sv); }, 0, PubkeyError::kDsaIncompleteKey},
      {"no x", [](DsaKeyData& key) { key.x.Clear(); }, 0, PubkeyError::kDsaNoPrivateKey},
      {"q of 257 bits", [](DsaKeyData& key) { key.q = String(std::string(33, 1)); }, PubkeyError::kKeySize,
       PubkeyError::kDsaNoParameters},
      {"p of 64 KB", [](DsaKeyData& key) { REQUIRE(key.p.AppendRepeated(65000, 1) == 0); },
       PubkeyError::kKeySize, PubkeyError::kDsaNoParameters},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    DsaKeyData key = good;
    c.spoil(key);
    SoftDsa dsa;
    String signature;
    CHECK(dsa.ImportKey(key) == c.import_error);
    CHECK(dsa.Sign(BytesOf("digest"), signature) == c.sign_error);
    CHECK(signature.IsEmpty());
  }
}

TEST_CASE("without random bytes there is neither a DSA key nor a signature") {
  SoftDsa dsa, empty;
  // This has to run before the script takes effect: if the case runs alone, Keys() generates its
  // keys here and needs real random bytes.
  REQUIRE(dsa.ImportKey(Keys()[0].key) == 0);
  platform::ScriptedRandom nothing({});
  String signature;
  DsaKeyData key;
  CHECK(dsa.Sign(BytesOf("digest"), signature) == crypto::CryptoError::kNotOnPlatform);
  CHECK(signature.IsEmpty());
  CHECK(empty.SetKeySize(512, key) == crypto::CryptoError::kNotOnPlatform);
  CHECK(key.p.IsEmpty());
}

TEST_CASE("a signature's integers are as short as DER wants them") {
  struct {
    // DER integers are signed, so 9F, whose top bit is set, gets a zero byte in front. Spare zeros
    // go the other way: 00 00 01 shrinks to 01, but a number that is 0 keeps one byte.
    std::string_view raw, der;
  } cases[] = {
      {"\x9F\x10"sv, "\x30\x07\x02\x02\x00\x9F\x02\x01\x10"sv},
      {"\x00\x00\x01\x00\x00\x00"sv, "\x30\x06\x02\x01\x01\x02\x01\x00"sv},
  };
  for (auto& c : cases) {
    String der;
    REQUIRE(DsaRawSignatureToDer(BytesOf(c.raw), der) == 0);
    CHECK(der == c.der);
  }
}
