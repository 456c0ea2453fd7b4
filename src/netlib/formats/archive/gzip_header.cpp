/*
 * Writes what stands before and behind the deflate data of a gzip member, and gets past a header
 * when reading. A header in one buffer is skipped by position; one that comes in pieces is taken
 * byte by byte by a state machine, which keeps its field and count between calls. Both go by the
 * same flag byte, so a change to the optional fields or their order has to be made in each.
 */
#include "netlib/formats/archive/gzip_header.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

constexpr int kFixedSize = 10;
constexpr int kFlagsAt = 3;

bool IsMagic(const uint8_t* bytes) {
  return std::equal(std::begin(kGzipMagic), std::end(kGzipMagic), bytes);
}

}  // namespace

int BuildGzipHeader(std::string_view name, std::string_view comment, int64_t modified_time, ByteString& out) {
  constexpr uint8_t kUnknownSystem = 0xFF;
  uint8_t fixed[kFixedSize] = {};
  std::copy(std::begin(kGzipMagic), std::end(kGzipMagic), fixed);
  if (!name.empty()) fixed[kFlagsAt] |= GzipFlag::kName;
  if (!comment.empty()) fixed[kFlagsAt] |= GzipFlag::kComment;
  const int64_t seconds = modified_time / 1000;
  // Negative times and those from 2^32 seconds on don't fit the four bytes. 1,500 ms are stored as
  // 1.
  const bool fits = seconds == static_cast<uint32_t>(seconds);
  StoreLittle(fixed + 4, fits ? static_cast<uint32_t>(seconds) : 0);  // 0: not recorded
  fixed[9] = kUnknownSystem;
  if (int error = out.AppendBytes(fixed)) return error;
  for (std::string_view text : {name, comment}) {
    if (text.empty()) continue;
    if (int error = out.AppendWithNul(text.data(), static_cast<int>(text.size()))) return error;
  }
  return 0;
}

int BuildGzipFooter(uint32_t crc, uint64_t size, ByteString& out) {
  uint8_t footer[8];
  StoreLittle(footer, crc);
  // The size is kept modulo 2^32: 4,294,967,301 bytes are recorded as 5.
  StoreLittle(footer + 4, static_cast<uint32_t>(size));
  return out.AppendBytes(footer);
}

// The position may have moved even when this returns false, so a caller that tries again needs its
// own copy of the start.
bool GzipSkipHeader(ByteView buffer, size_t* position) {
  auto has = [&](size_t at) { return at < buffer.size(); };
  const size_t start = *position;
  if (!has(start + kFlagsAt + 1)) return false;
  const uint8_t flags = buffer[start + kFlagsAt];
  *position = start + kFixedSize;
  if (flags & GzipFlag::kExtra) {
    if (!has(*position + 2)) return false;
    *position += 2 + LoadLittle<uint16_t>(&buffer[*position]);
  }
  for (uint8_t text : {GzipFlag::kName, GzipFlag::kComment}) {
    if (!(flags & text)) continue;
    while (has(*position) && buffer[*position] != 0) ++*position;
    if (!has(*position)) return false;
    ++*position;
  }
  if (flags & GzipFlag::kHeaderCrc) *position += 2;
  return *position <= buffer.size();
}

int GzipCheckHeader(ComponentBase& owner, ByteView buffer, size_t* position) {
  // GzipSkipHeader doesn't look at the magic, so it is checked first; when it is wrong, the
  // position stays.
  bool starts_well = *position + std::size(kGzipMagic) <= buffer.size() && IsMagic(buffer.data() + *position);
  if (starts_well && GzipSkipHeader(buffer, position)) return 0;
  return owner.SetError(ArchiveError::kInvalidHeader, "The GZIP header is invalid.");
}

int GzipHeaderReader::Read(ByteView* input) {
  while (!IsComplete() && !input->empty()) {
    // The bad byte stays in the input, and the reader refuses whatever follows it.
    is_invalid_ = is_invalid_ || Take(input->front()) != 0;
    if (is_invalid_) return ArchiveError::kInvalidHeader;
    *input = input->subspan(1);
  }
  return 0;
}

int GzipHeaderReader::Take(uint8_t byte) {
  ++taken_;
  switch (field_) {
    case kFixed:
      if (taken_ <= kFlagsAt) magic_[taken_ - 1] = byte;
      if (taken_ == kFlagsAt && !IsMagic(magic_)) return ArchiveError::kInvalidHeader;
      if (taken_ == kFlagsAt + 1) flags_ = byte;
      if (flags_ & GzipFlag::kReserved) return ArchiveError::kInvalidHeader;
      if (taken_ == kFixedSize) GoOn();
      break;
    case kExtraLength:
      // Little-endian: 0x05 and then 0x01 make 261.
      extra_length_ |= byte << 8 * (taken_ - 1);
      if (taken_ == 2) GoOn();
      break;
    case kExtra:
      if (taken_ == extra_length_) GoOn();
      break;
    case kName:
    case kComment:
      if (byte == 0) GoOn();
      break;
    case kHeaderCrc:
      if (taken_ == 2) GoOn();
      break;
  }
  return 0;
}

// To the next field that the header has.
void GzipHeaderReader::GoOn() {
  constexpr uint8_t kFlagOf[] = {
      0, GzipFlag::kExtra, GzipFlag::kExtra, GzipFlag::kName, GzipFlag::kComment, GzipFlag::kHeaderCrc};
  // An empty extra field has to be passed over: taken_ is already 1 at its first byte and would
  // never equal 0.
  auto is_absent = [&] { return !(flags_ & kFlagOf[field_]) || (field_ == kExtra && extra_length_ == 0); };
  // With only kName set, this goes from kFixed to kName and from there to kDone. kDone is tested
  // first, as kFlagOf has no entry for it.
  do ++field_;
  while (field_ != kDone && is_absent());
  taken_ = 0;
}

}  // namespace tarn::formats
