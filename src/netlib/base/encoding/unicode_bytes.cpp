#include "netlib/base/encoding/unicode_bytes.h"

#include <cstdint>
#include <cstring>

#include "netlib/base/text/text_helpers.h"
#include "platform/text/text.h"
#include "platform/text/unicode.h"

namespace tarn {

namespace {

// Appends to a buffer that may be missing.
class Output {
 public:
  Output(void* bytes, int* count) : bytes_(static_cast<char*>(bytes)), count_(count) { *count_ = 0; }

  void Put(const void* bytes, int count) {
    if (bytes_) std::memcpy(bytes_ + *count_, bytes, static_cast<size_t>(count));
    *count_ += count;
  }

 private:
  char* bytes_;
  int* count_;
};

}  // namespace

bool Utf16ToUtf8(void* out, int* out_count, const void* utf16_bytes, int byte_count) {
  Output output(out, out_count);
  const uint8_t* bytes = static_cast<const uint8_t*>(utf16_bytes);
  for (int i = 0; i + 1 < byte_count;) {
    char16_t units[2] = {};
    int count = i + 3 < byte_count ? 2 : 1;
    for (int k = 0; k < count; ++k)
      units[k] = static_cast<char16_t>(bytes[i + 2 * k] | bytes[i + 2 * k + 1] << 8);
    std::u16string_view next(units, static_cast<size_t>(count));
    char32_t character = platform::TakeUtf16(&next);
    if (character == platform::kInvalidCharacter) return false;
    char encoded[4];
    output.Put(encoded, platform::EncodeUtf8(character, encoded));
    i += 2 * (count - static_cast<int>(next.size()));
  }
  return true;
}

bool Utf8ToUtf16(void* out, int* out_count, const void* utf8_bytes, int byte_count) {
  Output output(out, out_count);
  std::string_view rest;
  if (byte_count > 0) rest = {static_cast<const char*>(utf8_bytes), static_cast<size_t>(byte_count)};
  while (!rest.empty()) {
    char32_t character = platform::TakeUtf8(&rest);
    if (character == platform::kInvalidCharacter) return false;
    char16_t units[2];
    int count = platform::EncodeUtf16(character, units);
    for (int k = 0; k < count; ++k) {
      uint8_t pair[] = {static_cast<uint8_t>(units[k] & 0xFF), static_cast<uint8_t>(units[k] >> 8)};
      output.Put(pair, 2);
    }
  }
  return true;
}

bool Utf8NameToUtf16(const char* text, ByteString& out) {
  if (text == nullptr || !HasNonAscii(text, static_cast<int>(std::strlen(text)))) return false;
  return out.AssignUtf16FromCodePage(text, platform::CodePage::kUtf8) == 0;
}

}  // namespace tarn
