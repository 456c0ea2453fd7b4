// Names of files and the places on the host that they stand for.
//
//   /a  \a  \\a    the host's own path; there are no network paths
//   X:\a           below the folder that the machine gives drive X; a name that is not there as written is
//                  looked up ignoring case (A to Z), and ".." never leads out of the drive
//   a              below the process's current folder
//
// "\" and "/" both separate, and "\\?\" or "\??\" in front is dropped. Functions return an error number,
// 0 for success, and leave an error as the thread's last one.
#pragma once

#include <string>
#include <string_view>

namespace tarn::platform {

// The host's path in UTF-8: kInvalidName for a text that UTF-8 can't hold, kInvalidDrive for a drive that there
// isn't.
[[nodiscard]] int HostPath(const char16_t* name, std::string* path);

// The same for a name that `moved`, a host path, is to get: on a drive it may differ from the old one by case alone.
[[nodiscard]] int HostPathToMoveTo(const char16_t* name, const std::string& moved, std::string* path);

bool IsOnDrive(const char16_t* name);  // whether it begins with a drive letter

// The absolute path without "." and "..", which need not exist. It keeps the form of the name: drive letter or
// host path, the prefix, the separators of a host path; a relative name becomes a host path with "/".
[[nodiscard]] int GetFullPathName(const char16_t* name, std::u16string* full_path);

// The same in one form for everything that drive C: has, "C:\a\b" without a prefix or a separator at its end; other host
// paths keep theirs.
[[nodiscard]] int GetPathOnDrive(const char16_t* name, std::u16string* path);

// What the name leads to, behind all links.
[[nodiscard]] int GetFinalPathName(const char16_t* name, std::u16string* final_path);

[[nodiscard]] int GetModuleFileName(std::u16string* path);  // the running program

// For the platform's own files: a name of the host in UTF-16, kNoUnicodeTranslation when it isn't UTF-8; the
// folder that holds a host path; and the error of a failed call on a path, which tells a missing file from a
// missing folder.
[[nodiscard]] int WideFromHost(const std::string& name, std::u16string* wide);
// The host's names may have "\" and ":", which the paths of a volume need for themselves. In those they stand as U+F05C
// and U+F03A, which other systems do too.
void HideSeparators(std::u16string* name, std::u16string_view separators = u"\\:");
void ShowSeparators(std::u16string* name, std::u16string_view separators = u"\\:");
std::string HostFolderOf(const std::string& path);
int FailWithErrno(int error_number, const std::string& path);

}  // namespace tarn::platform
