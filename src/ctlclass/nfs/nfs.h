// The object behind the functions TarnConnect_NFS_…
#pragma once

#include "ctlclass/frame/exported_object.h"
#include "ctlclass/nfs/nfs_server.h"

namespace tarn {

class NFS final : public ExportedObject, private NfsEvents {
 public:
  explicit NFS(const ObjectOptions& options);

  NfsServer& Core() override { return core_; }

 private:
  void RaiseError(int32_t code, const char* text) override { FireError(0, code, text); }

  void FireError(int32_t connection_id, int32_t code, const char* description) override;
  void FireLookup(int32_t connection_id, const char16_t* name, const char16_t* path,
                  int32_t* result) override;
  void FirePlatformRequest(int32_t request, int32_t count, int64_t* values, int32_t* lengths) override;

  NfsServer core_{*this};
};

}  // namespace tarn
