/*
 * Turns frames into bytes and header bytes back into frames, and words frame types and error codes
 * for messages. The two directions are mirror images over the same nine bytes, except that reading
 * leaves the payload to the caller. The error functions share one table, indexed by the code
 * itself.
 */
#include "netlib/http/http2/frames.h"

#include <cstdio>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"

namespace tarn {

namespace {

constexpr uint32_t kStreamMask = 0x7FFFFFFF;  // the bit above is reserved

struct ErrorText {
  const char* name;
  const char* description;
};
constexpr ErrorText kErrorTexts[] = {
    {"", ""},
    {"PROTOCOL_ERROR", "Unspecified protocol error."},
    {"INTERNAL_ERROR", "The endpoint encountered an unexpected internal error."},
    {"FLOW_CONTROL_ERROR", "The endpoint detected flow-control protocol violation."},
    {"SETTINGS_TIMEOUT", "The endpoint did not received a timely response to a SETTINGS frame."},
    {"STREAM_CLOSED", "The endpoint received a frame after it was closed."},
    {"FRAME_SIZE_ERROR", "The endpoint received a frame with an invalid size."},
    {"REFUSED_STREAM", "The endpoint refues the stream."},
    {"CANCEL", "The stream was no longer needed."},
    {"COMPRESSION_ERROR", "The header compression context could not be maintained."},
    {"CONNECT_ERROR", "The connection in response to a CONNECT request was reset."},
    {"ENHANCE_YOUR_CALM", "The endpoint detected excessive load."},
    {"INADEQUATE_SECURITY", "The underlying transport does not meet minimum security requirements."},
    {"HTTP_1_1_REQUIRED", "The endpoint requires that HTTP/1.1 be used."},
};
constexpr uint32_t kInternalError = 2;

// The table covers codes 0 to 13; a higher one, such as 14, gets the texts of INTERNAL_ERROR
// instead of reading past the end.
const ErrorText& TextsOf(uint32_t code) {
  return kErrorTexts[code < std::size(kErrorTexts) ? code : kInternalError];
}

}  // namespace

void AppendHttp2Frame(const Http2Frame& frame, std::string* out) {
  uint8_t header[Http2Frame::kHeaderSize];
  // Length and type go out as one big-endian number: 8 bytes of type 6 give 0x00000806, so 00 00
  // 08 06. The length has 24 bits, so a payload of 16 MiB or more would lose its top bits here.
  StoreBig(header, static_cast<uint32_t>(frame.payload.size()) << 8 | frame.type);
  header[4] = frame.flags;
  StoreBig(header + 5, frame.stream);
  out->append(TextOf(header)).append(TextOf(frame.payload));
}

// The payload of the result stays empty; the caller attaches it once payload_size bytes have
// arrived.
Http2Frame ReadHttp2FrameHeader(ByteView bytes, size_t* payload_size) {
  *payload_size = LoadBig<uint32_t>(bytes.data()) >> 8;
  return {.type = bytes[3], .flags = bytes[4], .stream = LoadBig<uint32_t>(bytes.data() + 5) & kStreamMask};
}

const char* Http2FrameTypeName(int type) {
  static constexpr const char* kNames[] = {
      "DataFrame",        "HeadersFrame", "PriorityFrame", "RstSteamFrame",     "SettingsFrame",
      "PushPromishFrame", "PingFrame",    "GoawayFrame",   "WindowUpdateFrame", "ContinuationFrame"};
  return type >= 0 && type < static_cast<int>(std::size(kNames)) ? kNames[type] : "UnKnownFrame";
}

// Code 7 gives "0x7 (REFUSED_STREAM)". An unlisted code keeps its own number next to the borrowed
// name: "0x20 (INTERNAL_ERROR)".
std::string Http2ErrorName(uint32_t code) {
  // Enough for "0x", eight digits and the final zero.
  char number[12];
  std::snprintf(number, sizeof number, "0x%x", code);
  return std::string(number) + " (" + TextsOf(code).name + ")";
}

const char* Http2ErrorDescription(uint32_t code) {
  return TextsOf(code).description;
}

}  // namespace tarn
