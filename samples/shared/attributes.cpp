/*
 * Carries a file's user attributes and access control list over to the one that will replace it.
 * TakeAttributes copies the former unchanged with Take, drops the list that the new file has, and
 * lets TakeList write an adapted one if the other file has any. A user attribute that can't be
 * copied is passed over, while a list that can't be makes it fail.
 */
#include "attributes.h"

#include <endian.h>
#include <linux/limits.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

static constexpr char kList[] = "system.posix_acl_access";

// False without one that can be read.
static bool Take(const Descriptor& file, const std::string& other, const char* name) {
  // The largest value that Linux allows, so that one call is enough.
  std::string value(XATTR_SIZE_MAX, '\0');
  const ssize_t size = getxattr(other.c_str(), name, value.data(), value.size());
  return size >= 0 && fsetxattr(file.Get(), name, value.data(), static_cast<size_t>(size), 0) == 0;
}

bool HasAccessList(const Descriptor& file) {
  return fgetxattr(file.Get(), kList, nullptr, 0) >= 0;
}

void RemoveAccessList(const Descriptor& file) {
  (void)fremovexattr(file.Get(), kList);
}

// The list names everybody but the owner and the group. Who was that owner would be left with what all others have, and so another
// group has to be.
static bool TakeList(const Descriptor& file, const std::string& other) {
  struct stat now, former;
  std::string value(XATTR_SIZE_MAX, '\0');
  const ssize_t size = getxattr(other.c_str(), kList, value.data(), value.size());
  constexpr size_t kHeader = sizeof(posix_acl_xattr_header);
  if (size < static_cast<ssize_t>(kHeader) || fstat(file.Get(), &now) != 0 ||
      stat(other.c_str(), &former) != 0)
    return false;
  std::vector<posix_acl_xattr_entry> entries((static_cast<size_t>(size) - kHeader) /
                                             sizeof(posix_acl_xattr_entry));
  std::memcpy(entries.data(), &value[kHeader], entries.size() * sizeof entries[0]);
  if (now.st_uid != former.st_uid && !entries.empty()) {
    // The first entry is the owner's; its rights go to the former owner as a named user.
    const posix_acl_xattr_entry owner = {htole16(ACL_USER), entries[0].e_perm, htole32(former.st_uid)};
    // Entries are ordered by tag, named users also by number: 1000 goes behind 500 and before the
    // owning group, or replaces an entry that 1000 has already.
    const auto place =
        std::ranges::find_if(entries, [&](const posix_acl_xattr_entry& entry) {  // in this order
          const int who = le16toh(entry.e_tag);
          return who > ACL_USER || (who == ACL_USER && le32toh(entry.e_id) >= former.st_uid);
        });
    if (place != entries.end() && place->e_tag == owner.e_tag && place->e_id == owner.e_id)
      *place = owner;
    else
      entries.insert(place, owner);
  }
  // The last entry is that of all others. When the group changes, a group entry of 6 and others
  // with 4 leave the new group 4.
  for (posix_acl_xattr_entry& entry : entries)
    if (now.st_gid != former.st_gid && le16toh(entry.e_tag) == ACL_GROUP_OBJ)
      entry.e_perm &= entries.back().e_perm;
  value.resize(kHeader);
  value.append(reinterpret_cast<const char*>(entries.data()), entries.size() * sizeof entries[0]);
  return fsetxattr(file.Get(), kList, value.data(), value.size(), 0) == 0;
}

int TakeAttributes(const Descriptor& file, const Descriptor& other) {
  const std::string path = "/proc/self/fd/" + std::to_string(other.Get());
  std::string names(XATTR_LIST_MAX, '\0');
  const ssize_t size = listxattr(path.c_str(), names.data(), names.size());
  names.resize(size < 0 ? 0 : static_cast<size_t>(size));
  // The names lie one behind the other, each with a zero at its end.
  for (size_t at = 0; at < names.size(); at += std::strlen(&names[at]) + 1)
    if (std::strncmp(&names[at], "user.", 5) == 0) (void)Take(file, path, &names[at]);
  // Has to be done here, as nothing below overwrites it when the other file has no list.
  RemoveAccessList(file);  // that of its folder
  const bool has_list = getxattr(path.c_str(), kList, nullptr, 0) >= 0;
  return !has_list || TakeList(file, path) ? 0 : EACCES;
}
