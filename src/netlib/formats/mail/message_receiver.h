// Takes a mail message as its lines arrive, headers and then body, up to the line that is a lone ".". It tells its
// client of each, keeps the texts and writes the message out, as far as the options say.
//
//   MessageReceiver receiver(client, {.accumulates_body = true});
//   receiver.ExpectMessage();
//   while (ReadLine(&line))
//     if (int error = receiver.ProcessLine(line, true)) return error;
//
// With `is_japanese`, headers and body in ISO-2022-JP become Shift_JIS. One thread at a time.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "netlib/base/files/stream_source.h"

namespace tarn::formats {

class MessageReceiver {
 public:
  // The program that fetches mail.
  class Client {
   public:
    virtual int ProcessStatusLine(std::string_view line) = 0;  // what comes outside of messages
    virtual int64_t ExpectedSize() const = 0;                  // 0 when it is not known
    virtual void CompleteMessage() = 0;

    virtual void FireError(int code, const char* text) = 0;
    virtual void FireHeader(std::string_view name, std::string_view value) = 0;
    virtual int FireRawHeader(std::string_view name,
                              std::string_view value) = 0;  // a result other than 0 is an error
    virtual void FireEndOfHeaders() = 0;
    virtual void FireTransfer(int64_t body_bytes, int percent, std::string_view line, bool line_ended) = 0;
    virtual void FireEndOfMessage() = 0;

   protected:
    ~Client() = default;
  };

  struct Options {
    bool accumulates_headers = false;
    bool accumulates_body = false;
    bool includes_headers = false;  // in the output, and in the accumulated text
    bool keeps_lone_dot = false;    // a line "." belongs to the body, and does not end it
    bool is_japanese = false;
    StreamSource output = {};  // nothing is written without one
  };

  MessageReceiver(Client& client, const Options& options) : client_(client), options_(options) {}

  void ExpectMessage();
  [[nodiscard]] int ProcessLine(std::string_view line, bool line_ended);

  const std::string& Headers() const { return headers_; }
  const std::string& Text() const { return text_; }
  int64_t HeaderBytes() const { return header_bytes_; }
  int64_t BodyBytes() const { return body_bytes_; }

 private:
  enum class State { kStatus, kHeaders, kBody };

  int ProcessHeader(std::string_view line, bool line_ended);
  int EndHeaders(std::string_view line, bool line_ended);
  int ProcessBodyLine(std::string_view line, bool line_ended);
  void Accumulate(std::string_view line, bool line_ended);
  int Write(std::string_view line, bool line_ended);

  Client& client_;
  Options options_;
  State state_ = State::kStatus;
  std::string headers_;
  std::string text_;
  int64_t header_bytes_ = 0;
  int64_t body_bytes_ = 0;
  bool decodes_header_ = false;  // the present one, which may go on in the next line
  bool is_jis_ = false;          // the message
};

}  // namespace tarn::formats
