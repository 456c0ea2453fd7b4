/*
 * Looks through /proc for a process that holds the file open for writing, by the links in its fd
 * folder and the flags in its fdinfo.
 */
#include "writers.h"

#include <fcntl.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace {

namespace fs = std::filesystem;

bool IsToChange(const fs::path& process, const std::string& number) {
  std::ifstream info(process / "fdinfo" / number);
  std::string name;
  int flags = 0;
  while (info >> name && name != "flags:") std::getline(info, name);
  // The flags are octal: 0100002 has access mode 2, O_RDWR, and counts, while 0102001 has O_APPEND
  // and doesn't.
  return info >> std::oct >> flags && (flags & O_ACCMODE) != O_RDONLY && (flags & (O_APPEND | O_PATH)) == 0;
}

bool HasOpenToChange(const fs::path& process, const std::string& file) {
  std::error_code error;
  for (fs::directory_iterator at(process / "fd", error), end; !error && at != end; at.increment(error)) {
    // A descriptor that is closed meanwhile must not end the search, so its error has a variable
    // of its own.
    std::error_code closed;
    const bool is_it = fs::read_symlink(at->path(), closed) == file;
    if (is_it && IsToChange(process, at->path().filename())) return true;
  }
  return false;
}

}  // namespace

bool IsOpenToChange(const std::string& file) {
  std::error_code error;
  for (fs::directory_iterator at("/proc", error), end; !error && at != end; at.increment(error)) {
    const std::string name = at->path().filename();
    if (name.front() >= '1' && name.front() <= '9' && HasOpenToChange(at->path(), file)) return true;
  }
  return false;
}
