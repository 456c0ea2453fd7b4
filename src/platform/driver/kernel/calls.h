// What becomes of each of the kernel's requests.
#pragma once

#define FUSE_USE_VERSION 35
#include <fuse3/fuse_lowlevel.h>

namespace tarn::platform::driver {

// The user data of a session is its KernelMount.
const fuse_lowlevel_ops& KernelOperations();

}  // namespace tarn::platform::driver
