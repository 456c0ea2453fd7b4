/*
 * Reads and builds SSH's length-prefixed fields. The reader's methods all take their bytes through
 * Bytes(), the writer's append through AppendBytes(), and there a failure makes later steps do
 * nothing. A caller can therefore run a whole sequence and ask IsSound() or Error() once at the
 * end.
 */
#include "netlib/pki/formats/ssh_wire.h"

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"

namespace tarn::pki {

namespace {

ByteView WithoutZeros(ByteView magnitude) {
  while (!magnitude.empty() && magnitude[0] == 0) magnitude = magnitude.subspan(1);
  return magnitude;
}

}  // namespace

// An empty result may also be a sound field of length 0; only IsSound() tells them apart.
ByteView SshReader::Bytes(size_t count) {
  is_sound_ = is_sound_ && count <= rest_.size();
  if (!is_sound_) return {};
  const ByteView bytes = rest_.first(count);
  rest_ = rest_.subspan(count);
  return bytes;
}

uint32_t SshReader::UInt32() {
  const ByteView bytes = Bytes(4);
  return bytes.empty() ? 0 : LoadBig<uint32_t>(bytes.data());
}

ByteView SshReader::String() {
  return Bytes(UInt32());
}

std::string_view SshReader::Text() {
  return TextOf(String());
}

ByteView SshReader::BitCounted() {
  // 17 bits take (17 + 7) / 8 = 3 bytes. In 32 bits a count of 0xFFFFFFFF would wrap around to 0
  // bytes.
  return Bytes((uint64_t{UInt32()} + 7) / 8);
}

void SshWriter::Fail(int error) {
  // A 0 changes nothing, so results can be passed in unchecked.
  if (error_ == 0) error_ = error;
}

void SshWriter::AppendBytes(ByteView bytes) {
  if (error_ == 0) Fail(bytes_.AppendBytes(bytes));
}

void SshWriter::AppendUInt32(uint32_t value) {
  uint8_t bytes[4];
  StoreBig(bytes, value);
  AppendBytes(bytes);
}

// The four bytes must have been appended before, as they are overwritten.
void SshWriter::SetUInt32At(int offset, uint32_t value) {
  if (error_ == 0) StoreBig(bytes_.Bytes() + offset, value);
}

void SshWriter::AppendString(ByteView bytes) {
  AppendUInt32(static_cast<uint32_t>(bytes.size()));
  AppendBytes(bytes);
}

void SshWriter::AppendMpint(ByteView magnitude) {
  const uint8_t zero = 0;
  magnitude = WithoutZeros(magnitude);
  // A set high bit would make the number negative: 00 00 80 is stripped to 80 and written with
  // length 2 as 00 80. Zero has length 0.
  const bool needs_zero = !magnitude.empty() && magnitude[0] >= 0x80;
  AppendUInt32(static_cast<uint32_t>(magnitude.size() + needs_zero));
  if (needs_zero) AppendBytes({&zero, 1});
  AppendBytes(magnitude);
}

void SshWriter::AppendBitCounted(ByteView magnitude) {
  AppendUInt32(static_cast<uint32_t>(magnitude.size() * 8));
  AppendBytes(magnitude);
}

}  // namespace tarn::pki
