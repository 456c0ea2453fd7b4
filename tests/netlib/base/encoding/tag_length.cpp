/*
 * Checks the tag, length and value bytes of integers at the limits where the length changes.
 */
#include "netlib/base/encoding/tag_length.h"

#include <doctest/doctest.h>

using namespace tarn;
using namespace std::string_view_literals;

TEST_CASE("an integer takes the fewest bytes that keep its sign") {
  struct {
    int64_t value;
    std::string_view bytes;
  } cases[] = {
      {0, "\2\1\0"sv},
      {127, "\2\1\x7F"sv},
      {128, "\2\2\0\x80"sv},
      {32768, "\2\3\0\x80\0"sv},
      {-1, "\2\1\xFF"sv},
      {-128, "\2\1\x80"sv},
      {-129, "\2\2\xFF\x7F"sv},
      {INT32_MIN, "\2\4\x80\0\0\0"sv},
      {UINT32_MAX, "\2\5\0\xFF\xFF\xFF\xFF"sv},
  };
  for (auto& c : cases) {
    CAPTURE(c.value);
    String out;
    // Values from zero up take the unsigned function: 128 needs a leading zero byte, or its top
    // bit would read as a minus sign.
    CHECK((c.value < 0 ? AppendTagLengthInt(out, static_cast<int32_t>(c.value), 2)
                       : AppendTagLengthUInt(out, static_cast<uint32_t>(c.value), 2)) == 0);
    CHECK(out == c.bytes);
  }
}
