/*
 * Tests RSA key generation, signatures and encryption, mostly by letting libcrypto take the other
 * side of each exchange with the same key. Two keys are made once and shared: one of 1024 bits,
 * whose 128 bytes many expected lengths below rest on, and one of 1025 bits. Blocks that a proper
 * signer or sender would not make are built by hand and put through the bare RSA operation. The
 * last tests cover incomplete keys, digests and salts that don't fit, and a random source that
 * yields nothing.
 */
#include <doctest/doctest.h>
#include <openssl/rsa.h>

#include <climits>

#include "netlib/crypto/errors.h"
#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/libcrypto_keys.h"
#include "netlib/pubkey/rsa/rsa_key_generation.h"
#include "netlib/pubkey/rsa/rsa_padding.h"
#include "netlib/pubkey/rsa/soft_rsa.h"
#include "platform/system/random.h"

using namespace tarn;
using namespace tarn::pubkey;
using namespace std::string_literals;
using namespace std::string_view_literals;

namespace {

constexpr RsaSignaturePadding kPkcs1;

// Made on first use and then kept, since generating a key is slow. The first caller therefore
// needs working random bytes.
const RsaKeyData& Key() {
  static const RsaKeyData key = [] {
    SoftRsa rsa;
    RsaKeyData made;
    REQUIRE(rsa.SetKeySize(1024, made) == 0);
    return made;
  }();
  return key;
}

// A modulus with one bit more than whole bytes: PSS then leaves out the first byte.
const RsaKeyData& OddKey() {
  // SetKeySize refuses 1025 bits, so libcrypto makes this key. The numbers dp, dq and q_inverse
  // stay empty, which leaves the import to do without them. The modulus takes 129 bytes, but PSS
  // encodes into one bit less than the modulus has, so 1024 bits or 128 bytes.
  static const RsaKeyData key = [] {
    const Libcrypto<EVP_PKEY> made(EVP_RSA_gen(1025));
    RsaKeyData numbers;
    for (const auto& [name, bytes] : {std::pair{OSSL_PKEY_PARAM_RSA_E, &numbers.e},
                                      {OSSL_PKEY_PARAM_RSA_N, &numbers.n},
                                      {OSSL_PKEY_PARAM_RSA_D, &numbers.d},
                                      {OSSL_PKEY_PARAM_RSA_FACTOR1, &numbers.p},
                                      {OSSL_PKEY_PARAM_RSA_FACTOR2, &numbers.q}}) {
      BIGNUM* number = nullptr;
      REQUIRE(EVP_PKEY_get_bn_param(made.get(), name, &number) == 1);
      // EVP_PKEY_get_bn_param allocated the number because the pointer was null, and this owner
      // frees it at the end of each round, even if a REQUIRE below fails.
      const Libcrypto<BIGNUM> owned(number);
      REQUIRE(bytes->SetLength(BN_num_bytes(number)) == 0);
      BN_bn2bin(number, bytes->Bytes());
    }
    return numbers;
  }();
  return key;
}

SoftRsa With(const RsaKeyData& key) {
  SoftRsa rsa;
  REQUIRE(rsa.ImportKey(key) == 0);
  return rsa;
}

String Signature(SoftRsa& rsa, ByteView digest, const char* hash, const RsaSignaturePadding& padding) {
  String signature;
  REQUIRE(rsa.Sign(digest, hash, padding, signature) == 0);
  return signature;
}

// Also checks how a mismatch is reported: with PSS it is an error code of its own, with PKCS #1
// v1.5 the call succeeds and only the flag is false.
bool Verifies(SoftRsa& rsa, ByteView digest, ByteView signature, const char* hash,
              const RsaSignaturePadding& padding) {
  bool valid = false;
  const int error = rsa.Verify(digest, signature, hash, padding, &valid);
  CHECK(error == (valid || !padding.pss ? 0 : PubkeyError::kRsaPssMismatch));
  return valid;
}

// The block of an RSA operation without any padding, as a peer may make it with the same key.
String RawSignature(const RsaKeyData& key, std::string_view block) {
  // Raises the block to the key's d modulo n. A caller that puts e in the place of d gets an
  // encryption instead. The block must be smaller than n as a number, which its leading zero byte
  // ensures when it is as long as n.
  BigInteger value;
  REQUIRE(BigInteger::FromBytes(BytesOf(block))
              .ModPow(BigInteger::FromBytes(key.d), BigInteger::FromBytes(key.n), value) == 0);
  String bytes;
  // Padded to the length of n, because a result with leading zeros would otherwise come out too
  // short for a signature.
  REQUIRE(value.ToUnsignedBytes(bytes, key.n.Length()) == 0);
  return bytes;
}

}  // namespace

