// One connection of HTTP/2 as a client has it (RFC 9113), without its socket: what has arrived goes into Receive, and what
// is to be sent waits in Output, in whole frames. Requests run one at a time, each on a stream of its own.
//
//   Http2Connection connection(events, 2 << 20);
//   connection.BeginRequest(headers, "", Http2Connection::kHasBody);
//   body = body.subspan(connection.SendData(body));                  // as much as the other side takes now
//   connection.EndData();
//   if (int error = connection.Receive(bytes)) return Fail(error, connection.ErrorText());     // the connection is over
//   connection.EndRequest();
//
// handlers.cpp has what is done with each kind of frame.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "netlib/http/http2/frames.h"
#include "netlib/http/http2/hpack.h"

namespace tarn {

class Http2Connection {
 public:
  enum Body { kNoBody, kHasBody };

  // What comes for the running request. A result other than 0 ends the connection with it.
  class Events {
   public:
    virtual int OnHeaderBlock(
        const std::vector<HeaderPair>& headers) = 0;  // interim answers and trailers, too
    virtual int OnStreamData(ByteView data) = 0;
    virtual int OnStreamEnd() = 0;

    virtual int ShownLogLevel() const = 0;
    virtual void LogText(int level, const std::string& text, const char* type) = 0;

   protected:
    ~Events() = default;
  };

  // Up to `window_size` bytes of an answer may be on their way.
  Http2Connection(Events& events, int window_size);

  // `unindexed` lists the fields that the other side must not remember.
  void BeginRequest(const std::vector<HeaderPair>& headers, std::string_view unindexed, Body body);
  size_t SendData(ByteView data);
  void EndData();
  void EndRequest();  // what still comes for it is dropped
  void PingWhenIdle(int seconds);

  // An Http2Error or ResponseReader's; or what an event has returned, and then ErrorText is null.
  [[nodiscard]] int Receive(ByteView data);
  const char* ErrorText() const { return error_text_.empty() ? nullptr : error_text_.c_str(); }
  bool HasAnswer() const { return has_answer_; }  // at least its first bytes
  bool TakesRequests() const;                     // or the next one needs another connection

  // The last request: the other side has done nothing with it.
  bool WasRefused() const { return was_refused_; }

  std::string& Output() { return output_; }  // what has been sent is taken off its front

 private:
  void Send(const Http2Frame& frame);
  void SendNumber(Http2Frame::Type type, uint32_t stream, uint32_t number);
  int TakeFrames(ByteView* data);
  int Fail(int code, std::string text);

  // handlers.cpp
  int OnFrame(const Http2Frame& frame);
  int OnData(const Http2Frame& frame);
  int OnHeaders(const Http2Frame& frame);
  int OnPriority(const Http2Frame& frame);
  int OnRstStream(const Http2Frame& frame);
  int OnSettings(const Http2Frame& frame);
  int OnPushPromise(const Http2Frame& frame);
  int OnPing(const Http2Frame& frame);
  int OnGoAway(const Http2Frame& frame);
  int OnWindowUpdate(const Http2Frame& frame);
  int OnContinuation(const Http2Frame& frame);
  int OnSetting(int identifier, uint32_t value);
  int OnStreamReset(uint32_t code);
  int AddToBlock(const Http2Frame& frame, ByteView fragment);
  int OnWholeBlock();
  int EndStream();
  int TakePadding(const Http2Frame& frame, size_t fixed_size, ByteView* data);
  int CheckStream(const Http2Frame& frame);
  int Widen(int64_t* window, int64_t increment);
  void Replenish(uint32_t stream, int64_t* window);
  bool IsCurrent(uint32_t stream) const { return stream == stream_ && receives_; }

  static constexpr size_t kMostHeaderBytes = 1 << 20;  // for one answer

  Events& events_;
  std::string output_;
  std::string input_;  // that is no whole frame yet
  std::string error_text_;
  bool has_failed_ = false;
  bool goes_away_ = false;
  bool was_refused_ = false;
  uint64_t last_traffic_ = 0;

  HpackTable sent_fields_;
  HpackTable received_fields_;
  const int window_size_;
  int64_t receive_window_;
  int64_t send_window_;
  int64_t first_send_window_;  // of a new stream
  uint32_t next_stream_ = 1;

  uint32_t stream_ = 0;    // of the last request
  bool sends_ = false;     // its body hasn't ended
  bool receives_ = false;  // nor has the answer
  bool has_answer_ = false;
  int64_t stream_receive_window_ = 0;
  int64_t stream_send_window_ = 0;
  size_t header_room_ = kMostHeaderBytes;

  uint32_t block_stream_ = 0;  // whose header block has begun: nothing else may come before its end
  bool block_ends_stream_ = false;
  std::string block_;
};

}  // namespace tarn
