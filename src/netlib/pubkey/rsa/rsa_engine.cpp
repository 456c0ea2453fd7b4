/*
 * Holds one RSA key and runs signatures, encryption and their opposites on it. ImportKey or
 * GenerateKey has to fill key_ first; the operations then only read it. Sign and Encrypt build a
 * padded block and raise it to an exponent, while Verify and Decrypt raise first and take the
 * block apart afterwards. Private powers run through PrivateOperation, which masks the input where
 * it can, and PrivatePower, which picks the short or the long way and compares the result with the
 * input.
 */
#include "netlib/pubkey/rsa/rsa_engine.h"

#include <utility>

#include "netlib/crypto/hash_names.h"
#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/rsa/rsa_key_generation.h"
#include "netlib/pubkey/rsa/rsa_padding.h"

namespace tarn::pubkey {

namespace {

// A peer chooses the numbers of its certificate: without limits a single check could take a day.
constexpr int kMaxNumberBits = 16384;
constexpr int kMaxModulusBitsForLongExponent = 3072;
constexpr int kMaxShortExponentBits = 64;

// Limits the work of one power before any is computed. A 4096-bit modulus passes with the exponent
// 65537 (17 bits) but not with one of 65 bits; a 2048-bit modulus takes an exponent of up to 2048
// bits.
int CheckSizes(const RsaKeyData& key) {
  for (const String* number : {&key.e, &key.n, &key.p, &key.q, &key.dp, &key.dq, &key.q_inverse, &key.d})
    if (BytesBitLength(*number) > kMaxNumberBits) return PubkeyError::kKeySize;
  const int modulus_bits = BytesBitLength(key.n), exponent_bits = BytesBitLength(key.e);
  const bool slow = exponent_bits > modulus_bits ||
                    (modulus_bits > kMaxModulusBitsForLongExponent && exponent_bits > kMaxShortExponentBits);
  return slow ? int{PubkeyError::kKeySize} : 0;
}

// Absent and zero numbers have different codes, so emptiness is tested before the value. One
// exponent is enough: e alone makes a public key, d alone a private one whose results can't be
// compared with their input.
int CheckKey(const RsaKeyData& key) {
  if (key.n.IsEmpty()) return PubkeyError::kRsaNoModulus;
  if (IsZeroNumber(key.n)) return PubkeyError::kRsaZeroModulus;
  if (!key.e.IsEmpty() && IsZeroNumber(key.e)) return PubkeyError::kRsaZeroPublicExponent;
  if (key.e.IsEmpty() && key.d.IsEmpty()) return PubkeyError::kRsaNoExponent;
  if (!key.d.IsEmpty() && IsZeroNumber(key.d)) return PubkeyError::kRsaZeroPrivateExponent;
  return CheckSizes(key);
}

// d mod (prime - 1), the exponent that acts like d modulo that prime. Leaves a number that is
// already there, and returns 0 without doing anything when d or the prime is absent, so public
// keys pass through.
int FillExponent(const RsaKeyData& key, const String& prime, String& exponent) {
  if (!exponent.IsEmpty() || key.d.IsEmpty() || prime.IsEmpty()) return 0;
  BigInteger value;
  if (int error = BigInteger::FromBytes(key.d).Mod(BigInteger::FromBytes(prime).Sub(1), value)) return error;
  return value.ToBytes(exponent);
}

// For p = 11, q = 5 and d = 27 this gives dp = 27 mod 10 = 7, dq = 27 mod 4 = 3 and q_inverse = 9,
// as 5 * 9 = 45 is 1 modulo 11. Numbers that the key brought along are not compared with these;
// PrivatePower notices a wrong one by its result.
int FillCrtNumbers(RsaKeyData& key) {
  if (int error = FillExponent(key, key.p, key.dp)) return error;
  if (int error = FillExponent(key, key.q, key.dq)) return error;
  if (!key.q_inverse.IsEmpty() || key.p.IsEmpty() || key.q.IsEmpty()) return 0;
  BigInteger inverse;
  if (int error = BigInteger::FromBytes(key.q).ModInverse(BigInteger::FromBytes(key.p), inverse))
    return error;
  return inverse.ToBytes(key.q_inverse);
}

bool HasCrtNumbers(const RsaKeyData& key) {
  return !key.p.IsEmpty() && !key.q.IsEmpty() && !key.dp.IsEmpty() && !key.dq.IsEmpty() &&
         !key.q_inverse.IsEmpty();
}

// By the Chinese remainder theorem (RFC 8017, 5.1.2): two powers of half the size take a quarter of the time.
int CrtPower(const RsaKeyData& key, const BigInteger& input, BigInteger& result) {
  // With p = 11, q = 5, dp = 7, dq = 3, q_inverse = 9 and the input 17: m1 = 8, m2 = 3, h = (8 -
  // 3) * 9 mod 11 = 1, and the result is 3 + 5 * 1 = 8.
  const BigInteger p = BigInteger::FromBytes(key.p), q = BigInteger::FromBytes(key.q);
  BigInteger m1, m2, h;
  if (int error = input.ModPow(BigInteger::FromBytes(key.dp), p, m1)) return error;
  if (int error = input.ModPow(BigInteger::FromBytes(key.dq), q, m2)) return error;
  // The difference is negative when m2 exceeds m1; h has to come out between 0 and p - 1 for the
  // sum below to stay under p * q.
  if (int error = m1.Sub(m2).Mul(BigInteger::FromBytes(key.q_inverse)).Mod(p, h)) return error;
  result = m2.Add(q.Mul(h));
  return 0;
}

// Raises the result to e and compares. The input is reduced first, since one that isn't below n
// could never equal a remainder. A failing computation counts as a mismatch.
bool LeadsBack(const RsaKeyData& key, const BigInteger& result, const BigInteger& input) {
  const BigInteger n = BigInteger::FromBytes(key.n);
  BigInteger back, expected;
  return result.ModPow(BigInteger::FromBytes(key.e), n, back) == 0 && input.Mod(n, expected) == 0 &&
         back == expected;
}

}  // namespace

// Unlike ImportKey this works on the caller's key itself: after an error, numbers computed before
// it stay filled in.
int RsaKeyCompleteCrt(RsaKeyData& key) {
  if (key.d.IsEmpty() || key.p.IsEmpty() || key.q.IsEmpty()) return 0;
  return FillCrtNumbers(key);
}

// The old key goes first and the new one is stored last, so each error return leaves key_ empty.
// The missing numbers are filled into a copy because the argument is const.
int RsaEngine::ImportKey(const RsaKeyData& key) {
  Reset();
  if (int error = CheckKey(key)) return error;
  RsaKeyData completed = key;
  if (int error = FillCrtNumbers(completed)) return error;
  key_ = std::move(completed);
  return 0;
}

// An existing key, imported or generated, is handed out unchanged, even if SetKeySize was called
// since; a new one takes a Reset before. When generation fails key_ stays empty, as the generator
// writes it only on success.
int RsaEngine::GenerateKey(RsaKeyData& key) {
  if (key_.n.IsEmpty())
    if (int error = RsaGenerateKeyRanged(key_bits_, key_)) return error;
  key = key_;
  return 0;
}

int RsaEngine::ModulusBits() const {
  return BytesBitLength(key_.n);
}

int RsaEngine::RawPublic(ByteView data, ByteString& out) const {
  if (key_.n.IsEmpty() || key_.e.IsEmpty()) return PubkeyError::kRsaNoPublicKey;
  BigInteger result;
  const BigInteger e = BigInteger::FromBytes(key_.e), n = BigInteger::FromBytes(key_.n);
  if (int error = BigInteger::FromBytes(data).ModPow(e, n, result)) return error;
  return result.ToUnsignedBytes(out, ModulusBits() / 8);
}

// With a wrong number in the key, or a third prime, the theorem's result is right modulo one prime alone, and whoever
// sees it has that prime. So it has to lead back to the input, else the long way is taken.
int RsaEngine::PrivatePower(const BigInteger& input, BigInteger& result) const {
  // Without e no result can be compared with its input, so the short way isn't tried at all and d
  // has to do.
  const bool can_check = !key_.e.IsEmpty();
  if (can_check && HasCrtNumbers(key_) && CrtPower(key_, input, result) == 0 &&
      LeadsBack(key_, result, input))
    return 0;
  // Reached also when the short way failed or gave a wrong result. This way needs neither prime,
  // so bad CRT numbers cost time but don't make the operation fail.
  if (key_.d.IsEmpty() || key_.n.IsEmpty()) return PubkeyError::kRsaNoPrivateKey;
  if (int error = input.ModPow(BigInteger::FromBytes(key_.d), BigInteger::FromBytes(key_.n), result))
    return error;
  // A mismatch here means that d doesn't belong to e and n. The result has been written by then
  // and must not be used.
  return can_check && !LeadsBack(key_, result, input) ? int{PubkeyError::kRsaNoPrivateKey} : 0;
}

// (c * r ^ e) ^ d is c ^ d * r, for a random r. That is the inverse of a short number: it is found ten times faster than one
// of a long number, and as long itself, so that also a short result is hidden.
int RsaEngine::PrivateOperation(ByteView data, BigInteger& result) const {
  // With n = 55, e = 3, d = 27, the input 17 and the random number 2: mask = 28, because 2 * 28 =
  // 56 is 1 modulo 55; mask_power = 28 ^ 3 mod 55 = 7; masked = 17 * 7 mod 55 = 9; power = 9 ^ 27
  // mod 55 = 4; and 4 * 2 = 8 is 17 ^ 27 mod 55.
  const BigInteger input = BigInteger::FromBytes(data), n = BigInteger::FromBytes(key_.n);
  // The mask is raised to e, so it needs one. With no modulus PrivatePower returns the error.
  if (key_.e.IsEmpty() || n.Sign() == 0) return PrivatePower(input, result);
  constexpr int kBits = 128;
  BigInteger inverse, mask, mask_power, masked, power;
  if (int error = BigInteger::RandomBits(kBits, inverse)) return error;
  // Without a mask the number would be a factor of the modulus.
  if (inverse.ModInverse(n, mask) != 0) return PrivatePower(input, result);
  if (int error = mask.ModPow(BigInteger::FromBytes(key_.e), n, mask_power)) return error;
  if (int error = input.Mul(mask_power).Mod(n, masked)) return error;
  if (int error = PrivatePower(masked, power)) return error;
  // The random number itself takes the mask off again, so no second inverse is needed.
  return power.Mul(inverse).Mod(n, result);
}

// The last byte of a DigestInfo prefix is the length of the digest that follows, 32 for SHA-256.
// PSS has no prefix; there PssHash compares the lengths.
int RsaEngine::CheckDigest(ByteView digest, ByteView digest_info) const {
  if (!digest_info.empty() && digest_info.back() != digest.size()) return PubkeyError::kRsaDigestLength;
  return key_.n.IsEmpty() ? int{PubkeyError::kRsaNoPublicKey} : 0;
}

int RsaEngine::Sign(ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
                    ByteString& signature) {
  String digest_info, block;
  BigInteger value;
  if (!padding.pss)
    if (int error = crypto::HashDigestInfoPrefix(hash_name, digest_info)) return error;
  if (digest.empty()) return PubkeyError::kRsaNoDigest;
  if (int error = CheckDigest(digest, digest_info)) return error;
  // A PSS block is sized by the modulus's bits, not its bytes: for 1025 bits it has 128 bytes,
  // although the signature has 129.
  const int error = padding.pss ? EncodePss(digest, hash_name, padding.salt_length, ModulusBits(), block)
                                : EncodePkcs1Signature(digest, digest_info, ModulusLength(), block);
  if (error != 0) return error;
  if (int failed = PrivateOperation(block, value)) return failed;
  // Pads on the left, as a signature is as long as the modulus even when its number is small.
  return value.ToUnsignedBytes(signature, ModulusLength());
}

// A PKCS #1 signature that doesn't match gives 0 with *valid false, whereas a PSS one gives
// kRsaPssMismatch. Callers have to look at both the code and *valid.
int RsaEngine::Verify(ByteView digest, const char* hash_name, ByteView signature,
                      const RsaSignaturePadding& padding, bool* valid) {
  *valid = false;
  String digest_info, block;
  if (!padding.pss)
    if (int error = crypto::HashDigestInfoPrefix(hash_name, digest_info)) return error;
  if (digest.empty()) return PubkeyError::kRsaNoDigest;
  if (signature.empty()) return PubkeyError::kRsaNoSignature;
  if (int error = CheckDigest(digest, digest_info)) return error;
  if (padding.pss && static_cast<int>(signature.size()) != ModulusLength())
    return PubkeyError::kRsaPssMismatch;
  if (int error = RawPublic(signature, block)) return error;
  // The block begins with a zero byte in PKCS #1, which a number doesn't keep. The checks go by
  // positions and need it back.
  if (int error = BytesPadLeftZeros(block, ModulusLength())) return error;
  if (!padding.pss) return CheckPkcs1Signature(block, digest, digest_info, padding.check_digest_info, valid);
  if (int error = CheckPss(block, digest, hash_name, padding.salt_length, ModulusBits())) return error;
  *valid = true;
  return 0;
}

int RsaEngine::Encrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) {
  if (data.empty()) return PubkeyError::kRsaNoInput;
  if (key_.n.IsEmpty()) return PubkeyError::kRsaNoPublicKey;
  String block;
  const int error = padding.oaep ? EncodeOaep(data, padding, ModulusLength(), block)
                                 : EncodePkcs1Message(data, ModulusLength(), block);
  // A key without e passes the test above; RawPublic then reports it with the same code.
  return error != 0 ? error : RawPublic(block, out);
}

