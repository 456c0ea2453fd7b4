// Lets every write, size change and flush fail in turn. What was reported as done has to be there after the next
// open, and after the power cut that follows a lost write; what was reported as failed is not half there.

#include <doctest/doctest.h>

#include "vault/crash_workload.h"

namespace tarn::vault::test {

namespace {

constexpr uint32_t kOperations = 25;

struct Outcome {
  Forest done;     // by all that was reported
  Forest perhaps;  // the same with the operation after which the container gave up
  size_t calls = 0;
};

// A failed operation is forgotten, and the work goes on; after a failure of the container it fails to the end.
Outcome RunWithFault(const DiskPtr& disk, const DiskFault& fault) {
  HandleOwner handle;
  REQUIRE(FormatDisk(disk, 512, &handle) == 0);
  disk->StartLog();
  disk->SetFault(fault);
  PageForest forest(*handle);
  Outcome outcome;
  bool has_failed = false;
  Dice dice(5);
  for (uint32_t i = 0; i < kOperations; ++i) {
    Forest next = outcome.done;
    int error = Operate(forest, *handle, &next, i + 1, dice);
    if (error == 0) CHECK_FALSE(has_failed);
    if (error == 0) outcome.done = next;
    if (handle->mount->container->failure() != 0 && !has_failed) {
      has_failed = true;
      outcome.perhaps = next;
    }
  }
  if (!has_failed) outcome.perhaps = outcome.done;
  outcome.calls = disk->CallCount();
  int closed = VaultCloseAndFree(std::move(handle));
  if (has_failed) CHECK(closed != 0);
  disk->SetFault({});
  return outcome;
}

void CheckOutcome(const DiskPtr& disk, const Outcome& outcome) {
  HandleOwner handle;
  REQUIRE(OpenDisk(disk, &handle) == 0);
  Forest found;
  std::string fault;
  REQUIRE(PageForest(*handle).Read(&found, &fault) == 0);
  REQUIRE(PageForest(*handle).CheckBitmap(&fault) == 0);
  CHECK(fault == "");
  CHECK((found == outcome.done || found == outcome.perhaps));
}

}  // namespace

TEST_CASE("a failing disk costs nothing that was reported as done") {
  struct {
    std::string name;
    DiskFault fault;
  } cases[] = {
      {"any call once", {}},
      {"any call from there on", {.forever = true}},
      {"a flush once", {.writes = false, .sizes = false}},
      {"the disk is full from there on",
       {.forever = true, .error = platform::SystemError::kDiskFull, .writes = false, .flushes = false}},
  };
  for (auto& row : cases) {
    CAPTURE(row.name);
    for (size_t call = 0, calls = 1; call < calls; ++call) {
      CAPTURE(call);
      row.fault.call = call;
      auto disk = std::make_shared<CrashDisk>();
      const Outcome outcome = RunWithFault(disk, row.fault);
      calls = std::max(calls, outcome.calls);
      PowerCuts cuts(*disk);
      cuts.MoveTo(disk->log().size());
      auto after_cut = std::make_shared<CrashDisk>(cuts.Image(PowerCuts::SomeSectors(call)));
      // The next process reads what the system still has in memory, and must not rely on it.
      CheckOutcome(disk, outcome);
      CheckOutcome(after_cut, outcome);
      PowerCuts later(*disk);
      later.MoveTo(disk->log().size());
      CheckOutcome(std::make_shared<CrashDisk>(later.Image(Leftover::kNothing)), outcome);
    }
  }
}

}  // namespace tarn::vault::test
