// What stands around the deflate data of a gzip member (RFC 1952): writing it, and reading a header that lies in a
// buffer or comes in pieces. GzipArchive reads its members' headers itself, as it keeps the names in them.
#pragma once

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/component/component_base.h"

namespace tarn::formats {

constexpr uint8_t kGzipMagic[] = {0x1F, 0x8B, 8};  // the last byte says deflate

struct GzipFlag {
  enum : uint8_t { kHeaderCrc = 2, kExtra = 4, kName = 8, kComment = 16, kReserved = 0xE0 };
};

// Both append, and return 0 or the string's error. The time is in milliseconds since 1970.
[[nodiscard]] int BuildGzipHeader(std::string_view name, std::string_view comment, int64_t modified_time,
                                  ByteString& out);
[[nodiscard]] int BuildGzipFooter(uint32_t crc, uint64_t size, ByteString& out);

// Moves the position behind a header; false while the buffer doesn't hold all of it. Its first three bytes are not
// looked at.
bool GzipSkipHeader(ByteView buffer, size_t* position);
// The same for a header that must be there, with the error on its owner: kInvalidHeader.
[[nodiscard]] int GzipCheckHeader(ComponentBase& owner, ByteView buffer, size_t* position);

class GzipHeaderReader {
 public:
  // Takes the header's bytes off the front of the input. kInvalidHeader when it isn't one.
  [[nodiscard]] int Read(ByteView* input);
  bool IsComplete() const { return field_ == kDone; }

 private:
  enum Field { kFixed, kExtraLength, kExtra, kName, kComment, kHeaderCrc, kDone };

  int Take(uint8_t byte);
  void GoOn();

  bool is_invalid_ = false;
  int field_ = kFixed;
  int taken_ = 0;  // of the present field
  uint8_t magic_[3] = {};
  uint8_t flags_ = 0;
  int extra_length_ = 0;
};

}  // namespace tarn::formats
