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
// Of a change of any kind, also of its name or permissions (st_ctim): programs may change a file and keep its size and time, or give
// its name to another one that has the same.
inline int64_t ChangeTimeOf(const struct stat& status) {
  return Nanoseconds(status.st_ctim);
}
