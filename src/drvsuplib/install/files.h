// Files of drivers and companion modules, which are often in use while they are replaced. What can't be done at once happens
// at the next restart; `restart` is then set, and never cleared. Paths mean the same folders for programs of every kind.
// Functions return false with the last error set.
//
//   bool restart = false;
//   if (!DsReplaceOrDeleteFile(new_driver, installed, &restart)) return false;
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/files/names.h"

namespace tarn {

using platform::MoveOption;

// An existing target is replaced as a whole, also when it is read-only, or stays as it was.
[[nodiscard]] bool DsCopyFile(const std::u16string& source, const std::u16string& target,
                              bool fail_if_exists = false);

// With the options of platform::MoveFile. Also to another volume, which leaves kNotSameDevice as the last error. No target:
// the source is deleted at the next restart, for which kDelayUntilRestart is needed.
[[nodiscard]] bool DsMoveFileEx(const std::u16string& source, const std::u16string& target, unsigned options);

// A name beside the path's that is free: path_0 to path_999. Empty on failure.
std::u16string DsMakeUniqueFileName(const std::u16string& path);

// Two ways to put the source's contents in the target's place. The first renames a target that is in use to "target.tmp" and
// has the new one there at once; the second leaves it to the restart, and without a target it deletes the source, which
// may be missing.
[[nodiscard]] bool DsReplaceFileInUse(const std::u16string& source, const std::u16string& target,
                                      bool* restart);
[[nodiscard]] bool DsReplaceOrDeleteFile(const std::u16string& source, const std::u16string& target,
                                         bool* restart);

// Versions are one number, 0x180000234B0000 for 24.0.9035.0.
[[nodiscard]] bool DsGetFileVersion(const std::u16string& path, uint64_t* version);
[[nodiscard]] bool DsCompareFileVersions(const std::u16string& first, const std::u16string& second,
                                         int* result);  // 1, 0 or -1

// Whether a new file takes an installed one's place: when it is newer, or as new and the caller asks to overwrite. It does
// when versions can't be compared, or nothing is installed. What the next restart will leave there counts as installed.
bool DsIsReplacementFor(const std::u16string& installed, const std::u16string& file, bool overwrite_same);

// Both leave no error when the answer is yes.
bool DsFileExists(const std::u16string& path);
bool DsDirectoryExistsEx(const std::u16string& path);

// What follows the last separator of either kind.
std::u16string_view DsGetFilePart(std::u16string_view path);

}  // namespace tarn
