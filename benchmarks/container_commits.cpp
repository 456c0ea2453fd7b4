// Durable commits of a container beside SQLite's (write-ahead log, synchronous=FULL) on the same disk: each one
// changes whole pages there, and rows of the same size here. No two commits in a row change the same ones.
//
//   bench_container_commits [folder on the disk to measure [page size, pages in a commit, threads]]

#include <sqlite3.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "vault/handle/handle_state.h"
#include "vault/io/file_io.h"

using namespace tarn::vault;

namespace {

using Clock = std::chrono::steady_clock;
// Lets a container and an SQLite database commit to the same disk by turns and prints their rates,
// ratio and delays. Container and DatabaseRows are built alike: the constructor fills the file and
// commits beforehand, Run hands Commit to CountCommits for 200 ms, and the destructor deletes the
// files. The container also counts its writes and flushes through CountingIo. Measure pairs the
// runs, so a disk that gets slower for a while weighs on both sides.
constexpr auto kTimePerRun = std::chrono::milliseconds(200);
constexpr int kRuns = 5;       // of both in turn, since the disk is never the same for long
constexpr uint32_t kSets = 2;  // of pages that the commits of one thread change in turn

[[noreturn]] void GiveUp(const char* what, int error) {
  std::fprintf(stderr, "%s: %d\n", what, error);
  std::exit(1);
}

void Check(const char* what, int error) {
  if (error != 0) GiveUp(what, error);
}

// Atomic, because several threads may write at the same time.
struct Counts {
  std::atomic<uint64_t> bytes = 0;
  std::atomic<uint64_t> barriers = 0;
};

// Counts what reaches the disk.
class CountingIo : public FileIo {
 public:
  explicit CountingIo(Counts* counts) : counts_(counts) {}
  int Flush() override {
    ++counts_->barriers;
    return FileIo::Flush();
  }
  int Write(uint64_t offset, const void* data, uint32_t length) override {
    counts_->bytes += length;
    return FileIo::Write(offset, data, length);
  }

