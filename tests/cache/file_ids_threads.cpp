// Ids that are used again at once.
#include <atomic>
#include <thread>

#include "cache/program.h"

using namespace tarn::test;

TEST_CASE("who hears that a file isn't there can give its id to another one") {
  Program program(InMode(TarnCache_Mode_WriteBack));
  for (int round = 0; round < 300; ++round) {
    program.Open("new", 1);
    program.Close("new");
    program.Open("id", 1);
    program.Close("id");
    std::atomic<int> ready{0};
    std::atomic<bool> is_taken{false};
    Failure failure;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
      threads.emplace_back([&] {
        ++ready;
        while (ready < 4) std::this_thread::yield();
        const bool has_deleted = program.Do(TarnCache_Method_DeleteFile, {Address("id")}) == "";
        if (!has_deleted && !is_taken.exchange(true))
          failure = program.Do(TarnCache_Method_ChangeFileId, {Address("new"), Address("id")});
      });
    for (std::thread& thread : threads) thread.join();
    REQUIRE(failure == "");
    (void)program.Do(TarnCache_Method_DeleteFile, {Address("id")});  // unless a slow one has done so
  }
}
