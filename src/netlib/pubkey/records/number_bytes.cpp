/*
 * Handles unsigned numbers by counting the zero bytes in front, which decides what can be cut off,
 * compared or measured. No bytes at all and nothing but zeros both stand for zero.
 */
#include "netlib/pubkey/records/number_bytes.h"

#include <algorithm>
#include <bit>

#include "netlib/base/errors.h"

namespace tarn::pubkey {

namespace {

int LeadingZeros(ByteView bytes) {
  return static_cast<int>(std::find_if(bytes.begin(), bytes.end(), [](uint8_t b) { return b != 0; }) -
                          bytes.begin());
}

}  // namespace

int BigNumber::ToBytes(ByteView bytes, int minimum, ByteString& out) {
  if (bytes.empty()) return 0;
  const int length = static_cast<int>(bytes.size());
  // Only zeros go, and no more than the minimum allows: 00 00 05 with a minimum of 2 loses one
  // byte and becomes 00 05, while 01 02 03 stays whole.
  const int skipped = std::min(LeadingZeros(bytes), std::max(length - minimum, 0));
  if (int error = out.Assign(length - skipped, bytes.data() + skipped)) return error;
  return BytesPadLeftZeros(out, minimum);
}

int BigNumber::FitToLength(int length, ByteString& number) {
  if (number.IsEmpty() || number.Length() == length) return 0;
  const int excess = number.Length() - length;
  if (excess < 0) return BytesPadLeftZeros(number, length);
  // Going to 2 bytes, 00 01 02 has one zero for an excess of one and fits; 01 02 03 has none and
  // is refused unchanged.
  if (LeadingZeros(number) < excess) return Error::kIndexOutOfBounds;
  number.DeleteFront(excess);
  return 0;
}

void StripLeadingZeros(ByteString& number) {
  number.DeleteFront(LeadingZeros(number));
}

bool IsZeroNumber(ByteView number) {
  return LeadingZeros(number) == static_cast<int>(number.size());
}

bool SameNumber(ByteView a, ByteView b) {
  return std::ranges::equal(a.subspan(static_cast<size_t>(LeadingZeros(a))),
                            b.subspan(static_cast<size_t>(LeadingZeros(b))));
}

int BytesBitLength(ByteView number) {
  const ByteView significant = number.subspan(static_cast<size_t>(LeadingZeros(number)));
  if (significant.empty()) return 0;
  // The top byte counts only from its highest set bit: 01 00 gives 8 + 1 = 9 bits.
  return static_cast<int>(significant.size() - 1) * 8 + std::bit_width(significant[0]);
}

}  // namespace tarn::pubkey
