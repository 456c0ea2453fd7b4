/*
 * Wraps zlib's raw deflate and inflate streams and puts a zlib or gzip frame around them. The
 * first chunk after a Reset starts the stream of its direction; compression writes the header
 * then, pushes each piece through the deflater and adds the footer behind the final one.
 * Decompression first takes the header off the pieces, then inflates what is left. `framing` is
 * looked at again for header and footer, so it must stay the same from the first chunk to the
 * last.
 */
#include "netlib/formats/archive/zlib_codec.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/dates.h"
#include "netlib/crypto/primitives/crc32.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

constexpr int kRawWindow = -15;  // without a wrapper: those are written and read here
constexpr uint8_t kZlibHeader[] = {0x78, 0x9C};

bool IsGood(int zlib_result) {
  return zlib_result == Z_OK || zlib_result == Z_STREAM_END;
}

}  // namespace

int ZlibDeflater::Init(int level) {
  // Frees what an earlier stream held before its state is overwritten. On a zeroed stream zlib
  // merely returns an error, which is ignored.
  End();
  stream_ = {};
  has_ended_ = false;
  crc_ = 0;
  adler_ = 1;
  total_input_ = 0;
  constexpr int kMemoryLevel = 8;
  int result = deflateInit2(&stream_, level, Z_DEFLATED, kRawWindow, kMemoryLevel, Z_DEFAULT_STRATEGY);
  return result == Z_OK ? 0 : +ArchiveError::kWriteFailed;
}

void ZlibDeflater::End() {
  deflateEnd(&stream_);
}

int ZlibDeflater::Compress(ByteView bytes, bool final, const std::function<int(ByteView)>& emit) {
  if (bytes.empty() && (!final || has_ended_)) return 0;  // zlib takes it for an error
  if (!bytes.empty()) {                                   // without bytes zlib starts the sum again
    // The complements let one checksum run on over several pieces: the 0 from Init goes in as
    // 0xFFFFFFFF, and the result is turned back for Crc().
    crc_ = ~crypto::Crc32(~crc_, bytes.data(), bytes.size());
    adler_ = static_cast<uint32_t>(adler32_z(adler_, bytes.data(), bytes.size()));
  }
  total_input_ += bytes.size();
  stream_.next_in = const_cast<uint8_t*>(bytes.data());
  stream_.avail_in = static_cast<uInt>(bytes.size());
  do {
    stream_.next_out = block_;
    stream_.avail_out = kBlock;
    int result = deflate(&stream_, final ? Z_FINISH : Z_NO_FLUSH);
    if (!IsGood(result)) return ArchiveError::kWriteFailed;
    has_ended_ = result == Z_STREAM_END;
    size_t produced = kBlock - stream_.avail_out;
    // zlib may hold small input back and produce nothing yet. `continue` goes to the loop
    // condition, which then ends the loop, as the block is still wholly free.
    if (produced == 0) continue;
    // The next round overwrites `block_`, so `emit` must be done with the bytes when it returns. A
    // full block may mean that more is waiting, so deflate is asked again.
    if (int error = emit({block_, produced})) return error;
  } while (stream_.avail_out == 0 && !has_ended_);
  return 0;
}

int ZlibInflater::Reset() {
  End();
  stream_ = {};
  has_ended_ = false;
  return inflateInit2(&stream_, kRawWindow) == Z_OK ? 0 : +ArchiveError::kInflaterFailed;
}

void ZlibInflater::End() {
  inflateEnd(&stream_);
}

// Only the pointer is kept: the bytes must stay in place until Step has used them up.
void ZlibInflater::SetInput(ByteView bytes) {
  stream_.next_in = const_cast<uint8_t*>(bytes.data());
  stream_.avail_in = static_cast<uInt>(bytes.size());
}

