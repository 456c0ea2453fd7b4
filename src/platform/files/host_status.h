// For the platform's own files: what the host reports about a file, in the platform's terms.
#pragma once

#include <sys/stat.h>

#include <string>

#include "platform/files/names.h"

namespace tarn::platform {

// False with errno set. `flags` are those of statx.
bool QueryStatus(int folder, const char* path, int flags, FileAttributeData* data);

// The same for a name, links as names.h says.
bool QueryStatusOfName(const std::string& path, FileAttributeData* data);

constexpr bool IsReadOnly(mode_t mode) {
  return (mode & S_IWUSR) == 0;
}

// Whether the path still leads to an open file. Between opening a file and locking it another one may take its name: its
// lock then keeps nobody out, and the name has to be opened again. Who has done that so often gives up: the file is in use.
// Links don't tell: some file systems count none.
bool LeadsTo(const std::string& path, int descriptor);
constexpr int kAttemptsAtName = 1000;

// Makes the names in a folder durable. One that is unknown or can't be opened is reached through the whole file
// system of `descriptor`, when there is one.
int FlushFolder(const std::string& folder, int descriptor);

}  // namespace tarn::platform
