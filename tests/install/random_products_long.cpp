#include "install/random_products.h"

TEST_CASE("thousands of random installations of whole products end well") {
  tarn::RandomProducts products;
  for (uint32_t seed = 1000; seed < 6000; ++seed) {
    CAPTURE(seed);
    products.Run(seed, 12);
  }
}
