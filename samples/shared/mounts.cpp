#include "mounts.h"

#include <sys/sysmacros.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace {

std::string AsFolder(std::string path) {
  if (!path.ends_with('/')) path += '/';
  return path;
}

// As proc(5) has it: a space is "\040".
std::string ReadPath(const std::string& text) {
  std::string path;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool is_escaped = text[i] == '\\' && i + 3 < text.size();
    path += is_escaped ? static_cast<char>(std::stoi(text.substr(i + 1, 3), nullptr, 8)) : text[i];
    if (is_escaped) i += 3;
  }
  return AsFolder(path);
}

}  // namespace

std::vector<Mount> ReadMounts() {
  std::vector<Mount> mounts;
  std::ifstream file("/proc/self/mountinfo");
  for (std::string line; std::getline(file, line);) {
    std::istringstream fields(line);
    std::string parent, path, point, option;
    unsigned device_major = 0, device_minor = 0;
    char colon;
    Mount mount;
    fields >> mount.id >> parent >> device_major >> colon >> device_minor >> path >> point;
    while (fields >> option && option != "-") continue;
    fields >> mount.type;
    mount.tree.device = makedev(device_major, device_minor);
    mount.tree.path = ReadPath(path);
    mount.point = ReadPath(point);
    mounts.push_back(std::move(mount));
  }
  return mounts;
}

std::string PathOf(int folder) {
  std::error_code error;
  const auto path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(folder), error);
  return error ? "" : AsFolder(path.string());
}
