// The list of what programs have open on a volume, as it was when it was asked for. It belongs to one handle, on which
// its entries are then fetched one by one.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/driver/tasks/control_call.h"
#include "platform/driver/volume/volume.h"

namespace tarn::platform::driver {

class Snapshot {
 public:
  int Take(Volume& volume);
  int AnswerCount(ControlCall& call) const;
  int AnswerNext(ControlCall& call);  // kEndOfFile after the last one

 private:
  struct Entry {
    uint32_t process;
    bool is_folder;
    std::u16string path;
    std::u16string program;
  };

  std::vector<Entry> entries_;
  size_t next_ = 0;
};

}  // namespace tarn::platform::driver
