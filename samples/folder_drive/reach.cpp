#include "reach.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <vector>

#include "../shared/beneath.h"
#include "../shared/mounts.h"

namespace {

// Whether the folder or one above it lets nobody else in; a group's permissions also bound access control lists.
bool IsClosed(Descriptor folder) {
  struct stat status, below = {};
  while (folder.IsOpen() && fstat(folder.Get(), &status) == 0) {
    if (status.st_uid == geteuid() && (status.st_mode & (S_IXGRP | S_IXOTH)) == 0) return true;
    if (status.st_dev == below.st_dev && status.st_ino == below.st_ino) return false;  // the top
    below = status;
    folder = Descriptor(openat(folder.Get(), "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
  }
  return false;
}

Descriptor OpenFolderOf(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/', path.size() - 2) + 1);
  return Descriptor(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
}

// Where the mount shows something of the tree; empty if it doesn't.
std::string PlaceIn(const Mount& mount, const Tree& tree) {
  if (mount.tree.device != tree.device) return "";
  if (tree.path.starts_with(mount.tree.path)) return mount.point + tree.path.substr(mount.tree.path.size());
  return mount.tree.path.starts_with(tree.path) ? mount.point : "";
}

}  // namespace

std::string WhyNotForEverybody(int folder) {
  const auto describe = [](const std::string& way) { return "other users may reach it as " + way; };
  const std::string path = PathOf(folder);
  if (path.empty()) return "its path isn't known";
  if (!IsClosed(Descriptor(openat(folder, "..", O_PATH | O_DIRECTORY | O_CLOEXEC)))) return describe(path);
  struct statx status = {};
  if (statx(folder, "", AT_EMPTY_PATH, STATX_MNT_ID, &status) != 0) return std::strerror(errno);

  const std::vector<Mount> mounts = ReadMounts();
  std::vector<Tree> served;
  for (const Mount& mount : mounts) {
    if (mount.id == status.stx_mnt_id)
      served.push_back({mount.tree.device, mount.tree.path + path.substr(mount.point.size())});
    else if (mount.point.starts_with(path))
      served.push_back(mount.tree);
  }
  if (served.empty()) return "in a chroot it can't be seen whether other users may reach it";
  for (const Mount& mount : mounts)
    for (const Tree& tree : served) {
      const std::string place = PlaceIn(mount, tree);
      if (!place.empty() && !IsClosed(OpenFolderOf(place))) return describe(place);
    }
  return "";
}
