// Numbers as key records and key formats hold them: unsigned, the most significant byte first.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct BigNumber {
  // The output becomes the number with at least `minimum` bytes: zeros are put in front of a shorter one and
  // taken from a longer one. Without bytes the output stays as it is.
  [[nodiscard]] static int ToBytes(ByteView bytes, int minimum, ByteString& out);

  // Brings a number to exactly `length` bytes; an empty one stays empty. kIndexOutOfBounds when a byte other
  // than zero would have to go: the number would silently be another one.
  [[nodiscard]] static int FitToLength(int length, ByteString& number);
};

void StripLeadingZeros(ByteString& number);  // of zero nothing is left
bool IsZeroNumber(ByteView number);
bool SameNumber(ByteView a, ByteView b);  // whatever zeros stand before them
int BytesBitLength(ByteView number);

}  // namespace tarn::pubkey
