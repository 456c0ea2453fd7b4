// The body of a request: bytes in memory, then a file or an application's stream. It can be sent more than once, since
// servers ask for a login, or point elsewhere, when they have it already.
//
//   if (int error = body.Open()) return error;                        // measures it
//   while (!(error = body.Next(16384, &piece)) && !piece.empty()) …   // valid until the next call
//   if (!body.Rewind()) …                                             // a stream that can't go back
//   body.Close();
//
// What it is made of has to stay as it is from Open to Close.
// Errors are HttpError::kFileFailed or FileError codes, with ErrorText.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "netlib/base/files/stream_source.h"

namespace tarn {

class RequestBody {
 public:
  static constexpr int64_t kUnknownLength = -1;

  std::string data;
  std::string file_name;
  int code_page = 0;  // of the name
  CallerStream* stream = nullptr;
  bool closes_stream = true;

  bool IsEmpty() const { return data.empty() && !HasSource(); }
  void Clear();  // sends nothing any more

  [[nodiscard]] int Open();
  [[nodiscard]] int Compress();  // everything, into memory: what follows is a gzip member
  bool IsCompressed() const { return is_compressed_; }
  int64_t Length() const;
  std::string_view Memory() const { return is_compressed_ ? compressed_ : data; }  // what is sent of it first
  [[nodiscard]] int Next(int most, ByteView* piece);                               // empty at the end
  bool Rewind();
  void Close();       // and releases the stream
  void DropStream();  // the rest may be sent another time

  const char* ErrorText() const { return error_text_; }

 private:
  static constexpr int kBlock = 16384;

  bool HasSource() const { return !file_name.empty() || stream != nullptr; }
  bool IsFileEmpty();
  StreamSource Source();
  int ReadSource(int most, ByteView* piece);
  int Fail(const char* text, int code);

  LocalFile file_;
  int64_t stream_start_ = 0;
  int64_t source_length_ = 0;  // what was announced is what is sent
  int64_t source_sent_ = 0;
  size_t memory_sent_ = 0;
  bool is_open_ = false;
  bool is_compressed_ = false;
  std::string compressed_;
  std::vector<uint8_t> block_;
  const char* error_text_ = "";
};

}  // namespace tarn
