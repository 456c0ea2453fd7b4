#include "install/random_driver.h"

TEST_CASE("random installations, removals and restarts end well") {
  for (uint32_t seed = 0; seed < 25; ++seed) {
    CAPTURE(seed);
    tarn::RandomDriver(seed).Run(12);
  }
}
