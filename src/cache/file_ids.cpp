// Which file has an id, while files get others.
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/engine.h"

namespace tarn {

CacheEngine::FoundFile CacheEngine::Find(const std::u16string& id) const {
  for (;;) {
    FoundFile file;
    {
      CacheReadLock hold(lock_);
      const auto found = files_.find(id);
      if (found == files_.end()) return {};
      file = {found->second, found->second->IdChanges()};
    }
    if (file.since % 2 == 0) return file;
    file->AwaitIdChange();
  }
}

int CacheEngine::Add(const std::u16string& id, const FilePtr& file) {
  FilePtr claimant;
  {
    CacheWriteLock hold(lock_);
    const auto claimed = claimed_.find(id);
    if (claimed == claimed_.end()) return files_.emplace(id, file).second ? 0 : kOtherId;
    claimant = claimed->second;
  }
  claimant->AwaitIdChange();
  return kOtherId;
}

void CacheEngine::Forget(const std::u16string& id, const FilePtr& file) {
  CacheWriteLock hold(lock_);
  const auto found = files_.find(id);
  if (found != files_.end() && found->second == file) files_.erase(found);
}

int CacheEngine::GiveId(const FoundFile& file, const std::u16string& id, const std::u16string& new_id) {
  std::u16string given_id = new_id;  // while nothing has changed: memory may run out
  FilePtr claimant;
  {
    const auto saving = file->HoldSaves();
    int error = ClaimId(file, new_id, &claimant);
    if (error == 0) {
      error = file->SaveId(new_id);
      if (error == 0) file->BeginIdChange();
      CacheWriteLock hold(lock_);
      auto place = claimed_.extract(new_id);
      if (error != 0) return error;
      files_.erase(id);
      files_.insert(std::move(place));
      file->EndIdChange(&given_id);
    }
    if (claimant == nullptr) return error;
  }
  claimant->AwaitIdChange();
  return kOtherId;
}

int CacheEngine::ClaimId(const FoundFile& file, const std::u16string& new_id, FilePtr* claimant) {
  CacheWriteLock hold(lock_);
  if (!file->IsMeant(file.since)) return kOtherId;
  const auto other = files_.find(new_id);  // or the file itself, which gets a capital
  if (other != files_.end() && (other->second != file.ptr || other->first == new_id)) {
    CacheLog(LogLevel::kErrors, "'%s' already exists", new_id);
    return CacheError::kFileExists;
  }
  const auto [claimed, is_free] = claimed_.emplace(new_id, file.ptr);
  if (is_free) return 0;
  *claimant = claimed->second;
  return kOtherId;
}

}  // namespace tarn
