#include "programs.h"

#include <fcntl.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

static Use UseBy(const fs::path& process, const std::string& descriptor) {
  std::ifstream info(process / "fdinfo" / descriptor);
  std::string name;
  int flags = O_PATH;
  while (info >> name && name != "flags:") std::getline(info, name);
  info >> std::oct >> flags;
  if ((flags & O_PATH) != 0) return Use::kNone;
  if ((flags & O_ACCMODE) == O_RDONLY) return Use::kReads;
  return (flags & O_APPEND) != 0 ? Use::kAdds : Use::kChanges;
}

Use UseOf(const std::string& file) {
  Use use = Use::kNone;
  std::error_code failed;
  for (fs::directory_iterator process("/proc", failed), end; !failed && process != end;
       process.increment(failed)) {
    if (std::isdigit(process->path().filename().c_str()[0]) == 0) continue;
    std::error_code ended;  // or it is another user's
    for (fs::directory_iterator opened(process->path() / "fd", ended); !ended && opened != end;
         opened.increment(ended)) {
      std::error_code closed;
      if (fs::read_symlink(opened->path(), closed) == file)
        use = std::max(use, UseBy(process->path(), opened->path().filename()));
    }
  }
  return use;
}
