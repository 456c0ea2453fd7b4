#include "reach.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <vector>

#include "../shared/beneath.h"

namespace {

// A folder of a file system. Paths end with "/" here, so that one lies in another if it begins with that.
struct Tree {
  std::string device, path;
};
struct Mount {
  uint64_t id = 0;
  Tree tree;  // what is mounted
  std::string point;
};

// As proc(5) has it: a space is "\040".
std::string ReadPath(const std::string& text) {
  std::string path;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool is_escaped = text[i] == '\\' && i + 3 < text.size();
    path += is_escaped ? static_cast<char>(std::stoi(text.substr(i + 1, 3), nullptr, 8)) : text[i];
    if (is_escaped) i += 3;
  }
  return path.ends_with('/') ? path : path + "/";
}

std::vector<Mount> ReadMounts() {
  std::vector<Mount> mounts;
  std::ifstream file("/proc/self/mountinfo");
  for (std::string line; std::getline(file, line);) {
    std::istringstream fields(line);
    std::string parent, path, point;
    Mount mount;
    fields >> mount.id >> parent >> mount.tree.device >> path >> point;
    mount.tree.path = ReadPath(path);
    mount.point = ReadPath(point);
    mounts.push_back(std::move(mount));
  }
  return mounts;
}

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
  const std::string path =
      ReadPath(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder)).string());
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
