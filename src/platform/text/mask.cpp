/*
 * Matches a name against a mask without recursion, keeping one place to go back to: the last star.
 * A mismatch behind it lets that star take one more character; an earlier star need not be tried
 * again. Once the name is used up, MaskMayEnd() decides whether the rest of the mask may match
 * nothing.
 */
#include "platform/text/mask.h"

#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr size_t kNowhere = static_cast<size_t>(-1);

// The rest of a mask when the name is used up.
bool MaskMayEnd(std::u16string_view rest, bool name_had_dot) {
  while (!rest.empty() && rest[0] == u'*') rest.remove_prefix(1);
  // The name "readme" gets here with ".*" left of "*.*", and with "." left of "readme.".
  return rest.empty() || rest == u".*" || (rest == u"." && !name_had_dot);
}

}  // namespace

bool WideWildcardMatch(std::u16string_view name, std::u16string_view mask, bool case_sensitive,
                       MaskDots dots) {
  size_t in_name = 0, in_mask = 0;
  size_t star = kNowhere, retry = 0;
  bool had_dot = dots == MaskDots::kAll && name.find(u'.') != name.npos;
  auto same = [&](size_t s, size_t p) {
    return p < mask.size() &&
           (case_sensitive ? name[s] == mask[p] : ToLowerAscii(name[s]) == ToLowerAscii(mask[p]));
  };
  while (in_name < name.size()) {
    if (in_mask < mask.size() && mask[in_mask] == u'*') {
      star = in_mask;
      size_t passed = 0;  // by each "?" behind the star
      for (; in_mask < mask.size() && (mask[in_mask] == u'*' || mask[in_mask] == u'?'); ++in_mask) {
        if (mask[in_mask] == u'*') continue;
        if (in_name == name.size()) return false;
        ++in_name;
        ++passed;
      }
      while (in_name < name.size() && !same(in_name, in_mask)) ++in_name;
      // One further than the last try, not counting what "?" took. For "*?b" and "abcb", "b" is
      // found at 1 and retry is 1 - 1 + 1 = 1; after the mismatch at "c" the block runs again from
      // there and finds the last "b".
      retry = in_name - passed + 1;
      continue;
    }
    // What the star block skips does not come by here, which is how kNotUnderStar leaves those
    // dots out.
    had_dot = had_dot || name[in_name] == u'.';
    if (same(in_name, in_mask) || (in_mask < mask.size() && mask[in_mask] == u'?')) {
      ++in_name;
      ++in_mask;
    } else if (star != kNowhere) {
      in_name = retry;
      in_mask = star;
    } else {
      return false;
    }
  }
  return MaskMayEnd(mask.substr(in_mask), had_dot);
}

}  // namespace tarn::platform