int RsaEngine::Decrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) {
  if (data.empty()) return PubkeyError::kRsaNoInput;
  if (key_.n.IsEmpty()) return PubkeyError::kRsaNoPublicKey;
  // PKCS #1 takes 3 fixed bytes and at least 8 of padding, OAEP two hashes and 2 bytes.
  int overhead = 11;
  if (padding.oaep)
    if (int error = OaepOverhead(padding, &overhead)) return error;
  // DecodeOaep cuts the block at fixed places without testing its length and relies on this.
  if (ModulusLength() < overhead) return PubkeyError::kRsaModulusTooShort;

  String block;
  BigInteger value;
  if (int error = PrivateOperation(data, value)) return error;
  // OAEP's parts stand at fixed offsets from the front, so its block keeps its leading zeros.
  // DecodePkcs1Message expects the block type first: 00 02 ... has to arrive as 02 ...
  if (int error = value.ToUnsignedBytes(block, padding.oaep ? ModulusLength() : 0)) return error;
  return padding.oaep ? DecodeOaep(block, padding, out) : DecodePkcs1Message(block, out);
}

// Wrong padding or a wrong version isn't reported: the function returns 0 and `secret` keeps what
// the caller had put into it. Errors stand only for failures of the computation.
int RsaEngine::DecryptTlsSecret(ByteView data, int version, TlsSecretBytes secret) {
  String block;
  block.MakeSecure();
  BigInteger value;
  // The full length of the modulus, because TakeTlsSecret finds the leading zero and the block
  // type by position.
  if (int error = block.SetLength(ModulusLength())) return error;
  if (int error = PrivateOperation(data, value)) return error;
  value.ToBytesBE(block.Bytes(), static_cast<size_t>(block.Length()));
  TakeTlsSecret(block, version, secret);
  return 0;
}

}  // namespace tarn::pubkey
