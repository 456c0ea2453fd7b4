/*
 * Derives a key from a password by filling a large array of 1 KiB blocks, each compressed from its
 * predecessor in the lane and one block looked up elsewhere, and then hashing the last block of
 * all lanes together. DeriveKey checks the parameters and allocates the array; Run hashes the
 * inputs into the first two blocks of each lane, fills the rest by pass, slice and lane, and
 * writes the tag. That nesting must stay: a segment looks into other lanes only for slices that
 * are already finished. The lanes run one after another on the calling thread.
 */
#include "netlib/crypto/kdf/argon2.h"

#include <array>
#include <bit>
#include <memory>
#include <new>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/blake2b.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

constexpr uint32_t kVersion = 0x13;
constexpr uint32_t kSlices = 4;
constexpr uint32_t kMaxLanes = 0xFFFFFF;
constexpr size_t kBlockWords = 128;

using Block = std::array<uint64_t, kBlockWords>;

// BLAKE2b's mixing with a multiplication in it.
[[gnu::always_inline]] inline uint64_t AddAndMultiply(uint64_t a, uint64_t b) {
  // The product takes just the low 32 bits of each operand, widened before multiplying; the whole
  // sum wraps modulo 2^64.
  return a + b + 2 * uint64_t{static_cast<uint32_t>(a)} * static_cast<uint32_t>(b);
}

[[gnu::always_inline]] inline void Mix(uint64_t& a, uint64_t& b, uint64_t& c, uint64_t& d) {
  a = AddAndMultiply(a, b);
  d = std::rotr(d ^ a, 32);
  c = AddAndMultiply(c, d);
  b = std::rotr(b ^ c, 24);
  a = AddAndMultiply(a, b);
  d = std::rotr(d ^ a, 16);
  c = AddAndMultiply(c, d);
  b = std::rotr(b ^ c, 63);
}

// Sixteen words, which lie in pairs that are `step` words apart.
[[gnu::always_inline]] inline void Permute(uint64_t* v, size_t step) {
  // With step 2 this is word i itself; with step 16, i = 5 gives 5 / 2 * 16 + 1 = 33, the second
  // word of the third pair.
  const auto at = [&](size_t i) -> uint64_t& { return v[i / 2 * step + i % 2]; };
  Mix(at(0), at(4), at(8), at(12));
  Mix(at(1), at(5), at(9), at(13));
  Mix(at(2), at(6), at(10), at(14));
  Mix(at(3), at(7), at(11), at(15));
  // Seen as a 4 by 4 square, the calls above mix its columns and these its diagonals, which
  // carries a change in one word to all sixteen.
  Mix(at(0), at(5), at(10), at(15));
  Mix(at(1), at(6), at(11), at(12));
  Mix(at(2), at(7), at(8), at(13));
  Mix(at(3), at(4), at(9), at(14));
}

// The compression function of the RFC's section 3.5; `keep` adds what was in the output before.
void Compress(const Block& x, const Block& y, bool keep, Block& out) {
  Block mixed, permuted;
  for (size_t i = 0; i < kBlockWords; ++i) mixed[i] = x[i] ^ y[i];
  // Copied before the old output is added, so that the old output enters the result by XOR alone
  // and isn't permuted.
  permuted = mixed;
  if (keep)
    for (size_t i = 0; i < kBlockWords; ++i) mixed[i] ^= out[i];
  // The block is a square of 8 by 8 pairs of words: first each row of 16 consecutive words, then
  // each column of pairs that lie 16 words apart.
  for (size_t row = 0; row < 8; ++row) Permute(&permuted[16 * row], 2);
  for (size_t column = 0; column < 8; ++column) Permute(&permuted[2 * column], 16);
  for (size_t i = 0; i < kBlockWords; ++i) out[i] = mixed[i] ^ permuted[i];
}

void LoadBlock(const uint8_t* bytes, Block& block) {
  for (size_t i = 0; i < kBlockWords; ++i) block[i] = LoadLittle<uint64_t>(bytes + 8 * i);
}

void AddNumber(Blake2b& hash, uint32_t number) {
  uint8_t bytes[sizeof number];
  StoreLittle(bytes, number);
  hash.Update(bytes, sizeof bytes);
}

