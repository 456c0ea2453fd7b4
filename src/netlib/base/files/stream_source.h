// Where a parser or a transfer reads or writes: a LocalFile, or a stream that the application supplies.
//
//   StreamSource source{.stream = given, .owns_stream = true};
//   if (int error = source.ReadExact(header, sizeof header)) return error;   // kTooShort has released the stream
//
// A file goes before a stream. Results are FileError codes.
#pragma once

#include <cstdint>

#include "netlib/base/files/local_file.h"

namespace tarn {

// An application's stream. The order of the operations is part of its interface.
class CallerStream {
 public:
  virtual void Reserved() {}
  virtual int Read(void* buffer, int count) = 0;  // bytes read, 0 at the end, negative for an error
  virtual int Write(const void* bytes, int count) = 0;
  virtual void Release() = 0;  // the owner gives the stream up
  virtual int64_t Length() = 0;
  virtual int64_t Seek(int64_t offset, int origin) = 0;  // from the start, the position or the end: 0, 1, 2

 protected:
  ~CallerStream() = default;
};

struct StreamSource {
  CallerStream* stream = nullptr;
  LocalFile* file = nullptr;  // not owned
  bool owns_stream = false;

  [[nodiscard]] int Read(void* buffer, int count, int* read);
  // All of it. When there is less, the source is given up: the file closed or the owned stream released.
  [[nodiscard]] int ReadExact(void* buffer, int count);
  [[nodiscard]] int Write(const void* bytes, int count);

  int64_t Length() const;  // 0 without file and stream; -1 when it can't be told
  int64_t Seek(int64_t offset, platform::SeekFrom origin);
};

}  // namespace tarn
