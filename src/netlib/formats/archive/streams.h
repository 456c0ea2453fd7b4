// The streams that archives are read and written through: a named file, bytes in memory, an application's stream, and
// two that pass on to another stream what they are given.
//
//   ArchiveFileStream file("/backup/data.gz", code_page);
//   if (int error = file.OpenWrite()) return error;
//   DeflateWriteStream stream(file, level);            // `file` must outlive it
//
// Reading and writing are all or nothing. Results are 0 or error codes, mostly those of FileError; a length or
// position that can't be told, or reached, is -1. One thread at a time.
#pragma once

#include <memory>
#include <vector>

#include "netlib/base/files/stream_source.h"
#include "netlib/formats/archive/zlib_codec.h"

namespace tarn::formats {

class StreamBase {
 public:
  virtual ~StreamBase() = default;
  StreamBase() = default;
  StreamBase(const StreamBase&) = delete;
  StreamBase& operator=(const StreamBase&) = delete;

  [[nodiscard]] virtual int OpenRead() { return 0; }
  [[nodiscard]] virtual int OpenWrite() { return 0; }
  virtual int Close() { return 0; }  // an error means that something written before is lost

  virtual int64_t GetLength() = 0;
  virtual int64_t GetPosition() = 0;
  virtual int64_t SeekCurrent(int64_t distance) = 0;
  virtual int64_t SeekEnd(int64_t distance) = 0;
  virtual int64_t SeekBegin(int64_t position) = 0;

  [[nodiscard]] virtual int Read(void* buffer, int count) = 0;
  // What stands behind the length that was told: files in /proc tell 0 and have bytes. Fewer than `count` at the end.
  [[nodiscard]] virtual int ReadBehind(void* /*buffer*/, int /*count*/, int* read) {
    *read = 0;
    return 0;
  }
  [[nodiscard]] virtual int Write(const void* bytes, int count) = 0;
  [[nodiscard]] virtual int Finish() { return 0; }

  int ReadByte();  // -1 when there is none
  [[nodiscard]] int WriteByte(uint8_t byte) { return Write(&byte, 1); }
};

class ArchiveFileStream : public StreamBase {
 public:
  // Opening it for writing makes the file or, with `truncate`, empties it; without, it must exist.
  ArchiveFileStream(std::string path, int code_page) : ArchiveFileStream(std::move(path), true, code_page) {}
  ArchiveFileStream(std::string path, bool truncate, int code_page)
      : path_(std::move(path)), truncate_(truncate), code_page_(code_page) {}

  int OpenRead() override { return file_.OpenReadNarrow(path_.c_str(), 0, code_page_); }
  int OpenWrite() override { return file_.OpenEx(path_.c_str(), 0, code_page_, truncate_); }
  int Close() override { return file_.Close(); }
  int64_t GetLength() override { return file_.Length(); }
  int64_t GetPosition() override { return file_.SeekCurrent(0); }
  int64_t SeekCurrent(int64_t distance) override { return file_.SeekCurrent(distance); }
  int64_t SeekEnd(int64_t distance) override { return file_.Seek(distance, platform::SeekFrom::kEnd); }
  int64_t SeekBegin(int64_t position) override { return file_.Seek(position, platform::SeekFrom::kBegin); }
  int Read(void* buffer, int count) override { return file_.Read(buffer, count); }
  int ReadBehind(void* buffer, int count, int* read) override;
  int Write(const void* bytes, int count) override { return file_.Write(bytes, count); }

 private:
  std::string path_;
  bool truncate_;
  int code_page_;
  LocalFile file_;
};

// Reads a string and appends to it. It can't seek to the end, only read up to it.
class MemoryStream : public StreamBase {
 public:
  enum : int { kOnlyAppends = -99 };

  explicit MemoryStream(ByteString& bytes) : bytes_(bytes) {}

  int64_t GetLength() override { return bytes_.Length(); }
  int64_t GetPosition() override { return position_; }
  int64_t SeekCurrent(int64_t distance) override { return SeekBegin(position_ + distance); }
  int64_t SeekEnd(int64_t distance) override { return SeekBegin(GetLength() + distance); }
  int64_t SeekBegin(int64_t position) override;
  int Read(void* buffer, int count) override;
  int Write(const void* bytes, int count) override;

