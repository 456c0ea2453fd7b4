#include "install/random_products.h"

TEST_CASE("random installations of whole products end well") {
  tarn::RandomProducts products;
  for (uint32_t seed = 0; seed < 10; ++seed) {
    CAPTURE(seed);
    products.Run(seed, 8);
  }
}
