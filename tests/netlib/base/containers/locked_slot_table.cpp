/*
 * Adds texts to the table under a manual clock and keeps the addresses it returns, then reads
 * through them after the clock has moved, so lifetime and reuse are tested without waiting.
 */
#include "netlib/base/containers/locked_slot_table.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

#include "platform/clock/times.h"

using namespace tarn;

// Under the address sanitizer reading a text that has gone ends the test.
TEST_CASE("a returned text lives for ten seconds, and longer while few follow it") {
  platform::ManualClock clock;
  LockedSlotTable table;
  // Each number gives a different length, so no two texts are equal and none can share an entry.
  const auto text = [](int number) { return std::u16string(static_cast<size_t>(100 + number), u'x'); };
  std::vector<const std::u16string*> returned;
  for (int i = 0; i < 126; ++i) returned.push_back(&table.Add(text(i)));
  clock.Advance(3'600'000);
  CHECK(*returned[0] == text(0));

  for (int i = 126; i < 1126; ++i) returned.push_back(&table.Add(text(i)));
  clock.Advance(10'000);
  table.Add(text(2000));
  for (int i = 126; i < 1126; ++i) CHECK(*returned[static_cast<size_t>(i)] == text(i));
}

TEST_CASE("a text that is asked for again and again is kept once") {
  platform::ManualClock clock;
  LockedSlotTable table;
  const std::u16string* first = &table.Add(u"label");
  for (int i = 0; i < 1000; ++i) {
    // A thousand steps of 20 ms make 20 seconds, twice the lifetime, yet the label is asked for
    // again at each step.
    clock.Advance(20);
    table.Add(u"other" + std::u16string(static_cast<size_t>(i % 50), u'x'));
    CHECK(&table.Add(u"label") == first);
  }
}