// The length in front keeps neighbouring fields apart: "ab" and "c" hash differently from "a" and
// "bc". An empty field still adds four zero bytes.
void AddWithLength(Blake2b& hash, ByteView data) {
  AddNumber(hash, static_cast<uint32_t>(data.size()));
  hash.Update(data.data(), data.size());
}

// Treats the memory as lanes laid end to end, each of four segments, one for a slice. It owns
// neither the memory nor the parameters, so both must outlive it.
class Argon2Memory {
 public:
  Argon2Memory(const Argon2Parameters& parameters, Block* memory, size_t segment_length)
      : parameters_(parameters),
        memory_(memory),
        segment_(segment_length),
        lane_length_(segment_length * kSlices) {}

  void Run(ByteView password, uint32_t tag_length, uint8_t* tag) {
    FillFirstBlocks(password, tag_length);
    for (uint32_t pass = 0; pass < parameters_.passes; ++pass)
      for (uint32_t slice = 0; slice < kSlices; ++slice)
        for (uint32_t lane = 0; lane < parameters_.lanes; ++lane) FillSegment({pass, slice, lane});
    WriteTag(tag_length, tag);
  }

 private:
  struct Segment {
    uint32_t pass, slice, lane;
  };

  Block& At(size_t lane, size_t index) { return memory_[lane * lane_length_ + index]; }

  // The order of the fields is fixed by the RFC. The memory size is hashed as requested, not as
  // rounded: with one lane, 64 and 65 KiB both fill 64 blocks but give different keys.
  void FillFirstBlocks(ByteView password, uint32_t tag_length) {
    Blake2b hash(Blake2b::kMaxDigestSize);
    for (uint32_t number : {parameters_.lanes, tag_length, parameters_.memory, parameters_.passes, kVersion,
                            static_cast<uint32_t>(parameters_.type)})
      AddNumber(hash, number);
    for (ByteView data : {password, parameters_.salt, parameters_.secret, parameters_.associated_data})
      AddWithLength(hash, data);
    uint8_t start[Blake2b::kMaxDigestSize + 2 * sizeof(uint32_t)];  // digest, number of the block, lane
    hash.Finish(start);
    for (uint32_t lane = 0; lane < parameters_.lanes; ++lane)
      for (uint32_t index = 0; index < 2; ++index) {
        // Just these last eight bytes differ from block to block; the digest before them is
        // shared.
        StoreLittle(start + Blake2b::kMaxDigestSize, index);
        StoreLittle(start + Blake2b::kMaxDigestSize + sizeof index, lane);
        uint8_t bytes[sizeof(Block)];
        Blake2bLong block(sizeof bytes);
        block.Update(start, sizeof start);
        block.Finish(bytes);
        LoadBlock(bytes, At(lane, index));
      }
    // All blocks follow from this digest without the password, so it is as secret as the key.
    platform::WipeMemory(start, sizeof start);
  }

  // Whether the blocks that are looked up must not depend on the password.
  bool IsIndependent(const Segment& s) const {
    return parameters_.type == Argon2Type::kI ||
           (parameters_.type == Argon2Type::kId && s.pass == 0 && s.slice < kSlices / 2);
  }

  void FillSegment(const Segment& s) {
    const bool is_independent = IsIndependent(s);
    // Words 0 to 5 describe the segment, word 6 is the counter of NextAddresses, and the rest are
    // zero. The fourth value is the number of blocks really in use.
    Block addresses, input = {s.pass,
                              s.lane,
                              s.slice,
                              lane_length_ * parameters_.lanes,
                              parameters_.passes,
                              static_cast<uint64_t>(parameters_.type)};
    // FillFirstBlocks has already written blocks 0 and 1 of each lane.
    const size_t first = s.pass == 0 && s.slice == 0 ? 2 : 0;
    for (size_t i = first; i < segment_; ++i) {
      // One address block serves 128 positions. The test for `first` is needed as the very first
      // segment starts at 2 and never meets i = 0.
      if (is_independent && (i == first || i % kBlockWords == 0)) NextAddresses(input, addresses);
      const size_t index = s.slice * segment_ + i;
      // Block 0 follows the lane's last block in later passes; adding the lane length first keeps
      // the subtraction from going below zero.
      const Block& previous = At(s.lane, (index + lane_length_ - 1) % lane_length_);
      const uint64_t random = is_independent ? addresses[i % kBlockWords] : previous[0];
      Compress(previous, Reference(s, i, random), s.pass > 0, At(s.lane, index));
    }
  }