 private:
  Counts* const counts_;
};

using Times = std::vector<double>;  // of single commits, in milliseconds

// Commits of all threads until the time is over.
uint64_t CountCommits(uint32_t threads, Times* times,
                      const std::function<void(uint32_t thread, uint32_t round)>& commit) {
  std::mutex lock;  // guards the times
  // The times of earlier runs stay in the vector, so only what is added from here on counts for
  // this run.
  const size_t before = times->size();
  std::vector<std::thread> running;
  // Set before the threads start, so starting them uses up part of the time.
  const auto end = Clock::now() + kTimePerRun;
  for (uint32_t thread = 0; thread < threads; ++thread)
    running.emplace_back([&, thread] {
      Times own;
      auto now = Clock::now();
      // The clock is looked at between commits only; one that is under way at the end is finished
      // and counted.
      for (uint32_t round = 0; now < end; ++round) {
        commit(thread, round);
        // The end of one commit is the start of the next, so one look at the clock serves both and
        // no time is lost between them.
        const auto start = std::exchange(now, Clock::now());
        own.push_back(std::chrono::duration<double, std::milli>(now - start).count());
      }
      // Each thread collects its own times and takes the lock once at its end, so the commits
      // don't wait for each other here.
      std::lock_guard guard(lock);
      times->insert(times->end(), own.begin(), own.end());
    });
  for (std::thread& thread : running) thread.join();
  return times->size() - before;
}

// Another byte for each commit: what is there already would cost nothing.
char NextByte() {
  static std::atomic<uint32_t> count = 0;
  // Keeps the low eight bits, so a value returns after 256 commits. The counter is shared by all
  // threads and by both sides.
  return static_cast<char>(++count);
}

struct Job {
  uint32_t page_size;
  uint32_t pages;
  uint32_t threads;
};

double PerSecond(uint64_t commits) {
  return static_cast<double>(commits) / std::chrono::duration<double>(kTimePerRun).count();
}

// One run of each kind after the other; the middle one of each counts.
double Median(std::vector<double> values) {
  // Works on a copy, which matters to Measure: it holds iterators into the ratios while it asks
  // for their median. There must be kRuns values; of five, the one at index 2 is taken.
  std::nth_element(values.begin(), values.begin() + kRuns / 2, values.end());
  return values[kRuns / 2];
}

double Quantile(Times times, double part) {
  // Rounds down: of 1000 times, the 0.99 quantile is at 999 * 0.99 = 989.01, so index 989. There
  // has to be at least one time, as the size less one would wrap otherwise.
  const auto place = times.begin() + static_cast<ptrdiff_t>(static_cast<double>(times.size() - 1) * part);
  std::nth_element(times.begin(), place, times.end());
  return *place;
}

class Container {
 public:
  Container(const Job& job, const std::string& folder) : job_(job), path_(folder + "/container") {
    // Has to come before VaultFormat, so that the file is created through the counting version
    // already.
    VaultUseIo(*handle_, std::make_unique<CountingIo>(&counts_));
    Check("create",
          VaultFormat(*handle_, {.name = {path_.begin(), path_.end()}, .page_size = job.page_size}));
    // Each thread owns kSets sets of pages: thread 3 changes sets 6 and 7 in turn. No page belongs
    // to two threads, so they don't compete for single pages.
    sets_.resize(job.threads * kSets);
    for (std::vector<uint32_t>& set : sets_)
      Check("fill", VaultRunInTransaction(*handle_, [&](VaultTx& tx) { return Fill(tx, &set); }));
    // Four commits ahead of the measurement; then the counters go back to zero, so that creating
    // and filling the file doesn't show in the figures for each commit.
    for (uint32_t round = 0; round < 2 * kSets; ++round) Commit(0, round);
    counts_.bytes = 0;
    counts_.barriers = 0;
  }
  ~Container() {
    // The container has to be closed before its file is deleted.
    Check("close", VaultCloseAndFree(std::move(handle_)));
    std::filesystem::remove(path_);
  }

  double Run() {
    const uint64_t commits = CountCommits(job_.threads, &times,
                                          [this](uint32_t thread, uint32_t round) { Commit(thread, round); });
    commits_ += commits;
    return PerSecond(commits);
  }

  Times times;

  double WrittenPerChanged() const {
    // 1 would mean that each changed page is written once; a page that goes to a log and to its
    // place as well counts twice.
    return static_cast<double>(counts_.bytes) / (static_cast<double>(commits_) * job_.pages * job_.page_size);
  }
  double BarriersPerCommit() const {
    return static_cast<double>(counts_.barriers) / static_cast<double>(commits_);
  }

 private:
  int Fill(VaultTx& tx, std::vector<uint32_t>* set) const {
    for (uint32_t i = 0; i < job_.pages; ++i) {
      PageHold page;
      if (int error = VaultTxNewPage(tx, PageType::kData, &page)) return error;
      set->push_back(page.number());
    }
    return 0;
  }

  void Commit(uint32_t thread, uint32_t round) {
    // Taken outside the transaction, so all pages of one commit get the same byte.
    const char byte = NextByte();
    Check("commit", VaultRunInTransaction(*handle_, [&](VaultTx& tx) {
            for (uint32_t number : sets_[thread * kSets + round % kSets]) {
              PageHold page;
              // The order matters: the page is acquired for a change, then made writable, and its
              // bytes are touched only after that. The header at its front is left alone, since it
              // isn't payload.
              if (int error = VaultTxAcquirePage(tx, number, PageAccess::kChange, &page)) return error;
              if (int error = VaultTxMakeWritable(tx, &page)) return error;
              std::memset(page->bytes() + kPageHeaderSize, byte, job_.page_size - kPageHeaderSize);
            }
            return 0;
          }));
  }

