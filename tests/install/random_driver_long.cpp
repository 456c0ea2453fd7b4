#include "install/random_driver.h"

TEST_CASE("forty thousand random runs of installations, removals and restarts end well") {
  for (uint32_t seed = 1000; seed < 41000; ++seed) {
    CAPTURE(seed);
    tarn::RandomDriver(seed).Run(12);
  }
}
