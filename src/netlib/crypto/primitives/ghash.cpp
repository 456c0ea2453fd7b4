#include "netlib/crypto/primitives/ghash.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

constexpr uint64_t kReduction = 0xE1;  // x^128 = x^7 + x^2 + x + 1, the lowest power first

// What eight bits become that a multiplication by x^8 moves out of the polynomial, in its first 16 bits.
constexpr auto kReduced = [] {
  std::array<uint16_t, 256> reduced = {};
  for (size_t byte = 0; byte < 256; ++byte)
    for (int bit = 0; bit < 8; ++bit)
      if (byte >> bit & 1) reduced[byte] ^= static_cast<uint16_t>(kReduction << 8 >> (7 - bit));
  return reduced;
}();

}  // namespace

Ghash::Ghash(const uint8_t* subkey) {
  multiples_[0] = {0, 0};
  Wide power = {LoadBig<uint64_t>(subkey), LoadBig<uint64_t>(subkey + 8)};
  for (size_t bit = 0x80; bit > 0; bit >>= 1) {
    multiples_[bit] = power;
    const uint64_t reduced = power.low & 1 ? kReduction << 56 : 0;
    power = {power.high >> 1 ^ reduced, power.high << 63 | power.low >> 1};
  }
  for (size_t bit = 2; bit < multiples_.size(); bit <<= 1)
    for (size_t i = 1; i < bit; ++i)
      multiples_[bit + i] = {multiples_[bit].high ^ multiples_[i].high,
                             multiples_[bit].low ^ multiples_[i].low};
}

Ghash::~Ghash() {
  platform::WipeMemory(multiples_.data(), sizeof multiples_);
}

// The sum times the subkey, byte by byte from the highest powers down.
void Ghash::Multiply() {
  Wide product = multiples_[sum_[kBlock - 1]];
  for (size_t i = kBlock - 1; i-- > 0;) {
    const Wide& next = multiples_[sum_[i]];
    const uint64_t reduced = kReduced[product.low & 0xFF];
    product.low = (product.high << 56 | product.low >> 8) ^ next.low;
    product.high = product.high >> 8 ^ reduced << 48 ^ next.high;
  }
  StoreBig(&sum_[0], product.high);
  StoreBig(&sum_[8], product.low);
}

void Ghash::Update(ByteView data) {
  while (!data.empty()) {
    const size_t count = std::min(data.size(), kBlock - held_);
    for (size_t i = 0; i < count; ++i) sum_[held_ + i] ^= data[i];
    held_ += count;
    data = data.subspan(count);
    if (held_ < kBlock) return;
    Multiply();
    held_ = 0;
  }
}

void Ghash::FillBlock() {
  if (held_ > 0) Multiply();
  held_ = 0;
}

void Ghash::AddLengths(uint64_t first_bytes, uint64_t second_bytes) {
  uint8_t lengths[kBlock];
  StoreBig(lengths, first_bytes * 8);
  StoreBig(lengths + 8, second_bytes * 8);
  Update(lengths);
}

void Ghash::Clear() {
  sum_ = {};
  held_ = 0;
}

}  // namespace tarn::crypto
