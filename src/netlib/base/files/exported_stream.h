// A stream that the application drives through TarnConnect_Stream. The container's files implement it. Results are
// error codes; the stream keeps its last one. One thread at a time.
#pragma once

#include <cstdint>

namespace tarn {

enum class StreamAbility : int64_t { kRead = 0, kWrite = 1, kSeek = 2 };

class ExportedStream {
 public:
  virtual ~ExportedStream() = default;

  virtual int Read(void* buffer, int32_t count, int32_t* read) = 0;
  virtual int Write(const void* buffer, int32_t count, int32_t* written) = 0;
  virtual int Seek(int64_t offset, int origin, int64_t* position) = 0;  // origin: SeekOrigin
  virtual int Flush() = 0;
  virtual void Close() = 0;  // its result is the stream's last error
  virtual bool Can(StreamAbility ability) const = 0;
  virtual int SetLength(int64_t length) = 0;

  virtual const char* GetLastErrorText() const = 0;
  virtual int GetLastErrorCode() const = 0;
  virtual int SetLastError(int code) = 0;

  virtual int64_t GetPosition();  // -1 on failure
  virtual int SetPosition(int64_t position);
  virtual int64_t GetLength();  // -1 on failure
};

struct SeekOrigin {
  enum : int { kBegin = 0, kCurrent = 1, kEnd = 2 };
};

}  // namespace tarn
