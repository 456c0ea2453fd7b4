// Transactions of eight threads at once: none is lost, not even when the power fails among them, and none waits
// for ever.

#include <doctest/doctest.h>

#include <atomic>
#include <thread>

#include "vault/power_cuts.h"

namespace tarn::vault::test {

namespace {

constexpr uint32_t kThreads = 8;

// One group of pages for each thread, and one for all.
HandleOwner MakeGroups(const DiskPtr& disk, uint32_t pages) {
  HandleOwner handle;
  REQUIRE(FormatDisk(disk, 512, &handle) == 0);
  PageForest forest(*handle);
  for (uint32_t group = 0; group <= kThreads; ++group) {
    REQUIRE(forest.AddGroup() == 0);
    REQUIRE(forest.Add(group, 0, pages) == 0);
  }
  return handle;
}

void RunThreads(const std::function<void(uint32_t thread)>& work) {
  std::vector<std::thread> threads;
  for (uint32_t i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

}  // namespace

TEST_CASE("threads that need each other's pages take turns") {
  constexpr uint32_t kPages = 6;
  constexpr uint32_t kRounds = 60;
  auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle = MakeGroups(disk, kPages);
  disk->SetFlushTime(std::chrono::microseconds(100));
  std::atomic<uint32_t> failures = 0;
  std::atomic<uint32_t> sums[kPages] = {};
  RunThreads([&](uint32_t thread) {
    PageForest forest(*handle);
    Dice dice(thread + 1);
    for (uint32_t round = 0; round < kRounds;) {
      const uint32_t first = dice.Roll(kPages);
      const uint32_t second = dice.Roll(kPages);
      const bool keeps = dice.Roll(4) != 0;
      // Adds one to two pages, in an order that others take the other way round.
      int result = VaultRunInTransaction(*handle, [&](VaultTx& tx) {
        if (int error = forest.IncrementIn(tx, kThreads, first)) return error;
        if (int error = forest.IncrementIn(tx, kThreads, second)) return error;
        return keeps ? 0 : int{VaultError::kInterrupted};
      });
      if (result == VaultError::kSharingViolation) continue;  // the other one goes first
      if (result != (keeps ? 0 : int{VaultError::kInterrupted})) ++failures;
      if (keeps) ++sums[first], ++sums[second];
      // Its own group comes and goes, so that pages pass from one thread to the other.
      if (forest.Add(thread, round, 1 + first) != 0 || forest.Remove(thread, 1 + first) != 0) ++failures;
      ++round;
    }
  });
  CHECK(failures == 0);
  Forest found;
  std::string fault;
  REQUIRE(PageForest(*handle).Read(&found, &fault) == 0);
  CHECK(fault == "");
  for (uint32_t page = 0; page < kPages; ++page) CHECK(found.at(kThreads).at(page) == sums[page]);
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  REQUIRE(PageForest(*handle).CheckBitmap(&fault) == 0);
  CHECK(fault == "");
  CHECK(VaultCloseAndFree(std::move(handle)) == 0);
}

TEST_CASE("eight commits at once survive a power cut") {
  constexpr uint32_t kRounds = 12;
  constexpr uint32_t kPages = 2;
  auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle = MakeGroups(disk, kPages);
  disk->StartLog();
  disk->SetFlushTime(std::chrono::microseconds(300));
  size_t returned[kThreads][kRounds + 1] = {};  // events when that round of the thread was over
  std::atomic<uint32_t> failures = 0;
  RunThreads([&](uint32_t thread) {
    PageForest forest(*handle);
    for (uint32_t round = 1; round <= kRounds; ++round) {
      if (forest.Write(thread, 0, kPages, round) != 0) ++failures;
      returned[thread][round] = disk->EventCount();
    }
  });
  REQUIRE(failures == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);

  PowerCuts cuts(*disk);
  for (size_t events = 0; events <= disk->log().size(); events += 3) {
    cuts.MoveTo(events);
    CAPTURE(events);
    auto image = std::make_shared<CrashDisk>(cuts.Image(PowerCuts::SomeSectors(events)));
    REQUIRE(OpenDisk(image, &handle) == 0);
    PageForest forest(*handle);
    Forest found;
    std::string fault;
    REQUIRE(forest.Read(&found, &fault) == 0);
    REQUIRE(forest.CheckBitmap(&fault) == 0);
    CHECK(fault == "");
    for (uint32_t thread = 0; thread < kThreads; ++thread) {
      uint32_t last = 0;
      while (last < kRounds && returned[thread][last + 1] <= events) ++last;
      const uint32_t value = found.at(thread).at(0);
      CHECK((value == last || value == last + 1));
      CHECK(found.at(thread).at(1) == value);
    }
  }
}

TEST_CASE("a failed flush stops all threads, and none of their commits is lost") {
  for (size_t flush = 1; flush < 30; flush += 4) {
    CAPTURE(flush);
    auto disk = std::make_shared<CrashDisk>();
    HandleOwner handle = MakeGroups(disk, 2);
    disk->SetFlushTime(std::chrono::microseconds(100));
    disk->SetFault({.call = flush, .writes = false, .sizes = false});
    uint32_t last[kThreads] = {};
    RunThreads([&](uint32_t thread) {
      PageForest forest(*handle);
      const uint32_t shared = kThreads;  // every other commit needs a page that all need
      while (forest.Write(last[thread] % 2 == 0 ? thread : shared, 0, 1, last[thread] + 1) == 0)
        ++last[thread];
    });
    CHECK(VaultCloseAndFree(std::move(handle)) != 0);
    disk->SetFault({});
    REQUIRE(OpenDisk(disk, &handle) == 0);
    Forest found;
    std::string fault;
    REQUIRE(PageForest(*handle).Read(&found, &fault) == 0);
    REQUIRE(PageForest(*handle).CheckBitmap(&fault) == 0);
    CHECK(fault == "");
    for (uint32_t thread = 0; thread < kThreads; ++thread) {
      const uint32_t own =
          last[thread] - (last[thread] % 2 == 0 && last[thread] > 0);  // its odd numbers are there
      CHECK((found.at(thread).at(0) == own || found[thread][0] == last[thread] + 1));
    }
  }
}

TEST_CASE("threads that need the same few pages of the reserve get them, or hear that there are none") {
  HandleOwner handle;
  REQUIRE(FormatDisk(std::make_shared<CrashDisk>(), 65536, &handle) == 0);
  VaultBitmap& bitmap = *handle->mount->bitmap;
  VaultBitmapSetBounds(bitmap, 0, VaultBitmapCounts(bitmap).total);
  uint32_t number = 0;
  while (VaultBitmapAllocate(bitmap, PageWish::kData, &number) == 0) {
  }
  std::atomic<uint32_t> taken = 0;
  RunThreads([&](uint32_t) {
    for (int round = 0; round < 5000; ++round) {
      uint32_t page = 0;
      if (VaultBitmapAllocate(bitmap, PageWish::kCopy, &page) != 0) continue;
      taken += VaultBitmapFreePage(bitmap, page) == 0;
    }
  });
  CHECK(taken > 0);
}

}  // namespace tarn::vault::test
