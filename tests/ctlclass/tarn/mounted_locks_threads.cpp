// Programs that lock files while others replace or delete them.
#include <sys/file.h>

#include <array>
#include <atomic>

#include "at_folder.h"

namespace {

// Work on several threads at once, each told which it is.
void AtOnce(int threads, const std::function<void(int)>& work) {
  // Joins them all before it returns, so the work may refer to the caller's variables.
  std::vector<std::thread> all;
  for (int i = 0; i < threads; ++i) all.emplace_back(work, i);
  for (std::thread& thread : all) thread.join();
}

}  // namespace

TEST_CASE("who locks a file that is replaced all the time is alone with it") {
  AtFolder volume;
  if (!volume.Mount()) return;
  volume.on_event = [](int32_t event_id, Event&) {  // a slow application, or hardly anybody is overtaken
    if (event_id == TARN_Event_RenameOrMoveFile || event_id == TARN_Event_OpenFile) usleep(300);
    return false;
  };
  constexpr int kReplacing = 2, kLocking = 4, kMostVersions = 100'000, kLocks = 300;
  const std::string file = volume / "file";
  // locking counts the threads that still have locks to take. The replacing ones go on until it is
  // 0, so no lock is taken in peace.
  std::atomic<int> versions{0}, locking{kLocking}, not_alone{0}, failed{0};
  // One flag for each version of the file, found by the number in its text. Static, as so many
  // would take much of a stack.
  static std::array<std::atomic<bool>, kMostVersions> is_locked;
  auto replace = [&](const std::string& next) {
    // Written and closed under another name before the rename, so nobody can open the file while
    // it is empty. The remainder keeps the number within the flags.
    std::ofstream(next) << versions++ % kMostVersions;
    if (rename(next.c_str(), file.c_str()) != 0) ++failed;
  };
  auto lock = [&] {
    const int opened = open(file.c_str(), O_RDWR | O_CLOEXEC);
    char text[16] = "";
    // The text is read after the lock is held and tells which version it is for. At most 15 of 16
    // bytes are filled, so a null remains at the end.
    if (flock(opened, LOCK_EX) != 0 || pread(opened, text, sizeof text - 1, 0) <= 0) ++failed;
    std::atomic<bool>& is_mine = is_locked[static_cast<size_t>(std::atoi(text))];
    // True before means that another thread holds a lock on this same version. Locks on different
    // versions don't count against each other.
    if (is_mine.exchange(true)) ++not_alone;
    usleep(200);
    // Before the close, which gives up the lock; the other way round, the next one could find the
    // flag still set.
    is_mine = false;
    close(opened);
  };
  // The file has to exist before the first thread tries to open it.
  replace(volume / "first");
  // Threads 0 and 1 replace, 2 to 5 lock.
  AtOnce(kReplacing + kLocking, [&](int i) {
    if (i < kReplacing)
      while (locking > 0) replace(volume / std::to_string(i).c_str());
    else
      for (int done = 0; done < kLocks; ++done) lock();
    if (i >= kReplacing) --locking;
  });
  CHECK(failed.load() == 0);
  CHECK(not_alone.load() == 0);
}

TEST_CASE("who takes a lock file that others delete finds one, also where the volume is in two folders") {
  AtFolder volume;
  if (!volume.Mount() || !volume.MountAgain(volume.folder.Host("other"))) return;
  constexpr int kPrograms = 4, kLocks = 200;
  const std::string file = volume / "lock";
  std::atomic<int> failed{0};
  AtOnce(kPrograms, [&](int) {
    for (int i = 0; i < kLocks; ++i) {
      // Without O_EXCL it doesn't matter whether the file exists, so one that vanishes halfway is
      // no excuse for an error. The unlink may well fail, when another was faster, and isn't
      // checked.
      if (TryOpen(file, O_RDWR | O_CREAT, 0600) != 0) ++failed;
      unlink(file.c_str());
    }
  });
  CHECK(failed.load() == 0);
}

TEST_CASE("of two who take a name away through two folders one hears that he did") {
  AtFolder volume;
  const std::string other = volume.folder.Host("other");
  if (!volume.Mount() || !volume.MountAgain(other)) return;
  volume.on_event = [](int32_t event_id, Event&) {  // a slow application, or they hardly ever meet
    if (event_id == TARN_Event_OpenFile || event_id == TARN_Event_GetFileInfo) usleep(200);
    return false;
  };
  constexpr int kRounds = 400;
  int not_one = 0;
  for (int i = 0; i < kRounds; ++i) {
    std::atomic<int> done{0};
    TryOpen(volume / "file", O_CREAT | O_WRONLY, 0600);
    AtOnce(2, [&](int program) {
      const std::string& at = program == 0 ? volume.at : other;
      const std::string file = at + "/file", moved = at + "/" + std::to_string(program);
      // Of four rounds, both delete in the first; in the second program 0 deletes and program 1
      // renames; in the other two both rename.
      const bool deletes = i % 4 < 2 && (program == 0 || i % 4 == 0);
      // Adds 1 for a success. With one file to take away, the sum must be 1: 2 would mean that
      // both were told they had it.
      done += (deletes ? unlink(file.c_str()) : rename(file.c_str(), moved.c_str())) == 0;
    });
    not_one += done != 1;
    // Whichever renamed the file has left it under its number. It is removed so that each round
    // starts alike, and the name that isn't there is ignored.
    for (const char* moved : {"0", "1"}) unlink((volume / moved).c_str());
  }
  CHECK(not_one == 0);
}
