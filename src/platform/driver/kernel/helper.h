// The program fusermount3, which mounts and unmounts folders for users who may not do it themselves.
#pragma once

#include <string>
#include <string_view>

#include "platform/system/child_process.h"

namespace tarn::platform::driver {

// What the program says of a failure becomes part of the error's text. `device` brings the kernel's requests.
[[nodiscard]] int MountByHelper(const std::string& folder, const std::string& options, int* device);
void UnmountByHelper(const std::string& folder);  // lazily: it never waits for a program

// Waits beside this process, and frees the folder when that ends in whatever way.
class FolderGuard {
 public:
  // Before the folder is mounted: a process that can't start it couldn't start fusermount3 at its end either.
  [[nodiscard]] int Start(const std::string& folder);

  bool Unmount();  // by the guard, which takes no new process. False when it has gone
  void Dismiss();  // leaves the folder as it is

 private:
  bool End(std::string_view order);

  ChildProcess program_;
  bool is_there_ = false;
};

}  // namespace tarn::platform::driver
