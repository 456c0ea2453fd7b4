// Modules that come with a product, loaded from a file; the system's own are in modules.h.
//
//   ProgramModule module;
//   if (int error = module.Load(path)) return error;           // unloaded with the object
//   auto* install = module.Find<int32_t(int32_t, const char16_t*)>("DllInstall");
#pragma once

#include "platform/system/entry_point.h"

namespace tarn::platform {

class ProgramModule {
 public:
  ProgramModule() = default;
  ~ProgramModule();
  ProgramModule(const ProgramModule&) = delete;
  ProgramModule& operator=(const ProgramModule&) = delete;

  // With the full path. An error number, also the thread's last error: kModuleNotFound, kBadImage for a module that was
  // not made for this system.
  [[nodiscard]] int Load(const char16_t* path);

  // Null with kProcedureNotFound as the last error.
  template <typename Signature>
  Signature* Find(const char* name) const {
    return reinterpret_cast<Signature*>(FindAddress(name));
  }

 private:
  AnyFunction* FindAddress(const char* name) const;

  void* module_ = nullptr;
};

}  // namespace tarn::platform
