// Tells whether somebody has changed a file.
#pragma once

#include <sys/stat.h>

#include <cstdint>

struct Version {
  int64_t size = -1;  // -1: there is no file
  int64_t time = 0;   // nanoseconds since 1970
  bool operator==(const Version&) const = default;
};

inline int64_t Nanoseconds(const timespec& time) {
  return time.tv_sec * int64_t{1'000'000'000} + time.tv_nsec;
}
inline Version VersionOf(const struct stat& status) {
  return {status.st_size, Nanoseconds(status.st_mtim)};
}
// Whose file it was when that was known last. What somebody else has put in its place doesn't make him the next version's owner.
struct Owner {
  static constexpr uint64_t kNew = ~uint64_t{0};  // as the number: whoever has made it
  uint64_t number = 0;                            // the file's or folder's own; 0 for unknown
  uint32_t user = 0, group = 0;
  uint32_t had_other_users = 0, had_other_groups = 0;  // by the same name, since it is known

  bool operator==(const Owner&) const = default;
  bool IsAnother(const struct stat& there) const { return number != 0 && user != there.st_uid; }
};
inline Owner OwnerOf(const struct stat& status) {
  return {.number = status.st_ino, .user = status.st_uid, .group = status.st_gid};
}
// Of a change of any kind, also of its name or permissions (st_ctim): programs may change a file and keep its size and time, or give
// its name to another one that has the same.
inline int64_t ChangeTimeOf(const struct stat& status) {
  return Nanoseconds(status.st_ctim);
}
