/*
 * Translates the backend's answers and the vault's errors into the cache's own, and recognizes
 * those that mean a lack of room.
 */
#include "cache/base/errors.h"

#include "cache/base/log.h"
#include "platform/errors.h"
#include "vault/errors.h"

namespace tarn {

int MapBackendResult(int code) {
  if (code == BackendResult::kSuccess) return 0;
  // Any code beyond this range fails, an unknown one as the general failure.
  if (code >= BackendResult::kFirstSuccess && code <= BackendResult::kLastSuccess) return 0;
  const bool is_of_file = code == BackendResult::kFileFailure;
  CacheLog(LogLevel::kErrors, is_of_file ? "File backend failure" : "General backend failure");
  return is_of_file ? CacheError::kBackendFileFailed : CacheError::kBackendFailed;
}

bool HasFoundNoRoom(int error) {
  return error == vault::VaultError::kVaultFull || error == platform::SystemError::kDiskFull ||
         error == CacheError::kOutOfMemory;
}

// Other codes pass unchanged, so that HasFoundNoRoom still recognizes the vault's kVaultFull
// afterwards.
int VaultToCacheError(int code) {
  if (code == vault::VaultError::kCorrupted) return CacheError::kCorrupted;
  return code == vault::VaultError::kOutOfMemory ? int{CacheError::kOutOfMemory} : code;
}

}  // namespace tarn
