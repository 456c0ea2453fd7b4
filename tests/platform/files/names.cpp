/*
 * Checks attributes, moves, folders and searches by name, on entries that are mostly made by the
 * host's own calls in a temporary folder that serves as C:. Below a drive letter names match
 * without regard to case, while paths of the host are taken as written, and several tests rest on
 * that difference. List runs a search to its end and returns the error that ended it, which the
 * tests check along with the names.
 */
#include "platform/files/names.h"

#include <doctest/doctest.h>
#include <sys/stat.h>

#include <fstream>
#include <vector>

#include "platform/errors.h"
#include "platform/files/search.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

TEST_CASE("attributes tell files, folders, links and devices apart") {
  TempFolder folder;
  std::ofstream(folder.Host("file")) << "12345";
  std::filesystem::create_directory(folder.Host("sub"));
  std::filesystem::create_symlink("sub", folder.Host("to-sub"));
  std::filesystem::create_symlink("nowhere", folder.Host("to-nothing"));
  // A plain open() of a pipe waits for a partner, so the attributes have to be found without one.
  mkfifo(folder.Host("pipe").c_str(), 0600);
  std::ofstream(folder.Host("fixed")) << "1";
  REQUIRE(SetFileAttributes(u"C:\\fixed", FileAttribute::kReadOnly) == 0);

  // A link shows the kind of its target beside its own flag; one that leads nowhere counts as a
  // file.
  struct {
    const char16_t* name;
    unsigned attributes;
  } cases[] = {
      {u"C:\\file", FileAttribute::kArchive},
      {u"C:\\sub", FileAttribute::kDirectory},
      {u"C:\\to-sub", FileAttribute::kDirectory | FileAttribute::kSymbolicLink},
      {u"C:\\to-nothing", FileAttribute::kArchive | FileAttribute::kSymbolicLink},
      {u"C:\\pipe", FileAttribute::kDevice},
      {u"C:\\fixed", FileAttribute::kArchive | FileAttribute::kReadOnly},
  };
  for (auto& c : cases) {
    unsigned attributes = 0;
    CHECK(GetFileAttributes(c.name, &attributes) == 0);
    CHECK(attributes == c.attributes);
  }
  FileAttributeData data;
  CHECK(GetFileAttributesEx(u"C:\\FILE", &data) == 0);
  CHECK(data.size == 5);
  CHECK(GetFileAttributesEx(u"C:\\none", &data) == SystemError::kFileNotFound);
  CHECK(GetFileAttributesEx(u"C:\\none\\file", &data) == SystemError::kPathNotFound);
  // A file in the middle of a path counts as a missing folder, not as a missing file.
  CHECK(GetFileAttributesEx(u"C:\\file\\x", &data) == SystemError::kPathNotFound);
  // Takes the read-only attribute away again, which would make DeleteFile fail with kAccessDenied.
  CHECK(SetFileAttributes(u"C:\\fixed", 0) == 0);
  CHECK(DeleteFile(u"C:\\fixed") == 0);
}

TEST_CASE("a move replaces nothing unless it is told to") {
  TempFolder folder;
  std::ofstream(folder.Host("a")) << "a";
  std::ofstream(folder.Host("b")) << "bb";
  CHECK(MoveFile(u"C:\\a", u"C:\\b") == SystemError::kAlreadyExists);
  CHECK(MoveFile(u"C:\\none", u"C:\\c") == SystemError::kFileNotFound);
  CHECK(MoveFile(u"C:\\a", u"C:\\none\\c") == SystemError::kPathNotFound);
  // The size tells whose contents are under the name: 2 bytes are those of "b", 1 byte those of
  // "a".
  CHECK(std::filesystem::file_size(folder.Host("b")) == 2);
  CHECK(MoveFile(u"C:\\a", u"C:\\b", MoveOption::kReplaceExisting) == 0);
  CHECK(std::filesystem::file_size(folder.Host("b")) == 1);
  CHECK(MoveFile(u"C:\\b", u"C:\\c") == 0);
  CHECK(FlushFolderOf(u"C:\\c") == 0);
}

TEST_CASE("a move on a drive changes a name's case") {
  for (const unsigned option : {0u, unsigned{MoveOption::kReplaceExisting}}) {
    TempFolder folder;
    std::filesystem::create_directory(folder.Host("a"));
    std::ofstream(folder.Host("a/b")) << "b";
    // Ignoring case, the target is the source itself, so it must not count as a name that is
    // taken. The folder is found as "a", and the file in it becomes "B".
    CHECK(MoveFile(u"C:\\a\\b", u"c:\\A\\B", option) == 0);
    // The closing backslash must not get in the way of renaming a folder.
    CHECK(MoveFile(u"C:\\a", u"C:\\A\\", option) == 0);
    CHECK(std::filesystem::exists(folder.Host("A/B")));
    // Two names that the host tells apart stay two files.
    std::ofstream(folder.Host("A/b")) << "bb";
    // "A/b" now exists exactly as written, so it is a second file and not another spelling of "B".
    // With kReplaceExisting the move would rightly replace it, so it is tried without only.
    if (option == 0) CHECK(MoveFile(u"C:\\A\\B", u"C:\\A\\b") == SystemError::kAlreadyExists);
    CHECK(std::filesystem::file_size(folder.Host("A/b")) == 2);
  }
}

