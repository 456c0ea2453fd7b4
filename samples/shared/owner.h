// Whose a file or folder was when that was known last: somebody else may have put one of his in its place since, and mustn't have what
// was saved for its readers.
#pragma once

#include <sys/stat.h>

#include <cstdint>

struct Owner {
  static constexpr uint64_t kNew = ~uint64_t{0};  // as the number: whoever has made it
  uint64_t number = 0;                            // the file's or folder's own; 0 for unknown
  uint32_t user = 0, group = 0;
  uint16_t has_other_user = 0, has_other_group = 0;  // than by this name before, since it is known
  // Permissions that its access control list leaves to nobody, although they show: those of the group are the most for all that it names.
  uint32_t kept_back = 0;

  bool operator==(const Owner&) const = default;
  bool IsAnother(const struct stat& there) const {
    return number != 0 && (user != there.st_uid || group != there.st_gid);
  }
};
inline Owner OwnerOf(const struct stat& status) {
  return {.number = status.st_ino, .user = status.st_uid, .group = status.st_gid};
}
