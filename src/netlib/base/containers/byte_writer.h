// A binary message with little-endian numbers, as NTLM has them: a fixed part, whose fields say where
// their contents lie in the payload behind it. One thread at a time.
#pragma once

#include <cstdint>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"

namespace tarn {

class ByteWriter : public String {
 public:
  // `width` bytes, the least significant first. Error::kWriteBeyondEnd, with an error text, for more than
  // 100.
  [[nodiscard]] int WriteInt(uint32_t value, int width);
  [[nodiscard]] int WriteIntAt(int position, uint32_t value, int width);  // overwrites as WriteAt does
  [[nodiscard]] int AppendUInt64LE(uint64_t value);

  // Appends the contents of a field and writes their length, twice, and offset into the 8 bytes at the
  // field's position. Empty contents leave the field as it is.
  [[nodiscard]] int WriteSecurityBuffer(ByteView contents, int field_position);

  // The same for a message whose flags tell its fields: they gain the mask for a field that is not empty.
  [[nodiscard]] int AddSecurityBuffer(ByteView contents, int field_position, uint32_t* flags, uint32_t mask);

  const char* ErrorText() const { return error_text_; }

 private:
  const char* error_text_ = "";
};

}  // namespace tarn
