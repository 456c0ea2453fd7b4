// The drives and volumes that programs of this machine see: its own, and those behind the storage bus's links.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::platform {

uint32_t GetLogicalDrives();       // bit 0 is drive A
std::u16string GetComputerName();  // at most 15 characters, upper case

// What "Z:" stands for: "\Device\…", which for a network drive is its redirector's. kFileNotFound for a free drive.
[[nodiscard]] int QueryDosDevice(std::u16string_view drive, std::u16string* target);

struct VolumeNames {
  std::u16string guid_path;                 // \\?\Volume{…}\, with its last separator
  std::u16string device;                    // \Device\…
  std::vector<std::u16string> mount_paths;  // with their last separator
};
std::vector<VolumeNames> FindVolumes();

}  // namespace tarn::platform
