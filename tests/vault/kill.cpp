// Kills a process in the middle of its commits to a container on the disk, again and again: one that changes pages, and
// one whose eight threads make files in one folder.

#include <doctest/doctest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "vault/file_box.h"
#include "vault/page_forest.h"
#include "vault/paths/files.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

constexpr uint32_t kPages = 6;

// Commits higher and higher numbers, each page in turn, and tells each one that counts. Never returns.
[[noreturn]] void CommitForEver(const std::u16string& name, uint32_t value, int report) {
  HandleOwner handle;
  if (VaultOpen({.name = name}, {}, &handle) != 0) _exit(1);
  PageForest forest(*handle);
  for (;; ++value) {
    if (forest.Write(0, value % kPages, 1, value) != 0) _exit(2);
    if (write(report, &value, sizeof value) != sizeof value) _exit(3);
  }
}

constexpr uint32_t kThreads = 8;

struct MadeFile {
  uint32_t thread;
  uint32_t number;
};

std::u16string NameOf(const MadeFile& file) {
  const std::string number = std::to_string(file.number);
  return char16_t(u'a' + file.thread) + std::u16string(number.begin(), number.end());
}

Bytes BytesOf(const MadeFile& file) {
  return Bytes(1 + file.number * 977 % 9000, static_cast<uint8_t>(file.thread + file.number));
}

// Each thread makes files with higher and higher numbers, and deletes some of them. Never returns.
[[noreturn]] void MakeFilesForEver(const std::u16string& name, const uint32_t (&first)[kThreads],
                                   int report) {
  HandleOwner handle;
  if (VaultOpen({.name = name}, {}, &handle) != 0) _exit(1);
  auto work = [&](MadeFile file) {
    for (;; ++file.number) {
      const Bytes bytes = BytesOf(file);
      StreamOwner stream;
      size_t count = 0;
      if (VaultOpenFileByPath(*handle, NameOf(file), {.made_at_flush = true}, &stream) != 0) _exit(2);
      if (VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) != 0) _exit(3);
      if (VaultStreamClose(std::move(stream)) != 0) _exit(4);
      if (write(report, &file, sizeof file) != sizeof file) _exit(5);
      if (file.number % 4 == 3 && VaultDeleteFile(*handle, NameOf({file.thread, file.number - 3})) != 0)
        _exit(6);
    }
  };
  std::vector<std::thread> threads;
  for (uint32_t thread = 0; thread < kThreads; ++thread)
    threads.emplace_back(work, MadeFile{thread, first[thread]});
  for (std::thread& thread : threads) thread.join();
  _exit(7);
}

// Whether the file is there, whole.
bool IsWhole(VaultHandle& handle, const MadeFile& file) {
  StreamOwner stream;
  Bytes bytes;
  return VaultOpenFileEx(handle, NameOf(file), {}, {}, &stream) == 0 && ReadAll(*stream, &bytes) == 0 &&
         bytes == BytesOf(file);
}

}  // namespace

TEST_CASE("a killed process leaves every commit that it was told of") {
  platform::TempFolder folder;
  const std::u16string name = folder.Wide("box");
  HandleOwner handle;
  REQUIRE(VaultCreate({.name = name, .page_size = 4096}, {}, &handle) == 0);
  REQUIRE(PageForest(*handle).AddGroup() == 0);
  REQUIRE(PageForest(*handle).Add(0, 0, kPages) == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);

  uint32_t last = 0;
  for (int round = 0; round < 6; ++round) {
    CAPTURE(round);
    int pipe_ends[2];
    REQUIRE(pipe(pipe_ends) == 0);
    const pid_t child = fork();
    if (child == 0) CommitForEver(name, last + 1, pipe_ends[1]);
    close(pipe_ends[1]);
    for (int commits = 0; commits < 3 + 5 * round; ++commits)
      REQUIRE(read(pipe_ends[0], &last, sizeof last) == sizeof last);
    CHECK(VaultOpen({.name = name}, {}, &handle) == platform::SystemError::kLockViolation);
    REQUIRE(kill(child, SIGKILL) == 0);
    REQUIRE(waitpid(child, nullptr, 0) == child);
    while (read(pipe_ends[0], &last, sizeof last) == sizeof last) continue;
    close(pipe_ends[0]);

    REQUIRE(VaultOpen({.name = name}, {}, &handle) == 0);
    Forest found;
    std::string fault;
    REQUIRE(PageForest(*handle).Read(&found, &fault) == 0);
    REQUIRE(PageForest(*handle).CheckBitmap(&fault) == 0);
    CHECK(fault == "");
    const uint32_t highest = *std::max_element(found.at(0).begin(), found.at(0).end());
    CHECK((highest == last || highest == last + 1));
    for (uint32_t value = highest; value + kPages > highest && value > 0; --value)
      CHECK(found[0][value % kPages] == value);
    last = highest;
    handle.reset();
  }
}

TEST_CASE("a killed process leaves every file that one of its threads was told of") {
  platform::TempFolder folder;
  const std::u16string name = folder.Wide("box");
  HandleOwner handle;
  REQUIRE(VaultCreate({.name = name, .page_size = 4096}, {}, &handle) == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  uint32_t next[kThreads] = {};
  for (int round = 0; round < 6; ++round) {
    CAPTURE(round);
    int pipe_ends[2];
    REQUIRE(pipe(pipe_ends) == 0);
    const pid_t child = fork();
    if (child == 0) MakeFilesForEver(name, next, pipe_ends[1]);
    close(pipe_ends[1]);
    std::vector<MadeFile> made(1);
    for (int files = 0; files < 20 + 30 * round; ++files) {
      REQUIRE(read(pipe_ends[0], &made.back(), sizeof(MadeFile)) == sizeof(MadeFile));
      made.emplace_back();
    }
    REQUIRE(kill(child, SIGKILL) == 0);
    REQUIRE(waitpid(child, nullptr, 0) == child);
    while (read(pipe_ends[0], &made.back(), sizeof(MadeFile)) == sizeof(MadeFile)) made.emplace_back();
    made.pop_back();
    close(pipe_ends[0]);

    REQUIRE(VaultOpen({.name = name}, {}, &handle) == 0);
    CHECK(FindPageFault(*handle) == "");
    for (const MadeFile& file : made) next[file.thread] = std::max(next[file.thread], file.number + 1);
    for (const MadeFile& file : made) {
      CAPTURE(file.thread);
      CAPTURE(file.number);
      const bool may_be_deleted = file.number % 4 == 0 && file.number + 3 < next[file.thread];
      if (!may_be_deleted) CHECK(IsWhole(*handle, file));
    }
    // The one after that was being made: whole or not there.
    for (uint32_t thread = 0; thread < kThreads; ++thread) {
      bool exists = false;
      const MadeFile file{thread, next[thread]};
      REQUIRE(VaultFileExists(*handle, NameOf(file), false, 0, &exists) == 0);
      if (exists) CHECK(IsWhole(*handle, file));
      next[thread] += exists;
    }
    handle.reset();
  }
}

}  // namespace tarn::vault::test
