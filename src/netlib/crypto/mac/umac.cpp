#include "netlib/crypto/mac/umac.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/errors.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

using Wide = unsigned __int128;

constexpr size_t kKeySize = 16;
constexpr size_t kNonceSize = 8;
constexpr size_t kGroup = 32;      // bytes that the first layer takes at once
constexpr size_t kMost64 = 16384;  // chunks that the smaller polynomial is good for
constexpr uint64_t kInnerPrime = (uint64_t{1} << 36) - 5;

// What the keys are derived for (RFC 4418, 3.2.1).
struct KeyPurpose {
  static constexpr uint8_t kPad = 0;
  static constexpr uint8_t kChunks = 1;
  static constexpr uint8_t kPolynomials = 2;
  static constexpr uint8_t kInner = 3;
  static constexpr uint8_t kTranslation = 4;
};

template <size_t kSize>
std::array<uint8_t, kSize> DeriveKeys(const AesKeySchedule& schedule, uint8_t purpose) {
  constexpr size_t kBlocks = (kSize + kAesBlock - 1) / kAesBlock;
  std::array<uint8_t, kBlocks* kAesBlock> blocks = {};
  for (size_t i = 0; i < kBlocks; ++i) {
    blocks[kAesBlock * i + 7] = purpose;
    StoreBig(&blocks[kAesBlock * i + 8], uint64_t{i + 1});
  }
  AesEncryptBlocks(schedule, blocks.data(), blocks.data(), kBlocks);
  std::array<uint8_t, kSize> keys;
  std::copy_n(blocks.begin(), kSize, keys.begin());
  platform::WipeMemory(blocks.data(), blocks.size());
  return keys;
}

Wide LoadWide(const uint8_t* bytes) {
  return Wide{LoadBig<uint64_t>(bytes)} << 64 | LoadBig<uint64_t>(bytes + 8);
}

// Arithmetic modulo the primes 2^64 - 59 and 2^128 - 159.
constexpr uint64_t kOffset64 = 59;
constexpr uint64_t kPrime64 = 0 - kOffset64;
constexpr uint64_t kOffset128 = 159;
constexpr Wide kPrime128 = 0 - Wide{kOffset128};

uint64_t MultiplyAdd(uint64_t a, uint64_t b, uint64_t c) {
  return static_cast<uint64_t>((Wide{a} * b + c) % kPrime64);
}

Wide Add128(Wide a, Wide b) {
  Wide sum = a + b;
  if (sum < a) sum += kOffset128;
  return sum >= kPrime128 ? sum - kPrime128 : sum;
}

// number * 2^64
Wide Shift64(Wide number) {
  return Add128(number << 64, (number >> 64) * kOffset128);
}

Wide MultiplyAdd(Wide a, Wide b, Wide c) {
  const auto a0 = static_cast<uint64_t>(a), a1 = static_cast<uint64_t>(a >> 64);
  const auto b0 = static_cast<uint64_t>(b), b1 = static_cast<uint64_t>(b >> 64);
  const Wide middle = Add128(Wide{a0} * b1, Wide{a1} * b0);
  const Wide high = Add128(Shift64(Wide{a1} * b1), middle);
  return Add128(Add128(Shift64(high), Wide{a0} * b0), c);
}

// One step of POLY (RFC 4418, 5.3.2): words near the top are marked and brought below the prime.
template <typename Number>
Number PolynomialStep(Number key, Number sum, Number word, Number most, Number prime) {
  if (word < most) return MultiplyAdd(key, sum, word);
  return MultiplyAdd(key, MultiplyAdd(key, sum, Number(prime - 1)), Number(word + prime));
}

Wide Step128(Wide key, Wide sum, Wide word) {
  return PolynomialStep<Wide>(key, sum, word, 0 - (Wide{1} << 96), kPrime128);
}

}  // namespace

void UmacState::Polynomial::Add(uint64_t word) {
  if (count < kMost64) {
    sum64 = PolynomialStep<uint64_t>(key64, sum64, word, 0 - (uint64_t{1} << 32), kPrime64);
  } else {
    if (count == kMost64) sum128 = Step128(key128, 1, sum64);
    if (count % 2 == 0)
      waiting = word;
    else
      sum128 = Step128(key128, sum128, Wide{waiting} << 64 | word);
  }
  ++count;
}

UmacState::Wide UmacState::Polynomial::Finish() {
  constexpr uint64_t kEnd = uint64_t{0x80} << 56;
  if (count <= kMost64) return sum64;
  return Step128(key128, sum128, count % 2 == 0 ? Wide{kEnd} << 64 : Wide{waiting} << 64 | kEnd);
}

UmacState::~UmacState() {
  platform::WipeMemory(this, sizeof *this);
}

