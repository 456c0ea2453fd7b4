// Where the body of a response goes: into a file, to an application's stream, or into a text. One sink serves request after
// request.
//
//   sink.text.clear();                                      // of the last one
//   if (int error = sink.Write(bytes)) return error;
//   if (int error = sink.Close()) return error;             // the body is whole only now
//
// Errors are FileError codes, HttpError::kFileFailed or Error::kOutOfMemory, with ErrorText.
#pragma once

#include <cstdint>
#include <string>

#include "netlib/base/files/stream_source.h"

namespace tarn {

class BodySink {
 public:
  BodySink() = default;
  ~BodySink() { (void)Close(); }
  BodySink(const BodySink&) = delete;
  BodySink& operator=(const BodySink&) = delete;

  std::string file_name;  // made or emptied by Begin
  int code_page = 0;      // of the name
  int file_attributes = 0;
  bool appends = false;
  CallerStream* stream = nullptr;  // without a file name
  bool closes_stream = true;
  int64_t most_text = 0;  // the rest of a longer text is dropped; 0: no limit
  std::string text;       // also a failure's, up to 1 MiB where the body was to go elsewhere

  // For a success, before its first bytes. Of an empty body it is all there is, so that no old contents stay.
  [[nodiscard]] int Begin();
  [[nodiscard]] int Write(ByteView data, bool is_success);
  [[nodiscard]] int Close();
  const char* ErrorText() const { return error_text_; }

 private:
  int OpenFile();
  int AppendText(ByteView data);

  LocalFile file_;
  bool uses_stream_ = false;
  const char* error_text_ = "";
};

}  // namespace tarn
