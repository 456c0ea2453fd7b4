/*
 * Checks BasicString, a byte string with inline storage, mainly by applying the same random
 * operations to it and to std::string and comparing after each step. The remaining cases fix what
 * the standard string cannot show: capacities, refused lengths, wiping of secrets, error codes,
 * code pages and formats. Several operations are given pointers into the string they change, so a
 * source must outlast any move of the storage. Failed calls are expected to leave the contents
 * alone.
 */
#include "netlib/base/text/string.h"

#include <doctest/doctest.h>

#include <random>
#include <string>

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"

using namespace tarn;

namespace {

// The same random operations on a string of ours and on the standard one.
template <int N>
void CompareWithStandard(unsigned seed) {
  std::mt19937 random(seed);
  BasicString<N> ours;
  std::string standard;
  // Both ends are included, so upto(length) can pick the very end of the string.
  auto upto = [&](int limit) { return static_cast<int>(random() % (limit + 1)); };
  for (int step = 0; step < 3000; ++step) {
    int length = ours.Length();
    switch (upto(9)) {
      case 0: {
        // Three times in four the length is N - 1, N or N + 1, where the change between inline and
        // heap storage is likeliest to go wrong.
        std::string source(upto(3) == 0 ? upto(500) : upto(2) + N - 1, static_cast<char>(random()));
        CHECK(ours.Assign(source) == 0);
        standard = source;
        break;
      }
      case 1: {  // a part of the string becomes the string
        int start = upto(length), count = upto(length - start);
        // Source and target overlap, so the bytes must be moved in a way that allows for it.
        CHECK(ours.Assign(count, ours.Data() + start) == 0);
        standard = standard.substr(start, count);
        break;
      }
      case 2: {  // a part of the string is appended to it
        int start = upto(length), count = std::min(upto(length - start), 200);
        // Growing may replace the buffer that the source points into. The cap of 200 keeps the
        // string from doubling at each such step.
        CHECK(ours.AppendBytes(ours.Data() + start, count) == 0);
        standard += standard.substr(start, count);
        break;
      }
      case 3:
        CHECK(ours.AppendRepeated(upto(3), 'x') == 0);
        standard.resize(ours.Length(), 'x');
        break;
      case 4: {
        int shorter = upto(length);
        // A null source sets the length alone and keeps the bytes in front, unlike an ordinary
        // Assign.
        CHECK(ours.Assign(shorter, nullptr) == 0);
        standard.resize(shorter);
        break;
      }
      case 5: {
        int longer = length + upto(60);
        // The bytes gained must be zero, as resize makes them.
        CHECK(ours.SetLength(longer) == 0);
        standard.resize(longer);
        break;
      }
      case 6: {
        int count = upto(length);
        ours.DeleteFront(count);
        standard.erase(0, count);
        break;
      }
      case 7: {
        // The contents go through a copy and two moves and come back, so the standard string needs
        // no step of its own.
        BasicString<N> copy = ours, moved = std::move(copy);
        CHECK(copy.IsEmpty());
        ours = std::move(moved);
        break;
      }
      case 8:
        CHECK(ours.Append("ab") == 0);
        CHECK(ours.Replace("ab", 2, "bbb", 3) == 0);
        standard += "ab";
        // Steps over the inserted text, giving one pass from left to right: "aab" becomes "abbb",
        // and the "ab" newly formed at its front stays.
        for (size_t at = 0; (at = standard.find("ab", at)) != standard.npos; at += 3)
          standard.replace(at, 2, "bbb");
        break;
      case 9:
        // Keeps the strings small enough for each step to stay quick.
        if (length > 4000) {
          ours.Clear();
          standard.clear();
        }
        break;
    }
    REQUIRE(ours.View() == standard);
    // A zero must follow the last byte, whichever operation ran.
    REQUIRE(ours.Data()[ours.Length()] == 0);
  }
}

}  // namespace

