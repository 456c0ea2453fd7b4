/*
 * Gives the archive code one way to read and write, whether the bytes lie in a file, in memory or
 * in a caller's stream. In gzip compression the writes pass through a chain: the deflate stream
 * hands its output to the progress stream, which reports it and passes it on to the real output,
 * if there is one.
 */
#include "netlib/formats/archive/streams.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tarn::formats {

int StreamBase::ReadByte() {
  uint8_t byte = 0;
  return Read(&byte, 1) == 0 ? byte : -1;
}

int ArchiveFileStream::ReadBehind(void* buffer, int count, int* read) {
  *read = 0;
  // piece starts at 1 only to enter the loop. A later 0 is the end of the file, which is no error,
  // so the caller has to look at *read.
  for (int piece = 1; piece > 0 && *read < count; *read += piece)
    if (int error = file_.ReadSome(static_cast<char*>(buffer) + *read, count - *read, &piece)) return error;
  return 0;
}

// With a buffer of 16,384, a measured 40,000 bytes come as 16,384, 16,384 and 7,232, then an empty
// block for the end. The block lies in buffer_, which the next call overwrites.
int SourceBlocks::Next(ByteView* block) {
  const int size = static_cast<int>(buffer_.size());
  int count = static_cast<int>(std::min<int64_t>(left_, size));
  int error = 0;
  if (!is_measured_)
    error = source_.ReadBehind(buffer_.data(), size, &count);
  else if (count > 0)
    error = source_.Read(buffer_.data(), count);
  if (error != 0) return error;
  left_ -= count;
  *block = ByteView(buffer_).first(static_cast<size_t>(count));
  return 0;
}

int64_t MemoryStream::SeekBegin(int64_t position) {
  if (position < 0 || position >= GetLength()) return -1;
  return position_ = position;
}

int MemoryStream::Read(void* buffer, int count) {
  // All or nothing: of 10 bytes, 3 from position 8 on are refused, and the position stays.
  if (count < 0 || position_ + count > GetLength()) return FileError::kTooShort;
  if (count == 0) return 0;  // there may be no buffer
  std::memcpy(buffer, bytes_.Data() + position_, static_cast<size_t>(count));
  position_ += count;
  return 0;
}

int MemoryStream::Write(const void* bytes, int count) {
  if (position_ < GetLength()) return kOnlyAppends;
  if (int error = bytes_.AppendBytes(bytes, count)) return error;
  position_ = GetLength();
  return 0;
}

std::unique_ptr<FileStreamAdapter> FileStreamAdapter::Take(CallerStream** stream, bool closes) {
  StreamSource source{.stream = *stream, .owns_stream = closes};
  // The adapter will release the stream, so the caller's pointer to it is cleared.
  if (closes) *stream = nullptr;
  return std::make_unique<FileStreamAdapter>(source);
}

int FileStreamAdapter::Close() {
  // The source is emptied first, so a second Close does nothing.
  StreamSource source = std::exchange(source_, {});
  if (source.file) return source.file->Close();
  if (source.stream && source.owns_stream) source.stream->Release();
  return 0;
}

int DeflateWriteStream::WriteGzipHeader(std::string_view name, std::string_view comment,
                                        int64_t modified_time) {
  String header;
  if (int error = BuildGzipHeader(name, comment, modified_time, header)) return error;
  // This goes past the deflater, as the header is neither compressed nor part of the CRC.
  return inner_.Write(header.Data(), header.Length());
}

int DeflateWriteStream::WriteGzipFooter() {
  // The CRC and the size are final only after the last chunk.
  if (int error = Finish()) return error;
  String footer;
  if (int error = BuildGzipFooter(deflater_.Crc(), deflater_.TotalInput(), footer)) return error;
  return inner_.Write(footer.Data(), footer.Length());
}

int DeflateWriteStream::WriteChunk(const void* bytes, int count, bool final) {
  ByteView chunk(static_cast<const uint8_t*>(bytes), static_cast<size_t>(count));
  return deflater_.Compress(chunk, final, [this](ByteView block) {
    return inner_.Write(block.data(), static_cast<int>(block.size()));
  });
}

// The result of the report is not used here; CopyToCompressor calls CheckInterrupted before each
// block.
int ProgressStream::Write(const void* bytes, int count) {
  ByteView block(static_cast<const uint8_t*>(bytes), static_cast<size_t>(count));
  (void)archive_.ReportProgress(member_name_, archive_.ProcessedBytes(), 0, block);
  return inner_ ? inner_->Write(bytes, count) : 0;
}

}  // namespace tarn::formats