TEST_CASE("a new RSA key has the size asked for and numbers that belong together") {
  // Both generators have to meet the same conditions, so that either can serve.
  for (auto* generate : {RsaGenerateKeyRanged, RsaGenerateKeySieved}) {
    RsaKeyData key;
    REQUIRE(generate(512, key) == 0);
    const BigInteger p = BigInteger::FromBytes(key.p), q = BigInteger::FromBytes(key.q);
    const BigInteger d = BigInteger::FromBytes(key.d);
    CHECK(key.e == "\x01\x00\x01"sv);
    CHECK(p > q);
    CHECK(BigInteger::FromBytes(key.n) == p.Mul(q));
    CHECK(p.Mul(q).GetBitLength() == 512);
    // The exponents must undo each other: e * d leaves 1 when divided by (p - 1)(q - 1). The
    // numbers below are what the Chinese remainder shortcut needs: d reduced for each prime, and
    // the inverse of q modulo p. That shortcut depends on which prime is called p, hence the check
    // of their order above.
    CHECK(d.Mul(65537).Rem(p.Sub(1).Mul(q.Sub(1))) == 1);
    CHECK(BigInteger::FromBytes(key.dp) == d.Rem(p.Sub(1)));
    CHECK(BigInteger::FromBytes(key.dq) == d.Rem(q.Sub(1)));
    CHECK(BigInteger::FromBytes(key.q_inverse).Mul(q).Rem(p) == 1);
  }
  SoftRsa rsa;
  RsaKeyData key;
  for (int bits : {376, 1025, 4104}) CHECK(rsa.SetKeySize(bits, key) == PubkeyError::kKeySize);

  // The size is the next key's, not that of the one in use.
  REQUIRE(rsa.ImportKey(Key()) == 0);
  // With a key in use the call only notes the size and hands back that key. Without one, as in
  // Key(), it generates a key at once.
  REQUIRE(rsa.SetKeySize(2048, key) == 0);
  CHECK(key.n == Key().n);
  // The field key.n merely serves as the output buffer here. The sealed text has 128 bytes, as the
  // 1024-bit key demands, and not the 256 of the size just set.
  REQUIRE(rsa.Encrypt(BytesOf("a secret"), {}, key.n) == 0);
  CHECK(key.n.Length() == Key().n.Length());
}

