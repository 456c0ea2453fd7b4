// What the files of one open cache share. The engine (engine.h) makes it when it opens, and it outlives every file.
#pragma once

#include <atomic>
#include <memory>

#include "cache/base/backend.h"
#include "cache/base/operation_count.h"
#include "cache/base/settings.h"
#include "cache/base/status.h"
#include "cache/base/totals.h"
#include "cache/base/watch_list.h"
#include "cache/blocks/saver.h"
#include "vault/storage/vault_storage.h"

namespace tarn {

// What everybody sees in the container, but a crash could undo: nobody waits for it, and the saver does.
class LateChanges : public Savable {
 public:
  explicit LateChanges(vault::VaultStorage& vault) : vault_(vault) {}
  [[nodiscard]] int Save() override { return vault_.AwaitChanges(); }
  void NoteFailedSave(int /*error*/) override {}  // the next one who waits for the disk gets it

 private:
  vault::VaultStorage& vault_;
};

struct OpenCache {
  OpenCache(const CacheSettings& cache_settings, CacheCallbacks& cache_callbacks)
      : settings(cache_settings), callbacks(cache_callbacks), backend(cache_callbacks, cache_settings) {}

  const CacheSettings settings;  // as they were at opening; what may change since is below
  std::atomic<bool> auto_flush{settings.auto_flush};
  int32_t block_size = 0;
  bool has_data_files = false;  // the container's way, whatever `StoreDataInFiles` says now
  CacheCallbacks& callbacks;
  CacheBackend backend;
  vault::VaultStorage vault;
  const std::shared_ptr<LateChanges> late_changes = std::make_shared<LateChanges>(vault);
  LastActivity activity;
  CacheTotals totals;
  WatchList watched;
  OperationCount tasks;  // those that hold a file
  CacheSaver saver;      // ends before the container
};

}  // namespace tarn
