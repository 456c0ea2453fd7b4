// How an open cache reaches the application. Each call raises the event of its name on the calling thread, which may hold
// none of the cache's locks (locks.h). A handler may take as long as it likes, and call the cache.
#pragma once

#include <cstdint>

#include "cache/base/status.h"

namespace tarn {

// A piece of a file on its way from or to the backend.
struct BackendTransfer {
  const char16_t* file_id = u"";
  int64_t file_context = 0;
  int64_t file_size = 0;
  int64_t position = 0;
  void* buffer = nullptr;  // a handler of `WriteData` only reads it
  int32_t count = 0;
  int32_t flags = 0;
};

class CacheCallbacks {
 public:
  // 0, or the error that the handler reported; 1359 when it threw. `transferred` is set only with 0. The result code is the
  // handler's own answer, for MapBackendResult (errors.h), and stays when it gave none.
  virtual int GuardedFireReadData(const BackendTransfer& transfer, int32_t* transferred,
                                  int32_t* result_code) = 0;
  virtual int GuardedFireWriteData(const BackendTransfer& transfer, int32_t* transferred,
                                   int32_t* result_code) = 0;

  // A failure of these is only the thread's last error.
  virtual void GuardedFireBeforeFlush(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                                      int32_t* postpone_seconds) = 0;
  virtual void GuardedFireBeforePurge(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                                      int32_t* postpone_seconds) = 0;
  virtual void GuardedFireStartCleanup() = 0;
  virtual void GuardedFireEndCleanup() = 0;
  virtual void GuardedFireStatus(const CacheStatistics& statistics, const CacheActivity& activity) = 0;
  // The total is -1 while it is unknown. Whoever finds `stop` set ends what it does.
  virtual void GuardedFireProgress(int32_t operation, int64_t done, int64_t total, int32_t* stop) = 0;

 protected:
  ~CacheCallbacks() = default;
};

}  // namespace tarn
