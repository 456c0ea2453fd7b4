/*
 * Runs random operations on the array and on a std::vector side by side and compares them after
 * each step. A second test uses Record, whose constructor throws once a shared budget is used up,
 * to see that failed calls change nothing. A third holds on to a text's address while more are
 * added.
 */
#include "netlib/base/containers/ptr_array.h"

#include <doctest/doctest.h>

#include <random>
#include <string>

#include "netlib/base/containers/string_ptr_array.h"

using namespace tarn;

namespace {

// Can be made and copied only while the budget lasts.
struct Record {
  static inline int budget = 0;

  Record() {
    // The budget falls even when the constructor throws, so after one failure it stays below zero
    // and later constructions fail too.
    if (budget-- <= 0) throw std::bad_alloc();
  }
  Record(const Record&) : Record() {}
};

}  // namespace

TEST_CASE("the array does what a vector does, with copies of what it is given") {
  std::mt19937 random(6);
  PtrArray<std::string> array;
  std::vector<std::string> expected;
  for (int step = 0; step < 3000; ++step) {
    int count = static_cast<int>(expected.size());
    // Gives -1 to count + 1, so both sides of the valid range are tried.
    int index = static_cast<int>(random() % (count + 3)) - 1;
    bool inside = index >= 0 && index < count;
    std::string value = std::to_string(step);
    switch (random() % 5) {
      case 0:
      case 1:
        // A negative place is refused, but one past the end is moved back to it: with 4 elements,
        // index 5 inserts at 4.
        CHECK(array.InsertAt(index, value) == (index < 0 ? Error::kRefused : 0));
        if (index >= 0) expected.insert(expected.begin() + std::min(index, count), value);
        break;
      case 2:
        *array.AddNew() = value;
        expected.push_back(value);
        break;
      case 3:
        array.RemoveAt(index);
        if (inside) expected.erase(expected.begin() + index);
        break;
      case 4:
        // Below 30 elements three of four resizes are skipped, or the array would be cut short too
        // often to grow.
        if (count < 30 && random() % 4 != 0) break;
        CHECK(array.SetCount(index) == 0);
        expected.resize(std::max(index, 0));
        break;
    }
    auto elements = array.Elements();
    REQUIRE(std::vector<std::string>(elements.begin(), elements.end()) == expected);
    REQUIRE((array.GetAt(index) != nullptr) == (index >= 0 && index < array.Count()));
  }
}

TEST_CASE("an array that runs out of memory says so and stays as it was") {
  PtrArray<Record> array;
  // Two records leave a budget of one, so growing to five fails at the second of the three new
  // ones.
  Record::budget = 3;
  REQUIRE(array.SetCount(2) == 0);
  const Record* first = array.GetAt(0);
  CHECK(array.SetCount(5) == Error::kOutOfMemory);
  CHECK(array.AddNew() == nullptr);
  CHECK(array.InsertAt(0, *first) == Error::kOutOfMemory);
  CHECK(array.Count() == 2);
  CHECK(array.GetAt(0) == first);
}

TEST_CASE("texts stay where they are while others are added") {
  StringPtrArray texts;
  REQUIRE(texts.AddString("first") == 0);
  const char* first = texts.GetAt(0)->Data();
  for (int i = 0; i < 100; ++i) REQUIRE(texts.AddString(nullptr) == 0);
  CHECK(first == texts.GetAt(0)->Data());
  CHECK(first == std::string("first"));
}
