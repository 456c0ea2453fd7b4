// Making folders and listing them. Names are narrow texts in a code page (0: the machine's).
#pragma once

#include "netlib/base/text/packed_string_list.h"

namespace tarn {

// Both count a folder that is there already as made. 0 or the platform's error number, kAlreadyExists for a file
// of that name.
[[nodiscard]] int CreateDirectoryByName(const char* name, int code_page);
[[nodiscard]] int CreateDirectoryPath(const char* path, int code_page);  // and all that are missing above it

// The names that match a mask such as "C:\data\*.txt", in their order, without "." and ".."; a path that ends with a
// separator lists all of the folder. Nothing found is an empty list, also without the folder. A folder that can't
// be read, or holds a name that this system can't express, is an error, and the list stays empty.
[[nodiscard]] int ListDirectory(const char* mask, PackedStringList& out, int code_page);

}  // namespace tarn
