// A folder that has to be the same one each time. While a share isn't mounted, an empty one is in its place: what is sent there
// would count as sent, and what isn't there as deleted. So the folder is known by a hidden file, which goes along to new disks
// and into backups, and which several caches can share. Others may delete it: then the folder is known by its birth.
//
//   KnownFolder folder(path, place, false);
//   folder.Find();                               // now and then, by one thread
//   if (folder.IsThere()) …
//
// Without both it counts only while it is still open here. A cache from before it knew its folder takes one that has most of its names.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <mutex>
#include <string>

#include "../shared/beneath.h"

class KnownFolder {
 public:
  // `place` is as in local_files.h. With `accepts_any` the folder that is there now counts from then on.
  KnownFolder(const char* path, const std::string& place, bool accepts_any);

  bool IsThere() const;  // any thread
  void Find();           // unless it is there; says so on the terminal when it is another one

  // Nanoseconds: in such steps the times of its files are kept, as far as the hidden one shows. 0 while nobody knows.
  int64_t TimeStep() const { return time_step_; }

  const Beneath& files() const { return files_; }  // of the one that was found last
  static bool IsMark(const std::string& path);     // in its paths: nobody may see or make such a file

 private:
  bool Recognizes(const Beneath& found, const std::filesystem::path& birth) const;

  const std::string path_, kept_;  // by what it is known: a link that leads nowhere
  const Beneath names_;            // those that it had
  const Beneath files_{"/proc"};   // at first, since nothing can be made there
  bool accepts_any_;
  bool has_complained_ = false;
  std::atomic<int64_t> time_step_ = 0;

  mutable std::mutex mutex_;  // guards the next two
  std::string mark_;          // a file in it, if possible the hidden one
  bool is_born_ = false;      // known without that
};
