// The object behind the functions TarnConnect_TARN_…
#pragma once

#include "ctlclass/frame/exported_object.h"
#include "ctlclass/tarn/tarn_core.h"

namespace tarn {

class Tarn final : public ExportedObject, private TarnEvents {
 public:
  explicit Tarn(const ObjectOptions& options);

  TarnCore& Core() override { return core_; }

 private:
  void RaiseError(int32_t code, const char* text) override { FireError(code, text); }

  void FireError(int32_t code, const char* description) override;
  void FireGetVolumeLabel(char16_t* label, int32_t capacity, int32_t* length, int32_t* result_code) override;
  void FireReadFile(const char16_t* file_name, int64_t position, void* buffer, int64_t bytes_to_read,
                    int64_t* bytes_read, int64_t handle_ref, int64_t* file_context, int64_t* handle_context,
                    int32_t* result_code) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  TarnCore core_{*this};
};

}  // namespace tarn
