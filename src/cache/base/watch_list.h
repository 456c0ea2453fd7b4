// Which files the control task has to look at each second: those in memory. All others only have a time from which on they
// may have to go, and the earliest is known, so that a cache at rest costs nothing.
//
// Any thread may call, also under a cache's locks.
#pragma once

#include <map>
#include <memory>
#include <vector>

#include "cache/base/locks.h"

namespace tarn {

class CachedFile;

class WatchList {
 public:
  using FilePtr = std::shared_ptr<CachedFile>;

  void Add(const FilePtr& file);
  void Remove(const CachedFile& file);
  std::vector<FilePtr> Files() const;  // in no order

  // Somebody has to look at all files behind this time, in seconds since 1970.
  void NoteDue(int64_t time);
  // Whether that is now. Whoever looks notes what is due from then on.
  bool TakeDue(int64_t now);

 private:
  mutable CacheMutex mutex_{LockPlace::kLast};  // guards all below
  std::map<const CachedFile*, std::weak_ptr<CachedFile>> files_;
  int64_t due_ = INT64_MAX;
};

}  // namespace tarn
