/*
 * Undoes gzip or deflate coding for a body cut into pieces at arbitrary places. Decode calls
 * Advance until the piece is used up, and part_ and taken_ remember between calls how far the
 * header, data or trailer has come. Decoded bytes reach emit in blocks of at most 64 KiB that are
 * valid only during that call. Start must precede each new body.
 */
#include "netlib/http/content_decoder.h"

#include <algorithm>
#include <iterator>

namespace tarn {

namespace {

constexpr size_t kTrailerSize = 8;

// RFC 1950, 2.2. Many servers send deflate data without this header, which the name doesn't allow them.
bool IsZlibHeader(uint8_t first, uint8_t second) {
  constexpr int kDeflateMethod = 8;
  return (first & 15) == kDeflateMethod && (first << 8 | second) % 31 == 0;
}

}  // namespace

void ContentDecoder::Start(Coding coding) {
  coding_ = coding;
  part_ = Part::kNothing;
  gzip_header_ = {};
  taken_ = 0;
}

int ContentDecoder::Decode(ByteView data, FunctionRef<int(ByteView)> emit) {
  if (coding_ == Coding::kSeveral) return kBadData;
  while (!data.empty() && part_ != Part::kRest)
    if (int error = Advance(&data, emit)) return error;
  return 0;
}

int ContentDecoder::Advance(ByteView* data, FunctionRef<int(ByteView)> emit) {
  switch (part_) {
    // Only a first byte leads on from here, so an empty body stays at kNothing, which IsWhole
    // accepts.
    case Part::kNothing:
      part_ = Part::kHeader;
      return 0;
    case Part::kHeader:
      if (coding_ == Coding::kDeflate) return ReadZlibHeader(data, emit);
      if (gzip_header_.Read(data) != 0) return kBadData;
      return gzip_header_.IsComplete() ? StartData() : 0;
    case Part::kData:
      return Inflate(data, emit);
    case Part::kTrailer: {
      const size_t skipped = std::min(kTrailerSize - taken_, data->size());
      taken_ += skipped;
      *data = data->subspan(skipped);
      if (taken_ == kTrailerSize) part_ = Part::kNextMember, taken_ = 0;
      return 0;
    }
    case Part::kNextMember:
      // Another gzip member may follow directly. taken_ counts the magic bytes matched so far, and
      // the first mismatch makes all that follows ignored.
      if (data->front() != formats::kGzipMagic[taken_]) {
        part_ = Part::kRest;
        return 0;
      }
      *data = data->subspan(1);
      if (++taken_ < std::size(formats::kGzipMagic)) return 0;
      gzip_header_ = {};
      part_ = Part::kHeader;
      {
        // The magic is already consumed, perhaps with an earlier piece, so the new reader gets it
        // from the constant.
        ByteView magic(formats::kGzipMagic);
        return gzip_header_.Read(&magic);
      }
    default:
      return 0;
  }
}

int ContentDecoder::ReadZlibHeader(ByteView* data, FunctionRef<int(ByteView)> emit) {
  const uint8_t byte = data->front();
  *data = data->subspan(1);
  if (taken_++ == 0) {
    first_byte_ = byte;
    return 0;
  }
  if (int error = StartData()) return error;
  // 78 9C is such a header (0x789C = 30876 = 31 * 996) and is dropped. Otherwise both bytes are
  // data already and are inflated from a copy, since they may have come in different pieces.
  if (IsZlibHeader(first_byte_, byte)) return 0;
  const uint8_t held[] = {first_byte_, byte};
  ByteView both(held);
  return Inflate(&both, emit);
}

int ContentDecoder::StartData() {
  part_ = Part::kData;
  taken_ = 0;
  return inflater_.Reset() == 0 ? 0 : +kBadData;
}

int ContentDecoder::Inflate(ByteView* data, FunctionRef<int(ByteView)> emit) {
  constexpr size_t kBlock = 65536;
  uint8_t block[kBlock];
  inflater_.SetInput(*data);
  do {
    size_t produced = 0;
    if (inflater_.Step(block, kBlock, &produced) != 0) return kBadData;
    if (produced > 0)
      if (int error = emit({block, produced})) return error;
  } while (inflater_.HasMore());
  *data = data->last(inflater_.RemainingInput());
  if (inflater_.HasEnded()) part_ = coding_ == Coding::kGzip ? Part::kTrailer : Part::kRest;
  return 0;
}

}  // namespace tarn
