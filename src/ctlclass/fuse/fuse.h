// The object behind the functions TarnConnect_FUSE_…
#pragma once

#include "ctlclass/frame/exported_object.h"
#include "ctlclass/fuse/fuse_component.h"

namespace tarn {

class FUSE final : public ExportedObject, private FuseEvents {
 public:
  explicit FUSE(const ObjectOptions& options);

  FuseComponent& Core() override { return core_; }

 private:
  void RaiseError(int32_t code, const char* text) override { FireError(code, text); }

  void FireError(int32_t code, const char* description) override;
  void FireRead(const char16_t* path, int64_t file_handle, void* buffer, int64_t size, int64_t offset,
                int32_t* result) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  FuseComponent core_{*this};
};

}  // namespace tarn
