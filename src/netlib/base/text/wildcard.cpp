#include "netlib/base/text/wildcard.h"

#include <utility>

#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

constexpr size_t kNowhere = static_cast<size_t>(-1);

struct PatternElement {
  bool matches = false;
  size_t next = 0;  // behind the element; kNowhere when the pattern ends within it
};

PatternElement MatchSet(char c, std::string_view pattern, size_t at) {
  PatternElement element;
  for (++at; at < pattern.size(); ++at) {
    if (pattern[at] == ']') {
      element.next = at + 1;
      return element;
    }
    char low = pattern[at], high = low;
    if (at + 2 < pattern.size() && pattern[at + 1] == '-' && pattern[at + 2] != ']') {
      high = pattern[at + 2];
      at += 2;
    }
    if (low > high) std::swap(low, high);
    element.matches = element.matches || (low <= c && c <= high);
  }
  element.next = kNowhere;
  return element;
}

PatternElement MatchElement(char c, std::string_view pattern, size_t at, bool ignore_case) {
  if (pattern[at] == '?') return {true, at + 1};
  if (pattern[at] == '[') return MatchSet(c, pattern, at);
  if (pattern[at] == '\\' && ++at == pattern.size()) return {false, kNowhere};
  bool same = ignore_case ? ToLowerAscii(c) == ToLowerAscii(pattern[at]) : c == pattern[at];
  return {same, at + 1};
}

}  // namespace

bool HostMatch(std::string_view text, std::string_view pattern, bool ignore_case) {
  size_t in_text = 0, in_pattern = 0;
  size_t star = kNowhere, retry = 0;
  while (in_text < text.size()) {
    if (in_pattern < pattern.size() && pattern[in_pattern] == '*') {
      star = ++in_pattern;
      retry = in_text + 1;
      continue;
    }
    PatternElement element;
    if (in_pattern < pattern.size()) element = MatchElement(text[in_text], pattern, in_pattern, ignore_case);
    if (element.next == kNowhere) return false;
    if (element.matches) {
      ++in_text;
      in_pattern = element.next;
    } else if (star != kNowhere) {
      in_text = retry++;
      in_pattern = star;
    } else {
      return false;
    }
  }
  return pattern.find_first_not_of('*', in_pattern) == pattern.npos;
}

bool WildcardMatch(const char* name, const char* pattern, bool case_sensitive) {
  return HostMatch(name ? name : "", pattern ? pattern : "", !case_sensitive);
}

}  // namespace tarn
