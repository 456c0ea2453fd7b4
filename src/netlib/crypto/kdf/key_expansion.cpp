/*
 * Expands secrets and seeds into key material, either by digests over a running counter or by
 * chained HMACs. CounterDigests serves both HashCounterKdf and Mgf1Mask, while HashConcatKdf has
 * its own loop because it keeps whole digests. Tls10Prf combines two runs of HmacPHash.
 * Intermediate results gather in Secret strings and reach the caller's output in the last step, so
 * an error on the way leaves it alone.
 */
#include "netlib/crypto/kdf/key_expansion.h"

#include <algorithm>
#include <initializer_list>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/hash/hash_context.h"

namespace tarn::crypto {

namespace {

// All that is computed here are keys.
struct Secret : String {
  // Set at construction, before any key bytes are written.
  Secret() { MakeSecure(); }
};

// The counter in big-endian bytes. As a temporary it lives until the call it is passed to returns,
// which is as long as the view of it is needed.
struct Counter {
  explicit Counter(uint32_t value) { StoreBig(bytes, value); }
  uint8_t bytes[sizeof(uint32_t)];
};

int AppendDigest(HashContext& hash, std::initializer_list<ByteView> parts, ByteString& out) {
  // Lets one context serve all digests of a loop.
  hash.Reset();
  for (ByteView part : parts)
    if (int error = hash.Update(part)) return error;
  if (int error = hash.Final()) return error;
  return out.AppendBytes(hash.GetDigest());
}

// Digests of first, counter and last, as many as it takes.
int CounterDigests(HashContext& hash, ByteView first, uint32_t counter, ByteView last, int length,
                   ByteString& out) {
  Secret digests;
  // Overshoots by whole digests and cuts afterwards: 48 bytes of SHA-256 take two digests, and 16
  // bytes are dropped.
  for (; digests.Length() < length; ++counter)
    if (int error = AppendDigest(hash, {first, Counter(counter).bytes, last}, digests)) return error;
  return out.AppendBytes(digests.Data(), length);
}

// Nothing is reset here, so callers that loop count on Final leaving the HMAC ready for a new
// message under the same key.
int UpdateAndFinish(HmacContext& hmac, std::initializer_list<ByteView> parts) {
  for (ByteView part : parts)
    if (int error = hmac.Update(part)) return error;
  return hmac.Final();
}

}  // namespace

int HashConcatKdf(ByteView secret, const char* hash_name, int length, ByteView info, ByteString& out) {
  HashContext hash;
  if (int error = hash.InitByName(hash_name)) return error;
  // Rounds down: a length of 40 with SHA-256 gives 40 / 32 = 1 digest, so 32 bytes come out.
  const int count = std::max(1, length / hash.DigestSize());
  Secret digests;
  for (int i = 1; i <= count; ++i)
    if (int error = AppendDigest(hash, {Counter(static_cast<uint32_t>(i)).bytes, secret, info}, digests))
      return error;
  return digests.CopyTo(out);
}

int HashCounterKdf(ByteView secret, ByteView info, int hash_id, int length, uint32_t first_counter,
                   ByteString& out) {
  HashContext hash;
  hash.Init(HashLocalIndex(hash_id));
  // CounterDigests appends, so a fresh string is needed for the output to be replaced.
  Secret key;
  if (int error = CounterDigests(hash, secret, first_counter, info, length, key)) return error;
  return key.CopyTo(out);
}

int Mgf1Mask(ByteView seed, const char* hash_name, int length, ByteString& out) {
  if (seed.empty() || length < 0) return CryptoError::kNoMaskInput;
  HashContext hash;
  if (int error = hash.InitByName(hash_name)) return error;
  return CounterDigests(hash, seed, 0, {}, length, out);
}

int HkdfExpand(int hmac_id, ByteView key, ByteView info, int length, ByteString& out) {
  constexpr int kMaxDigests = 255;
  CryptoAlgorithm algorithm;
  if (int error = algorithm.SelectHmac(hmac_id, key)) return error;
  // The block number is a single byte, and this limit ends the loop before a wrapped number could
  // be used. For SHA-256 it is 255 * 32 = 8160 bytes.
  if (length > kMaxDigests * GetHashSize(hmac_id)) return CryptoError::kUnavailable;
  MacHasher& hmac = *algorithm.GetMacHasher();
  Secret expanded, last;
  for (uint8_t number = 1; expanded.Length() < length; ++number) {
    // Each MAC covers the previous one, the info and the number; `last` is empty in the first
    // turn. The empty final update then closes the message.
    for (ByteView part : {ByteView(last), info, ByteView(&number, 1)})
      if (int error = hmac.Update(part, false)) return error;
    if (int error = hmac.Update({}, true)) return error;
    if (int error = last.Assign(hmac.GetMac())) return error;
    if (int error = expanded.AppendBytes(last)) return error;
  }
  return out.Assign(length, expanded.Data());
}

int HmacPHash(HmacContext& hmac, ByteView seed, int length, ByteString& out) {
  Secret chained, expanded;
  if (int error = chained.Assign(seed)) return error;
  while (expanded.Length() < length) {
    // `chained` is the HMAC of its own previous value, beginning with the seed. It is never output
    // itself; what is appended is the HMAC of it and the seed.
    if (int error = UpdateAndFinish(hmac, {chained})) return error;
    if (int error = chained.Assign(hmac.GetMac())) return error;
    if (int error = UpdateAndFinish(hmac, {chained, seed})) return error;
    if (int error = expanded.AppendBytes(hmac.GetMac())) return error;
  }
  return out.Assign(length, expanded.Data());
}

int Tls10Prf(ByteView secret, ByteView seed, int length, ByteString& out) {
  const size_t half = (secret.size() + 1) / 2;  // an odd secret's middle byte belongs to both
  HmacContext md5, sha1;
  // Of a 5-byte secret, MD5 gets bytes 0 to 2 and SHA-1 bytes 2 to 4.
  if (int error = md5.Init(LocalHash::kMd5, secret.first(half))) return error;
  if (int error = sha1.Init(LocalHash::kSha1, secret.last(half))) return error;
  Secret mixed, other;
  if (int error = HmacPHash(md5, seed, length, mixed)) return error;
  if (int error = HmacPHash(sha1, seed, length, other)) return error;
  // HmacPHash has cut both strings to `length`, though their digests differ in size.
  for (int i = 0; i < length; ++i) mixed.Bytes()[i] ^= other.Bytes()[i];
  return mixed.CopyTo(out);
}

}  // namespace tarn::crypto
