// What an HTTP/2 connection ends with, besides ResponseReader's codes.
#pragma once

namespace tarn {

struct Http2Error {
  enum : int {
    kProtocol = 1,      // the server breaks the rules
    kBadFrameSize = 6,  // likewise
    kStreamReset = 162,
  };
};

}  // namespace tarn
