// A binary message that is parsed or built: bytes, and the position of the next one to read. Numbers are
// big-endian.
//
//   ByteBuffer hello;
//   if (int error = hello.Assign(record)) return error;
//   uint32_t length;
//   if (int error = hello.ReadUInt24BE(&length)) return error;        // Error::kReadPastEnd
//
// Functions that return an int return 0 or an error, unless they say otherwise; a failed one changes
// nothing. One thread at a time.
#pragma once

#include <cstdint>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/text/string.h"

namespace tarn {

class ByteBuffer {
 public:
  ByteBuffer() = default;
  explicit ByteBuffer(ByteView bytes);

  const String& Bytes() const { return bytes_; }
  int Length() const { return bytes_.Length(); }
  int Position() const { return position_; }
  void SetPosition(int position) { position_ = position; }

  [[nodiscard]] int Assign(ByteView bytes);  // to be read from the start
  void Release();                            // empties it

  // kReadPastEnd unless `count` bytes are there, at an offset or at the position.
  [[nodiscard]] int CheckRange(int offset, int count) const;
  [[nodiscard]] int CheckRemaining(int count) const { return CheckRange(position_, count); }

  // Read at the position and move it behind what was read.
  int ReadUInt8();                            // -1 when none is left
  [[nodiscard]] int ReadInt8(int8_t* value);  // -1 when none is left
  [[nodiscard]] int ReadUInt16BE(uint16_t* value);
  [[nodiscard]] int ReadUInt24BE(uint32_t* value);
  [[nodiscard]] int ReadUInt32BE(uint32_t* value);
  // As many as there are, up to the count; 1 when none is left.
  [[nodiscard]] int ReadBytes(int count, ByteString& out);

  // The same, with 0 for a number that is not wholly there.
  uint16_t GetUInt16BE();
  uint32_t GetUInt24BE();
  uint32_t GetUInt32BE();

  // Write behind the last byte, wherever the position is, and move it on by as much.
  [[nodiscard]] int WriteUInt8(uint8_t value) { return WriteNumber(value, 1); }
  [[nodiscard]] int WriteUInt16BE(uint16_t value) { return WriteNumber(value, 2); }
  [[nodiscard]] int WriteUInt24BE(uint32_t value) { return WriteNumber(value, 3); }  // the low 24 bits
  [[nodiscard]] int WriteUInt32BE(uint32_t value) { return WriteNumber(value, 4); }
  [[nodiscard]] int WriteUInt64BE(uint64_t value) { return WriteNumber(value, 8); }
  [[nodiscard]] int WriteBytes(ByteView bytes);

  // Write over what is there, such as a length that is known only after what it counts; the position
  // stays. A buffer that is too short grows, with zeros up to the offset.
  [[nodiscard]] int WriteAt(int offset, ByteView bytes);
  [[nodiscard]] int WriteUInt16At(int offset, uint16_t value) { return WriteNumberAt(offset, value, 2); }
  [[nodiscard]] int WriteUInt24At(int offset, uint32_t value) { return WriteNumberAt(offset, value, 3); }

 private:
  int ReadNumber(int width, uint32_t* value);
  int WriteNumber(uint64_t value, int width);
  int WriteNumberAt(int offset, uint64_t value, int width);

  int position_ = 0;
  String bytes_;
};

}  // namespace tarn
