// What FUSE-style operations asks of the application, one operation for each event. Without an application nothing happens.
#pragma once

#include <cstdint>

namespace tarn {

class FuseEvents {
 public:
  virtual void FireError(int32_t /*code*/, const char* /*description*/) {}
  virtual void FireRead(const char16_t* /*path*/, int64_t /*file_handle*/, void* /*buffer*/, int64_t /*size*/,
                        int64_t /*offset*/, int32_t* /*result*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

 protected:
  ~FuseEvents() = default;
};

}  // namespace tarn
