#include "cache/base/watch_list.h"

#include <algorithm>

namespace tarn {

void WatchList::Add(const FilePtr& file) {
  CacheLock lock(mutex_);
  files_[file.get()] = file;
}

void WatchList::Remove(const CachedFile& file) {
  CacheLock lock(mutex_);
  files_.erase(&file);
}

std::vector<WatchList::FilePtr> WatchList::Files() const {
  std::vector<FilePtr> files;
  CacheLock lock(mutex_);
  files.reserve(files_.size());
  for (const auto& [address, file] : files_)
    if (FilePtr held = file.lock()) files.push_back(std::move(held));
  return files;
}

void WatchList::NoteDue(int64_t time) {
  CacheLock lock(mutex_);
  due_ = std::min(due_, time);
}

bool WatchList::TakeDue(int64_t now) {
  CacheLock lock(mutex_);
  if (now <= due_) return false;
  due_ = INT64_MAX;
  return true;
}

}  // namespace tarn
