// Folders that are renamed while programs work in them.
#include <atomic>
#include <thread>

#include "at_folder.h"

namespace fs = std::filesystem;

namespace {

// What a program does in a folder that it has open, whatever that is called: 0, or the first error.
int WorkIn(int folder, const std::string& name) {
  const std::string moved = name + "2", linked = name + "3";
  int error = 0;
  // Keeps the first error only, as later steps may fail just because of it. They are still tried.
  // errno is copied before anything else can change it.
  auto check = [&](const char* step, bool is_done) {
    if (is_done || error != 0) return;
    error = errno;
    FAIL_CHECK(std::string(step), std::string(std::strerror(error)));
  };
  // O_EXCL demands that the name is free, so a round also finds out whether the one before has
  // cleaned up.
  const int file = openat(folder, name.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0644);
  char read[8] = {};
  struct stat status = {};
  check("create", file >= 0);
  check("write", write(file, "text", 4) == 4);
  check("rename", renameat(folder, name.c_str(), folder, moved.c_str()) == 0);
  check("link", linkat(folder, moved.c_str(), folder, linked.c_str(), 0) == 0);
  check("look", fstatat(folder, linked.c_str(), &status, 0) == 0);
  check("delete", unlinkat(folder, moved.c_str(), 0) == 0);
  // The name by which it was made is gone and so is the next, but the handle must still lead to
  // the 4 bytes.
  check("read", pread(file, read, sizeof read, 0) == 4);
  check("delete the link", unlinkat(folder, linked.c_str(), 0) == 0);
  // The file's first name, free since the rename, now serves for a folder.
  check("make a folder", mkdirat(folder, name.c_str(), 0755) == 0);
  check("delete it", unlinkat(folder, name.c_str(), AT_REMOVEDIR) == 0);
  close(file);
  return error;
}

}  // namespace

TEST_CASE("programs don't notice that their folder is renamed") {
  AtFolder volume;
  if (!volume.Mount({TARN_Property_UseHardLinks})) return;
  fs::create_directories(volume / "top/here/inside");
  // Stands for the folder itself and not for its path, so the workers can go on using it wherever
  // it is moved.
  const int folder = open((volume / "top/here/inside").c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
  constexpr int kWorkers = 3, kRounds = 50;
  std::atomic<int> working{kWorkers}, failed{0};
  std::vector<std::thread> workers;
  // Each has names of its own, such as 0, 02 and 03, so they don't get into each other's way.
  for (int i = 0; i < kWorkers; ++i)
    workers.emplace_back([&, name = std::to_string(i)] {
      for (int round = 0; round < kRounds; ++round)
        if (int error = WorkIn(folder, name)) failed = error;
      --working;
    });
  int moves = 0;
  // Moves the folder's parent out, renames the one above it there and back, and puts the parent
  // back. Every round ends as it began, which is why the last check can use the first path.
  for (; working > 0; ++moves) {
    fs::rename(volume / "top/here", volume / "there");
    fs::rename(volume / "top", volume / "bottom");
    fs::rename(volume / "bottom", volume / "top");
    fs::rename(volume / "there", volume / "top/here");
  }
  for (std::thread& worker : workers) worker.join();
  close(folder);
  CHECK(moves > 0);
  CHECK(failed.load() == 0);
  CHECK(fs::is_empty(volume / "top/here/inside"));
}
