/*
 * Checks how files are opened, shared, locked, read, resized and replaced, on real files in a
 * temporary folder that serves as C:. Each test makes its own TempFolder, so that kName leads
 * there, and compares what the platform's calls report with what the host's own calls show. The
 * calls give 0 or an error code and hand results back through pointers. Races with other openers
 * are forced: Replacer runs in a second thread and uses leases of the kernel to act in the middle
 * of an open.
 */
#include "platform/files/files.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <fstream>
#include <sstream>
#include <thread>

#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

namespace {

constexpr const char16_t* kName = u"C:\\box";

// An empty file and one that can't be opened both give "", so an empty result doesn't prove that
// the file exists.
std::string ContentsOf(const std::string& path) {
  std::ostringstream contents;
  contents << std::ifstream(path).rdbuf();
  return contents.str();
}

}  // namespace

TEST_CASE("what a program prints after it has closed its standard streams lands in no file of ours") {
  TempFolder folder;
  // The copy keeps the real output, so that it is back in place before the first check has
  // something to report.
  const int output = dup(STDOUT_FILENO);
  // Frees number 1. POSIX hands out the lowest free number, so a plain open() could now get it,
  // and everything printed would end up in that file.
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
  // Each row starts from an empty folder: it asks for a missing file, for one in a missing folder,
  // then for one that holds "old". With kOpenExisting that gives kFileNotFound, kPathNotFound and
  // 0, and "old" stays.
  for (auto& c : cases) {
    CAPTURE(static_cast<int>(c.disposition));
    TempFolder folder;
    File file;
    FileOptions options{.access = FileAccess::kWrite, .disposition = c.disposition};
    CHECK(CreateFile(kName, options, &file) == c.error_without);
    CHECK(CreateFile(u"C:\\none\\box", options, &file) == SystemError::kPathNotFound);
    CHECK(GetLastError() == SystemError::kPathNotFound);
    // The temporary stream is closed at the end of the statement, so the text is written and no
    // writer is left before the next open.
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
  // The wish of the newcomer counts too: `first` would share, but one that shares nothing can't
  // come in beside it.
  CHECK(CreateFile(kName, alone, &second) == SystemError::kSharingViolation);
  CHECK(DeleteFile(kName) == SystemError::kSharingViolation);
  // The one who has it open keeps its contents.
  alone.disposition = Disposition::kCreateAlways;
  // The sharing check has to come before the file is emptied. Opening with O_TRUNC and checking
  // afterwards would report the same error but lose "old".
  CHECK(CreateFile(kName, alone, &second) == SystemError::kSharingViolation);
  CHECK(ContentsOf(folder.Host("box")) == "old");

  CHECK(CloseHandle(&first) == 0);
  // This needs `second` to be closed too, though no line closes it: the test relies on CreateFile
  // letting go of what the File held, even when it fails.
  REQUIRE(CreateFile(kName, alone, &first) == 0);
  CHECK(CreateFile(kName, {}, &second) == SystemError::kSharingViolation);
  // A handle for attributes takes no part in sharing. It gets in beside one that shares nothing,
  // and below it doesn't keep DeleteFile from working while it is still open.
  CHECK(CreateFile(kName, {.access = FileAccess::kAttributes}, &second) == 0);
  CHECK(CloseHandle(&first) == 0);
  CHECK(DeleteFile(kName) == 0);
  // Closing twice is reported, not passed on to the host, where the number may belong to another
  // file by then.
  CHECK(CloseHandle(&first) == SystemError::kInvalidHandle);
}

TEST_CASE("sharing only reading fails while another program writes") {
  TempFolder folder;
  // A plain stream takes no lock and knows nothing of share modes, so the open has to notice this
  // writer by other means than locks.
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
  // The attribute binds later opens only; the handle that created the file may still write.
  CHECK(WriteFile(file, "text", 4) == 0);
  CloseHandle(&file);
  // The host lets the superuser write in spite of missing permission bits, so for him the refusal
  // must come from a check of the attribute itself.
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
  // All handles are of one process, where POSIX record locks would not collide. The lock has to
  // belong to the open file.
  CHECK(LockFile(reader) == SystemError::kLockViolation);
  CHECK(UnlockFile(writer) == 0);
  // The access of the handle decides the kind of lock: readers share it, while a handle that may
  // write wants it alone.
  CHECK(LockFile(reader) == 0);
  CHECK(LockFile(other_reader) == 0);
  CHECK(LockFile(writer) == SystemError::kLockViolation);
  // Closing gives up a lock without UnlockFile; both readers must be gone before the writer gets
  // his.
  CloseHandle(&reader);
  CloseHandle(&other_reader);
  CHECK(LockFile(writer) == 0);
}

namespace {

// A program that puts a new file in the place of "box" each time that somebody opens it, before he has it. The lease makes
// him wait meanwhile. The last one stays, locked by this program if it `keeps` it.
class Replacer {
 public:
  // Takes the lease before the thread starts, so that an open right after the constructor can't
  // slip past it. Without a lease there is no thread, and CanLease() says so.
  Replacer(const TempFolder& folder, int times, bool keeps)
      : box_(folder.Host("box")), next_(folder.Host("next")) {
    int leased = Lease(box_);
    can_lease_ = leased >= 0;
    if (can_lease_) thread_ = std::thread([this, leased, times, keeps] { Replace(leased, times, keeps); });
  }
  // The flag ends a run that has replacements left. Only after the join may `kept_` be read, since
  // the thread writes it; closing it drops the lock.
  ~Replacer() {
    is_over_ = true;
    if (thread_.joinable()) thread_.join();
    if (kept_ >= 0) close(kept_);
  }
  bool CanLease() const { return can_lease_; }

 private:
  // Makes the file if needed and takes a write lease, which is granted only while nobody else has
  // the file open. Another open() then waits until the lease is given up or the kernel's time
  // limit has passed. Gives -1 if there is no lease.
  static int Lease(const std::string& path) {
    const int file = open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    // By default SIGIO announces the end of a lease, and it kills a process that has no handler;
    // SIGURG is ignored by default.
    fcntl(file, F_SETSIG, SIGURG);  // which nobody minds
    if (fcntl(file, F_SETLEASE, F_WRLCK) == 0) return file;
    close(file);
    return -1;
  }
  void Replace(int leased, int times, bool keeps) {
    for (int done = 0; !is_over_ && done < times;) {
      // While the lease is undisturbed this gives F_WRLCK. Once somebody opens the file, it gives
      // the weaker type that he waits for.
      if (fcntl(leased, F_GETLEASE) == F_WRLCK) {
        std::this_thread::yield();
        continue;
      }
      const bool is_last = ++done == times;
      // Each file before the last is leased before it gets the name, so the next open is caught as
      // well. The last has no lease and lets the opener through.
      const int next = is_last ? open(next_.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600) : Lease(next_);
      // Locked before the rename, so nobody can find it under the name "box" without its lock.
      if (is_last && keeps) flock(kept_ = next, LOCK_EX);
      // The rename must precede the close, which lets the waiting opener go on: he then holds the
      // old file, whose name already belongs to the new one.
      rename(next_.c_str(), box_.c_str());
      close(leased);
      if (is_last && !keeps) close(next);
      leased = is_last ? -1 : next;
    }
    if (leased >= 0) close(leased);
  }

  const std::string box_, next_;
  bool can_lease_ = false;
  int kept_ = -1;
  std::atomic<bool> is_over_{false};
  std::thread thread_;
};

}  // namespace

TEST_CASE("a file that is replaced again and again while it is opened gets one user, who has its name") {
  constexpr int kWithoutEnd = 1 << 30;
  const FileOptions alone = {
      .access = FileAccess::kReadWrite, .share = FileShare::kNone, .disposition = Disposition::kOpenAlways};
  // A hundred replacements must be outlasted, and the file that stays is opened or deleted. If
  // that one is locked, or the replacing doesn't stop, the answer is a sharing violation and not
  // an endless loop.
  struct {
    int times;
    bool is_kept;
    int opened, deleted;
  } cases[] = {
      {100, false, 0, 0},
      {100, true, SystemError::kSharingViolation, SystemError::kSharingViolation},
      {kWithoutEnd, false, SystemError::kSharingViolation, SystemError::kSharingViolation},
  };
  for (auto& c : cases) {
    CAPTURE(c.times);
    CAPTURE(c.is_kept);
    TempFolder folder;
    File file;
    {
      Replacer replacer(folder, c.times, c.is_kept);
      if (!replacer.CanLease()) return;  // the folder's file system has no leases
      CHECK(CreateFile(kName, alone, &file) == c.opened);
      CHECK(file.IsOpen() == (c.opened == 0));
      if (file.IsOpen()) CHECK(HasName(file, kName));
    }
    // The handle must go first, since no write lease is granted on a file that is open elsewhere.
    file = File();
    Replacer replacer(folder, c.times, c.is_kept);
    CHECK(DeleteFile(kName) == c.deleted);
    CHECK(std::filesystem::exists(folder.Host("box")) == (c.deleted != 0));
  }
}

TEST_CASE("an open file notices that another one has taken its name") {
  TempFolder folder;
  const FileOptions options{.access = FileAccess::kWrite, .disposition = Disposition::kCreateNew};
  File file, other;
  REQUIRE(CreateFile(kName, options, &file) == 0);
  REQUIRE(CreateFile(u"C:\\other", options, &other) == 0);
  CHECK(HasName(file, kName));
  // `other` stays good under its new name, while `file` is still open but its file has lost the
  // name.
  REQUIRE(MoveFile(u"C:\\other", kName, MoveOption::kReplaceExisting) == 0);
  CHECK_FALSE(HasName(file, kName));
  CHECK(HasName(other, kName));
}

TEST_CASE("data is read and written at the pointer and at offsets") {
  TempFolder folder;
  File file;
  REQUIRE(CreateFile(kName, {.access = FileAccess::kReadWrite, .disposition = Disposition::kCreateNew},
                     &file) == 0);
  CHECK(WriteFile(file, "abc", 3) == 0);
  // A write at an offset leaves the pointer at 3, so "def" fills the gap from 3 to 5 and the file
  // holds "abcdefxyz".
  CHECK(WriteFile(file, 6, "xyz", 3) == 0);
  CHECK(WriteFile(file, "def", 3) == 0);
  CHECK(FlushFileBuffers(file) == 0);
  char buffer[16];
  size_t read = 0;
  CHECK(ReadFile(file, 4, buffer, sizeof buffer, &read) == 0);
  CHECK(std::string(buffer, read) == "efxyz");
  int64_t position = 0;
  // Two before the end of nine bytes is 7, where "yz" begins.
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
  // 2^62 still fits a signed 64-bit size, so the refusal is not a matter of the number's type.
  CHECK(SetEndOfFile(file, uint64_t{1} << 62) == SystemError::kFileTooLarge);
  CHECK(GetFileSize(file, &size) == 0);
  CHECK(size == 1 << 20);
  CHECK(SetEndOfFile(file, 100) == 0);
  CHECK(std::filesystem::file_size(folder.Host("box")) == 100);

  // Linux opens this device like a file but fails each write for lack of space, so no disk has to
  // be filled.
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
  // Half a second before 1970. The host wants nanoseconds that aren't negative, so this has to
  // become -1 second plus 500,000,000 ns.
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
    // The read below ends only when no copy of the writing end is left, the child's own included.
    close(over[1]);
    const int number = file.Descriptor();
    // The number must be free in the child. Its own pipe then takes that number, and the write
    // after CloseHandle shows that the pipe was not closed in place of the file.
    bool is_right = fcntl(number, F_GETFD) == -1 && dup2(ready[1], number) == number;
    CloseHandle(&file);
    is_right = is_right && write(number, "r", 1) == 1;
    char byte;
    static_cast<void>(!read(over[0], &byte, 1));  // it lives on
    // Leaves without running destructors, which would remove the folder that the parent still
    // uses.
    _exit(is_right ? 0 : 1);
  }
  char byte;
  CHECK(read(ready[0], &byte, 1) == 1);
  CHECK(CloseHandle(&file) == 0);
  // The child is still alive here, so opening without sharing shows that it inherited neither the
  // file nor a lock on it.
  CHECK(CreateFile(folder.Wide("a").c_str(), alone, &file) == 0);
  close(over[1]);
  int status = 0;
  waitpid(child, &status, 0);
  CHECK(status == 0);
  for (int end : {ready[0], ready[1], over[0]}) close(end);
}
