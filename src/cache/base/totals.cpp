#include "cache/base/totals.h"

namespace tarn {

void FileTotals::Add(BlockCounts more) {
  cached_bytes_ += more.cached_bytes;
  changed_blocks_ += more.changed_blocks;
  const int64_t before = changed_bytes_.fetch_add(more.changed_bytes);
  if (cache_ == nullptr) return;
  cache_->cached_bytes += more.cached_bytes;
  cache_->changed_bytes += more.changed_bytes;
  cache_->changed_files += (before + more.changed_bytes > 0) - (before > 0);
}

}  // namespace tarn
