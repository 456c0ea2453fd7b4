// The cuts of crash.cpp for an hour's walk instead of a few seconds. TARN_CRASH_SEEDS says how far.

#include <doctest/doctest.h>

#include <cstdlib>

#include "vault/crash_workload.h"

namespace tarn::vault::test {

// Runs recorded workloads with three page sizes through CutCheck, five checks for each seed, and
// expects FirstLoss to find nothing.
TEST_CASE("no power cut loses a commit, on the long way") {
  const char* wanted = std::getenv("TARN_CRASH_SEEDS");
  // Unset means 20 seeds, 100 to 119; a text that doesn't start with a number gives 0, and then
  // nothing is checked.
  const uint64_t seeds = wanted != nullptr ? std::strtoull(wanted, nullptr, 10) : 20;
  for (uint64_t seed = 100; seed < 100 + seeds; ++seed) {
    CAPTURE(seed);
    const uint32_t shift = static_cast<uint32_t>(seed);
    CHECK(CutCheck({.seeds = 4}).FirstLoss(Record(512, 60, seed)) == "");
    // The offset follows the seed, so 41 seeds in a row use each offset once; seed 100 gives 18.
    CHECK(CutCheck({.seeds = 2, .stride = 41, .offset = shift % 41, .depth = 1})
              .FirstLoss(Record(512, 60, seed)) == "");
    CHECK(CutCheck({.seeds = 2, .stride = 3}).FirstLoss(Record(512, 60, seed, 1 + shift % 5)) == "");
    CHECK(CutCheck({.seeds = 2, .stride = 5, .offset = shift % 5}).FirstLoss(Record(4096, 60, seed)) == "");
    CHECK(CutCheck({.seeds = 2, .stride = 31, .offset = shift % 31}).FirstLoss(Record(65536, 40, seed)) ==
          "");
  }
}

}  // namespace tarn::vault::test
