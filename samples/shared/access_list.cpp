/*
 * Reads POSIX access control lists from extended attributes and works out which permission bits
 * remain beside them. ReadList turns the raw attribute into entries for the three functions that
 * follow. Where it fails, two of them take away all bits of group and others, and OwnerOf leaves
 * the list out.
 */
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

#include "checksum.h"

namespace {

constexpr char kAccess[] = "system.posix_acl_access";

struct Entry {
  int who;  // as ACL_USER
  mode_t allowed;
  uint32_t number;  // of that user or group
};

// False when nobody can tell, as while it is changing.
bool ReadList(const Descriptor& file, const char* name, std::vector<Entry>* entries) {
  // By way of /proc this works for O_PATH descriptors too, which fgetxattr refuses.
  const std::string path = "/proc/self/fd/" + std::to_string(file.Get());
  const ssize_t size = getxattr(path.c_str(), name, nullptr, 0);
  // No list, or a file system without any, is success with no entries.
  if (size < 0) return errno == ENODATA || errno == EOPNOTSUPP;
  std::vector<char> list(static_cast<size_t>(size));
  if (getxattr(path.c_str(), name, list.data(), list.size()) != size) return false;
  posix_acl_xattr_entry entry;
  for (size_t at = sizeof(posix_acl_xattr_header); at + sizeof entry <= list.size(); at += sizeof entry) {
    std::memcpy(&entry, &list[at], sizeof entry);
    entries->push_back({le16toh(entry.e_tag), le16toh(entry.e_perm), le32toh(entry.e_id)});
  }
  return true;
}

}  // namespace

mode_t WithinAccessList(const Descriptor& file, mode_t mode) {
  std::vector<Entry> list;
  if (!ReadList(file, kAccess, &list)) return mode & ~mode_t{S_IRWXG | S_IRWXO};
  const mode_t mask = mode >> 3 & S_IRWXO;
  mode_t group = mask, others = mode & S_IRWXO;
  for (const Entry& entry : list) {
    // A named user may be in the group or among the others, and members of a named group among the
    // others, so their entries limit those bits. With 0664, a group entry of 4 and a named group
    // with 0, the group gets 6 & 4 = 4 and others 4 & 0 = 0: 0640.
    if (entry.who == ACL_GROUP_OBJ || entry.who == ACL_USER) group &= entry.allowed;
    if (entry.who == ACL_GROUP || entry.who == ACL_USER) others &= entry.allowed;
  }
  return (mode & ~mode_t{S_IRWXG | S_IRWXO}) | group << 3 | others;
}

// The mask and what the list says of the owner and of all others are permission bits, too.
static bool IsInBits(int who) {
  return who == ACL_USER_OBJ || who == ACL_MASK || who == ACL_OTHER;
}

Owner OwnerOf(const Descriptor& file) {
  struct stat status = {};
  std::vector<Entry> list;
  const bool is_known = ReadList(file, kAccess, &list);
  if (fstat(file.Get(), &status) != 0) return {};
  Owner owner = OwnerOf(status);
  if (!is_known) return owner;
  int64_t sum = kFirstChecksum;
  for (const Entry& entry : list)
    if (!IsInBits(entry.who)) sum = AddToChecksum(sum, reinterpret_cast<const char*>(&entry), sizeof entry);
  // The lowest bit keeps it from being 0.
  owner.list = static_cast<uint32_t>(sum) | 1;
  // Asked for all bits, the list shows what it withholds: 037 for a group entry of 4 and a named
  // group with 0.
  owner.kept_back = static_cast<uint8_t>(~WithinAccessList(file, ALLPERMS) & (S_IRWXG | S_IRWXO));
  return owner;
}

mode_t WithinDefaultList(const Descriptor& folder, mode_t mode) {
  std::vector<Entry> list;
  if (!ReadList(folder, "system.posix_acl_default", &list)) return mode & ~mode_t{S_IRWXG | S_IRWXO};
  // With a mask the group bits stand for that, else for the owning group. 0666 under entries of 7,
  // 5 and 0 without a mask becomes 0640.
  const bool has_mask = std::ranges::count(list, ACL_MASK, &Entry::who) > 0;
  for (const auto& [who, allowed, number] : list) {
    if (who == ACL_USER_OBJ) mode &= ~mode_t{S_IRWXU} | allowed << 6;
    if (who == (has_mask ? ACL_MASK : ACL_GROUP_OBJ)) mode &= ~mode_t{S_IRWXG} | allowed << 3;
    if (who == ACL_OTHER) mode &= ~mode_t{S_IRWXO} | allowed;
  }
  return mode;
}
