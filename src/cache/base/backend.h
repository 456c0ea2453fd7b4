// The application's side of an open cache, where files come from and go to: its handlers of `ReadData` and `WriteData`.
// The calling thread holds no lock of the cache (locks.h). While the cache is offline, or after a permanent failure, no
// handler is asked.
//
//   const auto transfer = [&] { return std::optional(BackendTransfer{…}); };  // made in its turn: the id may have changed
//   int32_t transferred = 0, result = 0;
//   if (int error = backend.Read(transfer, file, &transferred, &result)) return error;
//   if (int error = MapBackendResult(result)) return error;
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "cache/base/callbacks.h"
#include "cache/base/settings.h"
#include "netlib/base/function_ref.h"

namespace tarn {

// A handler may call the cache, which may need the backend again for it.
using BackendMutex = std::recursive_mutex;

struct BackendFile {
  // Held around each `WriteData`: one that began with a smaller size would cut off what others add. When
  // `SerializationMode` is 2, around all calls.
  BackendMutex mutex;
  // Goes with each call as it is then: whoever cuts the file to it loses nothing.
  std::atomic<int64_t> size{0};
};

class CacheBackend {
 public:
  CacheBackend(CacheCallbacks& callbacks, const CacheSettings& settings)
      : callbacks_(callbacks),
        serialization_mode_(settings.serialization_mode),
        is_offline_(settings.offline) {}

  // kCancelled without a transfer. The result code is the handler's answer for MapBackendResult; an answer of kPermanentFailure
  // is already an error here, and stays until ResetError.
  using MakeTransfer = FunctionRef<std::optional<BackendTransfer>()>;
  [[nodiscard]] int Read(const MakeTransfer& transfer, BackendFile& file, int32_t* transferred,
                         int32_t* result_code);
  [[nodiscard]] int Write(const MakeTransfer& transfer, BackendFile& file, int32_t* transferred,
                          int32_t* result_code);
  // Each of them waits for the file's turn, unless the thread has it already.
  std::unique_lock<BackendMutex> HoldTurn(BackendFile& file, bool reads);

  bool IsOffline() const { return is_offline_; }
  void SetOffline(bool is_offline) { is_offline_ = is_offline; }

  int StickyError() const { return sticky_error_; }  // 0 or kBackendFailed
  void ResetError() { sticky_error_ = 0; }

 private:
  using Event = int (CacheCallbacks::*)(const BackendTransfer&, int32_t*, int32_t*);
  [[nodiscard]] int Call(Event event, const MakeTransfer& transfer, BackendFile& file, int32_t* transferred,
                         int32_t* result_code);

  CacheCallbacks& callbacks_;
  const int32_t serialization_mode_;
  BackendMutex mutex_;  // held around each call when `SerializationMode` is 1
  std::atomic<bool> is_offline_;
  std::atomic<int> sticky_error_{0};
};

}  // namespace tarn
