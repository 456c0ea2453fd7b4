/*
 * Checks that StreamSource turns a caller's stream, which may move fewer bytes than asked, into
 * complete reads and writes. TextStream plays that stream over a string, with step limiting each
 * call and released counting the releases. A failed exact read gives up an owned stream, while a
 * failed write keeps it.
 */
#include "netlib/base/files/stream_source.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <string>

using namespace tarn;

namespace {

// Gives and takes at most `step` bytes at once; 0 behaves like a stream that has stopped.
class TextStream : public CallerStream {
 public:
  int Read(void* buffer, int count) override {
    int read = std::min({count, step, static_cast<int>(text.size() - position)});
    text.copy(static_cast<char*>(buffer), read, position);
    position += read;
    return read;
  }
  int Write(const void* bytes, int count) override {
    int written = std::min(count, step);
    text.append(static_cast<const char*>(bytes), written);
    return written;
  }
  // Counted rather than deleted, since the stream lives on the test's stack.
  void Release() override { ++released; }
  int64_t Length() override { return static_cast<int64_t>(text.size()); }
  int64_t Seek(int64_t offset, int) override { return position = offset; }

  std::string text = "abcdefgh";
  int64_t position = 0;
  int step = 3;
  int released = 0;
};

}  // namespace

TEST_CASE("an application's stream is read and written until all is done") {
  TextStream stream;
  StreamSource source{.stream = &stream, .owns_stream = true};
  char buffer[8];
  // Seven bytes at three a call take reads of 3, 3 and 1.
  CHECK(source.ReadExact(buffer, 7) == 0);
  CHECK(std::string(buffer, 7) == "abcdefg");
  CHECK(source.Write("1234567", 7) == 0);
  CHECK(source.Length() == 15);
  stream.step = 0;
  CHECK(source.Write("x", 1) == FileError::kWriteFailed);
  CHECK(stream.released == 0);
  // The text still has 8 unread bytes, so the shortage comes from step being 0. The release
  // happens here, once, and later reads find nothing open.
  CHECK(source.ReadExact(buffer, 1) == FileError::kTooShort);
  CHECK(stream.released == 1);
  CHECK(source.ReadExact(buffer, 1) == FileError::kNotOpen);
}

TEST_CASE("a stream that claims to have read more than it could is not believed") {
  struct : TextStream {
    // One byte more than the buffer holds; taking this count as true would run past its end.
    int Read(void*, int count) override { return count + 1; }
  } stream;
  StreamSource source{.stream = &stream};
  char buffer[4];
  int read = 0;
  CHECK(source.Read(buffer, sizeof buffer, &read) == FileError::kReadFailed);
  CHECK(source.ReadExact(buffer, sizeof buffer) == FileError::kTooShort);
}
