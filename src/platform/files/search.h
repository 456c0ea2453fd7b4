// The entries of a folder that match a mask, in the order of their names.
//
//   FindHandle search;
//   FindData entry;
//   int error = FindFirstFile(u"C:\\data\\*.txt", &search, &entry);
//   for (; error == 0; error = FindNextFile(search, &entry)) Use(entry.name);
//   if (error != SystemError::kNoMoreFiles) ...              // kFileNotFound: nothing matched from the start
//
// "." and ".." are entries too. The names are those that the folder had at the start. Below a drive letter the
// mask ignores case, in a host path it doesn't.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "platform/files/names.h"

namespace tarn::platform {

struct FindData : FileAttributeData {
  std::u16string name;
};

struct FindHandle {
  std::string folder;
  std::vector<std::string> names;
  size_t next = 0;
};

// kPathNotFound without the folder. An entry that the system can't name is an error of its own, and the call after
// it goes on behind it: kNoUnicodeTranslation for a name that is not UTF-8, kInvalidName for one with a "\".
[[nodiscard]] int FindFirstFile(const char16_t* mask, FindHandle* search, FindData* entry);
[[nodiscard]] int FindNextFile(FindHandle& search, FindData* entry);

}  // namespace tarn::platform
