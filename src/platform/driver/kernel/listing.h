// A folder's names in the records that the kernel reads, as they were when its listing began.
//
//   KernelListing listing;
//   listing.Add("a.txt", S_IFREG);
//   std::span<const char> records = listing.Behind(passed, room);   // whole ones; none at the end
#pragma once

#include <sys/types.h>

#include <span>
#include <vector>

#include "platform/driver/tasks/buffer.h"

namespace tarn::platform::driver {

class KernelListing {
 public:
  void Add(const char* name, mode_t type);                        // 0 where the type is not known
  std::span<const char> Behind(size_t count, size_t room) const;  // the first `count` names are passed

 private:
  void Grow(size_t size);

  Buffer records_;
  std::vector<size_t> ends_;  // of each record
};

}  // namespace tarn::platform::driver