  const Job job_;
  const std::string path_;
  // Declared before the handle, since the handle's CountingIo keeps a pointer to it.
  Counts counts_;
  HandleOwner handle_ = VaultCreateHandle({});
  std::vector<std::vector<uint32_t>> sets_;
  uint64_t commits_ = 0;
};

class Database {
 public:
  explicit Database(const std::string& path) {
    Check("sqlite open", sqlite3_open(path.c_str(), &database_));
    // Connections of other threads hold the write lock in turn; SQLite then waits up to a minute
    // instead of reporting that it is busy.
    sqlite3_busy_timeout(database_, 60000);
    Run("PRAGMA journal_mode=WAL");
    // Holds for one connection only, so each has to set it, while WAL mode is stored in the
    // database file.
    Run("PRAGMA synchronous=FULL");
  }
  ~Database() {
    // Comes first, because sqlite3_close refuses to close a connection that still has statements.
    // A null statement does no harm.
    sqlite3_finalize(update_);
    sqlite3_close(database_);
  }
  void Run(const char* text) { Check(text, sqlite3_exec(database_, text, nullptr, nullptr, nullptr)); }
  void Store(uint32_t row, const std::vector<char>& data) {
    // Prepared at the first use and not in the constructor, since the table doesn't exist yet when
    // the first connection opens.
    if (update_ == nullptr)
      Check("prepare", sqlite3_prepare_v2(database_, "INSERT OR REPLACE INTO pages VALUES (?, ?)", -1,
                                          &update_, nullptr));
    sqlite3_bind_int(update_, 1, static_cast<int>(row));
    // SQLITE_STATIC makes no copy, so the caller must leave the data unchanged until the step
    // below is done.
    sqlite3_bind_blob(update_, 2, data.data(), static_cast<int>(data.size()), SQLITE_STATIC);
    if (int result = sqlite3_step(update_); result != SQLITE_DONE) GiveUp("store", result);
    // Ends the statement, so that it can be bound again and doesn't stand in the way of COMMIT.
    sqlite3_reset(update_);
  }

 private:
  sqlite3* database_ = nullptr;
  sqlite3_stmt* update_ = nullptr;
};

// A connection for each thread.
class DatabaseRows {
 public:
  DatabaseRows(const Job& job, const std::string& folder)
      : job_(job),
        path_(folder + "/database"),
        rows_(job.threads, std::vector<char>(job.page_size - kPageHeaderSize)) {
    // All connections are open before the first one creates the table, which the others then find
    // in the shared file.
    for (uint32_t i = 0; i < job.threads; ++i) databases_.push_back(std::make_unique<Database>(path_));
    databases_[0]->Run("CREATE TABLE pages (id INTEGER PRIMARY KEY, data BLOB)");
    // Stores every row once, so the measured commits replace rows and the table doesn't grow.
    for (uint32_t thread = 0; thread < job.threads; ++thread)
      for (uint32_t round = 0; round < kSets; ++round) Commit(thread, round);
  }
  ~DatabaseRows() {
    // The connections are closed before the files go. SQLite usually deletes the last two itself
    // then, and remove() accepts a missing file.
    databases_.clear();
    for (const char* suffix : {"", "-wal", "-shm"}) std::filesystem::remove(path_ + suffix);
  }

  double Run() {
    return PerSecond(CountCommits(job_.threads, &times,
                                  [this](uint32_t thread, uint32_t round) { Commit(thread, round); }));
  }

  Times times;

 private:
  void Commit(uint32_t thread, uint32_t round) {
    Database& database = *databases_[thread];
    // Takes the write lock right away, so a thread waits here and not in the middle of its
    // changes. That wait is part of the commit's time.
    database.Run("BEGIN IMMEDIATE");
    std::fill(rows_[thread].begin(), rows_[thread].end(), NextByte());
    // Each thread and each of its rounds has its own rows: with 16 pages, thread 1 in round 3
    // stores (1 * 2 + 1) * 16 = 48 to 63.
    for (uint32_t i = 0; i < job_.pages; ++i)
      database.Store((thread * kSets + round % kSets) * job_.pages + i, rows_[thread]);
    database.Run("COMMIT");
  }

