// Kills a process in the middle of its commits to a container on the disk, again and again.

#include <doctest/doctest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "vault/page_forest.h"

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

}  // namespace tarn::vault::test
