// What the application sets before it opens a cache, and what follows from it. An open cache works with a copy.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

struct CacheMode {
  enum : int32_t {
    kWriteBack = 0,
    kNeverFlush = 1,
    kPassThrough = 2,   // nothing is kept
    kWriteThrough = 3,  // and kept
  };
};

struct FlushPolicy {
  enum : int32_t { kNone = 0, kBySize = 1, kByTime = 2, kByEither = 3, kByBoth = 4 };
};

// Times are in seconds and sizes in bytes where nothing else is said; 0 is no limit.
struct CacheSettings {
  bool auto_flush = true;
  std::u16string location;  // the folder of the container, and its name there
  std::u16string cache_name;
  int32_t storage_size_limit = 0;  // MiB
  int32_t data_compression = 0;
  int32_t close_flush_delay = 30;
  int32_t flush_after_size = 1;  // MiB
  int32_t flush_after_time = 30;
  int32_t flush_policy = FlushPolicy::kByTime;
  int64_t file_data_size_limit = 0;
  int32_t cache_mode = CacheMode::kWriteBack;
  bool offline = false;
  int32_t purge_delay = 30;
  int32_t purge_unused_after = 30 * 24 * 3600;
  int32_t purge_on_close = 3;         // 1 purges, 3 leaves it to purge_unused_after
  int32_t read_block_size = 1 << 20;  // 0: the cache's own
  int32_t write_block_size = 1 << 20;
  int32_t reading_capabilities = 0x418;  // normalized, as the two others
  int32_t writing_capabilities = 0x2428;
  int32_t resizing_capabilities = 0x13;
  int32_t serialization_mode = 3;  // 1 one event of the cache at a time, 2 one of each file
  int64_t tag = 0;                 // the application's

  int32_t journaling_mode = 1;
  int32_t max_reader_threads_per_file = 4;
  int32_t stats_refresh_interval = 100;  // milliseconds; 0: no reports
  bool store_data_in_files = false;
};

// How a backend can be read, written and resized: bits that exclude each other are cleared, missing ones set.
int32_t NormalizeReadingCapabilities(int32_t bits);
int32_t NormalizeWritingCapabilities(int32_t bits);
int32_t NormalizeResizingCapabilities(int32_t bits);

// Of a new container: what suits both ways of access, in whole 64 KiB.
int64_t ComputeBlockSize(const CacheSettings& settings);
// How many blocks of that size a file may keep in memory and container; 0: any number.
int64_t ComputeBlockLimit(const CacheSettings& settings, int64_t block_size);

}  // namespace tarn
