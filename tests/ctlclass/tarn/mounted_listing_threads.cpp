// Folders that programs list while others work in them.
#include <spawn.h>
#include <sys/wait.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <thread>

#include "at_folder.h"

using namespace tarn;
namespace fs = std::filesystem;

TEST_CASE("files that are looked at while their folder is listed are as programs have just left them") {
  constexpr int kFiles = 1000;  // the kernel reads them in several pieces
  platform::TempFolder temporary;
  Mounted mounted;
  const fs::path folder = temporary.Host("at");
  fs::create_directory(folder);
  if (int error = mounted.volume.Mount(Mounted::kProduct, folder.c_str())) {
    MESSAGE("no mount here: " << error);
    return;
  }
  // What each numbered file should have now; a deleted one is taken out. At first a file's text is
  // its own name, so 42 has 2 bytes.
  std::map<fs::path, uintmax_t> sizes;
  for (int i = 0; i < kFiles; ++i) {
    const fs::path path = folder / std::to_string(i);
    std::ofstream(path) << i;
    sizes[path] = path.filename().native().size();
  }

  std::atomic<bool> is_over{false};
  std::vector<std::thread> others;
  // Each writes a file of its own and moves it over the same third name, so the folder changes all
  // through the listing. These names begin with letters, by which the loop below passes over them.
  for (std::string name : {"a", "b"})
    others.emplace_back([&, own = folder / name] {
      for (int i = 0; !is_over; ++i) {
        std::ofstream(own) << i;
        fs::rename(own, folder / "replaced");
      }
    });
  int listed = 0;
  for (const auto& entry : fs::directory_iterator(folder)) {
    std::error_code error;
    // Takes an error instead of throwing, since a listing may still name what has been deleted
    // meanwhile.
    const uintmax_t size = fs::file_size(entry.path(), error);
    if (!std::isdigit(entry.path().filename().native().front())) continue;
    if (sizes.count(entry.path()) != 0)
      CHECK(size == sizes[entry.path()]);
    else
      CHECK(error.value() == ENOENT);
    // As 7 and 1000 have no common divisor, every file has its turn once: 1 leads to 7, 2 to 14,
    // and 143 to 1001 % 1000 = 1. Some lie ahead of the listing and some behind it. Even turns
    // delete, odd ones change the size.
    const fs::path other = folder / std::to_string(++listed * 7 % kFiles);
    if (listed % 2 == 0) {
      fs::remove(other);
      sizes.erase(other);
    } else if (sizes.count(other) != 0) {
      fs::resize_file(other, sizes[other] = listed);
    }
  }
  // 500 files were deleted on the way, yet each number has to be listed once, neither left out nor
  // repeated.
  CHECK(listed == kFiles);

  // Twenty folders of five files, with 0 to 99 bytes, 4950 in all. The two threads are still at
  // work while these are counted.
  uintmax_t made = 0, found = 0;
  for (int i = 0; i < 100; ++i) {
    const fs::path inner = folder / "tree" / std::to_string(i / 5);
    fs::create_directories(inner);
    std::ofstream(inner / std::to_string(i)) << std::string(i, 'x');
    made += i;
  }
  for (const auto& entry : fs::recursive_directory_iterator(folder / "tree"))
    if (fs::status(entry.path()).type() == fs::file_type::regular) found += fs::file_size(entry.path());
  CHECK(found == made);
  is_over = true;
  for (std::thread& other : others) other.join();
}

TEST_CASE("a listing without an end has one with its program, or with the volume") {
  for (const char* name : {"name", "."}) {
    CAPTURE(name);
    AtFolder volume;
    std::atomic<int> asked{0};
    // Says each time that there is one more entry, so the listing never ends by itself.
    volume.on_event = [&](int32_t event_id, Event& event) {
      if (event_id != TARN_Event_EnumerateDirectory) return false;
      ++asked;
      event.Set(TARN_EnumerateDirectory_FileFound, 1);
      event.SetText(TARN_EnumerateDirectory_FileName, name);
      return true;
    };
    if (!volume.Mount()) return;

    // The kernel tells the driver of a program's first signal alone.
    std::string script = "trap : USR1; echo " + volume.at + "/*";
    char shell[] = "sh", option[] = "-c";
    char* arguments[] = {shell, option, script.data(), nullptr};
    pid_t program = 0;
    REQUIRE(posix_spawn(&program, "/bin/sh", nullptr, nullptr, arguments, environ) == 0);
    CHECK(IsSoon([&] { return asked > 0; }));
    // The shell traps this one and goes on listing. It thereby uses up the signal of which the
    // driver hears, and the SIGKILL after it has to end the program without that.
    kill(program, SIGUSR1);
    usleep(50'000);
    kill(program, SIGKILL);
    // Would wait for ever if the listing kept the killed program from ending.
    CHECK(waitpid(program, nullptr, 0) == program);

    // Counted anew, so that the wait below is for the second listing.
    asked = 0;
    std::thread other([&] {
      std::error_code error;
      for (fs::directory_iterator entry(volume.at, error), end; !error && entry != end;)
        entry.increment(error);
      // Reaching a regular end would be wrong here: the listing stops because the volume goes, and
      // has to say so.
      CHECK(error);
    });
    CHECK(IsSoon([&] { return asked > 0; }));
    volume.volume.Destroy();
    other.join();
  }
}
