#include "netlib/crypto/primitives/keccak.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

constexpr size_t kRounds = 24;
constexpr size_t kSide = 5;  // lane (x, y) is number x + 5 y

// FIPS 202, 3.2.5: the bits come from a shift register.
constexpr auto kRoundConstants = [] {
  std::array<uint64_t, kRounds> constants = {};
  uint8_t shifted = 1;
  for (uint64_t& constant : constants)
    for (int i = 0; i < 7; ++i) {
      if (shifted & 1) constant |= uint64_t{1} << ((1 << i) - 1);
      shifted = static_cast<uint8_t>(shifted << 1 ^ (shifted & 0x80 ? 0x71 : 0));
    }
  return constants;
}();

// FIPS 202, 3.2.2.
constexpr auto kTurns = [] {
  std::array<int, kSide* kSide> turns = {};
  size_t x = 1, y = 0;
  for (int t = 0; t < 24; ++t) {
    turns[x + kSide * y] = (t + 1) * (t + 2) / 2 % 64;
    x = std::exchange(y, (2 * x + 3 * y) % kSide);
  }
  return turns;
}();

// The lane that comes to (X, Y), with its column's change.
template <size_t X, size_t Y>
[[gnu::always_inline]] inline uint64_t Moved(const uint64_t* from, const uint64_t* change) {
  constexpr size_t kX = (X + 3 * Y) % kSide;
  return std::rotl(from[kX + kSide * X] ^ change[kX], kTurns[kX + kSide * X]);
}

template <size_t Y>
[[gnu::always_inline]] inline void Row(const uint64_t* from, const uint64_t* change, uint64_t* to) {
  const uint64_t a = Moved<0, Y>(from, change), b = Moved<1, Y>(from, change), c = Moved<2, Y>(from, change),
                 d = Moved<3, Y>(from, change), e = Moved<4, Y>(from, change);
  to[kSide * Y] = a ^ (~b & c);
  to[kSide * Y + 1] = b ^ (~c & d);
  to[kSide * Y + 2] = c ^ (~d & e);
  to[kSide * Y + 3] = d ^ (~e & a);
  to[kSide * Y + 4] = e ^ (~a & b);
}

[[gnu::always_inline]] inline void Round(const uint64_t* from, uint64_t* to, uint64_t constant) {
  uint64_t columns[kSide], change[kSide];
  for (size_t x = 0; x < kSide; ++x)
    columns[x] = from[x] ^ from[x + 5] ^ from[x + 10] ^ from[x + 15] ^ from[x + 20];
  for (size_t x = 0; x < kSide; ++x)
    change[x] = columns[(x + 4) % kSide] ^ std::rotl(columns[(x + 1) % kSide], 1);
  Row<0>(from, change, to);
  Row<1>(from, change, to);
  Row<2>(from, change, to);
  Row<3>(from, change, to);
  Row<4>(from, change, to);
  to[0] ^= constant;
}

}  // namespace

void KeccakSponge::Permute() {
  std::array<uint64_t, kLanes> other;
  for (size_t round = 0; round < kRounds; round += 2) {
    Round(lanes_.data(), other.data(), kRoundConstants[round]);
    Round(other.data(), lanes_.data(), kRoundConstants[round + 1]);
  }
}

void KeccakSponge::Update(const void* data, size_t length) {
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  while (length > 0) {
    if (position_ == 0 && length >= rate_) {
      for (size_t i = 0; i < rate_ / 8; ++i) lanes_[i] ^= LoadLittle<uint64_t>(bytes + 8 * i);
      bytes += rate_;
      length -= rate_;
      Permute();
      continue;
    }
    AddByte(position_++, *bytes++);
    --length;
    if (position_ == rate_) {
      Permute();
      position_ = 0;
    }
  }
}

void KeccakSponge::Squeeze(uint8_t* output, size_t length) {
  AddByte(position_, suffix_);
  AddByte(rate_ - 1, 0x80);
  while (true) {
    Permute();
    const size_t count = std::min(length, rate_);
    for (size_t i = 0; i < count; ++i) output[i] = static_cast<uint8_t>(lanes_[i / 8] >> i % 8 * 8);
    output += count;
    length -= count;
    if (length == 0) break;
  }
  Reset();
}

void KeccakSponge::Reset() {
  lanes_ = {};
  position_ = 0;
}

}  // namespace tarn::crypto
