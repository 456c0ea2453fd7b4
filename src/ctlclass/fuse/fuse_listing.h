// A folder's entries as the application lists them, gone through one at a time.
#pragma once

#include <string>
#include <vector>

#include "ctlclass/fuse/fuse_operations.h"

namespace tarn {

struct FuseDirEntry {
  std::u16string name;
  FuseStat stat;
};

// What a ReadDir event fills.
struct FuseEnumContext {
  FuseOperations& operations;
  std::u16string directory;
  std::vector<FuseDirEntry> entries;
};

// Adds an entry; without `stat` the application is asked for it. 0, a negative errno, or 1 without a context.
int FuseFillDirEntry(FuseEnumContext* context, const char16_t* name, const FuseStat* stat);

// The same by the number that the event gave the application. 22 for a listing that isn't under way: its event may have
// ended long ago.
int FuseFillDirEntry(int64_t number, const char16_t* name, const FuseStat& stat);

// The entries of a folder that match a mask.
class FuseListing {
 public:
  FuseListing(FuseOperations& operations, std::u16string directory, std::u16string mask)
      : found_{operations, std::move(directory), {}}, mask_(std::move(mask)) {}

  int Read();                  // asks the application, once
  const FuseDirEntry* Next();  // null at the end

 private:
  int ReadSingle();

  FuseEnumContext found_;
  const std::u16string mask_;
  size_t next_ = 0;
};

// Whether a folder can be read and holds nothing.
bool IsEmptyFolder(FuseOperations& operations, const std::u16string& directory);

}  // namespace tarn
