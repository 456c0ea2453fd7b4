// Http2Connection: what is done with each kind of frame.

#include <algorithm>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/formats/http/response_reader.h"
#include "netlib/http/http2/connection.h"
#include "netlib/http/http2/errors.h"

namespace tarn {

namespace {

// 64 bits wide, as the windows are, so that a sum beyond the limit can be compared before anything
// overflows.
constexpr int64_t kMostWindow = INT32_MAX;
constexpr uint32_t kNumberMask = 0x7FFFFFFF;  // the bit above is reserved

// In error texts.
constexpr const char* kFrameNames[] = {"Data",        "Headers", "Priority", "RstStream",    "Settings",
                                       "PushPromise", "Ping",    "GoAway",   "WindowUpdate", "Continuation"};

// Indexes kFrameNames without a check, so the type has to be a known one. OnFrame returns early
// for the others, before a handler or WrongSize can get here.
std::string Receiving(const char* error, const Http2Frame& frame) {
  return std::string(error) + ": Receive " + kFrameNames[frame.type] + " Frame";
}

std::string WrongSize(const Http2Frame& frame) {
  return Receiving("FRAME_SIZE_ERROR", frame) + " with payloadLen " + std::to_string(frame.payload.size()) +
         ".";
}

// The number printed as PadLen is the size of the whole payload, and `right` is the size it should
// have had.
std::string WrongPadLength(const Http2Frame& frame, const char* whose, int right) {
  return Receiving("FRAME_SIZE_ERROR", frame) + " with PadLen " + std::to_string(frame.payload.size()) +
         " differet from " + whose + "PadLen should be " + std::to_string(right) + ".";
}

}  // namespace

// Checks what holds for every frame, then picks the handler by type. The result is 0 to go on, or
// the error that a handler or Fail returned.
int Http2Connection::OnFrame(const Http2Frame& frame) {
  struct Kind {
    int (Http2Connection::*handler)(const Http2Frame&);
    // Handlers that load fixed fields without looking at the size rely on this minimum: RstStream
    // reads 4 bytes, GoAway 8. A 0 means that the handler checks for itself or needs nothing.
    size_t least;  // bytes of payload
  };
  static constexpr Kind kKinds[] = {
      {&Http2Connection::OnData, 0},         {&Http2Connection::OnHeaders, 0},
      {&Http2Connection::OnPriority, 5},     {&Http2Connection::OnRstStream, 4},
      {&Http2Connection::OnSettings, 0},     {&Http2Connection::OnPushPromise, 0},
      {&Http2Connection::OnPing, 0},         {&Http2Connection::OnGoAway, 8},
      {&Http2Connection::OnWindowUpdate, 0}, {&Http2Connection::OnContinuation, 0}};
  constexpr int kLogLevel = 3;
  if (events_.ShownLogLevel() >= kLogLevel)
    events_.LogText(kLogLevel,
                    std::string("Received HTTP/2 Frame type is ") + Http2FrameTypeName(frame.type) + "(" +
                        std::to_string(frame.type) + ").",
                    "HTTP2");
  // While a header block is open, block_stream_ holds its stream, and nothing but a continuation
  // of that same stream may follow. The test comes before the one for unknown types, so that an
  // unknown frame inside a block is an error too and isn't skipped.
  const bool continues_block = frame.type == Http2Frame::kContinuation && frame.stream == block_stream_;
  if (block_stream_ != 0 && !continues_block)
    return Fail(Http2Error::kProtocol, "PROTOCOL_ERROR: Receive another Frame inside a header block.");
  // Types from 10 on are ignored, as HTTP/2 demands for extensions.
  if (frame.type >= std::size(kKinds)) return 0;
  const Kind& kind = kKinds[frame.type];
  if (frame.payload.size() < kind.least) return Fail(Http2Error::kBadFrameSize, WrongSize(frame));
  return (this->*kind.handler)(frame);
}

// Of the requests until now: what comes late for an earlier one still counts for the connection.
int Http2Connection::CheckStream(const Http2Frame& frame) {
  // With next_stream_ at 5, streams 1 and 3 pass; 0, 2, 5 and 7 don't. Passing doesn't mean that
  // the stream is the current one: handlers ask IsCurrent for that.
  const bool is_ours = frame.stream % 2 == 1 && frame.stream < next_stream_;
  if (is_ours) return 0;
  // Headers on stream 0 and Data on any other wrong stream get the bare "PROTOCOL_ERROR"; the
  // remaining cases get the longer text.
  const bool has_text = frame.type != (frame.stream == 0 ? Http2Frame::kHeaders : Http2Frame::kData);
  if (!has_text) return Fail(Http2Error::kProtocol, "PROTOCOL_ERROR");
  return Fail(Http2Error::kProtocol,
              Receiving("PROTOCOL_ERROR", frame) +
                  (frame.stream == 0 ? " with StreamIdentifier is 0." : " with error state IDLE."));
}

// What is left of the payload without the fixed fields in front and the padding at the end.
int Http2Connection::TakePadding(const Http2Frame& frame, size_t fixed_size, ByteView* data) {
  *data = frame.payload;
  // The pad length is one byte in front of the other fixed fields, so it counts as one of them. A
  // Headers payload of 20 bytes with priority fields and a pad length of 4 has 6 fixed bytes; of
  // the other 14, the fragment is the first 10.
  const bool is_padded = frame.Has(Http2Frame::kPadded);
  if (is_padded) ++fixed_size;
  // Has to come before front(): with padding, fixed_size is at least 1, so an empty payload ends
  // here.
  if (data->size() < fixed_size) return Fail(Http2Error::kBadFrameSize, WrongSize(frame));
  const size_t padding = is_padded ? data->front() : 0;
  const size_t size = data->size() - fixed_size;
  // Padding may fill all that is left, which gives empty data. Beyond that the subtraction below
  // would wrap around. The text calculates with signed numbers: 3 bytes left and a padding of 5
  // are reported as -2.
  if (padding > size)
    return Fail(Http2Error::kProtocol,
                frame.type == Http2Frame::kData
                    ? "PROTOCOL_ERROR: Receive Data Frame with PadLength " + std::to_string(padding) +
                          " more than dataLen " +
                          std::to_string(static_cast<int64_t>(size) - static_cast<int64_t>(padding)) + "."
                    : "PROTOCOL_ERROR: Receive HeadersFrame have padLength more than dataLength");
  *data = data->subspan(fixed_size, size - padding);
  return 0;
}

// Keeps two windows, one for the connection and one for the current stream, and hands on the data
// of the current stream only.
int Http2Connection::OnData(const Http2Frame& frame) {
  ByteView data;
  if (int error = CheckStream(frame)) return error;
  if (int error = TakePadding(frame, 0, &data)) return error;
  // Flow control counts the whole payload, with the pad length and the padding, not just the data
  // that is left.
  const auto size = static_cast<int64_t>(frame.payload.size());
  const bool is_last = frame.Has(Http2Frame::kEndStream);
  receive_window_ -= size;
  Replenish(0, &receive_window_);
  // Data for an earlier request is dropped only after the connection's window has been charged and
  // refilled. Otherwise the server's idea of that window would shrink with every late frame until
  // it stopped sending.
  if (!IsCurrent(frame.stream)) return 0;
  stream_receive_window_ -= size;
  // After its last frame the stream receives nothing more, so a new window for it would be
  // pointless.
  if (!is_last) Replenish(stream_, &stream_receive_window_);
  if (!data.empty())
    if (int error = events_.OnStreamData(data)) return error;
  return is_last ? EndStream() : 0;
}

// Gives the window back in large steps instead of after every frame. With a window_size_ of 1000,
// nothing is sent while 501 or more are left; at 500 an update of 500 goes out and the count is
// full again. Stream 0 stands for the connection.
void Http2Connection::Replenish(uint32_t stream, int64_t* window) {
  if (*window > window_size_ / 2) return;
  SendNumber(Http2Frame::kWindowUpdate, stream, static_cast<uint32_t>(window_size_ - *window));
  *window = window_size_;
}

int Http2Connection::EndStream() {
  // Cleared before the event, so that a GoAway that comes later no longer turns the finished
  // answer into a refused one.
  receives_ = false;
  return events_.OnStreamEnd();
}

// Opens a header block, also for an earlier stream: its fields have to pass through the decoder to
// keep the table in step.
int Http2Connection::OnHeaders(const Http2Frame& frame) {
  constexpr size_t kPriorityFields = 5;
  ByteView fragment;
  if (int error = CheckStream(frame)) return error;
  if (int error = TakePadding(frame, frame.Has(Http2Frame::kPriorityFlag) ? kPriorityFields : 0, &fragment))
    return error;
  // From here until the block is whole, OnFrame accepts only continuations of this stream.
  block_stream_ = frame.stream;
  has_answer_ = has_answer_ || IsCurrent(frame.stream);
  // END_STREAM is a flag of the Headers frame, but it may take effect only after the last
  // continuation, so it is kept until OnWholeBlock.
  block_ends_stream_ = frame.Has(Http2Frame::kEndStream);
  block_.clear();
  return AddToBlock(frame, fragment);
}

int Http2Connection::OnContinuation(const Http2Frame& frame) {
  if (int error = CheckStream(frame)) return error;
  // OnFrame has already compared the streams if a block is open. What remains is a continuation
  // with nothing to continue.
  if (block_stream_ == 0)
    return Fail(Http2Error::kProtocol, Receiving("PROTOCOL_ERROR", frame) + " without a header block.");
  return AddToBlock(frame, frame.payload);
}

// Collects the encoded bytes until END_HEADERS, because a field may be split between two frames.
int Http2Connection::AddToBlock(const Http2Frame& frame, ByteView fragment) {
  constexpr size_t kOverhead = Http2Frame::kHeaderSize;  // so that empty ones aren't endless either
  // The encoded bytes are only measured against the room; the decoder charges it for the fields
  // they turn into. With 100 left and 50 collected, a fragment of 41 just fits, since 9 + 50 + 41
  // = 100, and 91 are left afterwards.
  if (kOverhead + block_.size() + fragment.size() > header_room_)
    return Fail(ResponseReader::kHeadTooLarge, ResponseReader::kHeadTooLargeText);
  header_room_ -= kOverhead;
  block_ += TextOf(fragment);
  return frame.Has(Http2Frame::kEndHeaders) ? OnWholeBlock() : 0;
}

int Http2Connection::OnWholeBlock() {
  // Closes the block, so that other frames are accepted again, and keeps its stream for the check
  // below.
  const uint32_t stream = std::exchange(block_stream_, 0);
  const int limit = received_fields_.Limit();
  std::vector<HeaderPair> headers;
  switch (HpackDecodeHeaders(block_, received_fields_, &header_room_, &headers)) {
    case HpackResult::kBadBlock:
      return Fail(Http2Error::kProtocol,
                  "COMPRESSION_ERROR: Receive Headers Frame with an invalid header block.");
    case HpackResult::kTooLarge:
      return Fail(ResponseReader::kHeadTooLarge, ResponseReader::kHeadTooLargeText);
    case HpackResult::kGood:
      break;
  }
  // A block can itself change the table's limit; this is logged only if the limit differs after
  // decoding.
  if (received_fields_.Limit() != limit)
    events_.LogText(1,
                    "HTTP/2 Headers frame received. SETTINGS_HEADER_TABLE_SIZE : " +
                        std::to_string(received_fields_.Limit()) + ".",
                    "Info");
  // Comes after decoding on purpose: the fields of an earlier stream interest nobody, but they may
  // have entered the table that later blocks refer to.
  if (!IsCurrent(stream)) return 0;
  if (int error = events_.OnHeaderBlock(headers)) return error;
  return block_ends_stream_ ? EndStream() : 0;
}

// The priority itself is ignored. There is no CheckStream, as HTTP/2 allows this frame for streams
// that haven't been opened yet.
int Http2Connection::OnPriority(const Http2Frame& frame) {
  return frame.stream == 0 ? Fail(Http2Error::kProtocol, "PROTOCOL_ERROR") : 0;
}

int Http2Connection::OnRstStream(const Http2Frame& frame) {
  if (int error = CheckStream(frame)) return error;
  // A reset of an earlier request has no effect on the current one.
  return IsCurrent(frame.stream) ? OnStreamReset(LoadBig<uint32_t>(frame.payload.data())) : 0;
}

// Ends the current request, for RstStream and for a GoAway that leaves it out. Code 8 reads
// "Stream reset. The stream was no longer needed. Error code 0x8 (CANCEL)."
int Http2Connection::OnStreamReset(uint32_t code) {
  // Remembers the one code by which a server says that it hasn't processed the request.
  was_refused_ = code == Http2ErrorCode::kRefusedStream;
  // A reset without an error still comes before the end of the answer, so it counts as an answer
  // cut short.
  if (code == Http2ErrorCode::kNone) return Fail(ResponseReader::kCutShort, ResponseReader::kCutShortText);
  return Fail(Http2Error::kStreamReset, std::string("HTTP/2 Protocol Error: Stream reset. ") +
                                            Http2ErrorDescription(code) + " Error code " +
                                            Http2ErrorName(code) + ".");
}

int Http2Connection::OnSettings(const Http2Frame& frame) {
  constexpr size_t kSize = 6;
  // An acknowledgement isn't acknowledged in turn, or both sides would go on forever.
  if (frame.Has(Http2Frame::kAck)) {
    if (frame.payload.empty()) return 0;
    return Fail(Http2Error::kBadFrameSize, Receiving("FRAME_SIZE_ERROR", frame) +
                                               " with Ack Flags but payloadLen is " +
                                               std::to_string(frame.payload.size()) + " not 0.");
  }
  if (frame.payload.size() % kSize != 0) return Fail(Http2Error::kBadFrameSize, WrongSize(frame));
  // Each entry is 2 bytes of identifier and 4 of value. They are applied in order, so of two with
  // the same identifier the later one wins.
  for (ByteView rest = frame.payload; !rest.empty(); rest = rest.subspan(kSize))
    if (int error = OnSetting(LoadBig<uint16_t>(rest.data()), LoadBig<uint32_t>(rest.data() + 2)))
      return error;
  // Sent after the loop, since it tells the server that all the values are in force.
  Send({.type = Http2Frame::kSettings, .flags = Http2Frame::kAck});
  return 0;
}

int Http2Connection::OnSetting(int identifier, uint32_t value) {
  static constexpr const char* kNames[] = {"",
                                           "HEADER_TABLE_SIZE",
                                           "ENABLE_PUSH",
                                           "MAX_CONCURRENT_STREAMS",
                                           "INITIAL_WINDOW_SIZE",
                                           "MAX_FRAME_SIZE",
                                           "MAX_HEADER_LIST_SIZE"};
  // Unknown identifiers have to be ignored. The test also keeps the index into kNames in range.
  if (identifier == 0 || identifier >= static_cast<int>(std::size(kNames))) return 0;
  events_.LogText(1,
                  std::string("HTTP / 2 Settings frame received. HTTP2_SETTINGS_") + kNames[identifier] +
                      " : " + std::to_string(value) + ".",
                  "Info");
  constexpr uint32_t kMostFrameSize = (1 << 24) - 1;
  switch (identifier) {
    case Http2Setting::kHeaderTableSize:
      // The server only says how much it can hold, and a smaller table is allowed: an offer of
      // 65536 leaves the limit at 4096, while 1024 lowers it. The next block that is encoded
      // announces the change.
      sent_fields_.SetLimit(static_cast<int>(std::min<uint32_t>(value, HpackTable::kUsualLimit)));
      return 0;
    case Http2Setting::kInitialWindowSize: {
      // The new value is for streams to come, while the open one moves by the difference. If 65535
      // were allowed and used up, its window is 0; a new value of 16384 makes it -49151, and that
      // much has to be granted before it is positive again.
      const int64_t previous = std::exchange(first_send_window_, value);
      // Widening by 0 changes nothing and is there for its error: the value alone is already above
      // the limit.
      if (value > kMostWindow) return Widen(&first_send_window_, 0);
      return sends_ ? Widen(&stream_send_window_, value - previous) : 0;
    }
    case Http2Setting::kMaxFrameSize:  // more than the usual is never sent
      if (value >= Http2Frame::kMostPayload && value <= kMostFrameSize) return 0;
      return Fail(Http2Error::kProtocol,
                  "PROTOCOL_ERROR: Receive Settings Frame with MaxFrameSize " + std::to_string(value) + ".");
    default:
      return 0;
  }
}

int Http2Connection::OnPushPromise(const Http2Frame&) {
  return Fail(Http2Error::kProtocol,
              "PROTOCOL_ERROR: Receive PushPromise Frame, but enable accept PushPromise ia false.");
}

int Http2Connection::OnPing(const Http2Frame& frame) {
  constexpr size_t kSize = 8;
  if (frame.stream != 0)
    return Fail(Http2Error::kProtocol, "PROTOCOL_ERROR: Receive Ping Frame with StreamIdentifier is not 0.");
  if (frame.payload.size() != kSize)
    return Fail(Http2Error::kBadFrameSize, WrongPadLength(frame, "Ping Frame ", kSize));
  // The answer carries the same 8 bytes, by which the sender recognizes its ping. One with the Ack
  // flag is itself an answer and gets none.
  if (!frame.Has(Http2Frame::kAck))
    Send({.type = Http2Frame::kPing, .flags = Http2Frame::kAck, .payload = frame.payload});
  return 0;
}

int Http2Connection::OnGoAway(const Http2Frame& frame) {
  constexpr size_t kFixedFields = 8;
  if (frame.stream != 0)
    return Fail(Http2Error::kProtocol,
                "PROTOCOL_ERROR: Receive GoAway Frame with StreamIdentifier is not 0.");
  goes_away_ = true;
  // The highest stream that the server has processed or may still process. OnFrame has made sure
  // of the 8 bytes read here.
  const uint32_t last_stream = LoadBig<uint32_t>(frame.payload.data()) & kNumberMask;
  const auto code = LoadBig<uint32_t>(frame.payload.data() + 4);
  if (code != Http2ErrorCode::kNone) {
    // Anything behind the fixed fields is the server's own explanation and is preferred to the
    // standard text.
    const std::string_view reason = TextOf(frame.payload.subspan(kFixedFields));
    events_.LogText(1,
                    "HTTP/2 GOAWAY frame received. (Error: " + Http2ErrorName(code) + "-" +
                        std::string(reason.empty() ? Http2ErrorDescription(code) : reason) + ")",
                    "Info");
  }
  // With stream_ at 5, a last stream of 3 means that the request wasn't processed, so it ends as
  // refused. With 5 or more the answer goes on to its end. Once the answer is complete, this no
  // longer matters.
  return receives_ && last_stream < stream_ ? OnStreamReset(Http2ErrorCode::kRefusedStream) : 0;
}

int Http2Connection::OnWindowUpdate(const Http2Frame& frame) {
  constexpr size_t kSize = 4;
  if (frame.payload.size() != kSize) return Fail(Http2Error::kBadFrameSize, WrongPadLength(frame, "", kSize));
  const uint32_t increment = LoadBig<uint32_t>(frame.payload.data()) & kNumberMask;
  if (increment == 0)
    return Fail(Http2Error::kProtocol,
                "PROTOCOL_ERROR: Receive WindowUpdata Frame with WindowIncrement is 0.");
  // Has to come before CheckStream, which refuses stream 0.
  if (frame.stream == 0) return Widen(&send_window_, increment);
  if (int error = CheckStream(frame)) return error;
  // Updates for earlier requests, or for one whose sending is over, are normal and are dropped.
  return frame.stream == stream_ && sends_ ? Widen(&stream_send_window_, increment) : 0;
}

// The increment is negative when a setting shrinks the window, so only the upper limit is checked.
// A window of 2147483647 can't take even 1 more.
int Http2Connection::Widen(int64_t* window, int64_t increment) {
  *window += increment;
  if (*window <= kMostWindow) return 0;
  return Fail(Http2Error::kProtocol,
              "FLOW_CONTROL_ERROR: Receive a window of " + std::to_string(*window) + ".");
}

}  // namespace tarn
