// Paths as the kernel names them.
#pragma once

#include <string>
#include <string_view>

namespace tarn {

// "\Device\HarddiskVolume1\x" as "C:\x"; empty when no volume has the device, or it is mounted nowhere.
std::u16string DsGetDosFilePathFromNtPath(std::u16string_view path);

// The other way round, for a file or folder that exists; empty with the last error set. On the driver's own volumes
// nobody looks whether it does.
std::u16string StorLibResolveFileName(const std::u16string& name);

// The full path as registry, services and pending operations have it (platform::GetPathOnDrive). False with
// kInsufficientBuffer as the last error for one that is longer than the system's paths.
[[nodiscard]] bool DsGetFullPathName(const std::u16string& path, std::u16string* full_path);

}  // namespace tarn
