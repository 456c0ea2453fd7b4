// What the files of one open cache share. The engine (engine.h) makes it when it opens, and it outlives every file.
#pragma once

#include <atomic>

#include "cache/backend.h"
#include "cache/saver.h"
#include "cache/settings.h"
#include "cache/status.h"
#include "cache/totals.h"
#include "vault/storage/vault_storage.h"

namespace tarn {

struct OpenCache {
  OpenCache(const CacheSettings& cache_settings, CacheCallbacks& cache_callbacks)
      : settings(cache_settings), callbacks(cache_callbacks), backend(cache_callbacks, cache_settings) {}

  const CacheSettings settings;  // as they were at opening; what may change since is below
  std::atomic<bool> auto_flush{settings.auto_flush};
  int32_t block_size = 0;
  CacheCallbacks& callbacks;
  CacheBackend backend;
  vault::VaultStorage vault;
  LastActivity activity;
  CacheTotals totals;
  CacheSaver saver;  // ends before the container
};

}  // namespace tarn