int ZlibInflater::Step(void* buffer, size_t capacity, size_t* produced) {
  bool had_input = stream_.avail_in > 0;
  stream_.next_out = static_cast<uint8_t*>(buffer);
  stream_.avail_out = static_cast<uInt>(capacity);
  int result = inflate(&stream_, Z_SYNC_FLUSH);
  // Without input Z_BUF_ERROR only says that there is nothing more to give. If the output ends
  // exactly at a full block, HasMore() still asks for another Step, which then produces 0 bytes.
  if (!IsGood(result) && (result != Z_BUF_ERROR || had_input)) return ArchiveError::kDecodingFailed;
  has_ended_ = result == Z_STREAM_END;
  *produced = capacity - stream_.avail_out;
  return 0;
}

void ArchiveZlibCodec::Reset() {
  (void)ResetDefaults();  // a codec is never busy
  framing = Framing::kRaw;
  has_started_ = has_footer_ = false;
  gzip_header_ = {};
  deflater_.End();
  inflater_.End();
}

int ArchiveZlibCodec::CompressChunk(ByteView piece, bool final, ByteString& output) {
  if (!has_started_) {
    if (int error = WriteHeader(output)) return error;
    if (deflater_.Init(options.compression_level) != 0)
      return SetError(ArchiveError::kWriteFailed, "Compression error.");
    has_started_ = true;
  }
  int error = deflater_.Compress(piece, final, [&](ByteView block) { return output.AppendBytes(block); });
  if (error == ArchiveError::kWriteFailed) return SetError(error, "Compression error.");
  // Repeated final calls come out here, so the footer is appended once.
  if (error || !final || has_footer_) return error;
  has_footer_ = true;
  return WriteFooter(output) ? SetError(ArchiveError::kWriteFailed, "Cannot write footer.") : 0;
}

int ArchiveZlibCodec::WriteHeader(ByteString& output) const {
  if (framing == Framing::kZlib) return output.AppendBytes(kZlibHeader);
  return framing == Framing::kGzip ? BuildGzipHeader("", "", GetUnixTimeMillis(), output) : 0;
}

int ArchiveZlibCodec::WriteFooter(ByteString& output) const {
  if (framing == Framing::kGzip) return BuildGzipFooter(deflater_.Crc(), deflater_.TotalInput(), output);
  if (framing == Framing::kRaw) return 0;
  uint8_t adler[4];
  // zlib framing wants the Adler-32 with its high byte first: for "abc" it is 0x024D0127, stored
  // as 02 4D 01 27.
  StoreBig(adler, deflater_.Adler());
  return output.AppendBytes(adler);
}

int ArchiveZlibCodec::DecompressChunk(ByteView piece, ByteString& output) {
  if (!has_started_) {
    if (int error = inflater_.Reset()) return SetError(error, "Inflater initialization error.");
    zlib_header_left_ = framing == Framing::kZlib ? std::size(kZlibHeader) : 0;
    has_started_ = true;
  }
  if (SkipHeader(&piece) != 0) return SetError(ArchiveError::kInvalidCodecHeader, "Invalid file header.");
  // The piece may have held nothing but header, or come behind the end of the stream; neither is
  // an error.
  if (piece.empty() || inflater_.HasEnded()) return 0;
  inflater_.SetInput(piece);
  uint8_t block[4096];
  do {
    size_t produced = 0;
    if (int error = inflater_.Step(block, sizeof block, &produced))
      return SetError(error, "Error decoding compressed data.");
    if (int error = output.AppendBytes(ByteView(block, produced))) return error;
  } while (inflater_.HasMore());
  return 0;
}

int ArchiveZlibCodec::SkipHeader(ByteView* input) {
  if (framing == Framing::kGzip) return gzip_header_.Read(input);
  // The two header bytes may come in separate pieces: with one byte each, `zlib_header_left_` goes
  // from 2 to 1 to 0. Raw data starts at 0 and loses nothing.
  size_t skipped = std::min(zlib_header_left_, input->size());
  zlib_header_left_ -= skipped;
  *input = input->subspan(skipped);
  return 0;
}

}  // namespace tarn::formats
