/*
 * Computes a 16-byte tag as a polynomial in r_ over the message's blocks, with s_ added at the
 * end. Update passes full blocks to Blocks and keeps a remainder in block_; Finish pads that
 * remainder, reduces the sum and writes the tag. Finish wipes the whole object, key included, so
 * each message needs a new one.
 */
#include "netlib/crypto/primitives/poly1305.h"

#include <algorithm>
#include <cstring>

#include "netlib/base/bytes/endian.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

using Wide = unsigned __int128;

uint64_t Low(Wide number) {
  return static_cast<uint64_t>(number);
}
uint64_t High(Wide number) {
  return static_cast<uint64_t>(number >> 64);
}

}  // namespace

Poly1305::Poly1305(const uint8_t* key)
    : r_{LoadLittle<uint64_t>(key) & 0x0FFFFFFC0FFFFFFF, LoadLittle<uint64_t>(key + 8) & 0x0FFFFFFC0FFFFFFC},
      s_{LoadLittle<uint64_t>(key + 16), LoadLittle<uint64_t>(key + 24)} {}

void Poly1305::Update(const void* data, size_t length) {
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  // With 10 bytes held and 30 arriving, 6 complete the held block, 16 are summed straight from the
  // input and 8 stay behind.
  if (held_ > 0) {
    const size_t count = std::min(length, kBlock - held_);
    if (count > 0) std::memcpy(&block_[held_], bytes, count);
    held_ += count;
    if (held_ < kBlock) return;
    Blocks(block_.data(), kBlock, 1);
    bytes += count;
    length -= count;
  }
  const size_t rest = length % kBlock;
  Blocks(bytes, length - rest, 1);
  if (rest > 0) std::memcpy(block_.data(), bytes + length - rest, rest);
  held_ = rest;
}

// sum = (sum + block) * r modulo 2^130 - 5, with a few bits too many.
void Poly1305::Blocks(const uint8_t* data, size_t length, uint64_t high_bit) {
  const uint64_t r0 = r_[0], r1 = r_[1];
  const uint64_t folded_r1 = r1 + (r1 >> 2);  // 5/4 r1, exact since r1's lowest bits are clear
  uint64_t h0 = sum_[0], h1 = sum_[1], h2 = sum_[2];
  for (; length > 0; data += kBlock, length -= kBlock) {
    Wide carry = Wide{h0} + LoadLittle<uint64_t>(data);
    h0 = Low(carry);
    carry = Wide{h1} + LoadLittle<uint64_t>(data + 8) + High(carry);
    h1 = Low(carry);
    // h2 counts units of 2^128, so a high_bit of 1 lands just above the block's 16 bytes.
    h2 += High(carry) + high_bit;

    const Wide low = Wide{h0} * r0 + Wide{h1} * folded_r1;
    const Wide middle = Wide{h0} * r1 + Wide{h1} * r0 + h2 * folded_r1 + High(low);
    h2 = h2 * r0 + High(middle);

    // What lies above 2^130 comes back at the bottom, five times.
    const Wide folded = Wide{Low(low)} + (h2 & ~uint64_t{3}) + (h2 >> 2);
    // h2 & ~3 is four times the excess and h2 >> 2 once: 13 gives 12 + 3 = 15, five times 3, and
    // leaves 1.
    h0 = Low(folded);
    const Wide next = Wide{Low(middle)} + High(folded);
    h1 = Low(next);
    h2 = (h2 & 3) + High(next);
  }
  sum_ = {h0, h1, h2};
}

void Poly1305::Finish(uint8_t* tag) {
  if (held_ > 0) {
    // The end mark lies inside the block here, hence the high_bit of 0 below.
    block_[held_] = 1;
    std::fill(block_.begin() + held_ + 1, block_.end(), 0);
    Blocks(block_.data(), kBlock, 0);
  }
  // The sum or, when it is not below the prime, the sum less the prime, chosen without a branch.
  const Wide low = Wide{sum_[0]} + 5;
  const Wide middle = Wide{sum_[1]} + High(low);
  // Adding 5 reaches 2^130 exactly when the sum is at least 2^130 - 5; that bit becomes a mask of
  // all ones or all zeros.
  const uint64_t is_reduced = 0 - ((sum_[2] + High(middle)) >> 2 & 1);
  const uint64_t h0 = (sum_[0] & ~is_reduced) | (Low(low) & is_reduced);
  const uint64_t h1 = (sum_[1] & ~is_reduced) | (Low(middle) & is_reduced);

  const Wide first = Wide{h0} + s_[0];
  StoreLittle(tag, Low(first));
  StoreLittle(tag + 8, h1 + s_[1] + High(first));
  Wipe();
}

void Poly1305::Wipe() {
  platform::WipeMemory(this, sizeof *this);
}

}  // namespace tarn::crypto
