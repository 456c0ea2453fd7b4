// Whatever a program was doing with its cache when it was killed: what it had closed is there, and reaches the backend.
#include "cache/killed_process.h"

using namespace tarn::test;

TEST_CASE("a process that is killed" * doctest::skip()) {
  Killer::BeKilled();
}

TEST_CASE("no kill loses what was closed") {
  for (int plan = 0; plan < 3; ++plan) Killer(kKillPlans[plan]).Run(2, static_cast<uint32_t>(plan) + 1);
}
