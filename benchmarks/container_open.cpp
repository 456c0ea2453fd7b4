// How long a container of 10 GiB takes to open: after a clean close, and after its process was killed between commits.
// Everything is read from the disk again.
//
//   bench_container_open [folder on the disk to measure]

#include <signal.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>

#include "container_store.h"
#include "vault/handle/compaction.h"

namespace {

constexpr uint64_t kSize = uint64_t{10} << 30;
constexpr int kFiles = 1000;
constexpr int kRounds = 5;

double MillisecondsToOpen(const std::filesystem::path& path) {
  // Done before the clock starts, so that only the opening is timed.
  CoolFile(path);
  tarn::vault::HandleOwner handle;
  const auto start = std::chrono::steady_clock::now();
  Check("open", VaultOpen({.name = path.u16string()}, {}, &handle));
  // Taken before the handle is closed, so that closing does not count. The close leaves the
  // container in order for whatever opens it next.
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  Check("close", VaultCloseAndFree(std::move(handle)));
  return time.count();
}

// Has a process of its own open the container, make folders there, and die.
void Kill(const std::filesystem::path& path) {
  // The child reports through this pipe that its folders have been made; until then the parent
  // waits in read.
  int ready[2];
  Check("pipe", pipe(ready));
  const pid_t child = fork();
  // The child stays in this branch until it is killed, as the loop has no end.
  if (child == 0) {
    tarn::vault::HandleOwner handle;
    Check("open", VaultOpen({.name = path.u16string()}, {}, &handle));
    for (int i = 0;; ++i) {
      // The process number keeps the names apart from those that the children of other rounds have
      // made in the same container.
      const std::string name = std::to_string(getpid()) + "-" + std::to_string(i);
      Check("folder", VaultCreateDirectory(*handle, std::u16string(name.begin(), name.end()), {}));
      // Reports once, after 21 folders, and then goes on making more, so the kill meets a process
      // at work. The comparison gives 0 for success, as the other calls passed to Check do.
      if (i == 20) Check("report", write(ready[1], "", 1) != 1);
    }
  }
  char byte = 0;
  Check("wait", read(ready[0], &byte, 1) != 1);
  // SIGKILL cannot be caught, so no destructor runs and the container is not closed.
  Check("kill", kill(child, SIGKILL));
  // Waits until the process is really gone, and with it its hold on the file, before the container
  // is opened again.
  Check("end", waitpid(child, nullptr, 0) != child);
  close(ready[0]);
  close(ready[1]);
}

void Measure(const std::filesystem::path& folder, uint32_t page_size) {
  std::filesystem::create_directories(folder);
  {
    // The block ends the store and so closes the container, which is then opened again below by
    // its path.
    ContainerStore store(folder, page_size, 0);
    for (int file = 0; file < kFiles; ++file) store.Add(0, file, Bytes(4096, 1));
  }
  // Must be the name that ContainerStore gives its file.
  const std::filesystem::path path = folder / "box";
  {
    tarn::vault::HandleOwner handle;
    Check("open", VaultOpen({.name = path.u16string()}, {}, &handle));
    Check("size", VaultSetSize(*handle, kSize, {}));
    Check("close", VaultCloseAndFree(std::move(handle)));
  }
  std::vector<double> closed, killed;
  // The order makes the two cases: the first opening finds a cleanly closed container, the second
  // one that Kill left behind. The second also closes it cleanly, which prepares the next round.
  for (int round = 0; round < kRounds; ++round) {
    closed.push_back(MillisecondsToOpen(path));
    Kill(path);
    killed.push_back(MillisecondsToOpen(path));
  }
  std::sort(closed.begin(), closed.end());
  std::sort(killed.begin(), killed.end());
  // After sorting, index 5 / 2 = 2 is the middle time and the last one the worst.
  std::printf("%9u %12.1f %12.1f %12.1f %12.1f\n", page_size, closed[kRounds / 2], closed.back(),
              killed[kRounds / 2], killed.back());
  std::fflush(stdout);
  std::filesystem::remove_all(folder);
}

}  // namespace

int main(int argc, char** argv) {
  const std::filesystem::path folder = std::filesystem::path(argc > 1 ? argv[1] : ".") / "container_open.tmp";
  std::filesystem::remove_all(folder);
  std::printf("%9s %12s %12s %12s %12s\n", "page size", "closed, ms", "worst", "killed, ms", "worst");
  for (uint32_t page_size : {512u, 4096u, 65536u}) Measure(folder, page_size);
}
