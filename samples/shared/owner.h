// Whose a file or folder was when that was known last: somebody else may have put one of his in its place since, and mustn't have what
// was saved for its readers.
#pragma once

#include <sys/stat.h>

#include <cstdint>

struct Owner {
  static constexpr uint64_t kNew = ~uint64_t{0};  // as the number: whoever has made it
  uint64_t number = 0;                            // the file's or folder's own; 0 for unknown
  uint32_t user = 0, group = 0;
  uint32_t list = 0;  // tells its access control list from others; 0 for unknown
  // Permissions that this leaves to nobody, although they show: those of the group are the most for all that it names.
  uint8_t kept_back = 0;
  uint8_t has_other_user = 0, has_other_group = 0,
          has_other_list = 0;  // than by this name before, since it is known

  bool operator==(const Owner&) const = default;
  bool IsAnother(const Owner& there) const {
    const bool has_other = list != 0 && there.list != 0 && list != there.list;
    return number != 0 && (user != there.user || group != there.group || has_other);
  }
  // Whether that is another file or folder by the same name. Only with a list: networks, which have none, mostly number names.
  bool HasOtherNumber(const Owner& there) const {
    return number != 0 && there.list != 0 && number != there.number;
  }
};
inline Owner OwnerOf(const struct stat& status) {
  return {.number = status.st_ino, .user = status.st_uid, .group = status.st_gid};
}
