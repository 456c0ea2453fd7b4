#include "programs.h"

#include <fcntl.h>

#include <algorithm>
#include <cctype>
#include <filesystem>
#include <fstream>
#include <set>

#include "../shared/mounts.h"

namespace fs = std::filesystem;

namespace {

using Names = std::set<std::string>;

// Its folder, or one below that, may be mounted elsewhere, too. And a name that the system had to ask for once more counts as deleted for
// who has the file open.
Names NamesOf(const std::string& folder, const std::string& file) {
  Names names;
  const auto add = [&](const std::string& name) { names.insert({name, name + " (deleted)"}); };
  add(file);
  const std::vector<Mount> mounts = ReadMounts();
  const auto own = std::ranges::find(mounts.rbegin(), mounts.rend(), folder + "/", &Mount::point);
  if (own == mounts.rend()) return names;
  const std::string path = own->tree.path + file.substr(folder.size() + 1);
  for (const Mount& mount : mounts)
    if (mount.tree.device == own->tree.device && path.starts_with(mount.tree.path))
      add(mount.point + path.substr(mount.tree.path.size()));
  return names;
}

void AddOpened(const fs::path& process, const std::string& descriptor, Use* use) {
  std::ifstream info(process / "fdinfo" / descriptor);
  int flags = O_PATH;
  bool is_locked = false;
  for (std::string name; info >> name; std::getline(info, name)) {
    if (name == "flags:") info >> std::oct >> flags;
    is_locked = is_locked || name == "lock:";
  }
  if ((flags & O_PATH) != 0) return;
  const bool writes = (flags & O_ACCMODE) != O_RDONLY, adds = (flags & O_APPEND) != 0;
  use->access = std::max(use->access, !writes ? Use::kReads : adds ? Use::kAdds : Use::kChanges);
  use->is_locked = use->is_locked || is_locked;
}

// Many programs close a file once they have mapped it.
void AddMapped(const fs::path& process, const Names& names, Use* use) {
  std::ifstream maps(process / "maps");
  std::string addresses, access, offset, device, number, name;
  while (maps >> addresses >> access >> offset >> device >> number && std::getline(maps, name)) {
    name.erase(0, name.find_first_not_of(' '));
    if (names.contains(name))
      use->access = std::max(use->access, access.starts_with("rw-s") ? Use::kChanges : Use::kReads);
  }
}

}  // namespace

Use UseOf(const std::string& folder, const std::string& file) {
  Use use;
  const Names names = NamesOf(folder, file);
  std::error_code failed;
  for (fs::directory_iterator process("/proc", failed), end; !failed && process != end;
       process.increment(failed)) {
    if (std::isdigit(process->path().filename().c_str()[0]) == 0) continue;
    std::error_code ended;  // or it is another user's
    for (fs::directory_iterator opened(process->path() / "fd", ended); !ended && opened != end;
         opened.increment(ended)) {
      std::error_code closed;
      if (names.contains(fs::read_symlink(opened->path(), closed)))
        AddOpened(process->path(), opened->path().filename(), &use);
    }
    AddMapped(process->path(), names, &use);
  }
  return use;
}
