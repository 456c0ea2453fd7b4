// Deflate data (RFC 1951) made and read with zlib, and a codec that compresses or decompresses what is pushed to it.
//
//   ArchiveZlibCodec codec;
//   codec.framing = ArchiveZlibCodec::Framing::kGzip;
//   String compressed;
//   if (int error = codec.CompressChunk(piece, false, compressed)) return error;    // any number of pieces
//   if (int error = codec.CompressChunk({}, true, compressed)) return error;
#pragma once

#include <zlib.h>

#include <functional>

#include "netlib/formats/archive/archive_component.h"
#include "netlib/formats/archive/gzip_header.h"

namespace tarn::formats {

// One stream of raw deflate data in the making, with the checksums of what goes into it.
class ZlibDeflater {
 public:
  ZlibDeflater() = default;
  ~ZlibDeflater() { End(); }
  ZlibDeflater(const ZlibDeflater&) = delete;
  ZlibDeflater& operator=(const ZlibDeflater&) = delete;

  [[nodiscard]] int Init(int level);  // a new stream; kWriteFailed for a level that zlib refuses
  void End();

  // Hands on what is ready, in blocks of up to 16 KiB; with `final` all that is left. kWriteFailed, or the first
  // error of `emit`.
  [[nodiscard]] int Compress(ByteView bytes, bool final, const std::function<int(ByteView)>& emit);

  uint32_t Crc() const { return crc_; }
  uint32_t Adler() const { return adler_; }
  uint64_t TotalInput() const { return total_input_; }

 private:
  static constexpr size_t kBlock = 16384;

  z_stream stream_ = {};
  bool has_ended_ = false;
  uint32_t crc_ = 0;
  uint32_t adler_ = 1;
  uint64_t total_input_ = 0;
  uint8_t block_[kBlock];
};

// One stream of raw deflate data being read.
//
//   inflater.SetInput(bytes);
//   do {
//     if (int error = inflater.Step(block, sizeof block, &count)) return error;
//     Use(block, count);
//   } while (inflater.HasMore());
class ZlibInflater {
 public:
  ZlibInflater() = default;
  ~ZlibInflater() { End(); }
  ZlibInflater(const ZlibInflater&) = delete;
  ZlibInflater& operator=(const ZlibInflater&) = delete;

  [[nodiscard]] int Reset();  // a new stream; kInflaterFailed
  void End();

  void SetInput(ByteView bytes);
  [[nodiscard]] int Step(void* buffer, size_t capacity, size_t* produced);  // kDecodingFailed
  bool HasMore() const { return !has_ended_ && (RemainingInput() > 0 || stream_.avail_out == 0); }
  bool HasEnded() const { return has_ended_; }  // what remains of the input stands behind the stream
  size_t RemainingInput() const { return stream_.avail_in; }

 private:
  z_stream stream_ = {};
  bool has_ended_ = false;
};

// Serves one stream, in one direction, from each Reset on. Errors have their text on the codec.
class ArchiveZlibCodec : public ArchiveComponent {
 public:
  enum class Framing { kRaw, kZlib, kGzip };  // RFC 1951, 1950, 1952

  ArchiveZlibCodec() { Reset(); }

  Framing framing = Framing::kRaw;  // to be set behind Reset

  void Reset();

  // Both take the next piece and append what comes of it to the output. The final piece may be empty.
  [[nodiscard]] int CompressChunk(ByteView piece, bool final, ByteString& output);
  // All behind the deflate data is dropped, its checksum too: whoever needs that compares for himself.
  [[nodiscard]] int DecompressChunk(ByteView piece, ByteString& output);

 protected:
  void ReleaseInput() override {}

 private:
  int WriteHeader(ByteString& output) const;
  int WriteFooter(ByteString& output) const;
  int SkipHeader(ByteView* input);

  bool has_started_ = false;
  bool has_footer_ = false;
  ZlibDeflater deflater_;
  ZlibInflater inflater_;
  GzipHeaderReader gzip_header_;
  size_t zlib_header_left_ = 0;
};

}  // namespace tarn::formats
