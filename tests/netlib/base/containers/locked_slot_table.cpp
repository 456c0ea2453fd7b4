#include "netlib/base/containers/locked_slot_table.h"

#include <doctest/doctest.h>

#include <set>
#include <string>

#include "platform/clock/times.h"

using namespace tarn;

namespace {

constexpr int kKeptWhateverTheirAge = 126;

// Tells which of the values still live.
struct Value {
  std::set<int>* living;
  int number;

  Value(std::set<int>* all, int its_number) : living(all), number(its_number) { living->insert(number); }
  Value(Value&& other) noexcept : living(std::exchange(other.living, nullptr)), number(other.number) {}
  ~Value() {
    if (living) living->erase(number);
  }
};

}  // namespace

TEST_CASE("a returned value lives for ten seconds, and longer while few follow it") {
  platform::ManualClock clock;
  std::set<int> living;
  {
    LockedSlotTable table;
    int next = 0;
    auto add = [&](int count) {
      while (count-- > 0) table.Add(Value(&living, next++));
    };
    const Value& oldest = table.Add(Value(&living, next++));
    add(kKeptWhateverTheirAge - 1);
    clock.Advance(3'600'000);
    CHECK(living.size() == kKeptWhateverTheirAge);
    CHECK(oldest.number == 0);

    add(2);
    CHECK(*living.begin() == 2);

    add(1000);
    clock.Advance(10'000);
    add(1);
    CHECK(*living.begin() == kKeptWhateverTheirAge);
    CHECK(living.size() == 2 + 1000 + 1);
    clock.Advance(1);
    add(1);
    CHECK(living.size() == kKeptWhateverTheirAge);
  }
  CHECK(living.empty());
}
