// Error numbers of the road to the driver that the platform's own list does not have. They reach the application
// unchanged.
#pragma once

#include <cstdint>

#include "platform/errors.h"

namespace tarn {

// For functions that return whether they succeeded: return Fail(SystemError::kInvalidParameter);
inline bool Fail(int error) {
  platform::SetLastError(error);
  return false;
}
// The other way round.
inline int ErrorUnless(bool done) {
  return done ? 0 : platform::GetLastError();
}
// An error that a component's result code stands for; false for results of another kind.
[[nodiscard]] inline bool HResultToWin32(uint32_t result, int* error) {
  if (result != 0 && result >> 16 != 0x8007) return false;
  *error = static_cast<int>(result & 0xFFFF);
  return true;
}

struct DriverError {
  enum : int {
    kGeneralFailure = 31,
    kBufferOverflow = 111,
    kDriverNotInstalled = 588,
    kNotInitialized = 5023,
    kNotOwnerThread = 4320,
    kTimeoutTooShort = 1292,
    kNoSuchDevice = 433,
    kBadStorageType = 1606,
    kStorageOfOlderBus = 1237,
    kRequestTimedOut = 1460,
    kNoBusConfigured = 575,
    kNotOurVolume = 1005,
    kNoMatch = 1169,
    kStorageNotActive = 614,
    kHandleClosedByRename = 811,
    kNoOpenHandle = 1235,
  };
};

// What network providers answer.
struct NetworkError {
  enum : int {
    kBadNetworkName = 67,
    kAlreadyAssigned = 85,
    kBadDevice = 1200,
    kNotAContainer = 1207,
    kNoNetwork = 1222,
    kCancelled = 1223,
    kNotConnected = 2250,
  };
};

}  // namespace tarn
