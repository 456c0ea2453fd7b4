// A drive keeps the programs of a database from it while it puts a colleague's version in place.
#include "remote_drive/database_lock.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "platform/files/temp_folder.h"

// As SQLite does it before it reads, but for this one descriptor.
static bool MayRead(int file) {
  // The zeros matter: locks by descriptor want l_pid to be 0, and an l_whence of 0 counts l_start
  // from the start of the file.
  struct flock lock = {};
  lock.l_type = F_RDLCK;
  lock.l_start = 0x40000002;
  lock.l_len = 510;
  // Such a lock belongs to the open file, not to the process, so it also meets locks that this
  // process holds through another opening. It fails at once instead of waiting.
  const bool may_read = fcntl(file, F_OFD_SETLK, &lock) == 0;
  lock.l_type = F_UNLCK;
  fcntl(file, F_OFD_SETLK, &lock);
  return may_read;
}

TEST_CASE("no program reads a database while it is locked, which waits for those that do") {
  for (const bool is_read : {false, true}) {
    CAPTURE(is_read);
    const tarn::platform::TempFolder folder;
    const std::string path = folder.Host("books");
    std::ofstream(path) << "books";
    int ready[2];
    REQUIRE(pipe(ready) == 0);
    const pid_t program = fork();
    if (program == 0) {
      const int file = open(path.c_str(), O_RDWR);
      struct flock lock = {};
      lock.l_type = F_RDLCK;
      lock.l_start = 0x40000002;
      lock.l_len = 510;
      // A lock by F_SETLK belongs to the process, as another program's would, and lasts until this
      // one is killed.
      if (is_read && fcntl(file, F_SETLK, &lock) != 0) _exit(1);
      if (write(ready[1], "", 1) == 1) pause();
      _exit(0);
    }
    char begun;
    REQUIRE(read(ready[0], &begun, 1) == 1);
    const Descriptor other(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    {
      const DatabaseLock lock(UseOf(folder.Host(), path));
      // With a reader the lock is refused and reading goes on; without one it is held and reading
      // fails.
      CHECK(lock.IsRefused() == is_read);
      CHECK(MayRead(other.Get()) == is_read);
    }
    CHECK(MayRead(other.Get()));
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    for (const int end : ready) close(end);
  }
}
