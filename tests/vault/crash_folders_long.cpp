// Cuts everywhere, in many runs.

#include <doctest/doctest.h>

#include "vault/content_cuts.h"

namespace tarn::vault::test {

// Runs three folder plans for each of twelve seeds, 36 runs in all, and expects an empty answer
// from every one.
TEST_CASE("no power cut anywhere loses a name") {
  for (uint64_t seed = 1; seed <= 12; ++seed) {
    CAPTURE(seed);
    CHECK(CutFolderWork({512, 300, 40, 100, 1, seed}) == "");
    CHECK(CutFolderWork({512, 0, 40, 10, 1, seed}) == "");
    CHECK(CutFolderWork({4096, 300, 20, 200, 5, seed}) == "");
  }
}

}  // namespace tarn::vault::test
