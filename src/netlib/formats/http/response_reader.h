// Reads one response of HTTP/1.1 (RFC 9112) from a connection, in blocks of any size, and tells what is in it.
//
//   reader.Begin();
//   if (int error = reader.Read(&data)) return client.Fail(error, reader.ErrorText());
//   if (reader.HasEnded() && !data.empty()) …                       // the rest is not the response's
//   …
//   int error = reader.OnConnectionEnd(orderly);                    // 0: that was the end of the body
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class ResponseReader {
 public:
  enum : int { kHeadTooLarge = 151, kBadChunks = 164, kCutShort = 165 };
  static constexpr const char* kHeadTooLargeText = "Response header is too large.";
  static constexpr const char* kCutShortText =
      "Connection was closed before all data was received. Http response data is incomplete.";
  enum class Framing { kNoBody, kLength, kChunked, kUntilClose };

  // The others return 0, or a code that ends the reading.
  class Events {
   public:
    virtual int OnStatusLine(std::string_view line) = 0;  // also of interim answers; returns the status
    virtual int OnHeaderLine(std::string_view line) = 0;
    virtual int OnHeadEnd(Framing* framing, int64_t* length) = 0;
    virtual int OnBody(ByteView data) = 0;

   protected:
    ~Events() = default;
  };

  // More than so many bytes of headers are refused.
  explicit ResponseReader(Events& events, size_t most_head_bytes = 1 << 20)
      : events_(events), most_head_bytes_(most_head_bytes) {}

  void Begin();
  // Takes what belongs to the response off the front of the data.
  [[nodiscard]] int Read(ByteView* data);
  bool HasEnded() const { return part_ == Part::kEnd; }
  const char* ErrorText() const { return error_text_; }  // null: whoever gave the code knows

  [[nodiscard]] int OnConnectionEnd(bool is_orderly);

 private:
  enum class Part {
    kStatusLine,
    kInterimHeaders,
    kHeaders,
    kBody,
    kUntilClose,
    kChunkSize,
    kChunk,
    kChunkEnd,
    kTrailers,
    kEnd
  };

  int Advance(ByteView* data);
  int ReadLine(ByteView* data);
  int OnLine(std::string_view line);
  int OnStatusLine(std::string_view line);
  int BeginBody();
  int ReadChunkSize(std::string_view line);
  int ReadChunkEnd(ByteView* data);
  int ReadBody(ByteView* data, Part next);
  int Fail(int code, const char* text);
  bool IsInHead() const { return part_ <= Part::kHeaders || part_ == Part::kTrailers; }

  Events& events_;
  const size_t most_head_bytes_;
  Part part_ = Part::kEnd;
  std::string line_;      // that has come in part
  size_t head_size_ = 0;  // of all lines that are headers
  int64_t left_ = 0;      // of the body, the chunk or the chunk's end
  const char* error_text_ = nullptr;
};

}  // namespace tarn