TEST_CASE("RSA signatures pass between us and libcrypto") {
  // The length is that of the digest; MD5SHA1 has 16 + 20 = 36 bytes. RAW has no libcrypto hash:
  // the bytes are then padded and signed without naming an algorithm, so their length is free. The
  // explicit PSS salts of 0 and 50 bytes differ from the digest's length on purpose.
  struct {
    const char *hash, *libcrypto_hash;
    int length;
    RsaSignaturePadding padding;
  } cases[] = {
      {"SHA1", "SHA1", 20, kPkcs1},
      {"sha256", "SHA256", 32, kPkcs1},
      {"SHA512", "SHA512", 64, kPkcs1},
      {"RIPEMD160", "RIPEMD160", 20, kPkcs1},
      {"MD5SHA1", "MD5-SHA1", 36, kPkcs1},
      {"RAW", nullptr, 30, kPkcs1},
      {"SHA1", "SHA1", 20, RsaSignaturePadding::Pss()},
      {"SHA256", "SHA256", 32, RsaSignaturePadding::Pss()},
      {"SHA384", "SHA384", 48, RsaSignaturePadding::Pss(0)},
      {"SHA256", "SHA256", 32, RsaSignaturePadding::Pss(50)},
  };
  for (const RsaKeyData* key : {&Key(), &OddKey()}) {
    const Libcrypto<EVP_PKEY> other = ToLibcrypto(*key);
    SoftRsa rsa = With(*key);
    for (const auto& c : cases) {
      CAPTURE(c.hash);
      CAPTURE(c.padding.salt_length);
      const String digest = RandomBytes(c.length);
      // Sets up libcrypto for signing or verifying with the same parameters. The padding must come
      // first, because libcrypto accepts a salt length only once PSS is chosen. The context lives
      // until the end of the statement that calls this, long enough for the pointer from get().
      auto prepare = [&](int (*init)(EVP_PKEY_CTX*)) {
        Libcrypto<EVP_PKEY_CTX> context = BeginWith(other, init);
        REQUIRE(EVP_PKEY_CTX_set_rsa_padding(context.get(),
                                             c.padding.pss ? RSA_PKCS1_PSS_PADDING : RSA_PKCS1_PADDING) == 1);
        if (c.libcrypto_hash != nullptr)
          REQUIRE(EVP_PKEY_CTX_set_signature_md(context.get(), EVP_get_digestbyname(c.libcrypto_hash)) == 1);
        if (c.padding.pss)
          REQUIRE(EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), c.padding.salt_length) == 1);
        return context;
      };
      const String ours = Signature(rsa, digest, c.hash, c.padding);
      CHECK(LibcryptoVerifies(prepare(EVP_PKEY_verify_init).get(), digest, ours));
      const String theirs = LibcryptoSignature(prepare(EVP_PKEY_sign_init).get(), digest);
      CHECK(Verifies(rsa, digest, theirs, c.hash, c.padding));
      String altered = theirs;
      // A single bit is enough: once in the signature, then in the digest while the signature is
      // intact.
      altered.Bytes()[altered.Length() - 1] ^= 1;
      CHECK(!Verifies(rsa, digest, altered, c.hash, c.padding));
      altered = digest;
      altered.Bytes()[0] ^= 1;
      CHECK(!Verifies(rsa, altered, theirs, c.hash, c.padding));
    }
  }
}

TEST_CASE("a DigestInfo without NULL is taken, a forged one is not") {
  SoftRsa rsa = With(Key());
  const std::string digest = "0123456789abcdefghij";
  // The length is given because the bytes contain a zero, at which a plain C string would end.
  const std::string info("\x30\x21\x30\x09\x06\x05\x2B\x0E\x03\x02\x1A\x05\x00\x04\x14", 15);
  const std::string short_info("\x30\x1F\x30\x07\x06\x05\x2B\x0E\x03\x02\x1A\x04\x14", 13);
  // Builds a block as long as the 1024-bit modulus: zero, type, filler of 0xFF, zero, tail. With
  // the 15 bytes of info and the 20 of the digest, the filler takes 128 - 3 - 35 = 90 bytes.
  auto block = [](const std::string& tail, char type = 1) {
    return "\0"s + type + std::string(128 - 3 - tail.size(), '\xFF') + '\0' + tail;
  };
  // The last column is the result when the check of the algorithm is turned off. Only the block
  // with another algorithm gains from that; type, filler and the end of the digest are still
  // examined. The rubbish leaves 128 - 3 - 95 = 30 bytes of filler, so it isn't refused for short
  // padding. The last block has two bytes of filler and is brought to 128 bytes by 5 + 35 + 88.
  struct {
    const char* what;
    std::string block;
    bool valid, valid_unchecked;
  } cases[] = {
      {"as it should be", block(info + digest), true, true},
      {"without NULL", block(short_info + digest), true, true},
      {"another type", block(info + digest, 2), false, false},
      {"another algorithm", block(std::string(15, 'x') + digest), false, true},
      {"rubbish behind the digest", block(info + digest + std::string(60, 'x')), false, false},
      {"short padding", "\0\1\xFF\xFF\0"s + info + digest + std::string(88, 'x'), false, false},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    const String signature = RawSignature(Key(), c.block);
    CHECK(Verifies(rsa, BytesOf(digest), signature, "SHA1", kPkcs1) == c.valid);
    // The last member set to false is what turns off the check of the algorithm.
    CHECK(Verifies(rsa, BytesOf(digest), signature, "SHA1", {false, 0, false}) == c.valid_unchecked);
  }
}

