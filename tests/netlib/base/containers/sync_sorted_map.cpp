/*
 * Compares the map with std::map over random operations, then checks two promises that callers may
 * lean on: a reference from Lookup outlives changes to other keys, and the comparison given to the
 * constructor decides which keys are the same.
 */
#include "netlib/base/containers/sync_sorted_map.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>

using namespace tarn;

TEST_CASE("a map does what std::map does, with an empty value for absent keys") {
  std::mt19937 random(3);
  SyncSortedMap<int, std::string> map(Locking::kOwn);
  std::map<int, std::string> expected;
  for (int step = 0; step < 5000; ++step) {
    int key = static_cast<int>(random() % 100) - 50;
    std::string value = std::to_string(step);
    switch (random() % 4) {
      case 0:
        // InsertPair leaves the value of a present key alone and returns false, while Store below
        // replaces it and returns true only for a new key.
        CHECK(map.InsertPair(key, value) == expected.emplace(key, value).second);
        break;
      case 1:
        CHECK(map.Store(key, value) == expected.insert_or_assign(key, value).second);
        break;
      case 2:
        // For an absent key operator[] makes an empty string, which is what TakeKey must return;
        // the erase then removes that entry again.
        CHECK(map.TakeKey(key) == expected[key]);
        expected.erase(key);
        break;
      case 3:
        map.RemoveKey(key);
        expected.erase(key);
        break;
    }
    auto found = expected.find(key);
    CHECK(map.Lookup(key) == (found == expected.end() ? "" : found->second));
    REQUIRE(map.Count() == static_cast<int>(expected.size()));
  }
  CHECK(std::ranges::equal(map.Pairs(), expected));
}

TEST_CASE("a value stays where it is while other keys come and go") {
  SyncSortedMap<int, int> map;
  map.InsertPair(1000, 7);
  const int& value = map.Lookup(1000);
  // The loop also meets key 1000, where the insertion must be refused and the 7 left in place.
  for (int key = 0; key < 2000; ++key) map.InsertPair(key, key);
  for (int key = 0; key < 500; ++key) map.RemoveKey(key);
  map.Store(1000, 8);
  CHECK(value == 8);
}

TEST_CASE("keys that the chosen order finds equal are one") {
  using Less = bool (*)(const std::string&, const std::string&);
  Less by_length = [](const std::string& a, const std::string& b) { return a.size() < b.size(); };
  SyncSortedMap<std::string, int, Less> map(Locking::kNone, by_length);
  map.InsertPair("bbb", 1);
  map.InsertPair("a", 2);
  // Both keys have three letters, so "ccc" counts as "bbb" and the value 1 stays.
  CHECK_FALSE(map.InsertPair("ccc", 3));
  CHECK(map.Lookup("xyz") == 1);
  CHECK(map.Pairs().begin()->first == "a");
}
