// The program fusermount3, which mounts and unmounts folders for users who may not do it themselves.
#pragma once

#include <string>

namespace tarn::platform::driver {

[[nodiscard]] int CheckHelper();  // whether it is installed

// What the program says of a failure becomes part of the error's text. `device` brings the kernel's requests.
[[nodiscard]] int MountByHelper(const std::string& folder, const std::string& options, int* device);
void UnmountByHelper(const std::string& folder);  // lazily: it never waits for a program

}  // namespace tarn::platform::driver
