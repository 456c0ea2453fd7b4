// Asking and changing files and folders by their names, which are narrow texts in a code page (0: the machine's).
//
// Functions that return an int error give 0 or the platform's error number, and Error::kConversionFailed for a
// name that isn't text in its code page. Times are milliseconds since 1970.
#pragma once

#include <cstdint>
#include <optional>

#include "netlib/base/text/string.h"
#include "platform/files/names.h"

namespace tarn {

bool PathExists(const char* name, int code_page);  // also what exists but can't be looked at
bool IsDirectoryByName(const char* name, int code_page);
// The sum of 1 read-only, 16 folder or device, 32 file; 0 when there is none.
unsigned GetFileDosAttributes(const char* name, int code_page);
std::optional<platform::FileId> GetFileIdByName(const char* name, int code_page);  // none when it is missing
void ClearReadOnlyByName(const char* name, int code_page);

[[nodiscard]] int DeleteFileByName(const char* name, int code_page);
[[nodiscard]] int RemoveDirectoryByName(const char* name, int code_page);
[[nodiscard]] int MoveFileByName(const char* from, const char* to, int code_page);  // replaces nothing

// A new file with its space reserved. FileError::kCreateFailed, also when there is one.
[[nodiscard]] int CreateFileOfSize(const char* name, int64_t size, int code_page);
int64_t GetFileSizeByName(const char* name, int code_page);  // 0 for a file that can't be opened

int64_t GetFileModifiedTimeLocal(const char* name, int code_page);  // 0 when there is none
// These return FileError::kOpenFailed, or 1 when the times can't be read or set. A time of 0 or less stays.
[[nodiscard]] int GetFileTimesUtc(const char* name, int64_t* write, int64_t* access, int64_t* creation,
                                  int code_page);
[[nodiscard]] int SetFileTimesUtc(const char* name, int64_t write, int64_t access, int64_t creation,
                                  int code_page);
[[nodiscard]] int SetFileTimesLocal(const char* name, int64_t local_millis, int code_page);

// "domain\account" of each; -1 when one can't be found.
[[nodiscard]] int GetFileOwnerAndGroup(const char* name, int code_page, ByteString& owner, ByteString& group);

// The absolute path, which need not exist; that of a folder ends with a separator.
[[nodiscard]] int GetFullPathNameOf(const char* name, ByteString& out, int code_page);

}  // namespace tarn
