/*
 * Checks PackedStringList against a vector of strings through a long run of random operations,
 * then its size limit, numbers and splitting. Values copies the entries out by iteration, so
 * comparing the two also tests the iterator. Entries carry their own length and may hold zero
 * bytes. Bad indexes are reported by code and leave the list as it was.
 */
#include "netlib/base/text/packed_string_list.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <string>

#include "netlib/base/errors.h"

using namespace tarn;

namespace {

std::vector<std::string> Values(const PackedStringList& list) {
  std::vector<std::string> values;
  for (const auto& entry : list) values.emplace_back(entry.View());
  return values;
}

}  // namespace

TEST_CASE("the list does what a vector of strings does") {
  // The fixed seed makes a failing step repeatable.
  std::mt19937 random(4);
  PackedStringList list;
  std::vector<std::string> expected;
  for (int step = 0; step < 5000; ++step) {
    int count = static_cast<int>(expected.size());
    // Runs from -1 to count + 1, so each step can also hit just outside either end.
    int index = static_cast<int>(random() % (count + 3)) - 1;
    bool inside = index >= 0 && index < count;
    // Up to 49 bytes of value 0, 1 or 2: zero bytes show that lengths do not depend on a
    // terminator, and the small choice makes IndexOf find matches.
    std::string entry(random() % 50, static_cast<char>(random() % 3));
    switch (random() % 7) {
      case 0:
        CHECK(list.Append(entry) == 0);
        expected.push_back(entry);
        break;
      case 1:  // from the list itself
        // The source lies in the list's own storage, which may move while the entry is added. An
        // index outside the list has length 0 and adds an empty entry.
        CHECK(list.Append({list.GetAt(index), static_cast<size_t>(list.GetLengthAt(index))}) == 0);
        expected.push_back(inside ? std::string(expected[index]) : "");
        break;
      case 2:
        CHECK(list.SetAt(index, entry) == (inside ? 0 : Error::kBadRange));
        if (inside) expected[index] = entry;
        break;
      case 3:
        CHECK(list.InsertAt(index, entry) == (inside || index == count ? 0 : Error::kBadRange));
        if (inside || index == count) expected.insert(expected.begin() + index, entry);
        break;
      case 4:
        CHECK(list.RemoveAt(index) == (inside ? 0 : Error::kBadRange));
        if (inside) expected.erase(expected.begin() + index);
        break;
      case 5: {
        auto found = std::find(expected.begin() + (inside ? index : 0), expected.end(), entry);
        CHECK(list.IndexOf(entry, inside ? index : 0) ==
              (found == expected.end() ? -1 : found - expected.begin()));
        break;
      }
      case 6:
        // While there are fewer than 20 entries, most of these steps are skipped, or the cuts
        // would keep the list too short to test much.
        if (count < 20 && random() % 4 != 0) break;
        // Can cut the list anywhere or add one empty entry; -1 succeeds and changes nothing.
        CHECK(list.SetCount(index) == 0);
        if (index >= 0) expected.resize(index);
        break;
    }
    REQUIRE(Values(list) == expected);
  }
}

TEST_CASE("an entry of 16 MiB is refused and the list stays") {
  PackedStringList list;
  REQUIRE(list.Append("a") == 0);
  // 16,777,215 bytes is the longest entry accepted; one byte more is refused both for a new entry
  // and for replacing an old one.
  std::string longest(0xFFFFFF, 'x');
  CHECK(list.Append(longest) == 0);
  longest += 'x';
  CHECK(list.Append(longest) == Error::kOutOfMemory);
  CHECK(list.SetAt(0, longest) == Error::kOutOfMemory);
  CHECK(list.Count() == 2);
  CHECK(list.GetAt(0) == std::string("a"));
}

TEST_CASE("numbers are kept as decimal text") {
  PackedStringList list;
  REQUIRE(list.AppendInt(-7) == 0);
  REQUIRE(list.AppendInt64(INT64_MIN) == 0);
  REQUIRE(list.SetIntAt(0, 12) == 0);
  CHECK(list.GetAt(0) == std::string("12"));
  CHECK(list.GetIntAt(0) == 12);
  CHECK(list.GetInt64At(1) == INT64_MIN);
  CHECK(list.GetIntAt(2) == 0);
}

TEST_CASE("a text is split at a separator") {
  // Pieces lose the blanks and line ends around them, and a single ";" is not the separator ";;".
  // An empty separator leaves the text in one piece.
  struct {
    const char* text;
    const char* separator;
    bool drop_empty;
    std::vector<std::string> pieces;
  } cases[] = {
      {"a,,b", ",", false, {"a", "", "b"}},
      {"a,,b", ",", true, {"a", "b"}},
      {"\t Übung \r\n;; x;", ";;", false, {"Übung", "x;"}},
      {"a;;", ";;", false, {"a", ""}},
      {"", ",", false, {""}},
      {"", ",", true, {}},
      {nullptr, ",", true, {}},
      {"a,b", "", false, {"a,b"}},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    PackedStringList list;
    REQUIRE(list.Append("old") == 0);
    // Split replaces what the list held, so "old" must be gone even when there are no pieces.
    CHECK(list.Split(c.text, c.separator, c.drop_empty) == 0);
    CHECK(Values(list) == c.pieces);
  }
}

TEST_CASE("settings are appended without blanks and empty pieces") {
  PackedStringList list;
  REQUIRE(list.Append("old") == 0);
  // Adds behind the existing entries, and trims spaces but not the tab after b.
  CHECK(list.SplitTrimmed(" a , , b\t,", ',') == 0);
  CHECK(Values(list) == std::vector<std::string>{"old", "a", "b\t"});
}
