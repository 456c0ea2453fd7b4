/*
 * Works on real files in a temporary folder through names in a given code page. TempFolder::Host
 * gives the host's path for a file that the functions know by a drive path such as C:\b, so the
 * tests can prepare or inspect it with the standard library. Most checks concern which error a
 * name gives and what is left in the outputs.
 */
#include "netlib/base/files/files_by_name.h"

#include <doctest/doctest.h>
#include <unistd.h>

#include <fstream>

#include "netlib/base/errors.h"
#include "netlib/base/files/folders.h"
#include "netlib/base/files/local_file.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "platform/files/time_zone.h"

using namespace tarn;
using platform::SystemError;
using platform::TempFolder;

namespace {

constexpr int kUtf8 = 65001;

std::string Listed(const PackedStringList& names) {
  std::string all;
  for (const auto& name : names) all.append(name.View()).append(" ");
  return all;
}

}  // namespace

TEST_CASE("a file is made, asked about, moved and deleted by its name") {
  TempFolder folder;
  const char* name = "C:\\\xC3\xBC";
  CHECK_FALSE(PathExists(name, kUtf8));
  CHECK(GetFileDosAttributes(name, kUtf8) == 0);
  CHECK(CreateFileOfSize(name, 5000, kUtf8) == 0);
  // An existing file is not replaced.
  CHECK(CreateFileOfSize(name, 1, kUtf8) == FileError::kCreateFailed);
  CHECK(GetFileSizeByName(name, kUtf8) == 5000);
  CHECK(GetFileDosAttributes(name, kUtf8) == 32);
  // The device has the attribute value of a directory, yet the next check says that it is none.
  CHECK(GetFileDosAttributes("/dev/null", kUtf8) == 16);
  CHECK_FALSE(IsDirectoryByName("/dev/null", kUtf8));
  CHECK(PathExists("C:\\\xFC", 1252));  // the same name in another code page

  CHECK(MoveFileByName(name, "C:\\b", kUtf8) == 0);
  // With only the owner's read permission left, the file counts as read-only: 32 + 1 = 33.
  // Deleting it is refused until that mark is cleared.
  std::filesystem::permissions(folder.Host("b"), std::filesystem::perms::owner_read);
  CHECK(GetFileDosAttributes("C:\\b", kUtf8) == 33);
  CHECK(DeleteFileByName("C:\\b", kUtf8) == SystemError::kAccessDenied);
  ClearReadOnlyByName("C:\\b", kUtf8);
  CHECK(DeleteFileByName("C:\\b", kUtf8) == 0);
  CHECK(DeleteFileByName("C:\\b", kUtf8) == SystemError::kFileNotFound);
  // The byte is no UTF-8, so the error is about the name and not about a missing file.
  CHECK(DeleteFileByName("C:\\\xFC", kUtf8) == Error::kConversionFailed);
}

TEST_CASE("file times are kept in UTC and shown in local time") {
  TempFolder folder;
  std::ofstream(folder.Host("a")) << "x";
  platform::TimeZone india("IST-5:30");
  constexpr int64_t kMoment = 1'700'000'000'123, kOffset = 5 * 3'600'000 + 1'800'000;
  int64_t write = 0, access = 0, creation = 0;
  // A zero leaves that time alone, so the access time remains that of the file's making, later
  // than kMoment.
  CHECK(SetFileTimesUtc("C:\\a", kMoment, 0, 0, kUtf8) == 0);
  CHECK(GetFileTimesUtc("C:\\a", &write, &access, &creation, kUtf8) == 0);
  CHECK(write == kMoment);
  CHECK(access > kMoment);
  CHECK(GetFileModifiedTimeLocal("C:\\a", kUtf8) == kMoment + kOffset);
  CHECK(SetFileTimesLocal("C:\\a", kMoment, kUtf8) == 0);
  CHECK(GetFileTimesUtc("C:\\a", &write, &access, &creation, kUtf8) == 0);
  // The local moment lies 5:30 ahead, so 19,800,000 ms come off, and the access time is set along
  // with it.
  CHECK(write == kMoment - kOffset);
  CHECK(access == write);
  // With three zeros there is nothing to set, so even a missing file gives no error.
  CHECK(SetFileTimesUtc("C:\\none", 0, 0, 0, kUtf8) == 0);
  CHECK(SetFileTimesUtc("C:\\none", 1, 0, 0, kUtf8) == FileError::kOpenFailed);
  CHECK(GetFileModifiedTimeLocal("C:\\none", kUtf8) == 0);
}

