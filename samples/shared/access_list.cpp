#include "access_list.h"

#include <endian.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

mode_t WithinAccessList(const Descriptor& file, mode_t mode) {
  constexpr char kList[] = "system.posix_acl_access";
  const std::string path = "/proc/self/fd/" + std::to_string(file.Get());
  const ssize_t size = getxattr(path.c_str(), kList, nullptr, 0);
  if (size < 0 && (errno == ENODATA || errno == EOPNOTSUPP)) return mode;
  std::vector<char> list(size < 0 ? 0 : static_cast<size_t>(size));
  if (size < 0 || getxattr(path.c_str(), kList, list.data(), list.size()) != size)
    return mode & ~mode_t{S_IRWXG | S_IRWXO};  // it is changing just now

  const mode_t mask = mode >> 3 & S_IRWXO;
  mode_t group = mask, others = mode & S_IRWXO;
  posix_acl_xattr_entry entry;
  for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof entry <= list.size(); at += sizeof entry) {
    std::memcpy(&entry, &list[at], sizeof entry);
    const mode_t allowed = le16toh(entry.e_perm) & mask;
    const int who = le16toh(entry.e_tag);
    if (who == ACL_GROUP_OBJ || who == ACL_USER) group &= allowed;
    if (who == ACL_GROUP || who == ACL_USER) others &= allowed;
  }
  return (mode & ~mode_t{S_IRWXG | S_IRWXO}) | group << 3 | others;
}
