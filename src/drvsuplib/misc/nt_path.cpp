#include "drvsuplib/misc/nt_path.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/modules/devices.h"
#include "platform/modules/volumes.h"
#include "platform/text/ascii.h"

namespace tarn {

namespace {

bool IsOn(std::u16string_view path, std::u16string_view device) {
  return platform::StartsWithIgnoreCase(path, device) &&
         (path.size() == device.size() || path[device.size()] == u'\\');
}

}  // namespace

std::u16string DsGetDosFilePathFromNtPath(std::u16string_view path) {
  for (const platform::VolumeNames& volume : platform::FindVolumes()) {
    if (volume.mount_paths.empty() || !IsOn(path, volume.device)) continue;
    std::u16string_view rest = path.substr(volume.device.size());
    if (rest.starts_with(u'\\')) rest.remove_prefix(1);
    return volume.mount_paths.front() + std::u16string(rest);
  }
  return {};
}

std::u16string StorLibResolveFileName(const std::u16string& name) {
  platform::DeviceHandle file = platform::OpenDevice(name.c_str());
  if (file == platform::kNoDevice) return DsLogCallFailure("CreateFile"), std::u16string();
  platform::CloseDevice(file);
  if (platform::StartsWithIgnoreCase(name, u"\\Device\\")) return name;
  std::u16string path = name, resolved;
  if (path.starts_with(u"\\??\\") || path.starts_with(u"\\\\?\\")) path.erase(0, 4);
  size_t longest = 0;  // a volume may be mounted in a folder of another one
  for (const platform::VolumeNames& volume : platform::FindVolumes())
    for (const std::u16string& mount : volume.mount_paths) {
      if (mount.size() <= longest || !platform::StartsWithIgnoreCase(path + u"\\", mount)) continue;
      longest = mount.size();
      resolved = volume.device + path.substr(longest - 1);
    }
  if (resolved.empty()) platform::SetLastError(platform::SystemError::kPathNotFound);
  return resolved;
}

bool DsGetFullPathName(const std::u16string& path, std::u16string* full_path) {
  constexpr size_t kMostCharacters = 260;
  std::u16string found;
  if (platform::GetPathOnDrive(path.c_str(), &found) != 0) return false;
  if (found.size() > kMostCharacters) return Fail(platform::SystemError::kInsufficientBuffer);
  *full_path = std::move(found);
  return true;
}

}  // namespace tarn