TEST_CASE("RSA encryption passes between us and libcrypto, up to the longest message") {
  const RsaEncryptionPadding oaep = {true}, pkcs1;
  RsaEncryptionPadding labelled = {true, BytesOf("label"), "SHA256", "SHA256"},
                       mixed = {true, {}, "SHA384", "SHA1"}, cut_224 = {true, {}, "SHA-512/224", "SHA1"},
                       cut_256 = {true, {}, "SHA-512/256", "SHA1"};
  // PKCS #1 v1.5 takes 11 of the 128 bytes, leaving 117. OAEP takes two hash lengths and 2 bytes:
  // 128 - 2 * 20 - 2 = 86 for SHA-1, 62 for 32-byte hashes, 30 for SHA384 and 70 for SHA-512/224.
  // The MGF1 hash has no influence on the length, as the mixed cases show.
  struct {
    RsaEncryptionPadding padding;
    int longest;
  } cases[] = {{pkcs1, 117}, {oaep, 86}, {labelled, 62}, {mixed, 30}, {cut_224, 70}, {cut_256, 62}};
  const Libcrypto<EVP_PKEY> other = ToLibcrypto(Key());
  SoftRsa rsa = With(Key());
  for (const auto& [padding, longest] : cases) {
    CAPTURE(longest);
    const String message = RandomBytes(longest);
    // Gives libcrypto the same padding. The OAEP settings are accepted only after the padding mode
    // is set, and a hash that isn't named is left at libcrypto's default.
    auto prepare = [&, &used = padding](int (*init)(EVP_PKEY_CTX*)) {
      Libcrypto<EVP_PKEY_CTX> context = BeginWith(other, init);
      EVP_PKEY_CTX_set_rsa_padding(context.get(), used.oaep ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING);
      if (used.hash_name != nullptr)
        EVP_PKEY_CTX_set_rsa_oaep_md_name(context.get(), used.hash_name, nullptr);
      if (used.mgf1_hash_name != nullptr)
        EVP_PKEY_CTX_set_rsa_mgf1_md_name(context.get(), used.mgf1_hash_name, nullptr);
      // The context takes ownership of the label and frees it with OPENSSL_free, so it must get a
      // copy and not the bytes of the table.
      if (!used.label.empty())
        EVP_PKEY_CTX_set0_rsa_oaep_label(context.get(), OPENSSL_memdup(used.label.data(), used.label.size()),
                                         static_cast<int>(used.label.size()));
      return context;
    };
    String sealed, opened;
    uint8_t bytes[128];
    size_t length = sizeof bytes;
    REQUIRE(rsa.Encrypt(message, padding, sealed) == 0);
    REQUIRE(EVP_PKEY_decrypt(prepare(EVP_PKEY_decrypt_init).get(), bytes, &length, sealed.Bytes(), 128) == 1);
    CHECK(message == std::string_view(reinterpret_cast<char*>(bytes), length));
    // The length is the buffer's size on the way in and the number of bytes written on the way
    // out, so the decryption above has changed it.
    length = sizeof bytes;
    REQUIRE(EVP_PKEY_encrypt(prepare(EVP_PKEY_encrypt_init).get(), bytes, &length, message.Bytes(),
                             static_cast<size_t>(message.Length())) == 1);
    REQUIRE(rsa.Decrypt(bytes, padding, opened) == 0);
    CHECK(opened == message);

    CHECK(rsa.Encrypt(RandomBytes(longest + 1), padding, sealed) == PubkeyError::kRsaMessageTooLong);
  }
}

