#include "netlib/http/request_body.h"

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/formats/archive/zlib_codec.h"
#include "netlib/http/errors.h"

namespace tarn {

using platform::SeekFrom;

int RequestBody::Fail(const char* text, int code) {
  error_text_ = text;
  return code;
}

StreamSource RequestBody::Source() {
  return stream ? StreamSource{.stream = stream} : StreamSource{.file = &file_};
}

void RequestBody::Clear() {
  Close();
  data.clear();
  file_name.clear();
  stream = nullptr;
}

int RequestBody::Open() {
  if (is_open_) return 0;
  is_open_ = true;
  memory_sent_ = 0;
  source_length_ = source_sent_ = 0;
  if (!HasSource()) return 0;
  if (stream) {
    stream_start_ = stream->Seek(0, static_cast<int>(SeekFrom::kCurrent));
    source_length_ = stream->Length() - std::max<int64_t>(stream_start_, 0);
    if (source_length_ < 1) source_length_ = kUnknownLength;
    return 0;
  }
  const int error = file_.OpenReadNarrow(file_name.c_str(), 0, code_page);
  source_length_ = error ? -1 : file_.Length();
  if (source_length_ < 0) {
    Close();
    return Fail("Can't open AttachedFile.", HttpError::kFileFailed);
  }
  if (source_length_ == 0 && !IsFileEmpty()) source_length_ = kUnknownLength;
  return 0;
}

// Pipes have no length, and the files in /proc don't tell theirs.
bool RequestBody::IsFileEmpty() {
  uint8_t byte = 0;
  int read = 0;
  const bool is_pipe = file_.Seek(0, SeekFrom::kBegin) != 0;
  if (is_pipe || file_.ReadSome(&byte, sizeof byte, &read) != 0) return false;
  (void)file_.Seek(0, SeekFrom::kBegin);
  return read == 0;
}

int64_t RequestBody::Length() const {
  if (source_length_ == kUnknownLength && !is_compressed_) return kUnknownLength;
  return static_cast<int64_t>(Memory().size()) + (is_compressed_ ? 0 : source_length_);
}

int RequestBody::Next(int most, ByteView* piece) {
  const std::string_view rest = Memory().substr(std::min(memory_sent_, Memory().size()));
  if (rest.empty() && HasSource() && !is_compressed_) return ReadSource(most, piece);
  *piece = BytesOf(rest.substr(0, static_cast<size_t>(most)));
  memory_sent_ += piece->size();
  return 0;
}

int RequestBody::ReadSource(int most, ByteView* piece) {
  const bool is_measured = source_length_ != kUnknownLength;
  const int64_t left = is_measured ? source_length_ - source_sent_ : most;
  const int size = static_cast<int>(std::min<int64_t>(left, is_measured ? kBlock : most));
  block_.resize(static_cast<size_t>(std::max(size, 0)));
  int read = size;
  StreamSource source = Source();
  const int error =
      is_measured ? source.ReadExact(block_.data(), size) : source.Read(block_.data(), size, &read);
  if (error != 0) return Fail("Error reading the data to send.", error);
  source_sent_ += read;
  *piece = {block_.data(), static_cast<size_t>(read)};
  return 0;
}

int RequestBody::Compress() {
  if (is_compressed_) return 0;
  formats::ArchiveZlibCodec codec;
  codec.framing = formats::ArchiveZlibCodec::Framing::kGzip;
  String block;
  ByteView piece;
  do {
    if (int error = Next(kBlock, &piece)) return error;
    block.Clear();
    if (int error = codec.CompressChunk(piece, piece.empty(), block))
      return Fail("Could not compress the data to send.", error);
    compressed_ += block.View();
  } while (!piece.empty());
  is_compressed_ = true;
  memory_sent_ = 0;
  return 0;
}

bool RequestBody::Rewind() {
  if (!is_open_) return true;
  memory_sent_ = 0;
  if (source_sent_ == 0 || is_compressed_) return true;
  const int64_t start = stream ? stream_start_ : 0;
  if (start < 0 || Source().Seek(start, SeekFrom::kBegin) != start) return false;
  source_sent_ = 0;
  return true;
}

void RequestBody::Close() {
  file_.Close();
  if (is_open_ && stream && closes_stream) {
    stream->Release();
    stream = nullptr;
  }
  is_open_ = is_compressed_ = false;
  compressed_.clear();
  source_length_ = 0;
}

void RequestBody::DropStream() {
  Close();
  stream = nullptr;
}

}  // namespace tarn
