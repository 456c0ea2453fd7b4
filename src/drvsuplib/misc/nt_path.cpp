#include "drvsuplib/misc/nt_path.h"

#include <algorithm>

#include "drvsuplib/misc/log.h"
#include "platform/ascii.h"
#include "platform/errors.h"
#include "platform/names.h"
#include "platform/volumes.h"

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
  unsigned attributes;
  if (int error = platform::GetFileAttributes(name.c_str(), &attributes)) {
    platform::SetLastError(error);
    DsLogCallFailure("CreateFile");
    return {};
  }
  for (const platform::VolumeNames& volume : platform::FindVolumes())
    for (std::u16string_view mount : volume.mount_paths)
      if (platform::StartsWithIgnoreCase(name, mount))
        return volume.device + u"\\" + name.substr(mount.size());
  platform::SetLastError(platform::SystemError::kPathNotFound);
  return {};
}

}  // namespace tarn
