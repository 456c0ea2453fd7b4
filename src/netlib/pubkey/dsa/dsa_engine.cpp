/*
 * Signs digests and checks signatures with one DSA key, which ImportKey or GenerateKey has to put
 * into key_ first. Both operations turn the key's bytes into Numbers and cut the digest to q's
 * length in the same way, or they would not agree. Signing takes its secret number through the
 * helpers that hide it; checking first splits the signature into r and s, whichever form it has.
 */
#include "netlib/pubkey/dsa/dsa_engine.h"

#include "netlib/pubkey/bignum/big_integer.h"
#include "netlib/pubkey/dsa/dsa_key_generation.h"
#include "netlib/pubkey/dsa/nonce.h"
#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

// A peer's key decides how long a check takes.
constexpr int kMaxNumberBits = 10000, kMaxOrderBits = 256;

struct Numbers {
  BigInteger p, q, g;

  explicit Numbers(const DsaKeyData& key)
      : p(BigInteger::FromBytes(key.p)), q(BigInteger::FromBytes(key.q)), g(BigInteger::FromBytes(key.g)) {}
  int OrderLength() const { return (q.GetBitLength() + 7) / 8; }
  bool IsInRange(const BigInteger& number) const { return number > 0 && number < q; }
};

// Keeps the leftmost bits: a digest of 32 bytes with a q of 160 bits is shifted right by 96, while
// one of 20 bytes with a q of 256 bits stays whole.
BigInteger DigestNumber(ByteView digest, const BigInteger& q) {
  const int excess = static_cast<int>(digest.size()) * 8 - q.GetBitLength();
  return BigInteger::FromBytes(digest).ShiftRight(excess > 0 ? excess : 0);
}

bool SplitSignature(ByteView signature, int order_length, DsaSignatureParts* parts) {
  if (!IsRawSignature(signature, order_length) && IsDerDsaSignature(signature, parts))
    return signature[1] == parts->r.size() + parts->s.size() + 4 && !parts->s.empty();
  parts->r = signature.first(signature.size() / 2);
  parts->s = signature.subspan(signature.size() / 2);
  return true;
}

}  // namespace

int DsaEngine::ImportKey(const DsaKeyData& key) {
  // Done first, so that a key refused by the checks below leaves the engine empty and not with the
  // previous key.
  Reset();
  const bool has_value = !key.y.IsEmpty() || !key.x.IsEmpty();
  if (!key.HasDomain() || !has_value || IsZeroNumber(key.p) || IsZeroNumber(key.q))
    return PubkeyError::kDsaIncompleteKey;
  for (const String* number : {&key.p, &key.q, &key.g, &key.y, &key.x})
    if (BytesBitLength(*number) > kMaxNumberBits) return PubkeyError::kKeySize;
  if (BytesBitLength(key.q) > kMaxOrderBits) return PubkeyError::kKeySize;
  key_ = key;
  return key_.CompletePublicKey();
}

int DsaEngine::GenerateKey(DsaKeyData& key) {
  // An empty g stands for "no key", here and in both signature methods.
  if (key_.g.IsEmpty())
    if (int error = DsaGenerateKey(key_bits_, key_)) return error;
  key = key_;
  return 0;
}

int DsaEngine::CreateSignature(ByteView digest, ByteString& signature) {
  if (digest.empty()) return PubkeyError::kDsaNoDigest;
  if (key_.g.IsEmpty()) return PubkeyError::kDsaNoParameters;
  if (key_.x.IsEmpty()) return PubkeyError::kDsaNoPrivateKey;

  const Numbers key(key_);
  const BigInteger x = BigInteger::FromBytes(key_.x), hash = DigestNumber(digest, key.q);
  constexpr int kMaxRounds = 100;  // a sound key hardly ever needs a second one
  // Each round draws a new k and computes r = (g ^ k mod p) mod q and s = (hash + x * r) / k mod
  // q. With p = 23, q = 11, g = 4, x = 3, hash 5 and k = 3, r is 18 mod 11 = 7 and s is 4 * 26 mod
  // 11 = 5.
  for (int round = 0; round < kMaxRounds; ++round) {
    BigInteger k, exponent, k_inverse, r, s;
    if (int error = BigInteger::RandomBelow(key.q, k)) return error;
    if (k == 0) continue;
    if (int error = DsaHideExponent(k, key.q, exponent)) return error;
    if (int error = key.g.ModPow(exponent, key.p, r)) return error;
    r = r.Rem(key.q);
    if (int error = DsaInvertHidden(k, key.q, k_inverse)) return error;
    s = k_inverse.Mul(hash.Add(x.Mul(r))).Rem(key.q);
    // With r = 0 the private key would have no part in s, and s = 0 has no inverse for the check.
    if (r == 0 || s == 0) continue;

    String r_bytes, s_bytes;
    // Padded to q's length, because the raw form is split in the middle: an r of 19 bytes gets a
    // zero in front when q has 20.
    if (int error = r.ToUnsignedBytes(r_bytes, key.OrderLength())) return error;
    if (int error = s.ToUnsignedBytes(s_bytes, key.OrderLength())) return error;
    return signature.Concat(r_bytes, s_bytes);
  }
  return PubkeyError::kDsaIncompleteKey;
}

// A signature that is malformed or doesn't match gives 0 with *valid false; error codes are for
// missing input and failed arithmetic. For the signature 7, 5 of the example above, y = 18 and w =
// 9, so u1 = 1 and u2 = 8; 4 * 16 mod 23 = 18, and 18 mod 11 is r again.
int DsaEngine::VerifySignature(ByteView digest, ByteView signature, bool* valid) {
  *valid = false;
  if (digest.empty()) return PubkeyError::kDsaNoDigest;
  if (signature.empty()) return PubkeyError::kDsaNoSignature;
  if (key_.g.IsEmpty()) return PubkeyError::kDsaNoParameters;

  const Numbers key(key_);
  DsaSignatureParts parts;
  if (!SplitSignature(signature, key.OrderLength(), &parts)) return 0;
  const BigInteger r = BigInteger::FromBytes(parts.r), s = BigInteger::FromBytes(parts.s);
  // Must precede ModInverse, as s = 0 has no inverse.
  if (!key.IsInRange(r) || !key.IsInRange(s)) return 0;

  BigInteger w, g_power, y_power;
  if (int error = s.ModInverse(key.q, w)) return error;
  const BigInteger u1 = DigestNumber(digest, key.q).Mul(w).Rem(key.q), u2 = r.Mul(w).Rem(key.q);
  if (int error = key.g.ModPow(u1, key.p, g_power)) return error;
  if (int error = BigInteger::FromBytes(key_.y).ModPow(u2, key.p, y_power)) return error;
  *valid = g_power.Mul(y_power).Rem(key.p).Rem(key.q) == r;
  return 0;
}

}  // namespace tarn::pubkey
