// A folder that has to be the same one each time. While a share isn't mounted, an empty one is in its place: what is sent there
// would count as sent, and what isn't there as deleted. So the folder is known by a hidden file, which goes along to new disks
// and into backups. Several caches can share it.
//
//   KnownFolder folder(path, place, false);
//   if (!folder.IsThere()) folder.Find();        // now and then, by one thread
//
// Without the right to make that file, a folder counts that has one of the names that it had before.
#pragma once

#include <mutex>
#include <string>

#include "../shared/beneath.h"

class KnownFolder {
 public:
  // `place` is as in local_files.h. With `accepts_any` the folder that is there now counts from then on.
  KnownFolder(const char* path, const std::string& place, bool accepts_any);

  bool IsThere() const;  // any thread
  void Find();           // says so on the terminal when it is another one

  const Beneath& files() const { return files_; }  // of the one that was found last
  static bool IsMark(const std::string& path);     // in its paths: nobody may see or make such a file

 private:
  // The name by which it is known; "" for another folder.
  std::string Recognize(const Beneath& found);

  const std::string path_, kept_mark_;
  const Beneath names_;           // those that it had
  const Beneath files_{"/proc"};  // at first, since nothing can be made there
  bool accepts_any_;
  bool has_complained_ = false;

  mutable std::mutex mutex_;  // guards the next
  std::string mark_;
};
