#include "access_list.h"

#include <endian.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

namespace {

struct Entry {
  int who;  // as ACL_USER
  mode_t allowed;
};

// False when nobody can tell, as while it is changing.
bool ReadList(const Descriptor& file, const char* name, std::vector<Entry>* entries) {
  const std::string path = "/proc/self/fd/" + std::to_string(file.Get());
  const ssize_t size = getxattr(path.c_str(), name, nullptr, 0);
  if (size < 0) return errno == ENODATA || errno == EOPNOTSUPP;
  std::vector<char> list(static_cast<size_t>(size));
  if (getxattr(path.c_str(), name, list.data(), list.size()) != size) return false;
  posix_acl_xattr_entry entry;
  for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof entry <= list.size(); at += sizeof entry) {
    std::memcpy(&entry, &list[at], sizeof entry);
    entries->push_back({le16toh(entry.e_tag), le16toh(entry.e_perm)});
  }
  return true;
}

}  // namespace

mode_t WithinAccessList(const Descriptor& file, mode_t mode) {
  std::vector<Entry> list;
  if (!ReadList(file, "system.posix_acl_access", &list)) return mode & ~mode_t{S_IRWXG | S_IRWXO};
  const mode_t mask = mode >> 3 & S_IRWXO;
  mode_t group = mask, others = mode & S_IRWXO;
  for (const auto& [who, allowed] : list) {
    if (who == ACL_GROUP_OBJ || who == ACL_USER) group &= allowed;
    if (who == ACL_GROUP || who == ACL_USER) others &= allowed;
  }
  return (mode & ~mode_t{S_IRWXG | S_IRWXO}) | group << 3 | others;
}

mode_t WithinDefaultList(const Descriptor& folder, mode_t mode) {
  std::vector<Entry> list;
  if (!ReadList(folder, "system.posix_acl_default", &list)) return mode & ~mode_t{S_IRWXG | S_IRWXO};
  const bool has_mask = std::ranges::count(list, ACL_MASK, &Entry::who) > 0;
  for (const auto& [who, allowed] : list) {
    if (who == ACL_USER_OBJ) mode &= ~mode_t{S_IRWXU} | allowed << 6;
    if (who == (has_mask ? ACL_MASK : ACL_GROUP_OBJ)) mode &= ~mode_t{S_IRWXG} | allowed << 3;
    if (who == ACL_OTHER) mode &= ~mode_t{S_IRWXO} | allowed;
  }
  return mode;
}
