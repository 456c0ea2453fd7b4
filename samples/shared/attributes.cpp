#include "attributes.h"

#include <linux/limits.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstring>
#include <string>

static constexpr char kList[] = "system.posix_acl_access";

// False without one that can be read.
static bool Take(const Descriptor& file, const std::string& other, const char* name) {
  std::string value(XATTR_SIZE_MAX, '\0');
  const ssize_t size = getxattr(other.c_str(), name, value.data(), value.size());
  return size >= 0 && fsetxattr(file.Get(), name, value.data(), static_cast<size_t>(size), 0) == 0;
}

int TakeAttributes(const Descriptor& file, const Descriptor& other) {
  const std::string path = "/proc/self/fd/" + std::to_string(other.Get());
  std::string names(XATTR_LIST_MAX, '\0');
  const ssize_t size = listxattr(path.c_str(), names.data(), names.size());
  names.resize(size < 0 ? 0 : static_cast<size_t>(size));
  for (size_t at = 0; at < names.size(); at += std::strlen(&names[at]) + 1)
    if (std::strncmp(&names[at], "user.", 5) == 0) (void)Take(file, path, &names[at]);
  (void)fremovexattr(file.Get(), kList);  // that of its folder
  const bool has_list = getxattr(path.c_str(), kList, nullptr, 0) >= 0;
  return !has_list || Take(file, path, kList) ? 0 : EACCES;
}
