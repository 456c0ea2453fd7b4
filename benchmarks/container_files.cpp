// Files in a container beside files in a folder, in SQLite and, encrypted, in SQLCipher (where libsqlcipher0 is installed),
// on the same disk and with the same promise: what a call has written is on the disk when it returns. All take turns at
// each job, several times, since the disk is never the same for long; a ratio is the middle one of those of single turns.
//
//   bench_container_files [folder on the disk to measure [part of a job's name]]

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>
#include <thread>

#include "container_store.h"
#include "database_store.h"

namespace {

using Clock = std::chrono::steady_clock;

// An odd number gives a true middle turn: Quantile of five values at 0.5 takes index 2 of the
// sorted ones.
constexpr int kTurns = 5;
// Tested between calls only, so a call that has begun is finished and a turn lasts a little longer
// than this.
constexpr auto kTurnTime = std::chrono::milliseconds(400);
// They have the numbers 0 to 31 and are added by main before the first job. Overwrites and tags
// also use them, by thread number, so there must be at least as many as threads.
constexpr int kLargeFiles = 32;  // of 1 MiB, that all jobs find there

struct Kind {
  const char* name;
  enum { kPlain, kContainer, kSqlite, kSqlcipher } sort;
  uint32_t page_size;  // 0 = as it comes
};
// The order carries meaning: index 0 is the base of the "x files" column, index 1 that of "x SQL"
// for the kinds without encryption, and all kinds from kFirstEncrypted on are made encrypted.
constexpr Kind kKinds[] = {
    {"plain files", Kind::kPlain, 0},
    {"SQLite", Kind::kSqlite, 0},
    {"SQLite, 64 KiB pages", Kind::kSqlite, 65536},
    {"container, 4 KiB pages", Kind::kContainer, 4096},
    {"container, 64 KiB pages", Kind::kContainer, 65536},
    {"SQLCipher", Kind::kSqlcipher, 0},
    {"SQLCipher, 64 KiB pages", Kind::kSqlcipher, 65536},
    {"encrypted container, 4 KiB", Kind::kContainer, 4096},
    {"encrypted container, 64 KiB", Kind::kContainer, 65536},
};
// Index of SQLCipher in kKinds, and so in the runners. main derives from the position alone
// whether a kind is encrypted, and Measure takes this entry as the database that encrypted kinds
// are compared with.
constexpr size_t kFirstEncrypted = 5;

struct Turn {
  double rate = 0;  // per second
  // The time of each single call, from all threads of the turn together.
  std::vector<double> milliseconds;
};

// One that is measured, and the numbers of files that its threads have not used yet.
struct Runner {
  const char* name;
  std::filesystem::path folder;
  std::unique_ptr<FileStore> store;
  // Each thread fills and uses only its own element, so no lock is needed. TakeTurn empties them
  // all after the threads have ended, so no file is still open when the next turn cools the store.
  std::unique_ptr<OpenedFile> opened[DatabaseStore::kThreads] = {};  // by the job that runs
  // Counts on through all turns and jobs, so that a store does not get the same number twice.
  int next[DatabaseStore::kThreads] = {};
  std::vector<Turn> turns = {};

