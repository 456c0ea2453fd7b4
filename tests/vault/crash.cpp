// Cuts the power after every single thing that is done to the disk, opens what is left, and wants every commit
// that had returned.

#include <doctest/doctest.h>

#include "vault/crash_workload.h"

namespace tarn::vault::test {

TEST_CASE("no power cut loses a commit") {
  struct {
    uint32_t page_size;
    uint32_t operations;
    uint64_t seed;
    uint32_t cached_pages;
    CutPlan plan;
  } cases[] = {
      {512, 36, 1, 0, {}},
      {512, 30, 5, 3, {.stride = 3}},
      {512, 12, 2, 0, {.seeds = 1, .stride = 13, .depth = 1}},
      {4096, 30, 3, 0, {.stride = 9}},
      {4096, 12, 2, 0, {.seeds = 1, .stride = 17, .depth = 1}},
      {65536, 15, 4, 0, {.seeds = 1, .stride = 31}},
      {512, 30, 2, 0, {.seeds = 1, .stride = 151, .depth = 1, .kills = true}},
      {4096, 30, 2, 0, {.seeds = 1, .stride = 15, .depth = 1, .kills = true}},
  };
  for (const auto& row : cases) {
    CAPTURE(row.page_size);
    CAPTURE(row.seed);
    CutCheck check(row.plan);
    CHECK(check.FirstLoss(Record(row.page_size, row.operations, row.seed, row.cached_pages)) == "");
  }
}

TEST_CASE("a container grows over a second bitmap page and shrinks back between power cuts") {
  constexpr uint32_t kGroupSize = 4 * (512 - kPageHeaderSize);
  Recording recording{std::make_shared<CrashDisk>(), {}};
  HandleOwner handle;
  REQUIRE(FormatDisk(recording.disk, 512, &handle) == 0);
  PageForest forest(*handle);
  Forest model;
  for (uint32_t left = kGroupSize - 25; left > 1;) {
    const uint32_t count = left <= 50 ? left - 1 : std::min(forest.MostEntries(), left - 50);
    model.emplace_back(count, 1);
    REQUIRE(forest.AddGroup() == 0);
    REQUIRE(forest.Add(static_cast<uint32_t>(model.size()) - 1, 1, count) == 0);
    left -= count + 1;
  }
  const uint32_t last = static_cast<uint32_t>(model.size()) - 1;
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  recording.disk->StartLog();
  recording.Add(model);
  model[last].insert(model[last].end(), 30, 2);
  REQUIRE(forest.Add(last, 2, 30) == 0);
  recording.Add(model);
  CHECK(VaultBitmapCounts(*handle->mount->bitmap).total > kGroupSize + 2);
  model[last].resize(model[last].size() - 40);
  REQUIRE(forest.Remove(last, 40) == 0);
  recording.Add(model);
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  uint32_t used = 0;
  REQUIRE(VaultBitmapFindLastUsed(*handle->mount->bitmap, &used) == 0);
  REQUIRE(VaultBitmapResize(*handle->mount->bitmap, used + 1) == 0);
  CHECK(VaultBitmapCounts(*handle->mount->bitmap).total < kGroupSize + 2);
  REQUIRE(forest.Add(last, 3, 30) == 0);
  model[last].insert(model[last].end(), 30, 3);
  recording.Add(model);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  recording.Add(model);
  CHECK(CutCheck({.seeds = 1, .stride = 29}).FirstLoss(recording) == "");
}

}  // namespace tarn::vault::test
