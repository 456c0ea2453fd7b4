// The frames of HTTP/2 as they travel (RFC 9113, 4.1 and 6), and what logs and errors call them.
#pragma once

#include <cstdint>
#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

struct Http2Frame {
  enum Type : uint8_t {
    kData = 0,
    kHeaders = 1,
    kPriority = 2,
    kRstStream = 3,
    kSettings = 4,
    kPushPromise = 5,
    kPing = 6,
    kGoAway = 7,
    kWindowUpdate = 8,
    kContinuation = 9,
  };
  enum Flag : uint8_t {
    kEndStream = 0x1,
    kAck = 0x1,
    kEndHeaders = 0x4,
    kPadded = 0x8,
    kPriorityFlag = 0x20
  };

  static constexpr size_t kHeaderSize = 9;
  static constexpr size_t kMostPayload = 16384;  // that nobody has to agree to

  uint8_t type = kData;
  uint8_t flags = 0;
  uint32_t stream = 0;  // 0: the connection itself
  ByteView payload = {};

  bool Has(Flag flag) const { return (flags & flag) != 0; }
};

void AppendHttp2Frame(const Http2Frame& frame, std::string* out);

// The header at the front of the bytes, of which there have to be kHeaderSize, and the payload's size.
Http2Frame ReadHttp2FrameHeader(ByteView bytes, size_t* payload_size);

struct Http2Setting {
  enum : uint16_t {
    kHeaderTableSize = 1,
    kEnablePush = 2,
    kMaxConcurrentStreams = 3,
    kInitialWindowSize = 4,
    kMaxFrameSize = 5,
    kMaxHeaderListSize = 6,
  };
};

struct Http2ErrorCode {
  enum : uint32_t { kNone = 0, kRefusedStream = 7, kCancel = 8 };
};

const char* Http2FrameTypeName(int type);
std::string Http2ErrorName(uint32_t code);
const char* Http2ErrorDescription(uint32_t code);

}  // namespace tarn
