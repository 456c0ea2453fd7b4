// A folder at which the kernel shows a file system of this process. A guard beside the process frees it when that ends in
// whatever way.
//
//   MountedFolder folder;
//   if (int error = folder.Mount("/mnt/x", Visitors::kEverybody)) return error;
//   Serve(folder.device());
//   folder.Unmount();        // the device stays: programs may still use what they have open
#pragma once

#include <sys/types.h>

#include <string>

#include "platform/driver/kernel/folder_guard.h"

namespace tarn::platform::driver {

enum class Visitors { kOwnUser, kEverybody };  // the owners and bits of the files decide all else

class MountedFolder {
 public:
  MountedFolder() = default;
  MountedFolder(const MountedFolder&) = delete;
  MountedFolder& operator=(const MountedFolder&) = delete;

  // kDirectoryNotEmpty, kAlreadyExists where another volume is mounted, kAccessDenied when the user may not mount.
  [[nodiscard]] int Mount(const std::string& folder, Visitors visitors);
  void Unmount();  // out of sight; never waits for a program

  // A way to what is mounted, also once it is out of sight. Nobody can unmount the folder by hand while it is open. -1 when
  // somebody has.
  int Open() const;

  FolderGuard& guard() { return guard_; }

  int device() const { return device_; }  // for the caller to close

 private:
  bool IsThere() const;
  int MountByItself(const std::string& options);  // where the helper is not installed: the superuser may

  std::string folder_;
  int device_ = -1;
  dev_t number_ = 0;  // of what is mounted
  FolderGuard guard_;
};

}  // namespace tarn::platform::driver