TEST_CASE("each fault of a PKCS #1 message has its code, all of OAEP one") {
  const std::string filler(117, 'x');
  // Each start has 11 bytes and the filler 117, together the 128 of the modulus. Type 1 is
  // accepted like type 2. The short padding has 7 bytes before the zero where 8 are required, and
  // the last start has no zero behind its type, nor does the filler.
  struct {
    std::string start;
    int error;
  } cases[] = {
      {"\0\2paddings\0"s, 0},
      {"\0\1paddings\0"s, 0},
      {"\0\3paddings\0"s, PubkeyError::kRsaBlockType},
      {"\0\2padding\0s"s, PubkeyError::kRsaShortPadding},
      {"\0\2paddingsx"s, PubkeyError::kRsaNoSeparator},
  };
  SoftRsa rsa = With(Key());
  for (auto& c : cases) {
    CAPTURE(c.start);
    // With e in the place of d the raw operation encrypts, so Decrypt gets back exactly the block
    // built here.
    const String sealed = RawSignature(
        {.e = {}, .n = Key().n, .p = {}, .q = {}, .dp = {}, .dq = {}, .q_inverse = {}, .d = Key().e},
        c.start + filler);
    String opened;
    CHECK(rsa.Decrypt(sealed, {}, opened) == c.error);
    CHECK(opened == (c.error == 0 ? filler : ""));
    // The same blocks read as OAEP all give one code, so the answer doesn't tell which part was
    // wrong.
    CHECK(rsa.Decrypt(sealed, {true}, opened) == PubkeyError::kRsaBadBlock);
  }
}

TEST_CASE("what a key lacks is computed, or the operation says so") {
  const String digest = RandomBytes(20);
  SoftRsa full = With(Key());
  // PKCS #1 v1.5 signatures contain nothing random. Whichever way an incomplete key is computed
  // with, the bytes must equal these.
  const String expected = Signature(full, digest, "SHA1", kPkcs1);
  // Each case damages a copy of the full key and lists what import, signing and verifying then
  // return. After a refused import there is no key at all, so signing too reports a missing public
  // key. Without e the key still signs but can't verify; with e and n alone it is the other way
  // round.
  struct {
    const char* what;
    void (*spoil)(RsaKeyData&);
    int import_error, sign_error, verify_error;
  } cases[] = {
      {"no CRT numbers", [](RsaKeyData& key) { key.dp.Clear(), key.dq.Clear(), key.q_inverse.Clear(); }, 0, 0,
       0},
      {"no primes", [](RsaKeyData& key) { key.p.Clear(), key.q.Clear(); }, 0, 0, 0},
      {"no e", [](RsaKeyData& key) { key.e.Clear(); }, 0, 0, PubkeyError::kRsaNoPublicKey},
      {"public", [](RsaKeyData& key) { key = {key.e, key.n, {}, {}, {}, {}, {}, {}}; }, 0,
       PubkeyError::kRsaNoPrivateKey, 0},
      {"no n", [](RsaKeyData& key) { key.n.Clear(); }, PubkeyError::kRsaNoModulus,
       PubkeyError::kRsaNoPublicKey, PubkeyError::kRsaNoPublicKey},
      {"e is 0", [](RsaKeyData& key) { key.e = String("\0"sv); }, PubkeyError::kRsaZeroPublicExponent,
       PubkeyError::kRsaNoPublicKey, PubkeyError::kRsaNoPublicKey},
      {"n of 64 KB", [](RsaKeyData& key) { REQUIRE(key.n.AppendRepeated(65000, 1) == 0); },
       PubkeyError::kKeySize, PubkeyError::kRsaNoPublicKey, PubkeyError::kRsaNoPublicKey},
      {"e above n", [](RsaKeyData& key) { REQUIRE(key.e.AppendRepeated(key.n.Length(), 1) == 0); },
       PubkeyError::kKeySize, PubkeyError::kRsaNoPublicKey, PubkeyError::kRsaNoPublicKey},
      {"long n and e",
       [](RsaKeyData& key) {
         // Here n grows to 628 bytes and e to 12. Each is far shorter than in the two cases above,
         // yet the pair is refused.
         REQUIRE(key.n.AppendRepeated(500, 1) == 0);
         REQUIRE(key.e.AppendRepeated(9, 1) == 0);
       },
       PubkeyError::kKeySize, PubkeyError::kRsaNoPublicKey, PubkeyError::kRsaNoPublicKey},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    RsaKeyData key = Key();
    c.spoil(key);
    SoftRsa rsa;
    String signature;
    bool valid = false;
    CHECK(rsa.ImportKey(key) == c.import_error);
    CHECK(rsa.Sign(digest, "SHA1", kPkcs1, signature) == c.sign_error);
    if (c.sign_error == 0) CHECK(signature == expected);
    // Verifies the signature of the full key, not the one just made, so that keys unable to sign
    // are tested as well.
    CHECK(rsa.Verify(digest, expected, "SHA1", kPkcs1, &valid) == c.verify_error);
    CHECK(valid == (c.verify_error == 0));
  }
}

