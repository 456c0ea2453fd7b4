// Failures of the remote that it will repeat: it allows or knows no such thing, or has no room.
#pragma once

#include <algorithm>
#include <cerrno>

inline bool IsLasting(int error) {
  constexpr int kAll[] = {EACCES, EDQUOT, EFBIG,      EINVAL, ENAMETOOLONG, ENOLCK,
                          ENOSPC, ENOSYS, EOPNOTSUPP, EPERM,  EROFS};
  return std::ranges::count(kAll, error) > 0;
}
