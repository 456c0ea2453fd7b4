/*
 * Keeps the set bits of a mask as a sorted list of half-open runs and answers every question from
 * that list. The searches, the count and the subset test start at FirstEndingAfter, a binary
 * search that relies on the runs being in order and never touching. SetRange keeps that rule when
 * bits change, and Load rebuilds it from the stored bits that Store writes.
 */
#include "cache/blocks/masks.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace tarn {
namespace {

constexpr int32_t kWordBits = 64;
constexpr size_t kWordBytes = 8;

}  // namespace

// Gives the run that holds `position`, or else the next one. As ends are exclusive, position 4 in
// the runs 0-4 and 8-12 gives the second.
std::vector<BitMask::Run>::const_iterator BitMask::FirstEndingAfter(int32_t position) const {
  return std::upper_bound(runs_.begin(), runs_.end(), position,
                          [](int32_t at, const Run& run) { return at < run.end; });
}

void BitMask::Resize(int32_t size) {
  size = std::max(size, 0);
  // Clears the tail while `size_` is still the old one, since SetRange ignores what lies beyond
  // it.
  if (size < size_) SetRange(size, size_ - size, false);
  size_ = size;
}

void BitMask::SetRange(int32_t first, int32_t count, bool value) {
  if (first < 0 || first >= size_ || count <= 0) return;
  // Cutting `count` before adding keeps the sum from overflowing.
  Run range{first, first + std::min(count, size_ - first)};

  // The runs that the range touches make room for it, and for what they have on both sides of it.
  auto from = std::lower_bound(runs_.begin(), runs_.end(), range.start,
                               [](const Run& run, int32_t at) { return run.end < at; });
  // Runs that only border on the range count as touched. Setting 4-8 between 0-4 and 8-12
  // therefore takes in both and leaves the single run 0-12.
  auto to = std::upper_bound(from, runs_.end(), range.end,
                             [](int32_t at, const Run& run) { return at < run.start; });
  Run pieces[2];
  size_t piece_count = 0;
  if (value) {
    if (from != to) range = {std::min(range.start, from->start), std::max(range.end, (to - 1)->end)};
    pieces[piece_count++] = range;
  } else if (from != to) {
    // Clearing 4-6 in the run 0-10 leaves 0-4 and 6-10. For a run that only borders on the range,
    // one of the two is the run itself and the other is empty.
    const Run before{from->start, range.start}, after{range.end, (to - 1)->end};
    if (before.start < before.end) pieces[piece_count++] = before;
    if (after.start < after.end) pieces[piece_count++] = after;
  }

  // Overwrites old runs first, then erases or inserts the difference. The list grows by one run at
  // most, which is why MakeRoom needs just one free place.
  const size_t replaced = std::min(piece_count, static_cast<size_t>(to - from));
  const auto rest = std::copy_n(pieces, replaced, from);
  if (replaced == piece_count)
    runs_.erase(rest, to);
  else
    runs_.insert(rest, pieces + replaced, pieces + piece_count);
}

void BitMask::MakeRoom() {
  if (runs_.size() == runs_.capacity()) runs_.reserve(2 * runs_.size() + 1);
}

int32_t BitMask::FindSet(int32_t from) const {
  from = std::max(from, 0);
  const auto run = FirstEndingAfter(from);
  return run == runs_.end() ? -1 : std::max(from, run->start);
}

int32_t BitMask::FindClear(int32_t from) const {
  from = std::max(from, 0);
  const auto run = FirstEndingAfter(from);
  // One step is enough: runs never touch, so the end of this one is clear, or it is the size.
  if (run != runs_.end() && run->start <= from) from = run->end;
  return from < size_ ? from : -1;
}

std::optional<ByteRun> BitMask::NextSetRun(int32_t from) const {
  const int32_t start = FindSet(from);
  if (start < 0) return std::nullopt;
  return ByteRun{start, FirstEndingAfter(start)->end - start};
}

std::optional<ByteRun> BitMask::NextClearRun(int32_t from) const {
  const int32_t start = FindClear(from);
  if (start < 0) return std::nullopt;
  const int32_t end = FindSet(start);
  return ByteRun{start, (end < 0 ? size_ : end) - start};
}

int32_t BitMask::CountSet(int32_t first, int32_t count) const {
  if (first < 0 || first >= size_ || count <= 0) return 0;
  const int32_t end = first + std::min(count, size_ - first);
  int32_t set = 0;
  for (auto run = FirstEndingAfter(first); run != runs_.end() && run->start < end; ++run)
    set += std::min(run->end, end) - std::max(run->start, first);
  return set;
}

// Each run has to fit into a single run of `other`, because two runs there have a clear bit
// between them.
bool BitMask::IsSubsetOf(const BitMask& other) const {
  return std::all_of(runs_.begin(), runs_.end(), [&](const Run& run) {
    const auto around = other.FirstEndingAfter(run.start);
    return around != other.runs_.end() && around->start <= run.start && run.end <= around->end;
  });
}

std::vector<uint8_t> BitMask::Store() const {
  if (runs_.empty()) return {};
  const size_t words = static_cast<size_t>((runs_.back().end - 1) / kWordBits) + 1;
  std::vector<uint8_t> stored(std::min(words * kWordBytes, static_cast<size_t>((size_ - 1) / 8) + 1));
  for (const Run& run : runs_) {
    const int32_t first = run.start / 8, last = (run.end - 1) / 8;
    // For the run 3-13, head is 0xF8 and tail is 0x1F: bits 3 to 7 of the first byte and 0 to 4 of
    // the next.
    const auto head = static_cast<uint8_t>(0xFF << run.start % 8);
    const auto tail = static_cast<uint8_t>(0xFF >> (7 - (run.end - 1) % 8));
    if (first == last) {
      stored[first] |= head & tail;
      continue;
    }
    stored[first] |= head;
    std::fill(stored.begin() + first + 1, stored.begin() + last, uint8_t{0xFF});
    stored[last] |= tail;
  }
  return stored;
}

void BitMask::Load(std::span<const uint8_t> stored) {
  runs_.clear();
  stored = stored.first(std::min(stored.size(), (static_cast<size_t>(size_) + 7) / 8));
  const auto add = [&](int32_t start, int32_t length) {
    const int32_t end = start + std::min(length, size_ - start);
    if (start >= end) return;
    // A run that goes on across a word boundary arrives in pieces, which are joined here.
    if (!runs_.empty() && runs_.back().end == start)
      runs_.back().end = end;
    else
      runs_.push_back({start, end});
  };
  for (size_t at = 0; at < stored.size(); at += kWordBytes) {
    uint64_t word = 0;
    std::memcpy(&word, stored.data() + at, std::min(kWordBytes, stored.size() - at));
    for (int bit = 0; word != 0;) {
      const int clear = std::countr_zero(word);
      bit += clear;
      word >>= clear;
      const int set = std::countr_one(word);
      add(static_cast<int32_t>(at * 8) + bit, set);
      bit += set;
      // Shifting a 64-bit value by 64 is undefined, so a word with all bits set is ended by hand.
      word = set == kWordBits ? 0 : word >> set;
    }
  }
}

}  // namespace tarn