TEST_CASE("a string holds what the standard one would") {
  CompareWithStandard<20>(1);
  CompareWithStandard<100>(2);
  CompareWithStandard<1024>(3);
}

TEST_CASE("contents move to the heap behind the inline capacity and grow by half") {
  String text;
  CHECK(text.AppendRepeated(99, 'a') == 0);
  CHECK(text.Capacity() == 99);
  CHECK(text.AppendRepeated(1, 'a') == 0);
  // 100 characters no longer fit inline, so the heap block gets 100 + 50. Going back to 99 returns
  // to the inline buffer. In the smaller string 21 + 10 gives 31.
  CHECK(text.Capacity() == 150);
  CHECK(text.Assign(99, nullptr) == 0);
  CHECK(text.Capacity() == 99);
  BasicString<20> small;
  CHECK(small.AppendRepeated(21, 'a') == 0);
  CHECK(small.Capacity() == 31);
}

TEST_CASE("a length that memory cannot hold is refused and changes nothing") {
  String text("abc");
  CHECK(text.Assign(0x7FFFFFFF, nullptr) == Error::kOutOfMemory);
  // Together with the 3 characters present this passes the largest int, so the sum must not be
  // allowed to wrap.
  CHECK(text.AppendRepeated(0x7FFFFFFE, 'x') == Error::kOutOfMemory);
  CHECK(text == "abc");
}

TEST_CASE("a secret is gone when the string lets it go") {
  // The string is built in memory owned by the test, so its bytes can still be looked at after the
  // destructor has run. The text is short enough to lie inside the object.
  alignas(String) char memory[sizeof(String)];
  auto holds_secret = [&] {
    return std::string_view(memory, sizeof memory).find("secret") != std::string_view::npos;
  };
  String* text = new (memory) String("secret");
  text->MakeSecure();
  CHECK(holds_secret());
  text->Clear();
  CHECK_FALSE(holds_secret());

  // With this setting the destructor must wipe too.
  ProcessSettings::zero_memory = true;
  CHECK(text->AssignSz("secret") == 0);
  text->~String();
  CHECK_FALSE(holds_secret());
  // The setting is shared by the whole process and would otherwise carry over into later cases.
  ProcessSettings::zero_memory = false;
}

TEST_CASE("searching") {
  String text("banana");
  // In FindInRange the first number is the length of the searched text, with -1 to measure it,
  // then come start and end. The end is exclusive: "na" at 4 needs an end of 6, so 5 misses it and
  // -1, meaning the end of the string, finds it.
  struct {
    int found;
    int expected;
  } cases[] = {
      {BytesFind(text, "an", 0), 1},
      {BytesFind(text, "an", 2), 3},
      {BytesFind(text, "", 0), 0},
      {BytesFind(text, "a", 6), -1},
      {BytesFind(text, "a", -1), -1},
      {text.FindLast("an", 5), 3},
      {text.FindLast("an", 2), 1},
      {text.FindLast("x", 5), -1},
      {text.FindInRange("na", -1, 0, 4), 2},
      {text.FindInRange("na", -1, 3, 5), -1},
      {text.FindInRange("na", -1, 3, -1), 4},
      {text.FindInRange(nullptr, 2, 0, -1), -1},
  };
  for (size_t row = 0; row < std::size(cases); ++row) {
    CAPTURE(row);
    CHECK(cases[row].found == cases[row].expected);
  }
  CHECK(text.StartsWith("ban"));
  CHECK(text.EndsWith("nana"));
  CHECK_FALSE(text.EndsWith("xbanana"));
  CHECK(text.EqualsIgnoreCase("BaNaNa"));
  CHECK(BytesEqualsData(text, "banana", -1));
  // The length given is compared too, so five matching bytes do not equal six.
  CHECK_FALSE(BytesEqualsData(text, "banana", 5));
}

