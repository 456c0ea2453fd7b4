/*
 * Checks both wildcard matchers against tables of edge cases, then against a plain recursive
 * matcher on random input. The random names and masks are short and use few letters, so stars
 * often have to be tried at several places. A drawn pair goes through both matchers, which must
 * agree with the recursion.
 */
#include "netlib/base/text/wildcard.h"

#include <doctest/doctest.h>

#include <random>
#include <string>

using namespace tarn;

TEST_CASE("a mask matches names as a search shows them") {
  struct {
    const char16_t* name;
    const char16_t* mask;
    bool matches;
  } cases[] = {
      {u"file.txt", u"*.TXT", true},
      {u"mississippi", u"*issip*", true},
      {u"aaab", u"*aab", true},
      {u"1000.dat", u"*00.dat", true},
      {u"ac", u"a?c", false},
      {u"readme", u"*.*", true},
      {u"readme", u"readme.", true},
      {u"read.me", u"*me.", false},
      {u"readme", u"*.txt", false},
      {u"a.b", u"*", true},
      {u"", u"*", true},
      {u"", u"?", false},
      {u"abcabd", u"*??d", true},
      {u"ab", u"*???", false},
      {u"abXabY", u"a*?bY", true},
  };
  for (auto& c : cases) {
    std::string mask(c.mask, c.mask + std::char_traits<char16_t>::length(c.mask));
    CAPTURE(mask);
    CHECK(WideWildcardMatch(c.name, c.mask, false) == c.matches);
  }
  CHECK_FALSE(WideWildcardMatch(u"file.txt", u"*.TXT", true));
  CHECK(WideWildcardMatch(u"read.me", u"*me.", true, MaskDots::kNotUnderStar));
}

namespace {

// A star either stands for nothing and leaves the mask, or swallows one character and stays.
// Trying both can take exponential time, so this suits short names.
bool MatchesByTrying(std::u16string_view name, std::u16string_view mask) {
  if (mask.empty()) return name.empty();
  if (mask[0] == u'*')
    return MatchesByTrying(name, mask.substr(1)) || (!name.empty() && MatchesByTrying(name.substr(1), mask));
  return !name.empty() && (mask[0] == u'?' || mask[0] == name[0]) &&
         MatchesByTrying(name.substr(1), mask.substr(1));
}

}  // namespace

TEST_CASE("going back to the last star finds every match") {
  std::mt19937 random(7);
  for (int round = 0; round < 20000; ++round) {
    std::u16string name(random() % 9, 0), mask(random() % 7, 0);
    for (char16_t& c : name) c = u"ab"[random() % 2];
    for (char16_t& c : mask) c = u"ab*?"[random() % 4];
    std::string shown = std::string(name.begin(), name.end()) + " " + std::string(mask.begin(), mask.end());
    CAPTURE(shown);
    bool expected = MatchesByTrying(name, mask);
    // The last arguments have opposite senses: true makes WideWildcardMatch heed case, but makes
    // HostMatch ignore it.
    REQUIRE(WideWildcardMatch(name, mask, true) == expected);
    std::string narrow_name(name.begin(), name.end()), narrow_mask(mask.begin(), mask.end());
    REQUIRE(HostMatch(narrow_name, narrow_mask, false) == expected);
  }
}

TEST_CASE("host patterns have sets and escapes") {
  // A range counts in either order, so [c-a] takes b. A hyphen before the closing bracket is
  // literal, and an unclosed set or a lone final backslash matches nothing here.
  struct {
    const char* text;
    const char* pattern;
    bool matches;
  } cases[] = {
      {"192.168.1.7", "192.168.1.*", true},
      {"host1", "host[0-9]", true},
      {"hostA", "host[f-a]", false},
      {"b", "[c-a]", true},
      {"a-", "a[x-]", true},
      {"a*", "a\\*", true},
      {"ab", "a\\*", false},
      {"a", "[a", false},
      {"a", "a\\", false},
      {"a", "", false},
      {"", "*", true},
  };
  for (auto& c : cases) {
    CAPTURE(c.pattern);
    CHECK(HostMatch(c.text, c.pattern, false) == c.matches);
  }
  CHECK(HostMatch("Host", "host", true));
  CHECK_FALSE(HostMatch("Host", "host", false));
  // With nine stars over 5000 characters, trying every split would practically never end. Going
  // back only to the last star needs at most about text length times pattern length steps.
  CHECK(HostMatch(std::string(5000, 'a'), "*a*a*a*a*a*a*a*a*b", false) == false);
}
