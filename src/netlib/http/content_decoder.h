// The body of a response that was compressed on its way (RFC 9110, 8.4.1), in pieces of any size.
//
//   decoder.Start(ContentDecoder::Coding::kGzip);
//   if (decoder.Decode(piece, [&](ByteView bytes) { return sink.Write(bytes); }) != 0) …
//   if (!decoder.IsWhole()) …                                     // at the end of the response
#pragma once

#include "netlib/base/function_ref.h"
#include "netlib/formats/archive/gzip_header.h"
#include "netlib/formats/archive/zlib_codec.h"

namespace tarn {

class ContentDecoder {
 public:
  enum class Coding { kNone, kGzip, kDeflate, kSeveral };
  enum : int { kBadData = 1 };

  void Start(Coding coding);
  bool IsUsed() const { return coding_ != Coding::kNone; }

  // kBadData, or the first error of `emit`.
  [[nodiscard]] int Decode(ByteView data, FunctionRef<int(ByteView)> emit);
  bool IsWhole() const { return part_ == Part::kNothing || part_ > Part::kData; }

 private:
  enum class Part { kNothing, kHeader, kData, kTrailer, kNextMember, kRest };

  int Advance(ByteView* data, FunctionRef<int(ByteView)> emit);
  int ReadZlibHeader(ByteView* data, FunctionRef<int(ByteView)> emit);
  int Inflate(ByteView* data, FunctionRef<int(ByteView)> emit);
  int StartData();

  Coding coding_ = Coding::kNone;
  Part part_ = Part::kNothing;
  formats::GzipHeaderReader gzip_header_;
  formats::ZlibInflater inflater_;
  size_t taken_ = 0;  // of a part of fixed size
  uint8_t first_byte_ = 0;
};

}  // namespace tarn
