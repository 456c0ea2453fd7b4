// Http2Connection: what is sent, and how what comes is cut into frames.

#include "netlib/http/http2/connection.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/http/http2/errors.h"
#include "platform/clock/times.h"

namespace tarn {

namespace {

constexpr int kUsualWindow = 65535;  // until either side says otherwise
constexpr uint32_t kLastStream = 0x7FFFFFFF;
constexpr size_t kMostUnsent = 1 << 20;

void AppendSetting(uint16_t identifier, uint32_t value, std::string* out) {
  uint8_t bytes[6];
  StoreBig(bytes, identifier);
  StoreBig(bytes + 2, value);
  *out += TextOf(bytes);
}

}  // namespace

// The protocol starts the connection's window at 65535, and the update sent below adds
// window_size_: 2 << 20 makes it 2162687. The clamp keeps that sum within 31 bits, the most a
// window may have. The constructor only fills Output; nothing is sent until the owner takes it.
Http2Connection::Http2Connection(Events& events, int window_size)
    : events_(events),
      window_size_(std::clamp(window_size, 1, INT32_MAX - kUsualWindow)),
      receive_window_(int64_t{kUsualWindow} + window_size_),
      send_window_(kUsualWindow),
      first_send_window_(kUsualWindow) {
  constexpr uint32_t kMostStreams = 100;
  // The preface has to be the very first bytes and the settings the first frame, so both are
  // queued before a request can be.
  output_ = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";
  std::string settings;
  AppendSetting(Http2Setting::kEnablePush, 0, &settings);
  AppendSetting(Http2Setting::kMaxConcurrentStreams, kMostStreams, &settings);
  AppendSetting(Http2Setting::kInitialWindowSize, static_cast<uint32_t>(window_size_), &settings);
  Send({.type = Http2Frame::kSettings, .payload = BytesOf(settings)});
  SendNumber(Http2Frame::kWindowUpdate, 0, static_cast<uint32_t>(window_size_));
}

void Http2Connection::Send(const Http2Frame& frame) {
  constexpr int kLogLevel = 3;
  // Sending counts as traffic too, pings included, so PingWhenIdle waits the full time again after
  // each one.
  last_traffic_ = platform::GetTickCount64();
  if (events_.ShownLogLevel() >= kLogLevel)
    events_.LogText(kLogLevel,
                    std::string("Send HTTP/2 Frame type is ") + Http2FrameTypeName(frame.type) + "(" +
                        std::to_string(frame.type) + ").",
                    "HTTP2");
  AppendHttp2Frame(frame, &output_);
}

void Http2Connection::SendNumber(Http2Frame::Type type, uint32_t stream, uint32_t number) {
  uint8_t bytes[sizeof number];
  StoreBig(bytes, number);
  Send({.type = type, .stream = stream, .payload = bytes});
}

bool Http2Connection::TakesRequests() const {
  // The number of a stream grows by two and is unsigned: after 0x7FFFFFFF comes 0x80000001, which
  // fails this comparison instead of wrapping.
  return !has_failed_ && !goes_away_ && next_stream_ <= kLastStream;
}

void Http2Connection::BeginRequest(const std::vector<HeaderPair>& headers, std::string_view unindexed,
                                   Body body) {
  // This comes before stream_ changes, because the reset of a request still open must name the old
  // stream.
  EndRequest();
  stream_ = std::exchange(next_stream_, next_stream_ + 2);
  sends_ = body == kHasBody;
  receives_ = true;
  has_answer_ = false;
  stream_receive_window_ = window_size_;
  stream_send_window_ = first_send_window_;
  header_room_ = kMostHeaderBytes;
  std::string block;
  // Encoding changes sent_fields_, and the other side follows those changes, so each block encoded
  // must be sent, and in this order.
  HpackEncodeHeaders(headers, unindexed, sent_fields_, &block);
  const int flags = Http2Frame::kEndHeaders | (sends_ ? 0 : Http2Frame::kEndStream);
  Send({.type = Http2Frame::kHeaders,
        .flags = static_cast<uint8_t>(flags),
        .stream = stream_,
        .payload = BytesOf(block)});
}

size_t Http2Connection::SendData(ByteView data) {
  size_t taken = 0;
  while (taken < data.size()) {
    // Both windows limit what may go out, and one can be zero or less. Of 100000 bytes with both
    // at 65535, 34465 are left, which the caller offers again once Receive has seen a window
    // update.
    const int64_t window = std::min(stream_send_window_, send_window_);
    if (window <= 0) break;
    const size_t size =
        std::min({data.size() - taken, Http2Frame::kMostPayload, static_cast<size_t>(window)});
    Send({.type = Http2Frame::kData, .stream = stream_, .payload = data.subspan(taken, size)});
    taken += size;
    stream_send_window_ -= static_cast<int64_t>(size);
    send_window_ -= static_cast<int64_t>(size);
  }
  return taken;
}

void Http2Connection::EndData() {
  // An empty frame carries the end of the body. The exchange makes a second call do nothing, as
  // does a request without a body, whose headers have ended the stream.
  if (std::exchange(sends_, false))
    Send({.type = Http2Frame::kData, .flags = Http2Frame::kEndStream, .stream = stream_});
}

void Http2Connection::EndRequest() {
  // The exchange stands first so that sends_ is cleared in every case. With receives_ false,
  // IsCurrent refuses whatever still comes for the stream.
  const bool is_open = std::exchange(sends_, false) || receives_;
  receives_ = false;
  if (is_open) SendNumber(Http2Frame::kRstStream, stream_, Http2ErrorCode::kCancel);
}

void Http2Connection::PingWhenIdle(int seconds) {
  const uint64_t now = platform::GetTickCount64();
  if (seconds <= 0 || now <= last_traffic_ + static_cast<uint64_t>(seconds) * 1000) return;
  char text[9];
  // A ping's payload must be exactly eight bytes, which these eight hexadecimal digits fill.
  std::snprintf(text, sizeof text, "%08X", static_cast<uint32_t>(now));
  Send({.type = Http2Frame::kPing, .payload = BytesOf(text)});
}

int Http2Connection::Fail(int code, std::string text) {
  error_text_ = std::move(text);
  return code;
}

int Http2Connection::Receive(ByteView data) {
  if (has_failed_) return 0;
  last_traffic_ = platform::GetTickCount64();
  // Noted now because input_ changes below. Only with a partial frame held is the new data joined
  // to it; otherwise frames are read straight from the caller's bytes and just the remainder is
  // copied.
  const bool continues = !input_.empty();
  if (continues) {
    input_ += TextOf(data);
    data = BytesOf(input_);
  }
  const size_t size = data.size();
  if (int error = TakeFrames(&data)) {
    has_failed_ = true;
    return error;
  }
  if (continues)
    input_.erase(0, size - data.size());
  else
    input_ = TextOf(data);
  return 0;
}

int Http2Connection::TakeFrames(ByteView* data) {
  while (data->size() >= Http2Frame::kHeaderSize) {
    size_t size = 0;
    Http2Frame frame = ReadHttp2FrameHeader(*data, &size);
    // Checked before waiting for the payload, so that an oversized frame fails at its header and
    // is never collected.
    if (size > Http2Frame::kMostPayload)
      return Fail(Http2Error::kBadFrameSize,
                  "FRAME_SIZE_ERROR: Receive Frame with payloadLen " + std::to_string(size) + ".");
    if (data->size() < Http2Frame::kHeaderSize + size) return 0;
    frame.payload = data->subspan(Http2Frame::kHeaderSize, size);
    if (int error = OnFrame(frame)) return error;
    *data = data->subspan(Http2Frame::kHeaderSize + size);
    // Frames that demand answers could otherwise make Output grow without end. Everything waiting
    // there counts, request data too, so the owner has to take off what it has sent between calls.
    if (output_.size() > kMostUnsent)
      return Fail(Http2Error::kProtocol, "ENHANCE_YOUR_CALM: The answers to Frames are not taken.");
  }
  return 0;
}

}  // namespace tarn
