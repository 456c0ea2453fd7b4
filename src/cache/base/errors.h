// What the cache answers: 0, one of these, or an error of the container engine or the platform as it came.
// tarn::TarnCacheErrorText gives the text of each.
#pragma once

namespace tarn {

struct CacheError {
  enum : int {
    kCacheOpen = 0x48000001,
    kCacheNotOpen = 0x48000002,
    kPropertyNotSet = 0x48000003,
    kInvalidValue = 0x48000004,
    kBackendFailed = 0x48000005,
    kBackendFileFailed = 0x48000006,
    kInvalidContext = 0x48000007,  // also a call that would wait for the event it is made in
    kStorageFailed = 0x48000008,
    kWrongKey = 0x48000009,
    kBlocksNotDeleted = 0x4800000A,
    kFileNotOpen = 0x4800000B,
    kPathNotFound = 0x4800000C,
    kFileNotFound = 0x4800000D,
    kFileExists = 0x4800000E,
    kBadFileState = 0x4800000F,
    kTransferFailed = 0x48000010,
    kOffline = 0x48000011,
    kNotSupported = 0x48000012,
    kCancelled = 0x48000013,
    kCorrupted = 0x48000014,
    kRecreated = 0x48000015,
    kOutOfMemory = 0x08001101,
    kLocationIsFile = 0x08000004,
    kReadTooLarge = 0x49000004,  // more than 100 MiB in one call
    kWriteTooLarge = 0x49000006,
  };
};

// What the application's handlers of `ReadData` and `WriteData` put into the result code.
struct BackendResult {
  enum : int {
    kSuccess = 0,
    kFirstSuccess = 0x80,  // up to kLastSuccess
    kEndOfFile = 0x81,
    kLastSuccess = 0x83,
    kShortTransfer = 0x8D,
    kFileFailure = 0x8E,
    kPermanentFailure = 0x8F,
  };
};

// The cache's error for a handler's result code, 0 for a success. A failure is logged.
[[nodiscard]] int MapBackendResult(int code);

// Whether a file's reader or writer keeps this failure until `ResetErrors`. Without that the next try may succeed.
constexpr bool IsKeptUntilReset(int error) {
  return error != 0 && error != CacheError::kBackendFailed && error != CacheError::kOffline &&
         error != CacheError::kCancelled;
}

// On the disk, in the container or in memory: there may be some later.
bool HasFoundNoRoom(int error);

// The cache's own error for the container engine's where it has one.
[[nodiscard]] int VaultToCacheError(int code);

}  // namespace tarn
