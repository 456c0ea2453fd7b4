// The object behind the functions TarnConnect_TarnCache_…
#pragma once

#include "cache/core.h"
#include "ctlclass/frame/exported_object.h"

namespace tarn {

// CacheEvents is a private base, so only the class itself can pass the object on as the receiver
// of the core's events.
class TarnCache final : public ExportedObject, private CacheEvents {
 public:
  explicit TarnCache(const ObjectOptions& options);
  ~TarnCache() override;

  // The cast in TarnCacheCoreOf relies on this being a TarnCacheCore.
  TarnCacheCore& Core() override { return core_; }

 private:
  // Errors raised by the frame leave by the same Error event as those of the core.
  void RaiseError(int32_t code, const char* text) override { FireError(code, text); }

  void FireBeforeFlush(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                       int32_t* postpone_seconds) override;
  void FireBeforePurge(const char16_t* file_id, int64_t file_context, int64_t last_unload_time,
                       int32_t* postpone_seconds) override;
  void FireStartCleanup() override;
  void FireEndCleanup() override;
  void FireError(int32_t code, const char* description) override;
  void FireLog(int32_t level, const char16_t* message) override;
  void FireProgress(int32_t operation, int64_t done, int64_t total, int32_t* cancel) override;
  void FireReadData(const BackendTransfer& transfer, int32_t* bytes_read, int32_t* result_code) override;
  void FireWriteData(const BackendTransfer& transfer, int32_t* bytes_written, int32_t* result_code) override;
  void FireStatus(const CacheStatistics& statistics, const CacheActivity& activity) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  void RaiseTransfer(const char* name, int32_t id, BackendTransfer transfer, int32_t* done,
                     int32_t* result_code);

  // Gets the object as its receiver of events before the constructor's body runs. As a member it
  // is destroyed before the bases, so the receiver outlives it.
  TarnCacheCore core_{*this};
};

}  // namespace tarn
