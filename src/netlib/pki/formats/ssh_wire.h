// The numbers and strings of SSH (RFC 4251, 5), of which its key files are made. Neither side has to be asked after every
// step: the first failure stays.
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn::pki {

class SshReader {
 public:
  explicit SshReader(ByteView bytes) : rest_(bytes) {}

  // Empty and 0 once something was missing.
  ByteView String();
  std::string_view Text();
  uint32_t UInt32();
  ByteView Bytes(size_t count);
  // Of the format with key sizes: a count of bits, then the number.
  ByteView BitCounted();

  bool IsSound() const { return is_sound_; }
  ByteView Rest() const { return rest_; }

 private:
  ByteView rest_;
  bool is_sound_ = true;
};

class SshWriter {
 public:
  SshWriter() { bytes_.MakeSecure(); }

  void AppendUInt32(uint32_t value);
  void AppendString(ByteView bytes);
  void AppendText(std::string_view text) { AppendString(BytesOf(text)); }
  void AppendMpint(ByteView magnitude);  // whatever zeros stand before it
  void AppendBitCounted(ByteView magnitude);
  void AppendBytes(ByteView bytes);
  void SetUInt32At(int offset, uint32_t value);
  void Fail(int error);

  int Error() const { return error_; }
  const tarn::String& Bytes() const { return bytes_; }

 private:
  tarn::String bytes_;
  int error_ = 0;
};

}  // namespace tarn::pki
