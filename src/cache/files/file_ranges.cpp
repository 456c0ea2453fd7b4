#include "cache/files/file_ranges.h"

#include <algorithm>

#include "cache/base/without_throwing.h"

namespace tarn {

void FileRanges::Add(FileRange range) {
  if (range.IsEmpty()) return;
  auto first = ranges_.upper_bound(range.start);
  if (first != ranges_.begin() && std::prev(first)->second >= range.start) --first;
  auto behind = first;
  for (; behind != ranges_.end() && behind->first <= range.end; ++behind)
    range = {std::min(range.start, behind->first), std::max(range.end, behind->second)};
  const auto added = ranges_.insert_or_assign(range.start, range.end).first;
  ranges_.erase(added == first ? std::next(first) : first, behind);
}

void FileRanges::Remove(FileRange range) {
  if (range.IsEmpty()) return;
  auto at = ranges_.upper_bound(range.start);
  if (at != ranges_.begin() && std::prev(at)->second > range.start) --at;
  while (at != ranges_.end() && at->first < range.end) {
    const auto old = at++;
    const bool stays_before = old->first < range.start;
    const bool stays_behind = old->second > range.end;
    if (stays_before && stays_behind &&
        WithoutThrowing([&] { return ranges_.emplace(range.end, old->second), 0; }) != 0)
      return;
    if (stays_before) {
      old->second = range.start;
    } else if (stays_behind) {
      auto moved = ranges_.extract(old);
      moved.key() = range.end;
      ranges_.insert(std::move(moved));
    } else {
      ranges_.erase(old);
    }
  }
}

FileRange FileRanges::First() const {
  return IsEmpty() ? FileRange() : FileRange{ranges_.begin()->first, ranges_.begin()->second};
}

FileRange FileRanges::FirstIn(FileRange range) const {
  auto at = ranges_.upper_bound(range.start);
  if (at != ranges_.begin() && std::prev(at)->second > range.start) --at;
  if (at == ranges_.end() || at->first >= range.end) return {};
  return {std::max(at->first, range.start), std::min(at->second, range.end)};
}

FileRange FileRanges::LastIn(FileRange range) const {
  const auto behind = ranges_.lower_bound(range.end);
  if (behind == ranges_.begin() || std::prev(behind)->second <= range.start) return {};
  const auto [start, end] = *std::prev(behind);
  return {std::max(start, range.start), std::min(end, range.end)};
}

std::vector<FileRange> FileRanges::GapsIn(FileRange range) const {
  std::vector<FileRange> gaps;
  auto at = ranges_.upper_bound(range.start);
  if (at != ranges_.begin()) range.start = std::max(range.start, std::prev(at)->second);
  for (; at != ranges_.end() && at->first < range.end; ++at) {
    gaps.push_back({range.start, at->first});
    range.start = at->second;
  }
  if (!range.IsEmpty()) gaps.push_back(range);
  return gaps;
}

}  // namespace tarn
