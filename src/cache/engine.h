// One open cache: its container, the files in it, and the calls that the component passes on. Each call logs and returns the
// errors that an application sees.
//
//   auto engine = std::make_shared<CacheEngine>(core.Settings(), core);
//   if (int error = engine->Open(key, is_case_sensitive)) return error;
//   …
//   int error = engine->Close(FlushMode::kAsynchronous, PurgeMode::kNone);
//
// Any thread may call. Those that open, close or repair the cache exclude each other, and answer kInvalidContext in an event
// of this cache.
#pragma once

#include <map>
#include <memory>

#include "cache/cached_file.h"
#include "cache/open_cache.h"
#include "cache/operation_count.h"

namespace tarn {

class CacheEngine {
 public:
  CacheEngine(const CacheSettings& settings, CacheCallbacks& callbacks);
  ~CacheEngine();

  [[nodiscard]] int Open(const std::u16string& key, bool is_case_sensitive);
  // Goes on in every case, and returns the first failure.
  [[nodiscard]] int Close(FlushMode flush, PurgeMode purge);

  [[nodiscard]] int ReadFile(const std::u16string& id, int64_t position, std::span<uint8_t> buffer,
                             int32_t index, int32_t count, bool* is_complete);
  [[nodiscard]] int WriteFile(const std::u16string& id, int64_t position, std::span<const uint8_t> buffer,
                              int32_t index, int32_t count, bool* is_complete);

 private:
  using FilePtr = std::shared_ptr<CachedFile>;
  using IdOrder = bool (*)(const std::u16string&, const std::u16string&);

  OpenCache cache_;
  OperationCount calls_;
  CacheMutex mutex_{LockPlace::kDictionary};  // guards the map, not the files in it
  std::map<std::u16string, FilePtr, IdOrder> files_;
};

}  // namespace tarn
