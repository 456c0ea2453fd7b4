// What a cache tells of itself, for the event `Status` and the properties of the same names.
#pragma once

#include <cstdint>
#include <string>

#include "vault/base/rw_lock.h"

namespace tarn {

struct CacheStatistics {
  int64_t storage_size = 0;
  int64_t cached_data_size = 0;
  int64_t unflushed_data_size = 0;
  int32_t unflushed_file_count = 0;
};

struct CacheActivity {
  enum : int32_t { kNone = 0, kReading = 4, kWriting = 5 };

  int32_t operation = kNone;
  std::u16string file_id;  // empty: the same as in the last report
};

// The last thing that an open cache did. Any thread may call.
class LastActivity {
 public:
  void Record(int32_t operation, const std::u16string& file_id);

  // What to report now. False when there is nothing to tell: a cache that did nothing yet says so once.
  bool TakeReport(CacheActivity* activity);

 private:
  vault::VaultRwLock lock_;  // guards all below
  CacheActivity last_;
  bool is_idle_reported_ = false;
};

}  // namespace tarn