TEST_CASE("folders are made and removed") {
  TempFolder folder;
  std::ofstream(folder.Host("file")) << "a";
  CHECK(CreateDirectory(u"C:\\a") == 0);
  // "A" finds the folder "a", so no second one is made beside it, though the host would allow it.
  CHECK(CreateDirectory(u"C:\\A") == SystemError::kAlreadyExists);
  CHECK(CreateDirectory(u"C:\\file") == SystemError::kAlreadyExists);
  // Only the last part is made; a missing parent is an error.
  CHECK(CreateDirectory(u"C:\\b\\c") == SystemError::kPathNotFound);
  CHECK(CreateDirectory(u"C:\\a\\b") == 0);
  CHECK(RemoveDirectory(u"C:\\a") == SystemError::kDirectoryNotEmpty);
  CHECK(RemoveDirectory(u"C:\\file") == SystemError::kDirectoryNameInvalid);
  CHECK(RemoveDirectory(u"C:\\none") == SystemError::kFileNotFound);
  CHECK(RemoveDirectory(u"C:\\a\\b") == 0);
  CHECK(DeleteFile(u"C:\\a") == SystemError::kAccessDenied);
}

namespace {

// Adds names up to the first error and returns that: kNoMoreFiles after a search that found
// something, or the error of FindFirstFile. An entry that can't be named would end the list too.
int List(const std::u16string& mask, std::vector<std::u16string>* names) {
  FindHandle search;
  FindData entry;
  int error = FindFirstFile(mask.c_str(), &search, &entry);
  for (; error == 0; error = FindNextFile(search, &entry)) names->push_back(entry.name);
  return error;
}

}  // namespace

TEST_CASE("a search lists what matches, ignoring case below a drive letter only") {
  TempFolder folder;
  for (const char* name : {"b.txt", "a.TXT", "c", "\xC3\xBC.txt"}) std::ofstream(folder.Host(name)) << "1";
  using Names = std::vector<std::u16string>;
  // The names come sorted, not in the order in which they were made: "b.txt" was first but follows
  // "a.TXT". The mask given as a path of the host misses "a.TXT", since case counts there. A
  // drive's root without a mask finds nothing.
  struct {
    std::u16string mask;
    int end;
    Names names;
  } cases[] = {
      {u"C:\\*.txt", SystemError::kNoMoreFiles, {u"a.TXT", u"b.txt", u"\u00FC.txt"}},
      {u"C:*.txt", SystemError::kNoMoreFiles, {u"a.TXT", u"b.txt", u"\u00FC.txt"}},
      {folder.Wide("*.txt"), SystemError::kNoMoreFiles, {u"b.txt", u"\u00FC.txt"}},
      {u"C:\\*", SystemError::kNoMoreFiles, {u".", u"..", u"a.TXT", u"b.txt", u"c", u"\u00FC.txt"}},
      {u"C:\\?.txt", SystemError::kNoMoreFiles, {u"a.TXT", u"b.txt", u"\u00FC.txt"}},
      {u"C:\\A.txt", SystemError::kNoMoreFiles, {u"a.TXT"}},
      {u"C:\\*.none", SystemError::kFileNotFound, {}},
      {u"C:\\none\\*", SystemError::kPathNotFound, {}},
      {u"C:\\", SystemError::kFileNotFound, {}},
  };
  for (auto& c : cases) {
    Names names;
    CHECK(List(c.mask, &names) == c.end);
    CHECK(names == c.names);
  }
}

TEST_CASE("a search reports entries that have no name here, and goes on") {
  TempFolder folder;
  // 0xFF occurs in no UTF-8 text, so the first name can't be turned into UTF-16. The backslash in
  // the second is an ordinary character to the host but a separator here.
  for (const char* name : {"a\xFF.txt", "b\\c.txt", "d.txt"}) std::ofstream(folder.Host(name)) << "1";
  FindHandle search;
  FindData entry;
  CHECK(FindFirstFile(u"C:\\*.txt", &search, &entry) == SystemError::kNoUnicodeTranslation);
  // The error before has not ended the search: each call moves on by one entry, whether it can be
  // named or not.
  CHECK(FindNextFile(search, &entry) == SystemError::kInvalidName);
  CHECK(FindNextFile(search, &entry) == 0);
  CHECK(entry.name == u"d.txt");
}
