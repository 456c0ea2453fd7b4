/*
 * Passes reads and writes to the application's handlers on one path: Call checks for offline,
 * waits for the turn from HoldTurn, has the transfer made, raises the event and turns the answer
 * into an error. A permanent failure is also kept in sticky_error_.
 */
#include "cache/base/backend.h"

#include "cache/base/errors.h"
#include "cache/base/log.h"

namespace tarn {

// In mode 1 one mutex serves all files, so the file's own isn't taken. Outside modes 1 and 2 a
// read gets an empty lock and may run beside a write.
std::unique_lock<BackendMutex> CacheBackend::HoldTurn(BackendFile& file, bool reads) {
  if (serialization_mode_ == 1) return std::unique_lock(mutex_);
  if (serialization_mode_ == 2 || !reads) return std::unique_lock(file.mutex);
  return {};
}

int CacheBackend::Read(const MakeTransfer& transfer, BackendFile& file, int32_t* transferred,
                       int32_t* result_code) {
  return Call(&CacheCallbacks::GuardedFireReadData, transfer, file, transferred, result_code);
}

int CacheBackend::Write(const MakeTransfer& transfer, BackendFile& file, int32_t* transferred,
                        int32_t* result_code) {
  return Call(&CacheCallbacks::GuardedFireWriteData, transfer, file, transferred, result_code);
}

int CacheBackend::Call(Event event, const MakeTransfer& transfer, BackendFile& file, int32_t* transferred,
                       int32_t* result_code) {
  const bool reads = event == &CacheCallbacks::GuardedFireReadData;
  *transferred = 0;
  *result_code = BackendResult::kPermanentFailure;
  if (is_offline_) {
    CacheLog(LogLevel::kDetails, reads ? "OnReadData: cache is offline" : "OnWriteData: cache is offline");
    return CacheError::kOffline;
  }
  auto turn = HoldTurn(file, reads);
  const std::optional<BackendTransfer> now = transfer();
  // The result code stays kPermanentFailure here, but sticky_error_ isn't set, as no handler was
  // asked.
  if (!now) return CacheError::kCancelled;
  *result_code = BackendResult::kSuccess;
  CacheLog(
      reads ? LogLevel::kProgress : LogLevel::kDetails,
      reads ? "Calling OnReadData event to read %d bytes" : "Calling OnWriteData event to write %d bytes",
      now->count);
  CacheLog(reads ? LogLevel::kProgress : LogLevel::kDetails, "from '%s' at %d", now->file_id, now->position);
  CacheLog(reads ? LogLevel::kProgress : LogLevel::kDetails, "flags: %d", now->flags);

  const int error = (callbacks_.*event)(*now, transferred, result_code);
  // Ends the turn before the logging, so that the next caller needn't wait for that. A nested call
  // gives back only its own hold.
  turn = {};

  if (error != 0)
    CacheLog(LogLevel::kErrors, reads ? "Exception in OnReadData" : "Exception in OnWriteData");
  else
    CacheLog(reads ? LogLevel::kProgress : LogLevel::kDetails,
             reads ? "Returned successfully from OnReadData event handler"
                   : "Returned successfully from OnWriteData event handler");
  // An error without this answer, such as 1359, goes back as it is and doesn't stick.
  if (*result_code != BackendResult::kPermanentFailure) return error;
  CacheLog(LogLevel::kDetails, "Permanent backend failure");
  sticky_error_ = CacheError::kBackendFailed;
  return CacheError::kBackendFailed;
}

}  // namespace tarn
