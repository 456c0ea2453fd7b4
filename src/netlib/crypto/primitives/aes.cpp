#include "netlib/crypto/primitives/aes.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/aes_tables.h"
#include "netlib/crypto/primitives/rijndael.h"

namespace tarn::crypto {

namespace {

constexpr size_t kColumns = 4;

// One byte of each of four columns, through the four tables. The rows of the state are turned: the bytes come from
// following columns, when decrypting from preceding ones.
[[gnu::always_inline]] inline uint32_t Column(const AesWords& tables, uint32_t a, uint32_t b, uint32_t c,
                                              uint32_t d) {
  return tables[0][a >> 24] ^ tables[1][b >> 16 & 0xFF] ^ tables[2][c >> 8 & 0xFF] ^ tables[3][d & 0xFF];
}

[[gnu::always_inline]] inline uint32_t Column(const AesBytes& table, uint32_t a, uint32_t b, uint32_t c,
                                              uint32_t d) {
  return uint32_t{table[a >> 24]} << 24 | uint32_t{table[b >> 16 & 0xFF]} << 16 |
         uint32_t{table[c >> 8 & 0xFF]} << 8 | table[d & 0xFF];
}

template <bool Encrypts>
[[gnu::always_inline]] inline void RunBlock(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out) {
  constexpr const AesWords& kMixed = Encrypts ? kAesTables.encrypt : kAesTables.decrypt;
  constexpr const AesBytes& kLast = Encrypts ? kAesTables.substitute : kAesTables.restore;
  const uint32_t* key = schedule.words.data();
  uint32_t a = LoadBig<uint32_t>(in) ^ key[0], b = LoadBig<uint32_t>(in + 4) ^ key[1],
           c = LoadBig<uint32_t>(in + 8) ^ key[2], d = LoadBig<uint32_t>(in + 12) ^ key[3];
  const auto round = [&](const auto& table) {
    key += kColumns;
    const uint32_t e = Encrypts ? Column(table, a, b, c, d) : Column(table, a, d, c, b);
    const uint32_t f = Encrypts ? Column(table, b, c, d, a) : Column(table, b, a, d, c);
    const uint32_t g = Encrypts ? Column(table, c, d, a, b) : Column(table, c, b, a, d);
    const uint32_t h = Encrypts ? Column(table, d, a, b, c) : Column(table, d, c, b, a);
    a = e ^ key[0], b = f ^ key[1], c = g ^ key[2], d = h ^ key[3];
  };
  for (int i = 1; i < schedule.rounds; ++i) round(kMixed);
  round(kLast);
  StoreBig(out, a), StoreBig(out + 4, b), StoreBig(out + 8, c), StoreBig(out + 12, d);
}

template <bool Encrypts>
void RunBlocks(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out, size_t blocks) {
  for (; blocks > 0; --blocks, in += kAesBlock, out += kAesBlock) RunBlock<Encrypts>(schedule, in, out);
}

#if defined(__x86_64__)

// The processor's own rounds, on several blocks at once: each instruction takes a few cycles, but one can begin in
// every cycle.
template <bool Encrypts, size_t kCount>
[[gnu::target("aes,sse4.1")]] void RunRow(const __m128i* keys, int rounds, const uint8_t* in, uint8_t* out) {
  __m128i state[kCount];
  for (size_t i = 0; i < kCount; ++i)
    state[i] = _mm_xor_si128(_mm_loadu_si128(reinterpret_cast<const __m128i*>(in) + i), keys[0]);
  for (int round = 1; round < rounds; ++round)
    for (__m128i& block : state)
      block = Encrypts ? _mm_aesenc_si128(block, keys[round]) : _mm_aesdec_si128(block, keys[round]);
  for (size_t i = 0; i < kCount; ++i) {
    const __m128i last = Encrypts ? _mm_aesenclast_si128(state[i], keys[rounds])
                                  : _mm_aesdeclast_si128(state[i], keys[rounds]);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(out) + i, last);
  }
}

template <bool Encrypts>
[[gnu::target("aes,sse4.1")]] void RunFast(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out,
                                           size_t blocks) {
  constexpr size_t kAtOnce = 8;
  const __m128i swap = _mm_setr_epi8(3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12);
  __m128i keys[15];
  for (int i = 0; i <= schedule.rounds; ++i)
    keys[i] =
        _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(schedule.words.data()) + i), swap);
  for (; blocks >= kAtOnce; blocks -= kAtOnce, in += kAtOnce * kAesBlock, out += kAtOnce * kAesBlock)
    RunRow<Encrypts, kAtOnce>(keys, schedule.rounds, in, out);
  for (; blocks > 0; --blocks, in += kAesBlock, out += kAesBlock)
    RunRow<Encrypts, 1>(keys, schedule.rounds, in, out);
}

bool HasAesInstructions() {
  static const bool has = __builtin_cpu_supports("aes") && __builtin_cpu_supports("sse4.1");
  return has;
}

#else

constexpr bool HasAesInstructions() {
  return false;
}
template <bool Encrypts>
void RunFast(const AesKeySchedule&, const uint8_t*, uint8_t*, size_t) {}

#endif

template <bool Encrypts>
void Run(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out, size_t blocks) {
  if (HasAesInstructions())
    RunFast<Encrypts>(schedule, in, out, blocks);
  else
    RunBlocks<Encrypts>(schedule, in, out, blocks);
}

std::span<uint32_t> RoundKeys(AesKeySchedule& schedule) {
  return std::span(schedule.words).first(kColumns * (static_cast<size_t>(schedule.rounds) + 1));
}

}  // namespace

bool AesSetupEncryptKey(AesKeySchedule& schedule, ByteView key) {
  if (key.size() != 16 && key.size() != 24 && key.size() != 32) return false;
  schedule.rounds = static_cast<int>(key.size() / 4) + 6;
  RijndaelExpandKey(RoundKeys(schedule), key);
  return true;
}

bool AesSetupDecryptKey(AesKeySchedule& schedule, ByteView key) {
  if (!AesSetupEncryptKey(schedule, key)) return false;
  RijndaelInvertKey(RoundKeys(schedule), kColumns);
  return true;
}

void AesEncryptBlocks(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out, size_t blocks) {
  Run<true>(schedule, in, out, blocks);
}

void AesDecryptBlocks(const AesKeySchedule& schedule, const uint8_t* in, uint8_t* out, size_t blocks) {
  Run<false>(schedule, in, out, blocks);
}

}  // namespace tarn::crypto
