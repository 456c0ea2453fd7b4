#include "netlib/base/encoding/tag_length.h"

namespace tarn {

namespace {

int AppendShortest(ByteString& out, int64_t value, uint8_t tag) {
  int length = 1;
  while (length < 5 && value >> (8 * length - 1) != 0 && value >> (8 * length - 1) != -1) ++length;
  uint8_t bytes[7] = {tag, static_cast<uint8_t>(length)};
  for (int i = 0; i < length; ++i) bytes[2 + i] = static_cast<uint8_t>(value >> 8 * (length - 1 - i));
  return out.AppendBytes(bytes, 2 + length);
}

}  // namespace

int AppendTagLengthInt(ByteString& out, int32_t value, uint8_t tag) {
  return AppendShortest(out, value, tag);
}

int AppendTagLengthUInt(ByteString& out, uint32_t value, uint8_t tag) {
  return AppendShortest(out, value, tag);
}

}  // namespace tarn
