#include "platform/files/files.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

namespace {

constexpr const char16_t* kName = u"C:\\box";

std::string ContentsOf(const std::string& path) {
  std::ostringstream contents;
  contents << std::ifstream(path).rdbuf();
  return contents.str();
}

}  // namespace

TEST_CASE("what a program prints after it has closed its standard streams lands in no file of ours") {
  TempFolder folder;
  const int output = dup(STDOUT_FILENO);
  close(STDOUT_FILENO);
  File file;
  const int error = CreateFile(kName, {.disposition = Disposition::kCreateNew}, &file);
  const int number = file.Descriptor();
  dup2(output, STDOUT_FILENO);
  close(output);
  CHECK(error == 0);
  CHECK(number > STDERR_FILENO);
}

TEST_CASE("dispositions decide about files that exist and files that don't") {
  struct {
    Disposition disposition;
    int error_without, error_with;
    const char* contents_with;
  } cases[] = {
      {Disposition::kCreateNew, 0, SystemError::kFileExists, "old"},
      {Disposition::kCreateAlways, 0, 0, ""},
      {Disposition::kOpenExisting, SystemError::kFileNotFound, 0, "old"},
      {Disposition::kOpenAlways, 0, 0, "old"},
  };
  for (auto& c : cases) {
    CAPTURE(static_cast<int>(c.disposition));
    TempFolder folder;
    File file;
    FileOptions options{.access = FileAccess::kWrite, .disposition = c.disposition};
    CHECK(CreateFile(kName, options, &file) == c.error_without);
    CHECK(CreateFile(u"C:\\none\\box", options, &file) == SystemError::kPathNotFound);
    CHECK(GetLastError() == SystemError::kPathNotFound);
    std::ofstream(folder.Host("box")) << "old";
    CHECK(CreateFile(kName, options, &file) == c.error_with);
    CHECK(ContentsOf(folder.Host("box")) == c.contents_with);
  }
}

TEST_CASE("share modes keep other handles out") {
  TempFolder folder;
  std::ofstream(folder.Host("box")) << "old";
  File first, second;
  FileOptions shared{.access = FileAccess::kReadWrite};
  FileOptions alone{.access = FileAccess::kReadWrite, .share = FileShare::kNone};

  REQUIRE(CreateFile(kName, shared, &first) == 0);
  CHECK(CreateFile(kName, shared, &second) == 0);
  CHECK(CreateFile(kName, alone, &second) == SystemError::kSharingViolation);
  CHECK(DeleteFile(kName) == SystemError::kSharingViolation);
  // The one who has it open keeps its contents.
  alone.disposition = Disposition::kCreateAlways;
  CHECK(CreateFile(kName, alone, &second) == SystemError::kSharingViolation);
  CHECK(ContentsOf(folder.Host("box")) == "old");

  CHECK(CloseHandle(&first) == 0);
  REQUIRE(CreateFile(kName, alone, &first) == 0);
  CHECK(CreateFile(kName, {}, &second) == SystemError::kSharingViolation);
  CHECK(CreateFile(kName, {.access = FileAccess::kAttributes}, &second) == 0);
  CHECK(CloseHandle(&first) == 0);
  CHECK(DeleteFile(kName) == 0);
  CHECK(CloseHandle(&first) == SystemError::kInvalidHandle);
}

TEST_CASE("sharing only reading fails while another program writes") {
  TempFolder folder;
  std::ofstream writer(folder.Host("box"));
  File file;
  FileOptions options{.share = FileShare::kRead};
  CHECK(CreateFile(kName, options, &file) == SystemError::kSharingViolation);
  writer.close();
  CHECK(CreateFile(kName, options, &file) == 0);
}

TEST_CASE("folders and read-only files are not opened for writing, not even by the superuser") {
  TempFolder folder;
  File file;
  REQUIRE(
      CreateFile(
          kName,
          {.access = FileAccess::kWrite, .disposition = Disposition::kCreateNew, .read_only_attribute = true},
          &file) == 0);
  CHECK(WriteFile(file, "text", 4) == 0);
  CloseHandle(&file);
  CHECK(CreateFile(kName, {.access = FileAccess::kReadWrite}, &file) == SystemError::kAccessDenied);
  CHECK(DeleteFile(kName) == SystemError::kAccessDenied);
  CHECK(CreateFile(kName, {}, &file) == 0);
  CHECK(CreateFile(u"C:\\", {}, &file) == SystemError::kAccessDenied);
  CHECK(CreateFile(u"C:\\", {.folders_too = true}, &file) == 0);
}

TEST_CASE("byte 0 is locked against every other handle, shared by readers") {
  TempFolder folder;
  std::ofstream(folder.Host("box")) << "old";
  File writer, reader, other_reader;
  REQUIRE(CreateFile(kName, {.access = FileAccess::kReadWrite}, &writer) == 0);
  REQUIRE(CreateFile(kName, {}, &reader) == 0);
  REQUIRE(CreateFile(kName, {}, &other_reader) == 0);
  CHECK(LockFile(writer) == 0);
  CHECK(LockFile(reader) == SystemError::kLockViolation);
  CHECK(UnlockFile(writer) == 0);
  CHECK(LockFile(reader) == 0);
  CHECK(LockFile(other_reader) == 0);
  CHECK(LockFile(writer) == SystemError::kLockViolation);
  CloseHandle(&reader);
  CloseHandle(&other_reader);
  CHECK(LockFile(writer) == 0);
}

