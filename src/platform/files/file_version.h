// The version that a program or module carries, found by its fixed part's mark anywhere in the file: a Windows module has it
// among its resources, one of this system in its data.
#pragma once

#include <cstdint>

namespace tarn::platform {

constexpr int kNoVersionInFile = 1813;

// As one number, 0x180000234B0000 for 24.0.9035.0. An error number, also the thread's last error, on failure.
[[nodiscard]] int GetFileVersion(const char16_t* name, uint64_t* version);

}  // namespace tarn::platform
