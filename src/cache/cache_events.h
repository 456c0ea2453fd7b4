// What the cache asks of the application, one operation for each event. Without an application nothing happens.
#pragma once

#include <cstdint>

#include "cache/base/callbacks.h"

namespace tarn {

class CacheEvents {
 public:
  virtual void FireBeforeFlush(const char16_t* /*file_id*/, int64_t /*file_context*/,
                               int64_t /*last_unload_time*/, int32_t* /*postpone_seconds*/) {}
  virtual void FireBeforePurge(const char16_t* /*file_id*/, int64_t /*file_context*/,
                               int64_t /*last_unload_time*/, int32_t* /*postpone_seconds*/) {}
  virtual void FireStartCleanup() {}
  virtual void FireEndCleanup() {}
  virtual void FireError(int32_t /*code*/, const char* /*description*/) {}
  virtual void FireLog(int32_t /*level*/, const char16_t* /*message*/) {}
  virtual void FireProgress(int32_t /*operation*/, int64_t /*done*/, int64_t /*total*/, int32_t* /*cancel*/) {
  }
  virtual void FireReadData(const BackendTransfer& /*transfer*/, int32_t* /*bytes_read*/,
                            int32_t* /*result_code*/) {}
  virtual void FireWriteData(const BackendTransfer& /*transfer*/, int32_t* /*bytes_written*/,
                             int32_t* /*result_code*/) {}
  virtual void FireStatus(const CacheStatistics& /*statistics*/, const CacheActivity& /*activity*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

 protected:
  ~CacheEvents() = default;
};

}  // namespace tarn
