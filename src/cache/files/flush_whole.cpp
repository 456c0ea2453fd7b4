// For backends that take a file in one call only.
#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/files/flush_pass.h"

namespace tarn {

int FlushPass::FlushWholeFile() {
  constexpr int64_t kLargest = 100 << 20;
  CacheLog(LogLevel::kDetails, "Flushing whole file");
  arrives_whole_ = true;
  for (;;) {
    FileRange all{0, file_.Size()};
    if (all.IsEmpty()) {
      CacheLog(LogLevel::kDetails, "Nothing to write");
      return 0;
    }
    if (all.end > kLargest) {
      CacheLog(LogLevel::kErrors, "Request buffer size is too large");
      return CacheError::kWriteTooLarge;
    }
    if (int error = Secure(all)) return error;
    FileRange missing;
    {
      CacheLock lock(writer_.mutex_);
      writer_.AwaitTurn(lock);
      if (!writer_.HasWork()) return 0;
      if (file_.Size() < all.end || file_.Size() > kLargest) continue;
      all.end = file_.Size();  // what a program has added since is here
      if (int error = Take(all, &missing)) return error;
      if (!missing.IsEmpty()) continue;
    }
    int64_t sent = 0;
    if (int error = Send(all, TransferFlag::kReachesEnd | TransferFlag::kWholeFile, &sent)) return error;
    if (file_.Size() >= all.end) return 0;
  }
}

}  // namespace tarn
