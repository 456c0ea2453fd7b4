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

  bool operator==(const Owner&) const = default;
  bool IsReplaced(const struct stat& there) const {
    return number != 0 && number != there.st_ino && user != there.st_uid;
  }
};
inline Owner OwnerOf(const struct stat& status) {
  return {status.st_ino, status.st_uid, status.st_gid};
}
// Of a change of any kind, also of its name or permissions (st_ctim): programs may change a file and keep its size and time, or give
// its name to another one that has the same.
inline int64_t ChangeTimeOf(const struct stat& status) {
  return Nanoseconds(status.st_ctim);
}
