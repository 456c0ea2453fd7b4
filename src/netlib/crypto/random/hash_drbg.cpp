/*
 * Makes random bytes by hashing a secret number, v_, that is seeded from the platform. Instantiate
 * and Reseed gather entropy and the caller's input in one string, from which Seed derives v_ and
 * c_ through HashDf. Generate hashes a counting copy of v_ for its output and then moves v_ itself
 * on, so the next request starts elsewhere. Until Instantiate has succeeded, a reseed_counter_ of
 * 0 makes the other two public calls fail.
 */
#include "netlib/crypto/random/hash_drbg.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/errors.h"
#include "netlib/crypto/errors.h"

namespace tarn::crypto {

namespace {

// In bytes: 440 bits, and 888 for the two long hashes.
constexpr int kSeedLength = 55;
constexpr int kLongSeedLength = 111;

// What a hash's input begins with says what it is for.
constexpr uint8_t kForC[] = {0};
constexpr uint8_t kForReseed[] = {1};
constexpr uint8_t kForAdditional[] = {2};
constexpr uint8_t kForNextV[] = {3};

// Both are big-endian numbers; what doesn't fit into the sum's bytes is dropped.
void Add(ByteString& sum, ByteView number) {
  unsigned carry = 0;
  for (size_t i = 1; i <= static_cast<size_t>(sum.Length()); ++i) {
    uint8_t& byte = sum.Bytes()[static_cast<size_t>(sum.Length()) - i];
    // Goes from the last byte to the first, and a shorter number counts as having zeros in front.
    // 0xFF + 1 writes 0 and carries 1.
    carry += byte + (i <= number.size() ? number[number.size() - i] : 0u);
    byte = static_cast<uint8_t>(carry);
    carry >>= 8;
  }
}

}  // namespace

int HashDrbg::Instantiate(const Parameters& parameters) {
  // Cleared first, so that a failure below leaves no usable generator with an old seed.
  reseed_counter_ = 0;
  hash_.Init(parameters.hash);
  const bool is_long = parameters.hash == LocalHash::kSha384 || parameters.hash == LocalHash::kSha512;
  seed_length_ = is_long ? kLongSeedLength : kSeedLength;
  // Bits to bytes, rounded up: 256 become 32.
  strength_ = (parameters.strength + 7) / 8;
  prediction_resistance_ = parameters.prediction_resistance;

  String material;
  material.MakeSecure();
  if (int error = AppendEntropy(material)) return error;
  if (int error = material.AppendBytes(parameters.nonce)) return error;
  if (int error = material.AppendBytes(parameters.personalisation)) return error;
  return Seed(material);
}

int HashDrbg::Reseed(ByteView additional) {
  if (reseed_counter_ == 0) return CryptoError::kNotOnPlatform;
  String material;
  material.MakeSecure();
  if (int error = material.AppendBytes(kForReseed)) return error;
  // The old state goes in with the fresh entropy, so a reseed builds on it.
  if (int error = material.AppendBytes(v_)) return error;
  if (int error = AppendEntropy(material)) return error;
  if (int error = material.AppendBytes(additional)) return error;
  return Seed(material);
}

int HashDrbg::Generate(std::span<uint8_t> out, ByteView additional) {
  if (reseed_counter_ == 0) return CryptoError::kNotOnPlatform;
  if (out.size() > kMaxRequest) return Error::kBadRange;
  if (prediction_resistance_) {
    // The reseed already takes in the additional input, so it isn't hashed into v_ a second time.
    if (int error = Reseed(additional)) return error;
  } else if (!additional.empty()) {
    if (int error = Hash({kForAdditional, v_, additional})) return error;
    Add(v_, hash_.GetDigest());
  }

  static constexpr uint8_t kOne[] = {1};
  // Counts on a copy, since the step at the end needs v_ as it was before the output.
  String data = v_;
  data.MakeSecure();
  while (!out.empty()) {
    if (int error = Hash({data})) return error;
    // The last block may be cut: with SHA-256, 40 bytes are 32 and then 8.
    const ByteView block = hash_.GetDigest().first(std::min(out.size(), hash_.GetDigest().size()));
    std::ranges::copy(block, out.begin());
    out = out.subspan(block.size());
    Add(data, kOne);
  }

  uint8_t counter[sizeof reseed_counter_];
  // The value before the increment is added: 1 for the first request after a seed.
  StoreBig(counter, reseed_counter_++);
  // Hashes v_ before the additions below change it.
  if (int error = Hash({kForNextV, v_})) return error;
  Add(v_, hash_.GetDigest());
  Add(v_, c_);
  Add(v_, counter);
  return 0;
}

int HashDrbg::AppendEntropy(ByteString& material) {
  const int start = material.Length();
  // Makes room behind what is there already; the zeros are then overwritten.
  if (int error = material.AppendRepeated(strength_, 0)) return error;
  return RandomGenerator::PlatformBytes(platform_, material.Bytes() + start, static_cast<size_t>(strength_));
}

int HashDrbg::Seed(ByteView material) {
  String v;
  v.MakeSecure();
  if (int error = HashDf({material}, v)) return error;
  if (int error = HashDf({kForC, v}, c_)) return error;
  // Replaced after both derivations have succeeded; the second needs the new v, not the old one.
  v_ = v;
  reseed_counter_ = 1;
  return 0;
}

int HashDrbg::Hash(std::initializer_list<ByteView> parts) {
  hash_.Reset();
  for (ByteView part : parts)
    if (int error = hash_.Update(part)) return error;
  return hash_.Final();
}

// The derivation function of 10.3.1: as many bytes as a seed has.
int HashDrbg::HashDf(std::initializer_list<ByteView> parts, ByteString& out) {
  uint8_t prefix[5] = {};  // the number of the block, and the length of the whole in bits
  StoreBig(prefix + 1, static_cast<uint32_t>(seed_length_ * 8));
  out.Clear();
  while (out.Length() < seed_length_) {
    // Blocks are numbered from 1.
    ++prefix[0];
    hash_.Reset();
    if (int error = hash_.Update(prefix)) return error;
    for (ByteView part : parts)
      if (int error = hash_.Update(part)) return error;
    if (int error = hash_.Final()) return error;
    if (int error = out.AppendBytes(hash_.GetDigest())) return error;
  }
  // The loop appends whole digests, so there may be too much: two of SHA-256 make 64 bytes where
  // 55 are wanted.
  return out.Assign(seed_length_, nullptr);
}

}  // namespace tarn::crypto
