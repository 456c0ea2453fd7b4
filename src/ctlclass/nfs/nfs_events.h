// What the NFS server asks of the application, one operation for each event. Without an application nothing happens.
#pragma once

#include <cstdint>

namespace tarn {

class NfsEvents {
 public:
  virtual void FireError(int32_t /*connection_id*/, int32_t /*code*/, const char* /*description*/) {}
  virtual void FireLookup(int32_t /*connection_id*/, const char16_t* /*name*/, const char16_t* /*path*/,
                          int32_t* /*result*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

 protected:
  ~NfsEvents() = default;
};

}  // namespace tarn
