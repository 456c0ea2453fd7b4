/*
 * Checks the list in its two orders against standard containers that get the same random
 * operations. The unsorted list is compared with a vector, where place and duplicates count. The
 * sorted list is compared with a std::set under the same descending order, where the comparison
 * alone decides the place.
 */
#include "netlib/base/containers/sync_ptr_list.h"

#include <doctest/doctest.h>

#include <random>
#include <set>
#include <vector>

using namespace tarn;

namespace {

template <class List>
std::vector<int> Values(const List& list) {
  return {list.Elements().begin(), list.Elements().end()};
}

}  // namespace

TEST_CASE("an unsorted list does what a vector does, and passes over places that it does not have") {
  std::mt19937 random(1);
  SyncPtrList<int> list(Locking::kOwn);
  std::vector<int> expected;
  for (int step = 0; step < 5000; ++step) {
    int count = static_cast<int>(expected.size());
    // Gives -2 to count + 1, so places before the start and behind the end come up as well.
    int index = static_cast<int>(random() % (count + 4)) - 2;
    int value = static_cast<int>(random() % 50);
    bool inside = index >= 0 && index < count;
    switch (random() % 6) {
      case 0:
      case 1:
        list.Add(value);
        expected.push_back(value);
        break;
      case 2:
        list.InsertAt(index, value);
        // Inserting at count appends, and a place further out is ignored instead of being moved to
        // the end.
        if (index >= 0 && index <= count) expected.insert(expected.begin() + index, value);
        break;
      case 3:
        CHECK(list.TakeAt(index) == (inside ? expected[index] : 0));
        if (inside) expected.erase(expected.begin() + index);
        break;
      case 4: {
        int length = static_cast<int>(random() % 4) - 1;
        list.RemoveRange(index, length);
        // A range is removed whole or not at all: with 3 elements, index 2 and length 2 reach 4,
        // so nothing goes.
        if (index >= 0 && length > 0 && index + length <= count) {
          expected.erase(expected.begin() + index, expected.begin() + index + length);
        }
        break;
      }
      case 5: {
        auto found = std::find(expected.begin(), expected.end(), value);
        CHECK(list.Find(value) == (found == expected.end() ? -1 : found - expected.begin()));
        list.RemoveKey(value);
        // With only 50 different values duplicates are common, and RemoveKey may take just the
        // first of them, the one that Find reports.
        if (found != expected.end()) expected.erase(found);
        break;
      }
    }
    REQUIRE(Values(list) == expected);
  }
}

TEST_CASE("a sorted list keeps its order, whatever place is asked for, and refuses equals") {
  std::mt19937 random(2);
  SyncPtrList<int, std::greater<>> list(Locking::kNone, Order::kSorted);
  std::set<int, std::greater<>> expected;
  for (int step = 0; step < 2000; ++step) {
    int value = static_cast<int>(random() % 300);
    if (step % 3 == 0) {
      list.RemoveKey(value);
      expected.erase(value);
    } else if (step % 3 == 1) {
      CHECK(list.Add(value) == expected.insert(value).second);
    } else {
      // The place 0 is only a request: the value must land where the order puts it, and an equal
      // one is dropped.
      list.InsertAt(0, value);
      expected.insert(value);
    }
    auto found = expected.find(value);
    // Find gives the place in descending order, so in 9, 5, 2 the value 5 is at 1.
    REQUIRE(list.Find(value) == (found == expected.end() ? -1 : std::distance(expected.begin(), found)));
  }
  CHECK(Values(list) == std::vector<int>(expected.begin(), expected.end()));
}
