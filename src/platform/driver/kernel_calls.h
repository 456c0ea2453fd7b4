// What becomes of each of the kernel's requests.
#pragma once

#include <string>

#define FUSE_USE_VERSION 35
#include <fuse3/fuse_lowlevel.h>

namespace tarn::platform::driver {

// The user data of a session is its KernelMount.
const fuse_lowlevel_ops& KernelOperations();

std::string HostName(const std::u16string& name);  // as the kernel has names: in UTF-8

}  // namespace tarn::platform::driver
