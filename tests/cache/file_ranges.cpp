#include "cache/files/file_ranges.h"

#include <doctest/doctest.h>

#include <bitset>
#include <random>

using namespace tarn;

TEST_CASE("ranges are added and taken away like the bits that they stand for") {
  constexpr int64_t kSize = 64;
  std::mt19937 random(1);
  FileRanges ranges;
  std::bitset<kSize> bits;
  for (int i = 0; i < 20'000; ++i) {
    const auto start = static_cast<int64_t>(random() % kSize);
    const FileRange range{start, std::min(kSize, start + static_cast<int64_t>(random() % 12))};
    const bool adds = random() % 2 == 0;
    adds ? ranges.Add(range) : ranges.Remove(range);
    for (int64_t at = range.start; at < range.end; ++at) bits[static_cast<size_t>(at)] = adds;

    std::bitset<kSize> gaps;
    int64_t end = -1;
    for (const FileRange& gap : ranges.GapsIn({0, kSize})) {
      REQUIRE(gap.start > end);
      end = gap.end;
      for (int64_t at = gap.start; at < gap.end; ++at) gaps.set(static_cast<size_t>(at));
    }
    REQUIRE(gaps == ~bits);
    REQUIRE(ranges.IsEmpty() == bits.none());

    int64_t first = range.start, last = range.end;
    while (first < range.end && !bits[static_cast<size_t>(first)]) ++first;
    while (last > range.start && !bits[static_cast<size_t>(last - 1)]) --last;
    REQUIRE(ranges.FirstIn(range).IsEmpty() == (first == range.end));
    REQUIRE(ranges.LastIn(range).IsEmpty() == (first == range.end));
    if (first == range.end) continue;
    REQUIRE(ranges.FirstIn(range).start == first);
    REQUIRE(ranges.LastIn(range).end == last);
  }
}
