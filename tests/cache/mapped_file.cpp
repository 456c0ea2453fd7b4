// A program changes a file of a drive on a remote through a mapping, while others change it there.
#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <tarnconnect.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <thread>

#include "platform/files/temp_folder.h"
#include "remote_drive/drive.h"
#include "remote_drive/programs.h"

namespace {

namespace fs = std::filesystem;

// The number is the address of the drive given to TarnConnect_FUSE_Create, so the drive must
// outlive the volume. The test destroys the volume first.
int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
  reinterpret_cast<RemoteDrive*>(static_cast<intptr_t>(user_data))
      ->OnVolumeEvent(event_id, Event(count, values, lengths));
  return 0;
}

// Passes a single text parameter. The arrays have one slot more than the count, and it stays zero.
// The text only has to live until the call returns.
int Call(void* volume, int32_t method, const char* text) {
  int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
  int32_t lengths[2] = {};
  return TarnConnect_FUSE_Do(volume, method, 1, values, lengths, nullptr);
}

std::string ReadAll(const fs::path& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

TEST_CASE("what was changed through a mapping is neither lost nor gets into the remote's newer version") {
  constexpr size_t kPage = 4096;
  size_t size = 2 * kPage;
  bool is_whole = true, ends_at_once = false;
  // Doctest runs the whole body anew for each innermost subcase, so there are three runs: a small
  // document, a large one, and a large one whose drive ends early.
  SUBCASE("of a document that is here as a whole") {}
  SUBCASE("of a large one, whose rest nobody has any more") {
    size = 16 << 20;
    is_whole = false;
    SUBCASE("") {}
    SUBCASE("and the drive ends at once") {
      ends_at_once = true;
    }
  }
  const tarn::platform::TempFolder folder, place, at;
  // The first page is what the program writes, the rest is what was there before. Three different
  // letters make it plain which version a byte came from.
  const std::string old(size, 'o'), theirs(size, 't'),
      ours = std::string(kPage, 'm') + std::string(size - kPage, 'o');
  std::ofstream(folder.Host("letter")) << old;
  fs::create_directory(place.Host("names"));
  Remote remote(folder.Host().c_str(), place.Host(), false, 0);
  RemoteDrive drive(remote, place.Host(), fs::canonical(at.Host()));
  REQUIRE(drive.Open() == "");
  void* volume = TarnConnect_FUSE_Create(&OnEvent, reinterpret_cast<intptr_t>(&drive), nullptr, 0);
  drive.SetVolume(volume);
  REQUIRE(Call(volume, FUSE_Method_Initialize, "{3C0E8B7A-5D12-4F6E-A9B4-1F7C62D8E054}") == 0);
  for (const char* setting : RemoteDrive::kSettings) REQUIRE(Call(volume, FUSE_Method_Config, setting) == 0);
  std::set<std::string> there;
  // Without access to the FUSE device, or when mounting fails, the test only says so and still
  // checks that the drive closes without an error.
  const bool is_mounted =
      access("/dev/fuse", R_OK | W_OK) == 0 && Call(volume, FUSE_Method_Mount, at.Host().c_str()) == 0;
  if (is_mounted) {
    // Another process: the one that serves the volume can't wait for that with its memory locked.
    const std::string letter = at.Host("letter");
    const pid_t program = fork();
    if (program == 0) {
      const int file = open(letter.c_str(), O_RDWR | O_CLOEXEC);
      void* const mapped = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
      // The child leaves through _exit, so that it runs none of the exit handlers and destructors
      // it has inherited from the test program.
      if (mapped == MAP_FAILED) _exit(1);
      // The mapping keeps the file in use without the descriptor. From here on no open descriptor
      // of the child tells that it can still change bytes.
      close(file);
      std::fill_n(static_cast<char*>(mapped), kPage, 'm');
      // The drive compares both sides after five seconds. Should that be too short, the change arrives before, and is kept in any case.
      sleep(8);
      _exit(munmap(mapped, size));
    }
    // Gives the child time to change its page first, so that the remote's version arrives while
    // that change exists only in the mapping.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    // Written beside the file and then renamed over it, so the name leads to the old version or
    // the complete new one, but not to half of it.
    std::ofstream(folder.Host("new")) << theirs;
    fs::rename(folder.Host("new"), folder.Host("letter"));
    int status = 1;
    CHECK(waitpid(program, &status, 0) == program);
    CHECK(status == 0);
    if (ends_at_once) std::this_thread::sleep_for(std::chrono::seconds(1));  // until the file is closed
    // Looks once a second for up to a minute until two different contents are there. The set is
    // cleared each time, so it tells the present state and not a sum of earlier ones.
    for (int i = 0; i < 60 && there.size() < 2 && !ends_at_once; ++i) {
      std::this_thread::sleep_for(std::chrono::seconds(1));
      drive.KeepInTouch();
      there.clear();
      for (const auto& entry : fs::directory_iterator(folder.Host())) {
        if (!entry.path().filename().string().starts_with("letter")) continue;
        std::string text = ReadAll(entry.path());
        // Bytes that could not be had read as zero. Taking them for the old letter makes the
        // result comparable with ours; theirs has no zeros and stays as it is.
        if (!is_whole) std::ranges::replace(text, '\0', 'o');  // what is missing
        there.insert(text);
      }
    }
    if (!ends_at_once) CHECK(there == std::set<std::string>{ours, theirs});
  } else {
    MESSAGE("no mount here");
  }
  // The drive lets go of the volume before that is destroyed, and is closed last.
  drive.LeaveVolume();
  TarnConnect_FUSE_Destroy(volume);
  CHECK(drive.Close() == "");
  // What follows concerns only the run in which the drive ended before it could bring the change
  // to the remote: the change must then still lie here as a copy.
  if (!is_mounted || !ends_at_once) return;
  const auto is_copy = [](const auto& entry) {
    return entry.path().filename().string().starts_with("letter (");
  };
  CHECK(std::ranges::any_of(fs::directory_iterator(place.Host("names")), is_copy));  // goes at the next start
}

TEST_CASE("a file counts as changed while nobody can tell who has mapped it") {
  const tarn::platform::TempFolder folder;
  std::ofstream(folder.Host("letter")) << "old";
  // With no time to find out, the answer is the cautious one. With the default time the same file,
  // which nobody has open, is found unused.
  CHECK(UseOf(folder.Host(), folder.Host("letter"), std::chrono::milliseconds(0)).access == Use::kChanges);
  CHECK(UseOf(folder.Host(), folder.Host("letter")).access == Use::kUnseen);
}
