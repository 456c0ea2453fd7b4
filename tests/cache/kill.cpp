// Whatever a program was doing with its cache when it was killed: what it had closed is there, and reaches the backend.
#include "cache/killed_process.h"
#include "cache/program.h"

using namespace tarn::test;

TEST_CASE("a process that is killed" * doctest::skip()) {
  Killer::BeKilled();
}

TEST_CASE("no kill loses what was closed") {
  for (int plan = 0; plan < 3; ++plan) Killer(kKillPlans[plan]).Run(2, static_cast<uint32_t>(plan) + 1);
}

TEST_CASE("a new file that nobody closes is safe when it has rested") {
  Program program;
  bool is_there = false;
  for (useconds_t patience = 10'000; !is_there && patience < 10'000'000; patience *= 2) {
    program.Open("file", 5);
    program.clock().Advance(20'000);
    usleep(patience);  // the saver has its own thread
    program.Crash();
    is_there = program.cache().HasFile("file");
  }
  CHECK(is_there);
}
