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

}  // namespace tarn
