// Running totals of what a cache holds, so that reports needn't go over all blocks: each block adds to its file's, and those
// add to the cache's. Any thread may call.
#pragma once

#include <atomic>
#include <cstdint>

namespace tarn {

struct CacheTotals {
  std::atomic<int64_t> cached_bytes{0};
  std::atomic<int64_t> changed_bytes{0};  // without local files, which have no backend to get them
  std::atomic<int32_t> changed_files{0};
};

struct BlockCounts {
  int64_t cached_bytes = 0;
  int64_t changed_bytes = 0;
  int32_t changed_blocks = 0;
};

// Of one file. They stay while its blocks are only in the container.
class FileTotals {
 public:
  FileTotals() = default;
  ~FileTotals() { Reset(); }
  FileTotals(const FileTotals&) = delete;
  FileTotals& operator=(const FileTotals&) = delete;

  void Join(CacheTotals& cache) { cache_ = &cache; }  // before anything is added
  void Add(BlockCounts more);                         // or less
  void Reset() { Add({-cached_bytes_, -changed_bytes_, -changed_blocks_}); }

  int64_t cached_bytes() const { return cached_bytes_; }
  int64_t changed_bytes() const { return changed_bytes_; }
  int32_t changed_blocks() const { return changed_blocks_; }

 private:
  CacheTotals* cache_ = nullptr;
  std::atomic<int64_t> cached_bytes_{0};
  std::atomic<int64_t> changed_bytes_{0};
  std::atomic<int32_t> changed_blocks_{0};
};

}  // namespace tarn
