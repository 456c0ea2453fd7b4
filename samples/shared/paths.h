// The parts of a path: "/letters/" and "old" of "/letters/old".
#pragma once

#include <string>
#include <vector>

inline std::string FolderOf(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1);
}
inline std::string NameOf(const std::string& path) {
  return path.substr(path.rfind('/') + 1);
}
// "/letters/old" and "/letters" of "/letters/old/one".
inline std::vector<std::string> FoldersAbove(const std::string& path) {
  std::vector<std::string> folders;
  for (size_t end = path.rfind('/'); end != std::string::npos && end > 0; end = path.rfind('/', end - 1))
    folders.push_back(path.substr(0, end));
  return folders;
}