TEST_CASE("a file's accounts carry the machine's name") {
  char host[256] = {};
  // The last byte is held back so that a name cut short still ends with a zero.
  gethostname(host, sizeof host - 1);
  String owner, group;
  CHECK(GetFileOwnerAndGroup("/", kUtf8, owner, group) == 0);
  CHECK(owner == std::string(host) + "\\root");
  CHECK(group == std::string(host) + "\\root");
  CHECK(GetFileOwnerAndGroup("/none", kUtf8, owner, group) == -1);
}

TEST_CASE("the full path of a folder ends with a separator") {
  TempFolder folder;
  std::filesystem::create_directory(folder.Host("sub"));
  String full;
  CHECK(GetFullPathNameOf("C:/sub", full, kUtf8) == 0);
  CHECK(full == "C:\\sub\\");
  // The path is resolved as text: x doesn't exist, yet "x/.." drops out. A host path keeps its
  // forward slashes.
  CHECK(GetFullPathNameOf(folder.Host("x/../sub").c_str(), full, kUtf8) == 0);
  CHECK(full == folder.Host("sub/"));
  // A path that leads to no folder is tidied but gets no separator.
  CHECK(GetFullPathNameOf("C:\\none\\.\\x", full, kUtf8) == 0);
  CHECK(full == "C:\\none\\x");
}

TEST_CASE("folders are made with all above them") {
  TempFolder folder;
  std::ofstream(folder.Host("file")) << "x";
  struct {
    std::string path;
    int error;
  } cases[] = {
      {"C:\\a\\b\\c", 0},
      {"C:\\a\\b\\c\\", 0},
      {folder.Host("host/sub/"), 0},
      {"\\\\?\\C:\\long\\x", 0},
      {"", 0},
      {"C:\\file", SystemError::kAlreadyExists},
      {"C:\\file\\x", SystemError::kAlreadyExists},
      {"Q:\\x\\y", SystemError::kInvalidDrive},
      {"/dev/null/x", SystemError::kAlreadyExists},
  };
  // The order matters, as the second path names a folder that the first has made, which is no
  // error. A file in the way is one, whether it is the last part or a part above.
  for (auto& c : cases) {
    CAPTURE(c.path);
    CHECK(CreateDirectoryPath(c.path.c_str(), kUtf8) == c.error);
  }
  for (const char* made : {"a/b/c", "host/sub", "long/x"})
    CHECK(std::filesystem::is_directory(folder.Host(made)));
  CHECK(CreateDirectoryByName("C:\\a", kUtf8) == 0);
  // Unlike CreateDirectoryPath, this makes no parents.
  CHECK(CreateDirectoryByName("C:\\none\\a", kUtf8) == SystemError::kPathNotFound);
  CHECK(RemoveDirectoryByName("C:\\a", kUtf8) == SystemError::kDirectoryNotEmpty);
}

TEST_CASE("a folder's names are listed, and one that can't be told is an error") {
  TempFolder folder;
  for (const char* name : {"b.txt", "a.txt", "c"}) std::ofstream(folder.Host(name)) << "x";
  PackedStringList names;
  CHECK(ListDirectory("C:\\", names, kUtf8) == 0);
  CHECK(Listed(names) == "a.txt b.txt c ");
  CHECK(ListDirectory(folder.Host("*.txt").c_str(), names, kUtf8) == 0);
  CHECK(Listed(names) == "a.txt b.txt ");
  // A missing folder counts as empty, and the names from the call before are cleared.
  CHECK(ListDirectory("C:\\none\\", names, kUtf8) == 0);
  CHECK(names.Count() == 0);
  // The host allows a backslash within a name, but in a Windows path it would separate two, so the
  // listing fails.
  std::ofstream(folder.Host("d\\e")) << "x";
  CHECK(ListDirectory("C:\\*", names, kUtf8) == SystemError::kInvalidName);
  // Now the name has a byte that isn't UTF-8, which is a different error. The list must be empty
  // afterwards, not half filled.
  std::filesystem::rename(folder.Host("d\\e"), folder.Host("d\xFF"));
  CHECK(ListDirectory("C:\\*", names, kUtf8) == Error::kConversionFailed);
  CHECK(names.Count() == 0);
}