TEST_CASE("an open file notices that another one has taken its name") {
  TempFolder folder;
  const FileOptions options{.access = FileAccess::kWrite, .disposition = Disposition::kCreateNew};
  File file, other;
  REQUIRE(CreateFile(kName, options, &file) == 0);
  REQUIRE(CreateFile(u"C:\\other", options, &other) == 0);
  CHECK(HasName(file));
  REQUIRE(MoveFile(u"C:\\other", kName, MoveOption::kReplaceExisting) == 0);
  CHECK_FALSE(HasName(file));
  CHECK(HasName(other));
}

TEST_CASE("data is read and written at the pointer and at offsets") {
  TempFolder folder;
  File file;
  REQUIRE(CreateFile(kName, {.access = FileAccess::kReadWrite, .disposition = Disposition::kCreateNew},
                     &file) == 0);
  CHECK(WriteFile(file, "abc", 3) == 0);
  CHECK(WriteFile(file, 6, "xyz", 3) == 0);
  CHECK(WriteFile(file, "def", 3) == 0);
  CHECK(FlushFileBuffers(file) == 0);
  char buffer[16];
  size_t read = 0;
  CHECK(ReadFile(file, 4, buffer, sizeof buffer, &read) == 0);
  CHECK(std::string(buffer, read) == "efxyz");
  int64_t position = 0;
  CHECK(SetFilePointer(file, -2, SeekFrom::kEnd, &position) == 0);
  CHECK(position == 7);
  CHECK(ReadFile(file, buffer, sizeof buffer, &read) == 0);
  CHECK(std::string(buffer, read) == "yz");
  CHECK(SetFilePointer(file, -1, SeekFrom::kBegin, &position) != 0);
  CHECK(position == 7);
}

TEST_CASE("growing reserves space, and a size that doesn't fit changes nothing") {
  TempFolder folder;
  File file;
  REQUIRE(CreateFile(kName, {.access = FileAccess::kWrite, .disposition = Disposition::kCreateNew}, &file) ==
          0);
  uint64_t size = 0;
  CHECK(SetEndOfFile(file, 1 << 20) == 0);
  CHECK(std::filesystem::file_size(folder.Host("box")) == 1 << 20);
  CHECK(SetEndOfFile(file, uint64_t{1} << 62) == SystemError::kFileTooLarge);
  CHECK(GetFileSize(file, &size) == 0);
  CHECK(size == 1 << 20);
  CHECK(SetEndOfFile(file, 100) == 0);
  CHECK(std::filesystem::file_size(folder.Host("box")) == 100);

  REQUIRE(CreateFile(u"/dev/full", {.access = FileAccess::kWrite}, &file) == 0);
  CHECK(WriteFile(file, "text", 4) == SystemError::kDiskFull);
}

TEST_CASE("times of a file are read and set") {
  TempFolder folder;
  std::ofstream(folder.Host("box")) << "old";
  File file;
  REQUIRE(CreateFile(kName, {.access = FileAccess::kAttributes}, &file) == 0);
  FileTimes before, after;
  CHECK(GetFileTime(file, &before) == 0);
  FileTime moment = kUnixEpoch - kFileTimePerSecond / 2;
  CHECK(SetFileTime(file, {.last_write = moment}) == 0);
  CHECK(GetFileTime(file, &after) == 0);
  CHECK(after.last_write == moment);
  CHECK(after.last_access == before.last_access);
  CHECK(after.creation == before.creation);
}

TEST_CASE("a forked child holds no file, and closes none of its own by mistake") {
  TempFolder folder;
  const FileOptions alone = {
      .access = FileAccess::kReadWrite, .share = FileShare::kNone, .disposition = Disposition::kOpenAlways};
  File file;
  REQUIRE(CreateFile(folder.Wide("a").c_str(), alone, &file) == 0);
  int ready[2], over[2];
  REQUIRE(pipe(ready) == 0);
  REQUIRE(pipe(over) == 0);
  const pid_t child = fork();
  if (child == 0) {
    close(over[1]);
    const int number = file.Descriptor();
    bool is_right = fcntl(number, F_GETFD) == -1 && dup2(ready[1], number) == number;
    CloseHandle(&file);
    is_right = is_right && write(number, "r", 1) == 1;
    char byte;
    static_cast<void>(!read(over[0], &byte, 1));  // it lives on
    _exit(is_right ? 0 : 1);
  }
  char byte;
  CHECK(read(ready[0], &byte, 1) == 1);
  CHECK(CloseHandle(&file) == 0);
  CHECK(CreateFile(folder.Wide("a").c_str(), alone, &file) == 0);
  close(over[1]);
  int status = 0;
  waitpid(child, &status, 0);
  CHECK(status == 0);
  for (int end : {ready[0], ready[1], over[0]}) close(end);
}
