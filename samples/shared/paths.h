// The parts of a path: "/letters/" and "old" of "/letters/old".
#pragma once

#include <string>

inline std::string FolderOf(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1);
}
inline std::string NameOf(const std::string& path) {
  return path.substr(path.rfind('/') + 1);
}
