// What is deleted or replaced while a program has it open keeps such a name until it is closed.
#pragma once

#include <cstring>
#include <string>

#include "paths.h"

constexpr char kDeleted[] = ".tarn-deleted-", kReplaced[] = ".tarn-replaced-";

inline bool IsHidden(const std::string& path, const char* start) {
  constexpr size_t kDigits = 16;
  const std::string name = NameOf(path);
  const size_t length = std::strlen(start);
  return name.starts_with(start) && name.size() == length + kDigits &&
         name.find_first_not_of("0123456789abcdef", length) == std::string::npos;
}
inline bool IsHidden(const std::string& path) {
  return IsHidden(path, kDeleted) || IsHidden(path, kReplaced);
}
