#include "drvsuplib/misc/nt_path.h"

#include <algorithm>

#include "platform/ascii.h"
#include "platform/volumes.h"

namespace tarn {

namespace {

bool IsOn(std::u16string_view path, std::u16string_view device) {
  auto same = [](char16_t a, char16_t b) { return platform::ToLowerAscii(a) == platform::ToLowerAscii(b); };
  return path.size() >= device.size() && std::equal(device.begin(), device.end(), path.begin(), same) &&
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

}  // namespace tarn
