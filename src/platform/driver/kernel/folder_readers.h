// Which programs look at the files that they list, as one that walks through a tree does: they get the files of the next
// folder with its names, and the kernel need not ask for each. Any thread may call.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>

namespace tarn::platform::driver {

class FolderReaders {
 public:
  // A program's thread has listed a folder. True when it will probably look at most of the files.
  bool Begin(uint32_t thread, uint64_t folder, size_t names);
  void LookUp(uint32_t thread, uint64_t folder);  // … at one of them

 private:
  struct Reader {
    uint32_t thread = 0;
    uint64_t folder = 0;
    size_t names = 0;
    size_t looked_up = 0;
    // How many more folders it gets with their files before it has to show again that it wants them.
    int told = 0;
  };
  Reader& ReaderOf(uint32_t thread) { return readers_[thread % readers_.size()]; }

  std::mutex mutex_;  // guards readers_
  std::array<Reader, 64> readers_;
};

}  // namespace tarn::platform::driver