TEST_CASE("digests that don't fit their hash are refused, and so are unknown hashes") {
  SoftRsa rsa = With(Key());
  String signature;
  CHECK(rsa.Sign(RandomBytes(20), "SHA256", kPkcs1, signature) == PubkeyError::kRsaDigestLength);
  CHECK(rsa.Sign(RandomBytes(20), "SHA256", RsaSignaturePadding::Pss(), signature) ==
        PubkeyError::kRsaDigestLength);
  // The digest has the 32 bytes this hash would produce, so only the name can be the reason for
  // refusal.
  CHECK(rsa.Sign(RandomBytes(32), "SHA3-256", kPkcs1, signature) == PubkeyError::kRsaUnknownHash);
  CHECK(rsa.Sign({}, "SHA1", kPkcs1, signature) == PubkeyError::kRsaNoDigest);
  // A salt as long as the digest would need 64 + 64 + 2 = 130 bytes, and the modulus has 128.
  CHECK(rsa.Sign(RandomBytes(64), "SHA512", RsaSignaturePadding::Pss(), signature) ==
        PubkeyError::kRsaModulusTooShort);
  // One string served all the calls, so none of them left a partial result.
  CHECK(signature.IsEmpty());
}

TEST_CASE("a salt of any length that a certificate may name is refused when it doesn't fit") {
  SoftRsa rsa;
  RsaKeyData key;
  REQUIRE(rsa.SetKeySize(512, key) == 0);
  const String digest = RandomBytes(64);
  String signature;
  // A 512-bit modulus has 64 bytes, while the digest and the 2 fixed bytes need 66 even without a
  // salt. The two largest lengths would overflow an int if the digest's length and those 2 bytes
  // were added to them, so the comparison has to hold up there too.
  for (int salt_length : {0, 1, INT_MAX - 64, INT_MAX}) {
    CAPTURE(salt_length);
    const RsaSignaturePadding padding = RsaSignaturePadding::Pss(salt_length);
    CHECK(rsa.Sign(digest, "SHA512", padding, signature) == PubkeyError::kRsaModulusTooShort);
    CHECK_FALSE(Verifies(rsa, digest, RandomBytes(64), "SHA512", padding));
  }
}

TEST_CASE("without random bytes there is neither an RSA key, a salt nor padding") {
  // Must come before the empty random source, because Key() may have to generate its key in this
  // very line.
  SoftRsa rsa = With(Key()), empty;
  platform::ScriptedRandom nothing({});
  String out;
  RsaKeyData key;
  constexpr int kNone = crypto::CryptoError::kNotOnPlatform;
  CHECK(rsa.Sign(BytesOf("0123456789abcdefghij"), "SHA1", RsaSignaturePadding::Pss(), out) == kNone);
  CHECK(rsa.Encrypt(BytesOf("text"), {}, out) == kNone);
  CHECK(rsa.Encrypt(BytesOf("text"), {true}, out) == kNone);
  CHECK(out.IsEmpty());
  // This object holds no key, so setting the size has to generate one and fails for want of random
  // bytes.
  CHECK(empty.SetKeySize(512, key) == kNone);
}
