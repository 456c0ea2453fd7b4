// The program fusermount3, which mounts and unmounts folders for users who may not do it themselves.
#pragma once

#include <sys/types.h>

#include <string>

namespace tarn::platform::driver {

// A program waits for the end of its line, and so of this process, however it ends: then it unmounts the folder.
struct HelperMount {
  int device = -1;  // the kernel's requests
  pid_t program = 0;
  int line = -1;
};

// What the program says of a failure becomes part of the error's text.
[[nodiscard]] int MountByHelper(const std::string& folder, const std::string& options, HelperMount* mount);
void EndHelper(HelperMount* mount);               // without unmounting; the device stays
void UnmountByHelper(const std::string& folder);  // lazily: it never waits for a program

}  // namespace tarn::platform::driver
