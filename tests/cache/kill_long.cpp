#include "cache/killed_process.h"

using namespace tarn::test;

TEST_CASE("no kill loses what was closed, in any way of writing back") {
  for (uint32_t seed = 1; seed <= 10; ++seed)
    for (const KillPlan& plan : kKillPlans) {
      CAPTURE(plan.name);
      CAPTURE(seed);
      Killer(plan).Run(30, seed);
    }
}
