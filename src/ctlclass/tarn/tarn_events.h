// What the virtual volume's core asks of the application, one operation for each event. TARN passes them on as they
// are; FUSE will answer them with operations of its own. Without an application nothing happens: the values that come
// back stay as the caller set them.
#pragma once

#include <cstdint>

namespace tarn {

class TarnEvents {
 public:
  virtual void FireError(int32_t /*code*/, const char* /*description*/) {}
  virtual void FireGetVolumeLabel(char16_t* /*label*/, int32_t /*capacity*/, int32_t* /*length*/,
                                  int32_t* /*result_code*/) {}
  virtual void FireReadFile(const char16_t* /*file_name*/, int64_t /*position*/, void* /*buffer*/,
                            int64_t /*bytes_to_read*/, int64_t* /*bytes_read*/, int64_t /*handle_ref*/,
                            int64_t* /*file_context*/, int64_t* /*handle_context*/,
                            int32_t* /*result_code*/) {}
  virtual void FirePlatformRequest(int32_t /*request*/, int32_t /*count*/, int64_t* /*values*/,
                                   int32_t* /*lengths*/) {}

 protected:
  ~TarnEvents() = default;
};

}  // namespace tarn
