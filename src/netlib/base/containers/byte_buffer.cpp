#include "netlib/base/containers/byte_buffer.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/errors.h"

namespace tarn {

namespace {

// The low bytes of a number, the most significant first.
struct BigEndian {
  uint8_t bytes[8];
  int width;

  BigEndian(uint64_t value, int its_width) : width(its_width) {
    for (int i = width; i-- > 0; value >>= 8) bytes[i] = static_cast<uint8_t>(value);
  }
  operator ByteView() const { return {bytes, static_cast<size_t>(width)}; }
};

}  // namespace

ByteBuffer::ByteBuffer(ByteView bytes) : bytes_(TextOf(bytes)) {}

int ByteBuffer::Assign(ByteView bytes) {
  if (int error = bytes_.Assign(TextOf(bytes))) return error;
  position_ = 0;
  return 0;
}

void ByteBuffer::Release() {
  bytes_.Clear();
  position_ = 0;
}

int ByteBuffer::CheckRange(int offset, int count) const {
  const bool is_inside = offset >= 0 && count >= 0 && int64_t{offset} + count <= Length();
  return is_inside ? 0 : Error::kReadPastEnd;
}

int ByteBuffer::ReadUInt8() {
  uint32_t value;
  return ReadNumber(1, &value) == 0 ? static_cast<int>(value) : -1;
}

int ByteBuffer::ReadInt8(int8_t* value) {
  const int byte = ReadUInt8();
  if (byte < 0) return -1;
  *value = static_cast<int8_t>(byte);
  return 0;
}

int ByteBuffer::ReadUInt16BE(uint16_t* value) {
  uint32_t number;
  if (int error = ReadNumber(2, &number)) return error;
  *value = static_cast<uint16_t>(number);
  return 0;
}

int ByteBuffer::ReadUInt24BE(uint32_t* value) {
  return ReadNumber(3, value);
}

int ByteBuffer::ReadUInt32BE(uint32_t* value) {
  return ReadNumber(4, value);
}

int ByteBuffer::ReadBytes(int count, ByteString& out) {
  if (count < 1) return 0;
  if (CheckRemaining(1) != 0) return 1;
  count = std::min(count, Length() - position_);
  if (int error = out.Assign(count, bytes_.Data() + position_)) return error;
  position_ += count;
  return 0;
}

uint16_t ByteBuffer::GetUInt16BE() {
  uint16_t value = 0;
  (void)ReadUInt16BE(&value);
  return value;
}

uint32_t ByteBuffer::GetUInt24BE() {
  uint32_t value = 0;
  (void)ReadUInt24BE(&value);
  return value;
}

uint32_t ByteBuffer::GetUInt32BE() {
  uint32_t value = 0;
  (void)ReadUInt32BE(&value);
  return value;
}

int ByteBuffer::WriteBytes(ByteView bytes) {
  if (int error = bytes_.Append(TextOf(bytes))) return error;
  position_ += static_cast<int>(bytes.size());
  return 0;
}

int ByteBuffer::WriteAt(int offset, ByteView bytes) {
  if (bytes.empty()) return 0;
  if (offset < 0 || bytes.size() > static_cast<size_t>(INT_MAX - offset)) return Error::kReadPastEnd;
  const int end = offset + static_cast<int>(bytes.size());
  if (end > Length()) {
    if (int error = bytes_.SetLength(end)) return error;
  }
  std::memcpy(bytes_.Bytes() + offset, bytes.data(), bytes.size());
  return 0;
}

int ByteBuffer::ReadNumber(int width, uint32_t* value) {
  if (int error = CheckRemaining(width)) return error;
  uint32_t number = 0;
  for (int i = 0; i < width; ++i) number = number << 8 | bytes_.Bytes()[position_++];
  *value = number;
  return 0;
}

int ByteBuffer::WriteNumber(uint64_t value, int width) {
  return WriteBytes(BigEndian(value, width));
}

int ByteBuffer::WriteNumberAt(int offset, uint64_t value, int width) {
  return WriteAt(offset, BigEndian(value, width));
}

}  // namespace tarn
