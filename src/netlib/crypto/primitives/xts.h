// XTS (IEEE 1619) over any cipher with blocks of 16 bytes, one data unit at a time.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

constexpr size_t kXtsBlock = 16;
using XtsTweak = std::array<uint8_t, kXtsBlock>;

// The number of a data unit as the block that the second key encrypts to the unit's tweak.
inline XtsTweak XtsUnitNumber(uint64_t unit) {
  XtsTweak block = {};
  StoreLittle(block.data(), unit);
  return block;
}

inline void XtsNextTweak(XtsTweak& tweak) {
  const uint64_t low = LoadLittle<uint64_t>(tweak.data());
  const uint64_t high = LoadLittle<uint64_t>(tweak.data() + 8);
  StoreLittle<uint64_t>(tweak.data(), low << 1 ^ (high >> 63) * 0x87);
  StoreLittle<uint64_t>(tweak.data() + 8, high << 1 | low >> 63);
}

// Input and output are `length` bytes, at least one block, and may be the same place. `crypt` runs blocks in place
// through the first key, in the direction that `encrypt` says: int crypt(uint8_t* blocks, size_t length), where
// anything but 0 ends the work and is returned.
template <typename CryptBlocks>
[[nodiscard]] int XtsCryptUnit(bool encrypt, XtsTweak tweak, const uint8_t* input, size_t length,
                               uint8_t* output, CryptBlocks crypt) {
  constexpr size_t kBatch = 64 * kXtsBlock;
  std::array<uint8_t, kBatch> tweaks;
  const size_t rest = length % kXtsBlock;
  size_t whole = length - rest - (rest > 0 ? kXtsBlock : 0);
  while (whole > 0) {
    const size_t batch = std::min(whole, kBatch);
    for (size_t i = 0; i < batch; i += kXtsBlock) {
      std::copy(tweak.begin(), tweak.end(), &tweaks[i]);
      XtsNextTweak(tweak);
    }
    for (size_t i = 0; i < batch; ++i) output[i] = input[i] ^ tweaks[i];
    if (int error = crypt(output, batch)) return error;
    for (size_t i = 0; i < batch; ++i) output[i] ^= tweaks[i];
    input += batch;
    output += batch;
    whole -= batch;
  }
  if (rest == 0) return 0;

  // The last whole block and the rest behind it change places; decrypting takes their tweaks the other way round.
  const auto crypt_block = [&](XtsTweak& block, const XtsTweak& with) {
    for (size_t i = 0; i < kXtsBlock; ++i) block[i] ^= with[i];
    const int error = crypt(block.data(), kXtsBlock);
    for (size_t i = 0; i < kXtsBlock; ++i) block[i] ^= with[i];
    return error;
  };
  XtsTweak last_tweak = tweak;
  XtsNextTweak(last_tweak);
  if (!encrypt) std::swap(tweak, last_tweak);
  XtsTweak block;
  std::copy_n(input, kXtsBlock, block.begin());
  if (int error = crypt_block(block, tweak)) return error;
  XtsTweak stolen = block;
  std::copy_n(input + kXtsBlock, rest, stolen.begin());
  std::copy_n(block.begin(), rest, output + kXtsBlock);
  if (int error = crypt_block(stolen, last_tweak)) return error;
  std::copy_n(stolen.begin(), kXtsBlock, output);
  return 0;
}

// Any number of data units of `unit_length` bytes, in place. The last one may be shorter; `unit` moves on with each
// whole one. `encrypt_tweak` runs a block through the second key.
template <typename EncryptTweak, typename CryptBlocks>
[[nodiscard]] int XtsCryptUnits(bool encrypt, uint64_t& unit, size_t unit_length, std::span<uint8_t> data,
                                EncryptTweak encrypt_tweak, CryptBlocks crypt) {
  while (!data.empty()) {
    XtsTweak tweak = XtsUnitNumber(unit);
    if (int error = encrypt_tweak(tweak)) return error;
    const auto part = data.first(std::min(unit_length, data.size()));
    if (int error = XtsCryptUnit(encrypt, tweak, part.data(), part.size(), part.data(), crypt)) return error;
    if (part.size() == unit_length) ++unit;
    data = data.subspan(part.size());
  }
  return 0;
}

}  // namespace tarn::crypto
