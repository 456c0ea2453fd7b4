#include "netlib/crypto/primitives/md2.h"

#include <algorithm>

namespace tarn::crypto {

namespace {

constexpr uint8_t kSubstitutes[256] = {
#include "netlib/crypto/primitives/md2_table.inc"
};

}  // namespace

void Md2::Update(const void* data, size_t length) {
  const uint8_t* bytes = static_cast<const uint8_t*>(data);
  for (; length > 0; --length) {
    block_[held_++] = *bytes++;
    if (held_ < kBlockSize) continue;
    Compress(block_);
    held_ = 0;
  }
}

void Md2::Finish(uint8_t* digest) {
  std::fill(block_.begin() + held_, block_.end(), static_cast<uint8_t>(kBlockSize - held_));
  Compress(block_);
  const Block checksum = checksum_;
  Compress(checksum);
  std::copy(state_.begin(), state_.end(), digest);
  Reset();
}

void Md2::Compress(const Block& block) {
  constexpr int kRounds = 18;
  std::array<uint8_t, 3 * kBlockSize> mixed;
  for (size_t i = 0; i < kBlockSize; ++i) {
    mixed[i] = state_[i];
    mixed[kBlockSize + i] = block[i];
    mixed[2 * kBlockSize + i] = state_[i] ^ block[i];
  }
  uint8_t last = 0;
  for (int round = 0; round < kRounds; ++round) {
    for (uint8_t& byte : mixed) last = byte ^= kSubstitutes[last];
    last = static_cast<uint8_t>(last + round);
  }
  std::copy_n(mixed.begin(), kBlockSize, state_.begin());

  last = checksum_.back();
  for (size_t i = 0; i < kBlockSize; ++i) last = checksum_[i] ^= kSubstitutes[block[i] ^ last];
}

}  // namespace tarn::crypto
