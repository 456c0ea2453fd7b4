#include "file_systems.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cstdint>
#include <map>
#include <mutex>
#include <utility>

// As fstatfs tells it, for which networks ask their server each time.
static int64_t SystemOf(int folder) {
  static std::mutex mutex;  // guards the map
  static std::map<std::pair<uint32_t, uint32_t>, int64_t> known;
  struct statx status;
  struct statfs system;
  if (statx(folder, "", AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &status) != 0) return 0;
  const std::lock_guard lock(mutex);
  int64_t& type = known[{status.stx_dev_major, status.stx_dev_minor}];
  if (type == 0 && fstatfs(folder, &system) == 0) type = system.f_type;
  return type;
}

bool IsOnOwnDisk(int folder) {
  constexpr int64_t kAll[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, BTRFS_SUPER_MAGIC,
                              F2FS_SUPER_MAGIC, TMPFS_MAGIC,     OVERLAYFS_SUPER_MAGIC};
  return std::ranges::count(kAll, SystemOf(folder)) > 0;
}

bool HasChangeTimes(int folder) {
  return IsOnOwnDisk(folder) || SystemOf(folder) == NFS_SUPER_MAGIC;
}
