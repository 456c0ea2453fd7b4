/*
 * Pins how waiting on several events picks, takes or leaves signals, and how events and countdowns
 * behave between threads. The first cases run on one thread with short timeouts, where -1 means
 * that nothing was taken. The later ones start threads and rely on the events themselves for
 * order, so a lost or doubled signal shows up as a hang or a wrong count.
 */
#include <doctest/doctest.h>

#include <array>
#include <atomic>
#include <memory>
#include <thread>
#include <vector>

#include "netlib/base/threads/countdown_event.h"
#include "netlib/base/threads/waitable_event.h"

using namespace tarn;

namespace {

constexpr int kMostEvents = 15;

// The vector of raw pointers is the form WaitForEvents takes, and its indexes are the results of a
// wait. The pointers stay valid while the other vector grows, because the events live on the heap.
struct Events {
  std::vector<std::unique_ptr<WaitableEvent>> owned;
  std::vector<WaitableEvent*> all;

  Events(int count, EventReset reset) {
    for (int i = 0; i < count; ++i) {
      owned.push_back(std::make_unique<WaitableEvent>(reset));
      all.push_back(owned.back().get());
    }
  }
};

}  // namespace

TEST_CASE("a wait for one of several takes the lowest signalled event and leaves the others") {
  Events events(kMostEvents, EventReset::kAutomatic);
  CHECK(WaitForEvents(events.all, false, 0) == -1);
  // Event 14 is set before event 3, yet 3 is returned first: the index decides, not the order of
  // signalling. The next wait then finds 14 still set.
  events.all[14]->Set();
  events.all[3]->Set();
  CHECK(WaitForEvents(events.all, false, kWaitForever) == 3);
  CHECK(WaitForEvents(events.all, false, kWaitForever) == 14);
  CHECK(WaitForEvents(events.all, false, 1) == -1);

  Events manual(2, EventReset::kManual);
  manual.all[1]->Set();
  CHECK(WaitForEvents(manual.all, false, 0) == 1);
  CHECK(WaitForEvents(manual.all, false, 0) == 1);
  manual.all[1]->Reset();
  CHECK(WaitForEvents(manual.all, false, 0) == -1);
}

TEST_CASE("a wait for all takes none until it can take all") {
  Events events(3, EventReset::kAutomatic);
  events.all[0]->Set();
  events.all[2]->Set();
  CHECK(WaitForEvents(events.all, true, 1) == -1);
  // This proves that the failed wait left event 2 set, but it also takes the signal, so the thread
  // below must set it again.
  CHECK(events.all[2]->Wait(0));
  events.all[1]->Set();
  std::thread setter([&] { events.all[2]->Set(); });
  CHECK(WaitForEvents(events.all, true, kWaitForever) == 0);
  CHECK(WaitForEvents(events.all, false, 0) == -1);
  setter.join();
}

TEST_CASE("no wait begins for no events or for more than 15") {
  CHECK(WaitForEvents({}, false, kWaitForever) == -1);
  Events events(kMostEvents + 1, EventReset::kManual);
  // With all 16 events set, a wait that did begin would return an index at once, so -1 can only be
  // a refusal.
  for (WaitableEvent* event : events.all) event->Set();
  CHECK(WaitForEvents(events.all, false, kWaitForever) == -1);
}

TEST_CASE("each signal of an automatic event lets one thread pass") {
  constexpr int kThreads = 8, kRounds = 200;
  WaitableEvent ping(EventReset::kAutomatic), pong(EventReset::kAutomatic), stop(EventReset::kManual);
  std::atomic<int> passed = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([&] {
      // The stop event comes first because the lowest index wins; its result 0 ends the loop even
      // if ping is set too.
      std::array<WaitableEvent*, 2> events{&stop, &ping};
      while (WaitForEvents(events, false, kWaitForever) == 1) {
        ++passed;
        pong.Set();
      }
    });
  }
  for (int round = 1; round <= kRounds; ++round) {
    ping.Set();
    pong.Wait();
    // The count is raised before pong is set, and the next ping waits for pong, so the number is
    // exact here.
    REQUIRE(passed == round);
  }
  stop.Set();
  for (auto& thread : threads) thread.join();
}

TEST_CASE("whoever waited for a countdown may destroy it") {
  constexpr int kWorkers = 4;
  for (int round = 0; round < 200; ++round) {
    auto left = std::make_unique<CountdownEvent>(kWorkers);
    std::vector<std::thread> workers;
    for (int i = 0; i < kWorkers; ++i) workers.emplace_back([raw = left.get()] { raw->Add(-1); });
    CHECK(left->Zero().Wait());
    CHECK(left->IsZero());
    // The countdown is destroyed before the joins, while a worker may still be returning from Add.
    // Add must therefore not touch the object once the waiter can wake.
    left.reset();
    for (auto& worker : workers) worker.join();
  }
}
