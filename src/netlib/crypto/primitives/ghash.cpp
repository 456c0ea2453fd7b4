#include "netlib/crypto/primitives/ghash.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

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

constexpr size_t kPowers = 8;  // blocks that are multiplied before the sum is reduced once

#if defined(__x86_64__)

// The processor's carry-less multiplication, on polynomials with their bytes turned round. Reductions take the form of
// RFC 8452, appendix A, which wants the subkey times x.
#define TARN_POLYNOMIALS [[gnu::target("pclmul,ssse3")]]

TARN_POLYNOMIALS inline __m128i Load(const void* from) {
  return _mm_loadu_si128(static_cast<const __m128i*>(from));
}
TARN_POLYNOMIALS inline __m128i TurnRound(__m128i value) {
  return _mm_shuffle_epi8(value, _mm_setr_epi8(15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0));
}

struct Product {
  __m128i low, middle, high;
};

TARN_POLYNOMIALS inline void Add(Product& sum, __m128i a, __m128i b) {
  sum.low = _mm_xor_si128(sum.low, _mm_clmulepi64_si128(a, b, 0x00));
  sum.high = _mm_xor_si128(sum.high, _mm_clmulepi64_si128(a, b, 0x11));
  sum.middle = _mm_xor_si128(
      sum.middle, _mm_xor_si128(_mm_clmulepi64_si128(a, b, 0x01), _mm_clmulepi64_si128(a, b, 0x10)));
}

TARN_POLYNOMIALS inline __m128i Reduce(const Product& sum) {
  constexpr int kSwapHalves = 0x4E;
  const __m128i polynomial = _mm_set_epi64x(static_cast<int64_t>(0xC200000000000000), 1);
  __m128i low = _mm_xor_si128(sum.low, _mm_slli_si128(sum.middle, 8));
  const __m128i high = _mm_xor_si128(sum.high, _mm_srli_si128(sum.middle, 8));
  for (int i = 0; i < 2; ++i)
    low = _mm_xor_si128(_mm_clmulepi64_si128(low, polynomial, 0x10), _mm_shuffle_epi32(low, kSwapHalves));
  return _mm_xor_si128(low, high);
}

TARN_POLYNOMIALS void MakePowers(const uint8_t* subkey, uint8_t* powers) {
  uint64_t high = LoadBig<uint64_t>(subkey), low = LoadBig<uint64_t>(subkey + 8);
  const uint64_t carry = high >> 63;
  high = (high << 1 | low >> 63) ^ carry * 0xC200000000000000;
  low = low << 1 ^ carry;
  const __m128i first = _mm_set_epi64x(static_cast<int64_t>(high), static_cast<int64_t>(low));
  __m128i power = first;
  for (size_t i = 0; i < kPowers; ++i) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(powers) + i, power);
    Product product = {};
    Add(product, power, first);
    power = Reduce(product);
  }
}

TARN_POLYNOMIALS void AddBlocksFast(const uint8_t* powers, const uint8_t* data, size_t blocks, uint8_t* sum) {
  __m128i value = TurnRound(Load(sum));
  while (blocks > 0) {
    const size_t count = std::min(blocks, kPowers);
    Product product = {};
    for (size_t i = 0; i < count; ++i) {
      __m128i block = TurnRound(Load(data + Ghash::kBlock * i));
      if (i == 0) block = _mm_xor_si128(block, value);
      Add(product, block, Load(powers + Ghash::kBlock * (count - 1 - i)));
    }
    value = Reduce(product);
    data += Ghash::kBlock * count;
    blocks -= count;
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(sum), TurnRound(value));
}

bool HasPolynomials() {
  static const bool has = __builtin_cpu_supports("pclmul") && __builtin_cpu_supports("ssse3");
  return has;
}

#else

constexpr bool HasPolynomials() {
  return false;
}
void MakePowers(const uint8_t*, uint8_t*) {}
void AddBlocksFast(const uint8_t*, const uint8_t*, size_t, uint8_t*) {}

#endif

}  // namespace

Ghash::Ghash(const uint8_t* subkey) {
  if (HasPolynomials()) {
    MakePowers(subkey, reinterpret_cast<uint8_t*>(multiples_.data()));
    return;
  }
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
  platform::WipeMemory(multiples_.data(), HasPolynomials() ? kPowers * kBlock : sizeof multiples_);
}

void Ghash::Multiply() {
  constexpr Block kZeros = {};
  if (HasPolynomials()) return AddBlocks(kZeros.data(), 1);
  MultiplyByTable();
}

// The sum times the subkey, byte by byte from the highest powers down.
void Ghash::MultiplyByTable() {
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

void Ghash::AddBlocks(const uint8_t* data, size_t blocks) {
  AddBlocksFast(reinterpret_cast<const uint8_t*>(multiples_.data()), data, blocks, sum_.data());
}

void Ghash::Update(ByteView data) {
  while (!data.empty()) {
    if (const size_t blocks = data.size() / kBlock; held_ == 0 && blocks > 0 && HasPolynomials()) {
      AddBlocks(data.data(), blocks);
      data = data.subspan(blocks * kBlock);
      continue;
    }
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
