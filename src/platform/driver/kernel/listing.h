// A folder's names in the records that the kernel reads, as they were when its listing began.
//
//   KernelListing listing;
//   listing.Add("a.txt", S_IFREG);
//   std::span<const char> records = listing.Behind(passed, room);   // whole ones; none at the end
#pragma once

#include <sys/stat.h>

#include <span>
#include <string>
#include <vector>

#include "platform/driver/tasks/buffer.h"

struct fuse_dirent;

namespace tarn::platform::driver {

struct stat StatusOfName(mode_t type);  // what a listing tells of a file

class KernelListing {
 public:
  void Add(const char* name, mode_t type);                        // 0 where the type is not known
  std::span<const char> Behind(size_t count, size_t room) const;  // the first `count` names are passed

  size_t size() const { return ends_.size(); }
  std::string NameAt(size_t index) const;
  mode_t TypeAt(size_t index) const;

 private:
  void Grow(size_t size);
  const fuse_dirent& RecordAt(size_t index) const;

  Buffer records_;
  std::vector<size_t> ends_;  // of each record
};

}  // namespace tarn::platform::driver
