// Whether the cuts of crash.cpp would notice: each kind of barrier is left out in turn, and something must get lost.

#include <doctest/doctest.h>

#include "vault/crash_workload.h"

namespace tarn::vault::test {

TEST_CASE("the cuts notice every barrier that is left out") {
  struct {
    BarrierPoint point;
    std::string name;
    int depth;  // 1: the loss takes a second cut, after a recovery
    bool kills = false;
    uint32_t page_size = 512;  // larger ones have room for seals
  } cases[] = {
      {BarrierPoint::kJournal, "journal", 0},
      {BarrierPoint::kSlot, "slot", 0},
      {BarrierPoint::kApplied, "applied", 0},
      {BarrierPoint::kSlotCleared, "slot cleared", 0},
      {BarrierPoint::kClosedPages, "closed pages", 0},
      {BarrierPoint::kTakenOver, "taken over", 1, true},
      {BarrierPoint::kRecoveredPages, "recovered pages", 1},
      {BarrierPoint::kRecoveredHeader, "recovered header", 1},
      {BarrierPoint::kNewMarker, "new marker", 0},
      {BarrierPoint::kSlot, "seal", 0, false, 4096},
      {BarrierPoint::kApplied, "applied, with seals", 0, false, 4096},
      {BarrierPoint::kSlotCleared, "seal that is over", 0, false, 4096},
  };
  for (const auto& row : cases) {
    CAPTURE(row.name);
    DropBarriersForTest(row.point);
    CutCheck check({.seeds = 4, .stride = row.depth == 0 ? 1u : 5u, .depth = row.depth, .kills = row.kills});
    const std::string loss = check.FirstLoss(Record(row.page_size, 40, 2));
    DropBarriersForTest(BarrierPoint::kNone);
    CHECK(loss != "");
  }
}

}  // namespace tarn::vault::test
