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

// Whether an open file was deleted or replaced. Between opening a file and locking it that can happen, and the name
// may lead to another file since: look again, but not for ever, as some file systems count no names at all.
bool HasLostItsName(int descriptor);
constexpr int kAttemptsAtName = 8;

// Makes the names in a folder durable. One that is unknown or can't be opened is reached through the whole file
// system of `descriptor`, when there is one.
int FlushFolder(const std::string& folder, int descriptor);

}  // namespace tarn::platform
