#include "cache/files/file_ranges.h"

#include <algorithm>

namespace tarn {

void FileRanges::Add(FileRange range) {
  if (range.IsEmpty()) return;
  auto at = ranges_.upper_bound(range.start);
  if (at != ranges_.begin() && std::prev(at)->second >= range.start) --at;
  while (at != ranges_.end() && at->first <= range.end) {
    range = {std::min(range.start, at->first), std::max(range.end, at->second)};
    at = ranges_.erase(at);
  }
  ranges_.emplace_hint(at, range.start, range.end);
}

void FileRanges::Remove(FileRange range) {
  if (range.IsEmpty()) return;
  auto at = ranges_.upper_bound(range.start);
  if (at != ranges_.begin() && std::prev(at)->second > range.start) --at;
  while (at != ranges_.end() && at->first < range.end) {
    const FileRange old{at->first, at->second};
    at = ranges_.erase(at);
    if (old.start < range.start) ranges_.emplace(old.start, range.start);
    if (old.end > range.end) at = ranges_.emplace(range.end, old.end).first;
  }
}

FileRange FileRanges::First() const {
  return IsEmpty() ? FileRange() : FileRange{ranges_.begin()->first, ranges_.begin()->second};
}

FileRange FileRanges::Last() const {
  return IsEmpty() ? FileRange() : FileRange{ranges_.rbegin()->first, ranges_.rbegin()->second};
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