 private:
  ByteString& bytes_;
  int64_t position_ = 0;
};

// The blocks of what is to be compressed. A source that tells no length is read to its end.
class SourceBlocks {
 public:
  SourceBlocks(StreamBase& source, int64_t length, int block_size)
      : source_(source), left_(length), is_measured_(length > 0), buffer_(static_cast<size_t>(block_size)) {}

  [[nodiscard]] int Next(ByteView* block);  // empty behind the last one

 private:
  StreamBase& source_;
  int64_t left_;
  const bool is_measured_;
  std::vector<uint8_t> buffer_;
};

// An application's stream, or an open file.
class FileStreamAdapter : public StreamBase {
 public:
  explicit FileStreamAdapter(StreamSource source) : source_(source) {}
  // For an application's stream. One that is to be closed belongs to the adapter from here on.
  static std::unique_ptr<FileStreamAdapter> Take(CallerStream** stream, bool closes);
  ~FileStreamAdapter() override { Close(); }

  int Close() override;
  int64_t GetLength() override { return source_.Length(); }
  int64_t GetPosition() override { return SeekCurrent(0); }
  int64_t SeekCurrent(int64_t distance) override {
    return source_.Seek(distance, platform::SeekFrom::kCurrent);
  }
  int64_t SeekEnd(int64_t distance) override { return SeekBegin(GetLength() + distance); }
  int64_t SeekBegin(int64_t position) override { return source_.Seek(position, platform::SeekFrom::kBegin); }
  int Read(void* buffer, int count) override { return source_.ReadExact(buffer, count); }
  int Write(const void* bytes, int count) override { return source_.Write(bytes, count); }

 private:
  StreamSource source_;
};

// Compresses what is written to it into another stream, as raw deflate data, in blocks of 16 KiB.
class DeflateWriteStream : public StreamBase {
 public:
  enum : int { kNotSupported = -1 };

  DeflateWriteStream(StreamBase& inner, int level) : inner_(inner), level_(level) {}

  int OpenRead() override { return kNotSupported; }
  int OpenWrite() override { return deflater_.Init(level_); }
  int64_t GetLength() override { return inner_.GetLength(); }
  int64_t GetPosition() override { return inner_.GetPosition(); }
  int64_t SeekCurrent(int64_t) override { return -1; }
  int64_t SeekEnd(int64_t) override { return -1; }
  int64_t SeekBegin(int64_t) override { return -1; }
  int Read(void*, int) override { return kNotSupported; }
  int Write(const void* bytes, int count) override { return WriteChunk(bytes, count, false); }
  int Finish() override { return WriteChunk(nullptr, 0, true); }

  // What stands before and behind the data of a gzip member. The footer finishes the data.
  [[nodiscard]] int WriteGzipHeader(std::string_view name, std::string_view comment, int64_t modified_time);
  [[nodiscard]] int WriteGzipFooter();

 private:
  int WriteChunk(const void* bytes, int count, bool final);

  StreamBase& inner_;
  int level_;
  ZlibDeflater deflater_;
};

// Reports each block that passes through to the events of an archive.
class ProgressStream : public StreamBase {
 public:
  // Without an inner stream the reports are all that becomes of the data.
  ProgressStream(ArchiveComponent& archive, std::string member_name, StreamBase* inner)
      : archive_(archive), member_name_(std::move(member_name)), inner_(inner) {}

  int64_t GetLength() override { return inner_ ? inner_->GetLength() : 0; }
  int64_t GetPosition() override { return inner_ ? inner_->GetPosition() : 0; }
  int64_t SeekCurrent(int64_t distance) override { return inner_ ? inner_->SeekCurrent(distance) : 0; }
  int64_t SeekEnd(int64_t distance) override { return inner_ ? inner_->SeekEnd(distance) : 0; }
  int64_t SeekBegin(int64_t position) override { return inner_ ? inner_->SeekBegin(position) : 0; }
  int Read(void* buffer, int count) override { return inner_ ? inner_->Read(buffer, count) : -1; }
  int Write(const void* bytes, int count) override;

 private:
  ArchiveComponent& archive_;
  std::string member_name_;
  StreamBase* inner_;
};

}  // namespace tarn::formats
