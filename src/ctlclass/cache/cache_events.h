// What the cache asks of the application, one operation for each event. Without an application nothing happens.
#pragma once

#include <cstdint>

namespace tarn {

class CacheEvents {
 public:
  virtual void FireError(int32_t /*code*/, const char* /*description*/) {}
  virtual void FireLog(int32_t /*level*/, const char16_t* /*message*/) {}
  virtual void FireReadData(const char16_t* /*file_id*/, int64_t /*file_context*/, int64_t /*position*/,
                            int32_t /*flags*/, void* /*buffer*/, int32_t /*bytes_to_read*/,
                            int32_t* /*bytes_read*/, int64_t /*file_size*/, int32_t* /*result_code*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

 protected:
  ~CacheEvents() = default;
};

}  // namespace tarn
