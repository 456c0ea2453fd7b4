// The control codes by which the library sets up a mounted volume and tells about changes on it.
#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "platform/driver/volume/cache_memory.h"
#include "platform/driver/volume/snapshot.h"
#include "platform/driver/volume/volume.h"

namespace tarn::platform::driver {

// What was set on a storage, by control code; tests read it. It outlives the medium, as two of them need none.
class StorageSettings {
 public:
  void Store(uint32_t code, std::span<const uint8_t> value);
  std::vector<uint8_t> Find(uint32_t code) const;  // empty when it was never set

  uint32_t cache_mode() const { return cache_mode_; }
  void set_cache_mode(uint32_t mode) { cache_mode_ = mode; }

  CacheMemory cache_memory;
  std::shared_ptr<File> passed_file;  // a real one that the application handed to the storage

 private:
  std::atomic<uint32_t> cache_mode_{0};
  mutable std::mutex mutex_;  // guards values_
  std::map<uint32_t, std::vector<uint8_t>> values_;
};

// `volume` is null without a medium: most codes then answer kNotReady.
int ControlVolume(ControlCall& call, Volume* volume, StorageSettings& settings, Snapshot& snapshot);

}  // namespace tarn::platform::driver