  // Keeps the threads apart from each other and from the large files: thread 0 starts at 100000,
  // and number 5 of thread 2 is 300005. This holds while a thread makes fewer than 100000 files in
  // a store.
  static int FileOf(int thread, int number) { return (thread + 1) * 100000 + number; }
};

Bytes MakeBytes(size_t size, int seed) {
  Bytes bytes(size);
  // The product is formed before the shift, and the low eight bits are kept: for i = 100 and seed
  // 3, 103 * 100 = 10300, shifted by 7 gives 80. The same size and seed give the same bytes, so
  // all stores get equal files.
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>((i + static_cast<size_t>(seed)) * i >> 7);
  return bytes;
}

struct Job {
  const char* name;
  const char* unit;
  int threads;
  // Turns calls into the unit shown: 1 MiB is 1.048576 MB, four pieces of 64 KiB are 0.262144 MB,
  // and jobs that are merely counted have 1.
  double units;  // of one call
  // Makes TakeTurn cool the store before the clock starts and end the turn after kLargeFiles
  // rounds at the latest.
  bool is_cold;
  // The round starts at 0 in each turn and for each thread.
  std::function<void(Runner& runner, int thread, uint32_t round)> call;
};

void AddFile(Runner& runner, int thread, size_t size) {
  const int number = runner.next[thread]++;
  runner.store->Add(thread, Runner::FileOf(thread, number), MakeBytes(size, number));
}

// Reads pieces of one large file, wrapping at its 16 blocks. The jobs that read anywhere pass
// round * 11 as the file and a step of 7: round 3 reads file 33 % 32 = 1, blocks 3, 10, 1 and 8.
// As 11 is odd, 32 rounds in a row still reach 32 different files, which the cold jobs rely on.
void ReadFile(Runner& runner, uint32_t file, uint32_t first, uint32_t step, uint32_t pieces) {
  // Kept between calls so that allocating it is not measured each time. Its size tells Read how
  // much to fetch.
  static thread_local Bytes piece(kBlockSize);
  const auto opened = runner.store->Open(0, static_cast<int>(file % kLargeFiles));
  for (uint32_t i = 0; i < pieces; ++i) opened->Read(uint64_t{(first + i * step) % 16} * kBlockSize, &piece);
}

void Overwrite(Runner& runner, int thread, uint32_t round) {
  static thread_local Bytes piece(kBlockSize);
  // Changes a byte in each stretch of 512, so that a write does not repeat the bytes of the one
  // before it in any page.
  for (size_t i = 0; i < piece.size(); i += 512) ++piece[i];
  // The thread's number is also the file's, so threads write to different files. Opening happens
  // in the first call of a turn only.
  if (runner.opened[thread] == nullptr) runner.opened[thread] = runner.store->Open(thread, thread);
  // Steps of 7 reach all 16 blocks in 16 rounds, out of order: 0, 7, 14, 5, 12 and so on.
  runner.opened[thread]->Write(uint64_t{round * 7 % 16} * kBlockSize, piece);
}

void AddAndDelete(Runner& runner, int thread) {
  AddFile(runner, thread, 4096);
  // AddFile has already moved the counter on, so the file just made is the one before it.
  runner.store->Delete(thread, Runner::FileOf(thread, runner.next[thread] - 1));
}

// The jobs run in this order on the same stores, so files that one job adds are still there for
// the later ones, and "names listed" goes through them too.
const Job kJobs[] = {
    {"1 MiB files", "MB/s", 1, 1.048576, false,
     [](Runner& r, int thread, uint32_t) { AddFile(r, thread, 1 << 20); }},
    {"64 KiB reads in order, warm", "MB/s", 1, 1.048576, false,
     [](Runner& r, int, uint32_t round) { ReadFile(r, round, 0, 1, 16); }},
    {"64 KiB reads anywhere, warm", "MB/s", 1, 0.262144, false,
     [](Runner& r, int, uint32_t round) { ReadFile(r, round * 11, round, 7, 4); }},
    {"64 KiB reads in order, cold", "MB/s", 1, 1.048576, true,
     [](Runner& r, int, uint32_t round) { ReadFile(r, round, 0, 1, 16); }},
    {"64 KiB reads anywhere, cold", "MB/s", 1, 0.262144, true,
     [](Runner& r, int, uint32_t round) { ReadFile(r, round * 11, round, 7, 4); }},
    {"64 KiB overwrites", "1/s", 1, 1, false, Overwrite},
    {"64 KiB overwrites by 8 threads", "1/s", 8, 1, false, Overwrite},
    {"new 4 KiB files", "1/s", 1, 1, false,
     [](Runner& r, int thread, uint32_t) { AddFile(r, thread, 4096); }},
    {"new 4 KiB files by 8 threads", "1/s", 8, 1, false,
     [](Runner& r, int thread, uint32_t) { AddFile(r, thread, 4096); }},
    {"tags", "1/s", 1, 1, false, [](Runner& r, int, uint32_t round) { r.store->Tag(0, 0, round); }},
    {"tags by 8 threads", "1/s", 8, 1, false,
     [](Runner& r, int thread, uint32_t round) { r.store->Tag(thread, thread, round); }},
    {"names listed", "lists/s", 1, 1, false, [](Runner& r, int, uint32_t) { r.store->Count(); }},
    {"files made and deleted", "1/s", 1, 1, false,
     [](Runner& r, int thread, uint32_t) { AddAndDelete(r, thread); }},
    {"the same by 8 threads", "1/s", 8, 1, false,
     [](Runner& r, int thread, uint32_t) { AddAndDelete(r, thread); }},
};

Turn TakeTurn(const Job& job, Runner& runner) {
  Turn turn;
  std::mutex lock;
  if (job.is_cold) runner.store->Cool();
  const auto start = Clock::now();
  auto work = [&](int thread) {
    // Each thread collects its times by itself and takes the lock once, at its end, so that the
    // lock does not disturb what is measured.
    std::vector<double> times;
    auto now = Clock::now();
    // A cold turn stops after 32 rounds because the next one would read a file that this turn has
    // already brought into memory.
    for (uint32_t round = 0; now - start < kTurnTime && (!job.is_cold || round < kLargeFiles); ++round) {
      job.call(runner, thread, round);
      const auto end = Clock::now();
      times.push_back(std::chrono::duration<double, std::milli>(end - now).count());
      // The end of one call is the start of the next, which saves a second look at the clock per
      // call.
      now = end;
    }
    std::lock_guard guard(lock);
    turn.milliseconds.insert(turn.milliseconds.end(), times.begin(), times.end());
  };
  std::vector<std::thread> threads;
  for (int thread = 0; thread < job.threads; ++thread) threads.emplace_back(work, thread);
  for (std::thread& thread : threads) thread.join();
  // Must come after the joins, since the threads use these files, and before the clock is read, so
  // that closing them counts as part of the turn.
  for (auto& opened : runner.opened) opened = nullptr;
  const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  // For example, 100 calls of 1.048576 MB in half a second give 209.7 MB/s.
  turn.rate = static_cast<double>(turn.milliseconds.size()) * job.units / seconds;
  return turn;
}

// The value below which this part of them lies.
double Quantile(std::vector<double> values, double part) {
  // The values must not be empty. The limit to the last index matters when part is 1; 150 values
  // at 0.99 give index 148.
  const size_t index =
      std::min(values.size() - 1, static_cast<size_t>(static_cast<double>(values.size()) * part));
  // Puts the value in place that a full sort would have there, without sorting the rest. It
  // reorders the values, which is why they are taken as a copy.
  std::nth_element(values.begin(), values.begin() + static_cast<ptrdiff_t>(index), values.end());
  return values[index];
}

// Compares turns of the same number, which ran close together, and takes the middle of the ratios,
// not the ratio of the middles: rates 10, 20, 30, 40, 50 against 10, 10, 10, 20, 50 give 1, 2, 3,
// 2, 1 and so 2, where the middle rates would give 3.
double Ratio(const Runner& runner, const Runner& other) {
  std::vector<double> ratios;
  for (int turn = 0; turn < kTurns; ++turn)
    ratios.push_back(runner.turns[turn].rate / other.turns[turn].rate);
  return Quantile(ratios, 0.5);
}

void Measure(const Job& job, std::vector<Runner>& runners) {
  // Drops the turns of the previous job; Ratio counts from the first element.
  for (Runner& runner : runners) runner.turns.clear();
  // The turns are the outer loop, so all runners take one turn before any takes its second, and a
  // slow spell of the disk falls on neighbours alike.
  for (int turn = 0; turn < kTurns; ++turn)
    for (Runner& runner : runners) runner.turns.push_back(TakeTurn(job, runner));
  std::printf("\n%-32s %9s %8s %8s %9s %9s\n", job.name, job.unit, "x files", "x SQL", "p50 ms", "p99 ms");
  for (size_t i = 0; i < runners.size(); ++i) {
    const Runner& runner = runners[i];
    std::vector<double> rates, times;
    for (const Turn& turn : runner.turns) {
      rates.push_back(turn.rate);
      times.insert(times.end(), turn.milliseconds.begin(), turn.milliseconds.end());
    }
    // Runners 0 to 4 are set against SQLite, those from 5 on against SQLCipher; the database
    // itself shows 1.00.
    const Runner& database = runners[i >= kFirstEncrypted ? kFirstEncrypted : 1];
    std::printf("  %-30s %9.0f %8.2f %8.2f %9.2f %9.2f\n", runner.name, Quantile(rates, 0.5),
                Ratio(runner, runners[0]), Ratio(runner, database), Quantile(times, 0.5),
                Quantile(times, 0.99));
  }
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const std::filesystem::path folder =
      std::filesystem::path(argc > 1 ? argv[1] : ".") / "container_files.tmp";
  const std::string wanted = argc > 2 ? argv[2] : "";
  std::filesystem::remove_all(folder);
  // Declared before the runners and so destroyed after them, because each DatabaseStore keeps a
  // reference to its library.
  const SqliteLibrary sqlite("libsqlite3.so.0"), sqlcipher("libsqlcipher.so.0");
  std::vector<Runner> runners;
  for (const Kind& kind : kKinds) {
    // The size is still the index of the kind about to be added.
    const bool is_encrypted = runners.size() >= kFirstEncrypted;
    // Ends the list, so without SQLCipher the encrypted containers are left out too, having no
    // database to be compared with.
    if (is_encrypted && !sqlcipher.is_there()) break;
    // The reference holds only until the next emplace_back, which may move the runners; it is not
    // used beyond this pass.
    Runner& runner =
        runners.emplace_back(Runner{kind.name, folder / std::to_string(runners.size()), nullptr});
    std::filesystem::create_directories(runner.folder);
    if (kind.sort == Kind::kPlain)
      runner.store = std::make_unique<PlainStore>(runner.folder);
    else if (kind.sort == Kind::kContainer)
      runner.store = std::make_unique<ContainerStore>(runner.folder, kind.page_size, is_encrypted ? 2 : 0);
    else
      runner.store = std::make_unique<DatabaseStore>(runner.folder, is_encrypted ? sqlcipher : sqlite,
                                                     kind.page_size, is_encrypted);
    for (int file = 0; file < kLargeFiles; ++file) runner.store->Add(0, file, MakeBytes(1 << 20, file));
  }
  // The text may stand anywhere in the name, and case counts: "cold" selects two jobs, "8 threads"
  // four.
  for (const Job& job : kJobs)
    if (std::string(job.name).find(wanted) != std::string::npos) Measure(job, runners);
  // Closes the stores before their folder is deleted.
  runners.clear();
  std::filesystem::remove_all(folder);
}
