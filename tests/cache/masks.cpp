// The runs of a mask beside a plain array of bits, through random work and the stored form.
#include "cache/blocks/masks.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <random>

using namespace tarn;

namespace {

using Bits = std::vector<bool>;

// A negative start counts as 0 and one behind the end finds nothing, which gives -1. The mask has
// to treat such positions alike.
int32_t Find(const Bits& bits, int32_t from, bool value) {
  const auto found =
      std::find(bits.begin() + std::min<size_t>(std::max(from, 0), bits.size()), bits.end(), value);
  return found == bits.end() ? -1 : static_cast<int32_t>(found - bits.begin());
}

// A run that reaches the end has no opposite bit behind it, so the size ends it. For 0110, a
// search for set bits from 0 gives start 1 and length 2.
std::optional<ByteRun> NextRun(const Bits& bits, int32_t from, bool value) {
  const int32_t start = Find(bits, from, value);
  if (start < 0) return std::nullopt;
  const int32_t end = Find(bits, start, !value);
  return ByteRun{start, (end < 0 ? static_cast<int32_t>(bits.size()) : end) - start};
}

bool Same(const std::optional<ByteRun>& a, const std::optional<ByteRun>& b) {
  return a.has_value() == b.has_value() && (!a || (a->start == b->start && a->length == b->length));
}

// Whole words up to the last one with a set bit, but no byte behind the mask.
std::vector<uint8_t> Stored(const Bits& bits) {
  std::vector<uint8_t> stored;
  for (size_t i = 0; i < bits.size(); ++i) {
    if (!bits[i]) continue;
    // Of 65 bits with only bit 3 set, min(8, 9) keeps 8 bytes; with bit 64 set as well, min(16, 9)
    // keeps 9. As i rises, this never shrinks, and a mask without set bits stores nothing.
    stored.resize(std::min((i / 64 + 1) * 8, (bits.size() - 1) / 8 + 1));
    stored[i / 8] |= static_cast<uint8_t>(1 << i % 8);
  }
  return stored;
}

bool Agree(const BitMask& mask, const Bits& bits) {
  const auto size = static_cast<int32_t>(bits.size());
  // Starts one before the first bit and ends one behind the last, so that both borders are tried
  // as well.
  for (int32_t from = -1; from <= size; ++from) {
    if (mask.FindSet(from) != Find(bits, from, true) || mask.FindClear(from) != Find(bits, from, false))
      return false;
    if (!Same(mask.NextSetRun(from), NextRun(bits, from, true))) return false;
    if (!Same(mask.NextClearRun(from), NextRun(bits, from, false))) return false;
  }
  return mask.size() == size && mask.IsEmpty() == (Find(bits, 0, true) < 0) &&
         mask.IsFull() == (Find(bits, 0, false) < 0);
}

}  // namespace

TEST_CASE("a mask of runs is what an array of bits would be") {
  std::mt19937 random(17);
  // The sizes lie on and around the borders of bytes and 64-bit words.
  for (const int32_t size : {1, 8, 63, 64, 65, 200, 256}) {
    BitMask mask(size), older(size);
    Bits bits(size), older_bits(size);
    for (int step = 0; step < 150; ++step) {
      CAPTURE(size);
      CAPTURE(step);
      // Ranges from -1 to size, so some ranges start outside the mask on either side.
      const auto first = static_cast<int32_t>(random() % (size + 2)) - 1;
      // Now and then the count is so large that first + count would overflow 32 bits, which the
      // mask has to withstand.
      const int32_t count = random() % 20 == 0 ? INT32_MAX : static_cast<int32_t>(random() % (size / 4 + 2));
      const bool value = random() % 2 != 0;

      // A negative first makes the range empty instead of being clipped to 0. With size 8, first 6
      // and count 5 the end is 8, so two bits are meant.
      const int64_t end = first < 0 ? first : std::min<int64_t>(size, int64_t{first} + count);
      int32_t set = 0;
      for (int64_t i = first; i < end; ++i) set += bits[i];
      REQUIRE(mask.CountSet(first, count) == set);
      mask.SetRange(first, count, value);
      for (int64_t i = first; i < end; ++i) bits[i] = value;
      REQUIRE(Agree(mask, bits));

      bool is_subset = true;
      for (int32_t i = 0; i < size; ++i) is_subset = is_subset && (!older_bits[i] || bits[i]);
      REQUIRE(older.IsSubsetOf(mask) == is_subset);
      // The older state lags by up to three steps, so that a later mask may contain it or not.
      if (step % 3 == 0) older = mask, older_bits = bits;

      REQUIRE(mask.Store() == Stored(bits));
      BitMask loaded(size);
      // Filled beforehand, so that loading has to clear the bits which the stored form leaves out.
      loaded.SetRange(0, size, true);
      loaded.Load(mask.Store());
      REQUIRE(Agree(loaded, bits));
    }
  }
}

TEST_CASE("bits behind a mask's end count for nothing") {
  BitMask mask(10);
  // Twenty bytes for ten bits: the surplus must neither be counted nor stored again. Eight bits
  // fill the first byte, and the other two give 0x03.
  mask.Load(std::vector<uint8_t>(20, 0xFF));
  CHECK(mask.IsFull());
  CHECK(mask.CountSet(0, INT32_MAX) == 10);
  CHECK(mask.Store() == std::vector<uint8_t>{0xFF, 0x03});

  // Bits 4 to 9 were set before the mask shrank. They must not reappear when it grows again.
  mask.Resize(4);
  mask.Resize(12);
  CHECK(mask.CountSet(0, 12) == 4);
  CHECK(mask.FindClear(0) == 4);
}
