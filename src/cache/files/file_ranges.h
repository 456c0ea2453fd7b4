// Ranges of a file, sorted, with a gap between any two. An Add that finds no memory changes nothing.
#pragma once

#include <map>
#include <vector>

#include "cache/blocks/file_properties.h"

namespace tarn {

class FileRanges {
 public:
  void Add(FileRange range);
  void Remove(FileRange range);  // without memory to make two of one, that stays whole

  bool IsEmpty() const { return ranges_.empty(); }
  size_t Count() const { return ranges_.size(); }
  FileRange First() const;  // empty when there is none
  // Of the range; empty when nothing of it is in here.
  FileRange FirstIn(FileRange range) const;
  FileRange LastIn(FileRange range) const;
  // What of the range is not in here.
  std::vector<FileRange> GapsIn(FileRange range) const;

 private:
  std::map<int64_t, int64_t> ranges_;  // ends by their starts
};

}  // namespace tarn
