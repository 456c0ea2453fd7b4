// A drive on a remote whose files belong to several people.
#include <doctest/doctest.h>
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>

#include "platform/files/temp_folder.h"
#include "remote_drive/remote.h"
#include "shared/whole_files.h"

static std::string TextsIn(const tarn::platform::TempFolder& folder) {
  std::string all;
  for (const auto& entry : std::filesystem::directory_iterator(folder.Host())) {
    std::ifstream file(entry.path());
    all.append(std::istreambuf_iterator<char>(file), {});
  }
  return all;
}

TEST_CASE("a colleague's file shows as what may be done with it") {
  if (geteuid() != 0) return;  // who can be several people
  constexpr uid_t kBob = 1000;
  struct {
    mode_t there, shown;
  } constexpr kCases[] = {{0666, 0666}, {0644, 0444}, {0600, 0}};
  for (const auto& [there, shown] : kCases) {
    const tarn::platform::TempFolder place, folder;
    const std::string file = folder.Host("plan");
    std::ofstream(file) << "hers";
    REQUIRE(chmod(file.c_str(), there) == 0);
    std::filesystem::create_directory(place.Host("names"));
    for (const std::string& all : {place.Host(), place.Host("names"), folder.Host()})
      REQUIRE(chmod(all.c_str(), 0777) == 0);
    const pid_t bob = fork();
    if (bob == 0) {
      if (setgroups(0, nullptr) != 0 || setgid(kBob) != 0 || setuid(kBob) != 0) _exit(2);
      Remote remote(folder.Host().c_str(), place.Host(), true, 0);
      remote.Find();
      struct stat status;
      _exit(remote.GetStatus("/plan", &status) == 0 && (status.st_mode & ALLPERMS) == shown ? 0 : 1);
    }
    int result = -1;
    REQUIRE(waitpid(bob, &result, 0) == bob);
    CHECK(result == 0);
  }
}

TEST_CASE("who changes a colleague's program for a group has no program that runs as that group") {
  if (geteuid() != 0) return;
  constexpr uid_t kBob = 1000;
  constexpr gid_t kGroup = 2001;
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("program");
  std::ofstream(file) << "hers";
  REQUIRE(chown(file.c_str(), 0, kGroup) == 0);
  REQUIRE(chmod(file.c_str(), 02777) == 0);
  REQUIRE(chmod(folder.Host().c_str(), 0777) == 0);
  const pid_t bob = fork();
  if (bob == 0) {
    if (setgroups(1, &kGroup) != 0 || setgid(kBob) != 0 || setuid(kBob) != 0) _exit(2);
    const Beneath files(folder.Host().c_str());
    WholeFiles sent(files);
    struct stat seen;
    if (files.GetStatus("/program", &seen) != 0) _exit(3);
    KnownVersions known{VersionOf(seen), VersionOf(seen)};
    const bool is_sent = sent.Send("/program", 0, "bob's", 5) == 0 &&
                         sent.Complete("/program", seen, &known, true) == 0 &&
                         sent.Replace("/program", known) == 0;
    _exit(is_sent && files.GetStatus("/program", &seen) == 0 && seen.st_gid == kGroup ? 0 : 1);
  }
  int result = -1;
  REQUIRE(waitpid(bob, &result, 0) == bob);
  CHECK(result == 0);
  CHECK(std::filesystem::status(file).permissions() == std::filesystem::perms(0777));
}

TEST_CASE("what a colleague saves while the old file is being deleted stays") {
  const tarn::platform::TempFolder folder;
  const std::string file = folder.Host("plan");
  const Beneath files(folder.Host().c_str());
  struct stat seen;
  std::ofstream(file) << "old";
  REQUIRE(files.GetStatus("/plan", &seen) == 0);
  std::ofstream(folder.Host("next")) << "theirs";
  std::filesystem::rename(folder.Host("next"), file);
  CHECK(RemoveSeen(files.Find("/plan"), seen) == EAGAIN);
  REQUIRE(files.GetStatus("/plan", &seen) == 0);
  CHECK(seen.st_size == 6);
  CHECK(RemoveSeen(files.Find("/plan"), seen) == 0);
  CHECK(files.List("/").empty());
}

TEST_CASE("what a colleague saves just when the drive makes the copy a file of its own stays whole") {
  constexpr int kRoundTrip = 20;  // milliseconds: he is between the drive's first question and the second one
  const tarn::platform::TempFolder place, folder;
  const std::string copy = folder.Host("plan"), next = folder.Host("next");
  Remote remote(folder.Host().c_str(), place.Host(), true, kRoundTrip);
  remote.Find();
  for (int i = 0; i < 5; ++i) {
    std::ofstream(copy) << "old";
    const std::string theirs = "theirs " + std::to_string(i);
    std::ofstream(next) << theirs;
    std::thread saving([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(kRoundTrip * 3 / 2));
      std::filesystem::rename(next, copy);
    });
    (void)remote.MakeOwn("/plan");
    saving.join();
    // On a busy machine he may come later, and have it beside.
    CHECK(TextsIn(folder).find(theirs) != std::string::npos);
  }
}

TEST_CASE("what a colleague writes to a document that he keeps open stays when another one takes its place") {
  const tarn::platform::TempFolder folder;
  std::ofstream log(folder.Host("log"));
  log << "old\n" << std::flush;
  const Beneath files(folder.Host().c_str());
  WholeFiles sent(files);
  struct stat seen;
  REQUIRE(files.GetStatus("/log", &seen) == 0);
  KnownVersions known{VersionOf(seen), VersionOf(seen)};
  REQUIRE(sent.Send("/log", 0, "ours\n", 5) == 0);
  REQUIRE(sent.Complete("/log", seen, &known) == 0);
  CHECK(sent.Replace("/log", known) == 0);
  log << "theirs\n" << std::flush;
  const std::string all = TextsIn(folder);
  for (const char* text : {"ours\n", "old\ntheirs\n"}) CHECK(all.find(text) != std::string::npos);
}
