// The library's own result codes that more than one subsystem returns. Those of a single subsystem stand
// in its own errors.h, the platform's in platform/errors.h.
#pragma once

namespace tarn {

struct Error {
  enum : int {
    kNone = 0,
    kRefused = -1,
    kComponentBusy = 125,
    kOutOfMemory = 200,
    kIndexOutOfBounds = 280,
    kCannotChangeNow = 287,
    kBadRange = 432,
    kConversionFailed = 434,
    kWriteBeyondEnd = 508,
    kReadPastEnd = 1080,
  };
};

}  // namespace tarn