int UmacState::SetTagAndKey(ByteView key, int tag_bits) {
  constexpr uint64_t kMask64 = 0x01FFFFFF01FFFFFF;
  constexpr Wide kMask128 = Wide{kMask64} << 64 | kMask64;
  const bool is_known = tag_bits == 32 || tag_bits == 64 || tag_bits == 96 || tag_bits == 128;
  AesKeySchedule schedule;
  if (!is_known || key.size() < kKeySize || !AesSetupEncryptKey(schedule, key.first(kKeySize)))
    return Error::kRefused;
  tag_size_ = static_cast<size_t>(tag_bits) / 8;
  tag_ = {};

  const auto pad = DeriveKeys<kKeySize>(schedule, KeyPurpose::kPad);
  const auto chunks = DeriveKeys<sizeof chunk_keys_>(schedule, KeyPurpose::kChunks);
  const auto polynomials = DeriveKeys<24 * kStreams>(schedule, KeyPurpose::kPolynomials);
  const auto inner = DeriveKeys<64 * kStreams>(schedule, KeyPurpose::kInner);
  const auto translation = DeriveKeys<4 * kStreams>(schedule, KeyPurpose::kTranslation);
  platform::WipeMemory(&schedule, sizeof schedule);
  if (!AesSetupEncryptKey(pad_key_, pad)) return Error::kRefused;
  for (size_t i = 0; i < chunk_keys_.size(); ++i) chunk_keys_[i] = LoadBig<uint32_t>(&chunks[4 * i]);
  for (size_t i = 0; i < kStreams; ++i) {
    Stream& stream = streams_[i];
    stream.polynomial.key64 = LoadBig<uint64_t>(&polynomials[24 * i]) & kMask64;
    stream.polynomial.key128 = LoadWide(&polynomials[24 * i + 8]) & kMask128;
    for (size_t k = 0; k < stream.inner_keys.size(); ++k)
      stream.inner_keys[k] = LoadBig<uint64_t>(&inner[64 * i + 8 * k]) % kInnerPrime;
    stream.translation = LoadBig<uint32_t>(&translation[4 * i]);
  }
  ResetMessage();
  return 0;
}

void UmacState::Update(ByteView data) {
  while (!data.empty()) {
    if (held_ == kChunk) {
      HashChunk(chunk_.data(), kChunk);
      held_ = 0;
    }
    const size_t count = std::min(data.size(), kChunk - held_);
    std::copy_n(data.begin(), count, chunk_.begin() + held_);
    held_ += count;
    data = data.subspan(count);
  }
}

void UmacState::HashChunk(const uint8_t* chunk, size_t length) {
  is_long_ = true;
  for (size_t i = 0; i < tag_size_ / 4; ++i) streams_[i].polynomial.Add(SumOfChunk(i, chunk, length));
}

// NH (RFC 4418, 5.2.2). Behind the length the chunk is zero up to the end of the group.
uint64_t UmacState::SumOfChunk(size_t stream, const uint8_t* chunk, size_t length) const {
  const uint32_t* key = &chunk_keys_[stream * kStreamShift];
  uint64_t sum = 8 * length;
  size_t at = 0;
  do {
    for (size_t i = 0; i < 4; ++i, ++key) {
      const uint32_t first = LoadLittle<uint32_t>(chunk + at + 4 * i) + key[0];
      const uint32_t second = LoadLittle<uint32_t>(chunk + at + 4 * i + 16) + key[4];
      sum += uint64_t{first} * second;
    }
    key += 4;
    at += kGroup;
  } while (at < length);
  return sum;
}

int UmacState::ComputeTag(ByteView nonce) {
  if (nonce.size() != kNonceSize || tag_size_ == 0) return Error::kRefused;
  std::fill(chunk_.begin() + held_, chunk_.end(), 0);
  const bool is_short = !is_long_;
  if (!is_short) HashChunk(chunk_.data(), held_);
  tag_ = {};
  for (size_t i = 0; i < tag_size_ / 4; ++i) {
    Stream& stream = streams_[i];
    Wide value = is_short ? SumOfChunk(i, chunk_.data(), held_) : stream.polynomial.Finish();
    uint64_t sum = 0;
    for (size_t k = stream.inner_keys.size(); k-- > 0; value >>= 16)
      sum += static_cast<uint16_t>(value) * stream.inner_keys[k];
    StoreBig(&tag_[4 * i], static_cast<uint32_t>(sum % kInnerPrime) ^ stream.translation);
  }

  // Short tags take their part of a pad that several nonces share.
  const size_t parts = tag_size_ <= 8 ? kAesBlock / tag_size_ : 1;
  std::array<uint8_t, kAesBlock> pad = {};
  std::copy(nonce.begin(), nonce.end(), pad.begin());
  const size_t part = pad[kNonceSize - 1] % parts;
  pad[kNonceSize - 1] = static_cast<uint8_t>(pad[kNonceSize - 1] - part);
  AesEncryptBlocks(pad_key_, pad.data(), pad.data(), 1);
  for (size_t i = 0; i < tag_size_; ++i) tag_[i] ^= pad[part * tag_size_ + i];
  ResetMessage();
  return 0;
}

void UmacState::ResetMessage() {
  held_ = 0;
  is_long_ = false;
  for (Stream& stream : streams_) {
    stream.polynomial.sum64 = 1;
    stream.polynomial.count = 0;
  }
}

}  // namespace tarn::crypto
