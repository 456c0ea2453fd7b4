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
    CutPlan plan;
  } cases[] = {
      {512, 50, 1, {.seeds = 3}},
      {512, 12, 2, {.seeds = 1, .stride = 5, .depth = 1}},
      {4096, 40, 3, {.stride = 7}},
      {65536, 30, 4, {.stride = 19}},
  };
  for (const auto& row : cases) {
    CAPTURE(row.page_size);
    CAPTURE(row.seed);
    CutCheck check(row.plan);
    CHECK(check.FirstLoss(Record(row.page_size, row.operations, row.seed)) == "");
  }
}

TEST_CASE("the cuts notice every barrier that is left out") {
  struct {
    BarrierPoint point;
    std::string name;
    int depth;  // 1: the loss takes a second cut, after a recovery
  } cases[] = {
      {BarrierPoint::kJournal, "journal", 0},
      {BarrierPoint::kSlot, "slot", 0},
      {BarrierPoint::kApplied, "applied", 0},
      {BarrierPoint::kSlotCleared, "slot cleared", 0},
      {BarrierPoint::kClosedPages, "closed pages", 0},
      {BarrierPoint::kRecoveredPages, "recovered pages", 1},
      {BarrierPoint::kRecoveredHeader, "recovered header", 1},
      {BarrierPoint::kNewMarker, "new marker", 0},
  };
  for (const auto& row : cases) {
    CAPTURE(row.name);
    DropBarriersForTest(row.point);
    CutCheck check({.seeds = 3, .depth = row.depth});
    std::string loss = check.FirstLoss(Record(512, 40, 2));
    DropBarriersForTest(BarrierPoint::kNone);
    CHECK(loss != "");
  }
}

}  // namespace tarn::vault::test