  // The counter goes up before use, so the first address block has 1. Compressing twice with a
  // zero block makes the addresses depend on public values only.
  static void NextAddresses(Block& input, Block& addresses) {
    static constexpr Block kZero = {};
    ++input[6];
    Compress(kZero, input, false, addresses);
    Compress(kZero, Block(addresses), false, addresses);
  }

  // The RFC's section 3.4: newer blocks come more often.
  const Block& Reference(const Segment& s, size_t i, uint64_t random) {
    const bool is_first = s.pass == 0;
    // The upper half of `random` picks the lane, the lower half the block. In the very first slice
    // no other lane has a finished segment, so the choice stays at home.
    const size_t lane = is_first && s.slice == 0 ? s.lane : (random >> 32) % parameters_.lanes;
    const size_t finished = is_first ? s.slice * segment_ : lane_length_ - segment_;
    // The own lane also offers this segment's blocks so far, without the previous one, which
    // Compress gets anyway. In another lane the newest block is left out when i is 0.
    const size_t count = lane == s.lane ? finished + i - 1 : finished - (i == 0 ? 1 : 0);
    const uint64_t low = static_cast<uint32_t>(random);
    // Squaring favours small distances. With count = 100 and low = 2^31, the square gives 2^30 and
    // back = 25, so half of all values land in about the newest quarter.
    const uint64_t back = count * (low * low >> 32) >> 32;
    // In later passes the oldest block still standing begins the next slice. With segments of 16
    // blocks and slice 1, counting starts at 32 and wraps past 63 to 0.
    const size_t start = is_first || s.slice == kSlices - 1 ? 0 : (s.slice + 1) * segment_;
    return At(lane, (start + count - 1 - back) % lane_length_);
  }

  // XORs the last block of each lane and hashes the result, in little-endian bytes, down to the
  // tag's length.
  void WriteTag(uint32_t length, uint8_t* tag) {
    Block last = {};
    for (size_t lane = 0; lane < parameters_.lanes; ++lane)
      for (size_t i = 0; i < kBlockWords; ++i) last[i] ^= At(lane, lane_length_ - 1)[i];
    uint8_t bytes[sizeof(Block)];
    for (size_t i = 0; i < kBlockWords; ++i) StoreLittle(bytes + 8 * i, last[i]);
    Blake2bLong hash(length);
    hash.Update(bytes, sizeof bytes);
    hash.Finish(tag);
  }

  const Argon2Parameters& parameters_;
  Block* memory_;
  size_t segment_, lane_length_;  // in blocks
};

}  // namespace

int Argon2TypeFromName(const char* name) {
  // The position in this list is the returned type, so the order must match Argon2Type.
  constexpr std::string_view kNames[] = {"Argon2d", "Argon2i", "Argon2id"};
  for (int type = 0; type < std::ssize(kNames); ++type)
    if (EqualsIgnoreCase(kNames[type], name != nullptr ? name : "")) return type;
  return -1;
}

int Argon2::DeriveKey(const Argon2Parameters& parameters, ByteView password, int length, ByteString& out) {
  if (ProcessSettings::use_fips_compliant_api) return CryptoError::kRefusedInFips;
  const uint64_t lanes = parameters.lanes;
  const bool is_known = parameters.type >= Argon2Type::kD && parameters.type <= Argon2Type::kId;
  // Eight blocks for each lane mean two for each segment: room for the first two blocks, and at
  // least one candidate whenever Reference counts.
  if (!is_known || length < 1 || parameters.passes == 0 || lanes == 0 || lanes > kMaxLanes ||
      parameters.memory < 2 * kSlices * lanes)
    return CryptoError::kUnavailable;
  // Rounds down to whole segments: 100 KiB in 3 lanes give 100 / 12 = 8 blocks each, 96 in all.
  const size_t segment_length = parameters.memory / (kSlices * lanes);
  // The blocks start uninitialised; the first pass writes each one before it is read and never
  // keeps old content.
  const std::unique_ptr<Block[]> memory(new (std::nothrow) Block[segment_length * kSlices * lanes]);
  if (memory == nullptr) return Error::kOutOfMemory;
  String key;
  if (int error = key.SetLength(length)) return error;
  Argon2Memory(parameters, memory.get(), segment_length)
      .Run(password, static_cast<uint32_t>(length), key.Bytes());
  return key.CopyTo(out);
}

}  // namespace tarn::crypto
