// The object behind the functions TarnConnect_TarnCache_…
#pragma once

#include "ctlclass/cache/tarn_cache_core.h"
#include "ctlclass/frame/exported_object.h"

namespace tarn {

class TarnCache final : public ExportedObject, private CacheEvents {
 public:
  explicit TarnCache(const ObjectOptions& options);

  TarnCacheCore& Core() override { return core_; }

 private:
  void RaiseError(int32_t code, const char* text) override { FireError(code, text); }

  void FireError(int32_t code, const char* description) override;
  void FireLog(int32_t level, const char16_t* message) override;
  void FireReadData(const char16_t* file_id, int64_t file_context, int64_t position, int32_t flags,
                    void* buffer, int32_t bytes_to_read, int32_t* bytes_read, int64_t file_size,
                    int32_t* result_code) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  TarnCacheCore core_{*this};
};

}  // namespace tarn
