#include "netlib/crypto/primitives/idea.h"

#include <utility>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

constexpr size_t kRounds = 8;
constexpr size_t kRoundKeys = 6;
constexpr uint32_t kPrime = 65537;

// Modulo 65537, where 0 stands for 65536.
uint16_t Multiply(uint16_t a, uint16_t b) {
  const uint64_t x = a != 0 ? a : kPrime - 1, y = b != 0 ? b : kPrime - 1;
  return static_cast<uint16_t>(x * y % kPrime);
}

// By Fermat: x to the power of the prime less 2.
uint16_t Inverse(uint16_t x) {
  uint16_t power = x;
  for (int i = 1; i < 16; ++i) power = Multiply(Multiply(power, power), x);
  return power;
}

uint16_t Negative(uint16_t x) {
  return static_cast<uint16_t>(-x);
}

uint16_t Add(uint16_t a, uint16_t b) {
  return static_cast<uint16_t>(a + b);
}

}  // namespace

void IdeaExpandKey(IdeaKeySchedule& schedule, ByteView key) {
  for (size_t i = 0; i < 8; ++i) schedule[i] = LoadBig<uint16_t>(&key[2 * i]);
  // Every further eight words are the eight before them, turned left by 25 bits.
  for (size_t i = 8; i < schedule.size(); ++i) {
    const size_t before = i / 8 * 8 - 8;
    schedule[i] =
        static_cast<uint16_t>(schedule[before + (i + 1) % 8] << 9 | schedule[before + (i + 2) % 8] >> 7);
  }
}

void IdeaInvertKey(IdeaKeySchedule& schedule, ByteView key) {
  IdeaKeySchedule forward;
  IdeaExpandKey(forward, key);
  for (size_t round = 0; round <= kRounds; ++round) {
    uint16_t* to = &schedule[kRoundKeys * round];
    const uint16_t* from = &forward[kRoundKeys * (kRounds - round)];
    to[0] = Inverse(from[0]);
    to[1] = Negative(from[1]);
    to[2] = Negative(from[2]);
    to[3] = Inverse(from[3]);
    if (round > 0 && round < kRounds) std::swap(to[1], to[2]);
    if (round == kRounds) break;
    to[4] = from[-2];
    to[5] = from[-1];
  }
}

void IdeaCryptBlock(const IdeaKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  auto a = LoadBig<uint16_t>(in), b = LoadBig<uint16_t>(in + 2), c = LoadBig<uint16_t>(in + 4),
       d = LoadBig<uint16_t>(in + 6);
  const uint16_t* key = schedule.data();
  for (size_t round = 0; round < kRounds; ++round, key += kRoundKeys) {
    a = Multiply(a, key[0]);
    b = Add(b, key[1]);
    c = Add(c, key[2]);
    d = Multiply(d, key[3]);
    uint16_t x = Multiply(a ^ c, key[4]);
    const uint16_t y = Multiply(Add(x, b ^ d), key[5]);
    x = Add(x, y);
    a ^= y;
    d ^= x;
    b ^= x;
    c ^= y;
    std::swap(b, c);
  }
  StoreBig(out, Multiply(a, key[0]));
  StoreBig(out + 2, Add(c, key[1]));
  StoreBig(out + 4, Add(b, key[2]));
  StoreBig(out + 6, Multiply(d, key[3]));
}

}  // namespace tarn::crypto
