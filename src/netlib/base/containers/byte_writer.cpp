#include "netlib/base/containers/byte_writer.h"

#include "netlib/base/errors.h"

namespace tarn {

namespace {

constexpr int kAppend = -1;  // the position that String::WriteAt takes for it

}  // namespace

int ByteWriter::WriteInt(uint32_t value, int width) {
  return WriteIntAt(kAppend, value, width);
}

int ByteWriter::WriteIntAt(int position, uint32_t value, int width) {
  constexpr int kWidest = 100;
  if (width > kWidest) {
    error_text_ = "Error in WriteInt: Attempt to overflow buffer.";
    return Error::kWriteBeyondEnd;
  }
  uint8_t bytes[kWidest] = {};
  for (int i = 0; i < width && value != 0; ++i, value >>= 8) bytes[i] = static_cast<uint8_t>(value);
  return WriteAt(position, bytes, 0, width);
}

int ByteWriter::AppendUInt64LE(uint64_t value) {
  if (int error = WriteInt(static_cast<uint32_t>(value), 4)) return error;
  return WriteInt(static_cast<uint32_t>(value >> 32), 4);
}

int ByteWriter::WriteSecurityBuffer(ByteView contents, int field_position) {
  if (contents.empty()) return 0;
  const auto length = static_cast<uint32_t>(contents.size());
  if (int error = WriteIntAt(field_position, length, 2)) return error;
  if (int error = WriteIntAt(field_position + 2, length, 2)) return error;
  if (int error = WriteIntAt(field_position + 4, static_cast<uint32_t>(Length()), 4)) return error;
  return AppendBytes(contents.data(), static_cast<int>(contents.size()));
}

int ByteWriter::AddSecurityBuffer(ByteView contents, int field_position, uint32_t* flags, uint32_t mask) {
  if (!contents.empty()) *flags |= mask;
  return WriteSecurityBuffer(contents, field_position);
}

}  // namespace tarn