TEST_CASE("editing in place") {
  // Literals are split after some hex escapes because a following b would be read as another hex
  // digit. The dot stuffing and quoting rows pass the string's own data as source.
  struct {
    const char* before;
    int (*edit)(String&);
    const char* after;
  } cases[] = {
      {" \t \xC3\x9C"
       "bung caf\xC3\xA9\r\n",
       [](String& s) { return s.TrimBlanks(), 0; },
       "\xC3\x9C"
       "bung caf\xC3\xA9"},
      {"--a-b-", [](String& s) { return s.Trim('-'), 0; }, "a-b"},
      {"+-+", [](String& s) { return s.TrimChars("+-"), 0; }, ""},
      {"aaa", [](String& s) { return s.Replace("aa", 2, nullptr, 0); }, "a"},
      {"aaa", [](String& s) { return s.Replace("a", 1, "bb", 2); }, "bbbbbb"},
      {"x\n\n", [](String& s) { return s.EnsureTrailingCrLf(); }, "x\n\r\n"},
      {"x\r\n\r\n", [](String& s) { return s.EnsureTrailingCrLf(); }, "x\r\n"},
      {".a\n.b.", [](String& s) { return s.AssignDotStuffed(s.Data()); }, "..a\n..b."},
      {"abcde", [](String& s) { return s.WriteAt(0, "--ABCD", 2, 4); }, "ABCDe"},
      {"abcde", [](String& s) { return BytesKeepRange(s, 1, 9); }, "bcde"},
      {"MiXed \xC3\x84", [](String& s) { return StrToUpperAscii(s), 0; }, "MIXED \xC3\x84"},
      {"a", [](String& s) { return s.AppendQuoted(s.Data()); }, "a\"a\""},
  };
  for (auto& c : cases) {
    CAPTURE(c.after);
    String text(c.before);
    CHECK(c.edit(text) == 0);
    CHECK(text == c.after);
  }
  String text("abcd");
  // Four bytes into a string of four are refused, whereas four into five passed above.
  CHECK(text.WriteAt(0, "ABCD", 0, 4) == Error::kWriteBeyondEnd);
  // Offset plus count would pass the largest int.
  CHECK(text.WriteAt(0x7FFFFFFF, "A", 0, 1) == Error::kWriteBeyondEnd);
  // A start at the end is an error, while a count that reaches too far is just cut, as "bcde"
  // shows above.
  CHECK(BytesKeepRange(text, 4, 5) == Error::kBadRange);
  CHECK(text == "abcd");
}

TEST_CASE("text between code pages and UTF-16") {
  String wide, narrow;
  CHECK(wide.AssignUtf16FromCodePage("a\xC3\xA9", 65001) == 0);
  // The UTF-16 text is held as bytes, low byte first, and its two-byte terminator counts in the
  // length: 2 + 2 + 2.
  CHECK(wide == std::string_view("a\0\xE9\0\0\0", 6));
  CHECK(narrow.AssignMultiByteFromUtf16(u"\xE9\x4E2D", 1252) == 0);
  // The second character has no place in code page 1252 and becomes a question mark.
  CHECK(narrow == std::string_view("\xE9?\0", 3));
  CHECK(narrow.AssignUtf16FromCodePage("\xC3(", 65001) == Error::kConversionFailed);
  CHECK(narrow == std::string_view("\xE9?\0", 3));
}

TEST_CASE("numbers and formats") {
  String text;
  CHECK(text.AppendInt64(INT64_MIN) == 0);
  CHECK(text.AppendHex(255) == 0);
  CHECK(text.AppendUInt(0xFFFFFFFF) == 0);
  // The pieces follow each other without separators: the smallest 64-bit number, 0xff and
  // 4294967295.
  CHECK(text == "-92233720368547758080xff4294967295");
  // Format replaces the old contents, and %S turns UTF-16 into UTF-8.
  CHECK(text.Format("%lld|%08X|%5s|%S", int64_t{1} << 40, 0xAB, "ab", u"\xE9") == 0);
  CHECK(text == "1099511627776|000000AB|   ab|\xC3\xA9");
}