  const Job job_;
  const std::string path_;
  // One buffer for each thread, as long as a page without its header, so a row holds as many bytes
  // as the container changes in a page.
  std::vector<std::vector<char>> rows_;
  std::vector<std::unique_ptr<Database>> databases_;
};

double MicrosecondsPerFlush(const std::string& folder) {
  constexpr int kFlushes = 50;
  const std::string path = folder + "/flush";
  FileOwner file;
  Check("create", VaultOsDisk().CreateNew({path.begin(), path.end()}, &file));
  const auto begin = Clock::now();
  // Writes before each flush, since one with nothing new might cost nothing. The result is the
  // mean of 50 pairs of write and flush.
  for (int i = 0; i < kFlushes; ++i) {
    Check("write", file->Write(0, &i, sizeof i));
    Check("flush", file->Flush());
  }
  const std::chrono::duration<double, std::micro> time = Clock::now() - begin;
  std::filesystem::remove(path);
  return time.count() / kFlushes;
}

void Measure(const Job& job, const std::string& folder) {
  Container container(job, folder);
  DatabaseRows database(job, folder);
  std::vector<double> ours, theirs, ratios;
  for (int run = 0; run < kRuns; ++run) {
    ours.push_back(container.Run());
    theirs.push_back(database.Run());
    // The ratio is taken from neighbouring runs, before the medians, so a change of the disk
    // between pairs hardly distorts it.
    ratios.push_back(ours.back() / theirs.back());
  }
  auto [lowest, highest] = std::minmax_element(ratios.begin(), ratios.end());
  std::printf(
      "%9u %6u %8u | %9.0f %9.0f %6.2f (%.2f to %.2f) | %8.2f %8.2f | %6.2f %6.2f %6.2f %6.2f | %7.0f\n",
      job.page_size, job.pages, job.threads, Median(ours), Median(theirs), Median(ratios), *lowest, *highest,
      container.WrittenPerChanged(), container.BarriersPerCommit(), Quantile(container.times, 0.5),
      Quantile(container.times, 0.99), Quantile(database.times, 0.5), Quantile(database.times, 0.99),
      MicrosecondsPerFlush(folder));
  // Shows each line as soon as it is measured, also in a pipe.
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  // A folder of its own, because it is deleted with all its contents before and after the
  // measurement.
  const std::string folder = std::string(argc > 1 ? argv[1] : ".") + "/container_commits.tmp";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder);
  std::printf(
      "Commits per second, ours and SQLite's; bytes written for each one changed; flushes for each commit;\n"
      "milliseconds that half and 99 percent of them stay below; microseconds that the disk takes for a "
      "flush.\n\n");
  std::printf(
      "page size  pages  threads |      ours  SQLite's  ratio            | bytes    flushes  |  ours p50, "
      "p99  theirs   | disk\n");
  // A single measurement needs all three numbers; with fewer, they are ignored and the whole table
  // runs.
  if (argc > 4) {
    auto number = [argv](int i) { return static_cast<uint32_t>(std::atoi(argv[i])); };
    Measure({number(2), number(3), number(4)}, folder);
    std::filesystem::remove_all(folder);
    return 0;
  }
  // Eighteen combinations of five runs of 200 ms for each side, so at least 36 seconds, without
  // the filling.
  for (uint32_t page_size : {512u, 4096u, 65536u})
    for (uint32_t pages : {1u, 16u, 256u})
      for (uint32_t threads : {1u, 8u}) Measure({page_size, pages, threads}, folder);
  std::filesystem::remove_all(folder);
  return 0;
}
