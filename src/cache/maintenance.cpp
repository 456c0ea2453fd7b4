// What is done with a whole cache, open or not.
#include "cache/maintenance.h"

#include <algorithm>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/blocks/salvage.h"
#include "cache/blocks/storage_file.h"
#include "cache/engine.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "vault/errors.h"

namespace tarn {
namespace {

constexpr size_t kFilesPerReport = 20;
constexpr int64_t kMiB = 1 << 20;

}  // namespace

int CacheEngine::Clear(bool with_changed, bool with_local, const ClearProgress& progress) {
  CacheLog(LogLevel::kDetails, "Clearing cache");
  const OperationCount::Pass call(calls_);
  if (!call) {
    CacheLog(LogLevel::kErrors, "Cache not opened");
    return CacheError::kCacheNotOpen;
  }
  const auto may_go = [&](CachedFile& file) {
    if (file.IsOpen()) return false;
    if (file.IsLocal()) return with_local;
    return with_changed ||
           (cache_.settings.cache_mode != CacheMode::kPassThrough && !file.HasUnsavedChanges());
  };
  std::vector<FilePtr> chosen;
  size_t visited = 0;
  for (const FilePtr& file : Files()) {
    if (may_go(*file)) chosen.push_back(file);
    if (++visited % kFilesPerReport == 0 && progress && !progress(static_cast<int64_t>(visited), -1))
      return 0;
  }
  CacheLog(LogLevel::kDetails, "Removing unchanged %s files", with_changed ? u" and orphan" : u"");
  for (size_t done = 0; done < chosen.size();) {
    // One that was opened or changed since is no failure.
    const int error = DeleteFile(chosen[done], [&] { return may_go(*chosen[done]); });
    if (error != 0 && error != CacheError::kInvalidContext && error != CacheError::kBadFileState &&
        error != CacheError::kFileNotFound)
      return error;
    ++done;
    const bool is_reported = done % kFilesPerReport == 0 || done == chosen.size();
    if (is_reported && progress && !progress(static_cast<int64_t>(done), static_cast<int64_t>(chosen.size())))
      return 0;
  }
  return 0;
}

int CacheEngine::EnumerateFiles(int32_t filter, std::vector<std::u16string>* ids) {
  CacheLog(LogLevel::kDetails, "Enumerating files");
  const OperationCount::Pass call(calls_);
  if (!call) {
    CacheLog(LogLevel::kErrors, "Cache not opened");
    return CacheError::kCacheNotOpen;
  }
  std::vector<std::pair<std::u16string, FilePtr>> files;  // with their ids of one moment
  {
    CacheReadLock hold(lock_);
    files.assign(files_.begin(), files_.end());
  }
  const bool is_kept = cache_.settings.cache_mode != CacheMode::kPassThrough;
  for (auto& [id, file] : files) {
    bool is_listed = filter == 0 || ((filter & FileFilter::kLocal) && file->IsLocal()) ||
                     ((filter & FileFilter::kPinned) && file->IsPinned());
    if (!is_listed && !file->IsLocal() &&
        (filter & (FileFilter::kChanged | FileFilter::kUnchanged | FileFilter::kOrphan))) {
      const bool has_changes = file->HasUnsavedChanges();
      is_listed = (has_changes && (filter & FileFilter::kOrphan)) ||
                  (is_kept && (filter & (has_changes ? FileFilter::kChanged : FileFilter::kUnchanged)));
    }
    if (!is_listed) continue;
    ids->push_back(std::move(id));
    CacheLog(LogLevel::kDetails, "Found '%s'", ids->back());
  }
  CacheLog(LogLevel::kDetails, "Files enumerated: %d", ids->size());
  return 0;
}

int CacheEngine::GetStatistics(CacheStatistics* statistics) {
  const OperationCount::Pass call(calls_);
  if (!call) return CacheError::kCacheNotOpen;
  vault::VaultSpace space;
  if (int error = cache_.vault.QuerySpace(false, &space)) return VaultToCacheError(error);
  // Those that weren't opened yet count from here on. Whoever asks meanwhile can't go by the totals either.
  if (!knows_all_changes_)
    for (const FilePtr& file : Files()) (void)file->HasUnsavedChanges();
  knows_all_changes_ = true;
  *statistics = {static_cast<int64_t>(space.total), cache_.totals.cached_bytes, cache_.totals.changed_bytes,
                 cache_.totals.changed_files};
  return 0;
}

int64_t CacheEngine::UsedStorage() {
  vault::VaultSpace space;
  if (cache_.vault.QuerySpace(false, &space) != 0) return 0;
  const auto used = static_cast<int64_t>(space.total - space.free);
  uint64_t on_disk = 0;
  if (cache_.has_data_files ||
      platform::GetCompressedFileSize(StorageFileName(cache_.settings).c_str(), &on_disk) != 0)
    return used;
  return std::min(used, static_cast<int64_t>(on_disk));  // small files leave most of their pages empty
}

int64_t CacheEngine::SurplusStorage() {
  const int64_t limit = cache_.settings.storage_size_limit * kMiB;
  if (limit <= 0 || UsedStorage() <= limit) return 0;
  // Until then what was deleted takes room, and the next file would go for it.
  (void)cache_.vault.FinishCommits();
  return std::max<int64_t>(UsedStorage() - limit, 0);
}

bool CacheEngine::HasUnflushedFiles() {
  CacheLog(LogLevel::kDetails, "Get Cache Contents Info");
  const OperationCount::Pass call(calls_);
  return call && std::ranges::any_of(Files(), [](const FilePtr& file) {
           return !file->IsOpen() && file->HasUnsavedChanges();
         });
}

int DeleteStorage(CacheEngine& engine) {
  CacheLog(LogLevel::kDetails, "Deleting cache");
  const CacheSettings& settings = engine.cache().settings;
  const bool has_data_files = engine.IsOpen() ? engine.cache().has_data_files : settings.store_data_in_files;
  if (has_data_files) {  // only the container tells which files are the cache's
    if (const int error = engine.IsOpen() ? 0 : engine.Open({}, true)) return error;
    for (const CacheEngine::FilePtr& file : engine.Files())
      (void)file->End(FlushMode::kNone, PurgeMode::kNone);
    if (int error = engine.Clear(true, true, nullptr)) return error;
  }
  if (engine.IsOpen())
    (void)engine.Close(FlushMode::kNone, PurgeMode::kNone);  // what can't be saved goes anyway
  const int error = platform::DeleteFile(StorageFileName(settings).c_str());
  if (error == platform::SystemError::kFileNotFound || error == platform::SystemError::kPathNotFound)
    return 0;
  if (error == 0) CacheLog(LogLevel::kProgress, "Storage file deleted");
  return error;
}

int CheckStorage(const CacheSettings& settings, const std::u16string& key, bool may_recreate) {
  if (int error = PrepareStorageLocation(settings)) return error;
  const std::u16string file = StorageFileName(settings);
  CacheLog(LogLevel::kDetails, "Checking storage: %s", file);
  vault::VaultStorage vault;
  ConfigureStorage(vault, settings, key);
  const int error = vault.CheckAndRepair(kLostTag);
  if (error == 0) {  // opening it drops what was lost
    StoredCache found;
    if (int failure = OpenStorage(vault, settings, key, &found)) return failure;
    const int missing_error = DropMissingData(vault, settings, found);
    const int close_error = VaultToCacheError(vault.Close());
    return missing_error != 0 ? missing_error : close_error;
  }
  // Any other failure says nothing of the container: a mistyped key, or another program that uses it.
  const bool is_beyond_repair =
      error == vault::VaultError::kNotAVault || error == vault::VaultError::kCorrupted;
  if (!may_recreate || !is_beyond_repair) return error;
  if (int failure = platform::DeleteFile(file.c_str())) return failure;
  StoredCache made;
  if (int failure = OpenStorage(vault, settings, key, &made)) return failure;
  if (int failure = vault.Close()) return VaultToCacheError(failure);
  return CacheError::kRecreated;
}

}  // namespace tarn
