#include <doctest/doctest.h>

#include <memory>
#include <thread>
#include <vector>

#include "netlib/base/containers/sync_ptr_list.h"
#include "netlib/base/containers/sync_sorted_map.h"

using namespace tarn;

namespace {

// Tells, when it is destroyed, whether another thread could use its list.
struct Leaver {
  SyncPtrList<std::unique_ptr<Leaver>>* list;
  int* left;
  ~Leaver() {
    ++*left;
    std::thread([this] { list->Count(); }).join();
  }
};

}  // namespace

TEST_CASE("many threads keep a value each in one map, and read it without the lock") {
  constexpr int kThreads = 16;
  SyncSortedMap<int, std::unique_ptr<int>> map(Locking::kOwn);
  std::vector<std::thread> threads;
  for (int id = 0; id < kThreads; ++id) {
    threads.emplace_back([&map, id] {
      for (int round = 0; round < 300; ++round) {
        map.Store(id, std::make_unique<int>(round));
        map.Store(id, std::make_unique<int>(round + id));
        if (*map.Lookup(id) != round + id) return;
        if (round % 3 == 0) map.RemoveKey(id);
      }
    });
  }
  for (auto& thread : threads) thread.join();
  CHECK(map.Count() == kThreads);
}

TEST_CASE("each element that threads add and take is handed over once") {
  constexpr int kThreads = 8, kEach = 500;
  SyncPtrList<int> list(Locking::kOwn), taken(Locking::kOwn, Order::kSorted);
  std::vector<std::thread> threads;
  for (int id = 0; id < kThreads; ++id) {
    threads.emplace_back([&, id] {
      for (int i = 0; i < kEach; ++i) {
        list.Add(id * kEach + i + 1);
        taken.Add(list.TakeAt(0));
      }
    });
  }
  for (auto& thread : threads) thread.join();
  CHECK(taken.Count() == kThreads * kEach);
}

TEST_CASE("what leaves the list is destroyed once, without the list's lock") {
  int left = 0;
  SyncPtrList<std::unique_ptr<Leaver>> list(Locking::kOwn);
  auto add = [&](int count) {
    while (count-- > 0) list.Add(std::unique_ptr<Leaver>(new Leaver{&list, &left}));
  };
  add(6);
  list.RemoveAt(5);
  CHECK(left == 1);
  list.RemoveRange(1, 2);
  CHECK(left == 3);
  list.RemoveKey(list.Elements()[0]);
  CHECK(left == 4);
  std::unique_ptr<Leaver> taken = list.TakeAt(0);
  CHECK(left == 4);
  list.RemoveAll();
  CHECK(left == 5);
  taken.reset();
  CHECK(left == 6);
}
