// An open cache beside the plain way, on the same disk: files that are read from it, also when nothing of them is in memory,
// and files that are safe in it once they are closed. Then what a slow backend costs, and a cache that only stands there.
//
//   bench_cache [folder on the disk to measure] [reads | cold | writes | slow | rest]

#include "cache_demo/cache.h"

#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "plain_store.h"

namespace {

using Path = std::filesystem::path;
using Clock = std::chrono::steady_clock;

// Runs up to five jobs, each in an emptied folder, that set an open cache against plain system
// calls, against bare waiting or against nothing but the clock. The jobs work through OpenedCache,
// whose backend is Answer: it claims to have moved all the bytes it was asked for and can be made
// slow. The jobs turn times into rates and print them with their quotient and an aim, which is
// shown but not enforced. A failed call ends the program through Check.
constexpr int64_t kNoPrefetch = 0;
constexpr int32_t kMiB = 1 << 20;
// Answer and the plain side of SlowBackend wait equally long, so their quotient shows only what
// the cache saves.
constexpr auto kSlowAnswer = std::chrono::milliseconds(20);

void Check(const char* what, const Failure& failure) {
  if (failure.empty()) return;
  std::fprintf(stderr, "%s: %s\n", what, failure.c_str());
  std::exit(1);
}
void Check(const char* what, bool is_done) {
  if (!is_done) Check(what, SystemFailure(errno));
}

double Seconds(const std::function<void()>& work) {
  const auto start = Clock::now();
  work();
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// `work` gets the number of its thread.
double Seconds(int threads, const std::function<void(int)>& work) {
  return Seconds([&] {
    // The calling thread does share 0 itself, so 8 threads means seven new ones, and one thread
    // means none. Starting and joining them is part of the time.
    std::vector<std::thread> others;
    for (int i = 1; i < threads; ++i) others.emplace_back(work, i);
    work(0);
    for (std::thread& thread : others) thread.join();
  });
}

void PrintHead(const char* job, const char* unit) {
  std::printf("\n%-44s %10s %10s %7s %5s\n%-44s %10s %10s\n", job, "cache", "plain", "factor", "aim", "",
              unit, unit);
}
// Both numbers are rates, so a factor above 1 means that the cache is faster.
void PrintRow(const std::string& what, double ours, double plain, double aim) {
  std::printf("%-44s %10.1f %10.1f %7.2f %5.1f\n", what.c_str(), ours, plain, ours / plain, aim);
}

// Answers whatever is asked of it, in its own time.
int32_t Answer(int64_t is_slow, int32_t event, int32_t, int64_t* values, int32_t*) {
  // Other events succeed with their values left as they are.
  if (event != TarnCache_Event_ReadData && event != TarnCache_Event_WriteData) return 0;
  if (is_slow) std::this_thread::sleep_for(kSlowAnswer);
  // Reads and writes both use these two indices. The whole request is reported as done, while the
  // buffer isn't touched.
  values[TarnCache_ReadData_BytesRead] = values[TarnCache_ReadData_BytesToRead];
  return 0;
}

// Ties an open cache to a scope. The destructor closes it, so the end of a block decides when that
// happens and whether it falls into a measured time; a failure to open or close ends the program.
class OpenedCache : public Cache {
 public:
  explicit OpenedCache(const Path& folder, bool is_slow = false) : Cache(&Answer, is_slow) {
    Check("open", Open(folder, "box"));
  }
  ~OpenedCache() { Check("close", Close()); }

  void OpenFile(const std::string& name, int64_t size) {
    // The size and the prefetch amount go in as addresses of 64-bit numbers, so the zero has to be
    // a variable with a place in memory.
    Check("open a file",
          Do(TarnCache_Method_OpenFile, {Address(name), Address(&size), Address(&kNoPrefetch), 0}));
  }
  void CloseFile(const std::string& name) {
    Check("close a file", Do(TarnCache_Method_CloseFile, {Address(name)}));
  }
};

std::vector<char> Noise(int32_t count) {
  std::vector<char> bytes(static_cast<size_t>(count));
  for (int32_t i = 0; i < count; ++i) bytes[static_cast<size_t>(i)] = static_cast<char>(i * i >> 7);
  return bytes;
}

void Reads(const Path& folder) {
  constexpr int32_t kSize = 256 * kMiB;
  PrintHead("256 MiB file, read", "MB/s");
  OpenedCache cache(folder);
  cache.OpenFile("file", kSize);
  const int plain = open((folder / "plain").c_str(), O_RDWR | O_CREAT, 0666);
  std::vector<char> bytes = Noise(kMiB);
  for (int32_t at = 0; at < kSize; at += kMiB) {
    Check("write", cache.WriteFile("file", at, bytes.data(), kMiB));
    Check("write", pwrite(plain, bytes.data(), bytes.size(), at) == kMiB);
  }
  // Without this, the system could still be writing the plain file back while the reads are timed.
  Check("flush", fsync(plain) == 0);
  std::this_thread::sleep_for(std::chrono::seconds(3));  // the cache has saved it, too

  for (const int32_t count : {kMiB, 64 << 10})
    for (const int threads : {1, 8}) {
      // Takes the read of either side and returns its best rate of ten rounds, so a disturbance in
      // one round doesn't count.
      const auto read_all = [&](const std::function<void(int32_t, char*)>& read) {
        double best = 1e9;
        for (int round = 0; round < 10; ++round)
          best = std::min(best, Seconds(threads, [&](int thread) {
                            std::vector<char> buffer(static_cast<size_t>(count));
                            // Every thread reads the whole file but begins elsewhere: of 8
                            // threads, number 3 starts at 96 MiB and wraps round at the end. So
                            // they seldom ask for the same place at once.
                            const int32_t first = kSize / threads * thread;
                            for (int32_t done = 0; done < kSize; done += count)
                              read((first + done) % kSize, buffer.data());
                          }));
        // All threads together read kSize * threads bytes: 8 threads that need one second make
        // about 2147 MB/s.
        return double{kSize} * threads / best / 1e6;
      };
      const double ours =
          read_all([&](int32_t at, char* to) { Check("read", cache.ReadFile("file", at, to, count)); });
      const double theirs = read_all([&](int32_t at, char* to) {
        Check("read", pread(plain, to, static_cast<size_t>(count), at) == count);
      });
      PrintRow(std::to_string(count >> 10) + " KiB at a time, " + std::to_string(threads) + " threads", ours,
               theirs, count == kMiB ? 0.7 : 0.5);
    }
  cache.CloseFile("file");
  close(plain);
}

// After a restart of the machine, as it were.
void ColdReads(const Path& folder) {
  // kStep is odd and the number of blocks a power of two, 4096 or 256, so no block comes twice in
  // a pass. A repeated one would be read from memory and not be cold.
  constexpr int32_t kSize = 256 * kMiB, kReads = 400, kStep = 37;
  PrintHead("256 MiB file, read anywhere when cold", "MB/s");
  const Path plain_path = folder / "plain";
  const std::vector<char> bytes = Noise(kMiB);
  {
    // The block closes the cache before its files are cooled and opened anew below.
    OpenedCache cache(folder);
    cache.OpenFile("file", kSize);
    const int plain = open(plain_path.c_str(), O_RDWR | O_CREAT, 0666);
    for (int32_t at = 0; at < kSize; at += kMiB) {
      Check("write", cache.WriteFile("file", at, bytes.data(), kMiB));
      Check("write", pwrite(plain, bytes.data(), bytes.size(), at) == kMiB);
    }
    cache.CloseFile("file");
    close(plain);
  }
  for (const int32_t count : {64 << 10, kMiB}) {
    // Done for each size again, since the reads of the size before have warmed the files. The
    // plain file lies in the same folder and is cooled along with those of the cache.
    for (const auto& file : std::filesystem::recursive_directory_iterator(folder))
      if (file.is_regular_file()) CoolFile(file.path());
    std::vector<char> buffer(static_cast<size_t>(count));
    // 64 KiB allows all 400 reads, but the file has only 256 blocks of 1 MiB, so there each is
    // read once.
    const int32_t reads = std::min(kReads, kSize / count);
    // Jumps through the file by 37 blocks: with 1 MiB, read 7 is at block 259 % 256 = 3, so at 3
    // MiB. Neighbours in time are far apart on the disk, which gives reading ahead little to work
    // with.
    const auto place = [&](int32_t i) { return int64_t{i} * kStep % (kSize / count) * count; };
    // Opening the cache and the file stays outside the measured time, as open() does for the plain
    // file.
    OpenedCache cache(folder);
    cache.OpenFile("file", kSize);
    const double ours = Seconds([&] {
      for (int32_t i = 0; i < reads; ++i)
        Check("read", cache.ReadFile("file", place(i), buffer.data(), count));
    });
    cache.CloseFile("file");
    const int plain = open(plain_path.c_str(), O_RDONLY);
    const double theirs = Seconds([&] {
      for (int32_t i = 0; i < reads; ++i)
        Check("read", pread(plain, buffer.data(), buffer.size(), place(i)) == count);
    });
    close(plain);
    const double all = double{1} * reads * count / 1e6;
    PrintRow(std::to_string(count >> 10) + " KiB at a time", all / ours, all / theirs, 0.7);
  }
}

// Files are written by pieces and closed, and are on the disk then.
void WriteFiles(const Path& folder, const char* what, int files, int32_t pieces, int32_t piece, double aim) {
  const std::vector<char> bytes = Noise(piece);
  double ours = 0;
  {
    OpenedCache cache(folder);
    // CloseFile belongs to the measured time, because the data has to be safe only once it
    // returns. Opening and closing the cache itself doesn't.
    ours = Seconds([&] {
      for (int i = 0; i < files; ++i) {
        const std::string name = "written " + std::to_string(i);
        cache.OpenFile(name, 0);
        for (int32_t at = 0; at < pieces; ++at)
          Check("write", cache.WriteFile(name, int64_t{at} * piece, bytes.data(), piece));
        cache.CloseFile(name);
      }
    });
  }
  const double plain = Seconds([&] {
    for (int i = 0; i < files; ++i) {
      const int file = open((folder / std::to_string(i)).c_str(), O_RDWR | O_CREAT | O_TRUNC, 0666);
      for (int32_t at = 0; at < pieces; ++at)
        Check("write", write(file, bytes.data(), bytes.size()) == piece);
      // The counterpart of CloseFile: without it the plain side would be timed for copying into
      // memory only.
      Check("flush", fdatasync(file) == 0);
      close(file);
    }
  });
  // Megabytes that each side wrote: 1000 files of 4 KiB are 4.096. The leading double keeps the
  // whole product out of integer arithmetic.
  const double all = double{1} * files * pieces * piece / 1e6;
  PrintRow(what, all / ours, all / plain, aim);
}

void Writes(const Path& folder) {
  PrintHead("Files written and closed", "MB/s");
  WriteFiles(folder, "1 GiB", 1, 1024, kMiB, 0.5);
  WriteFiles(folder, "1000 of 4 KiB", 1000, 1, 4 << 10, 0.2);
}

void SlowBackend(const Path& folder) {
  constexpr int32_t kCount = 64 << 10, kReads = 128;
  PrintHead("A backend that takes 20 ms for each request", "reads/s");
  OpenedCache cache(folder, true);
  // The file gets its full size of 8 MiB but no data, so what is read has to come from the
  // backend.
  cache.OpenFile("slow", int64_t{kCount} * kReads);
  std::vector<char> buffer(kCount);
  const double ours = Seconds([&] {
    for (int32_t i = 0; i < kReads; ++i)
      Check("read", cache.ReadFile("slow", int64_t{i} * kCount, buffer.data(), kCount));
  });
  // One wait after the other: 128 * 20 ms = 2.56 s, or 50 reads a second at best. The aim of 10
  // leaves the cache 256 ms, about twelve waits, so it can't be met with one request at a time for
  // each block.
  const double plain = Seconds([&] {
    for (int32_t i = 0; i < kReads; ++i) std::this_thread::sleep_for(kSlowAnswer);
  });
  PrintRow("64 KiB at a time", kReads / ours, kReads / plain, 10);
  cache.CloseFile("slow");
}

void AtRest(const Path& folder) {
  constexpr int kFiles = 10'000, kThreads = 8;
  const auto bytes = Noise(100);
  {
    // This cache is closed at the end of the block, so the one below has to open a folder that is
    // already full.
    OpenedCache cache(folder);
    Seconds(kThreads, [&](int thread) {
      // Thread 3 takes files 3, 11, 19 and so on, so no two threads touch the same name while all
      // of them share one cache.
      for (int i = thread; i < kFiles; i += kThreads) {
        const std::string name = "resting " + std::to_string(i);
        cache.OpenFile(name, 0);
        Check("write", cache.WriteFile(name, 0, bytes.data(), 100));
        cache.CloseFile(name);
      }
    });
  }
  std::printf("\nA cache of 10,000 files\n");
  // Declared outside the timed call, so that only opening is measured and the cache stays open
  // during the waits below.
  std::unique_ptr<OpenedCache> cache;
  std::printf("opens in %.2f s, of 2\n", Seconds([&] { cache = std::make_unique<OpenedCache>(folder); }));
  std::this_thread::sleep_for(std::chrono::seconds(5));  // it counts once what the backend lacks
  // On POSIX systems clock() counts processor time of all threads of the process. The main thread
  // sleeps meanwhile, so what is counted comes from the cache's own work: 0.05 s in 5 s is 1 %.
  const std::clock_t before = std::clock();
  std::this_thread::sleep_for(std::chrono::seconds(5));
  std::printf("at rest it takes %.2f %% of a processor\n",
              100.0 * static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC / 5);
}

}  // namespace

int main(int argc, char** argv) {
  constexpr struct {
    const char* name;
    void (*run)(const Path& folder);
  } kJobs[] = {
      {"reads", Reads}, {"cold", ColdReads}, {"writes", Writes}, {"slow", SlowBackend}, {"rest", AtRest}};
  // A folder of its own below the given one, because everything in it is deleted before each job
  // and at the end. The given folder must exist, since create_directory makes just the last level.
  const Path folder = Path(argc > 1 ? argv[1] : ".") / "bench_cache";
  // Empty runs all jobs; a name that isn't in the table runs none.
  const std::string only = argc > 2 ? argv[2] : "";
  // Finished lines come out at once, also when the output goes to a file or a pipe.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  for (const auto& job : kJobs) {
    if (!only.empty() && only != job.name) continue;
    std::filesystem::remove_all(folder);
    std::filesystem::create_directory(folder);
    job.run(folder);
  }
  std::filesystem::remove_all(folder);
}
