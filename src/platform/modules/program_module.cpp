/*
 * Loads a product's module with dlopen and looks up its functions with dlsym, holding the handle
 * until the object ends.
 */
#include "platform/modules/program_module.h"

#include <dlfcn.h>

#include <string>

#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"

namespace tarn::platform {

ProgramModule::~ProgramModule() {
  if (module_ != nullptr) dlclose(module_);
}

int ProgramModule::Load(const char16_t* path) {
  std::string host;
  unsigned attributes = 0;
  if (int error = HostPath(path, &host)) return error;
  // Checked first so that a missing file is told apart from a bad one; dlopen reports both as
  // null. It would also search the library folders for a name without a slash.
  if (!host.starts_with('/') || GetFileAttributes(path, &attributes) != 0)
    return FailWith(SystemError::kModuleNotFound);
  module_ = dlopen(host.c_str(), RTLD_NOW | RTLD_LOCAL);
  return module_ != nullptr ? 0 : FailWith(SystemError::kBadImage);
}

AnyFunction* ProgramModule::FindAddress(const char* name) const {
  void* address = module_ != nullptr ? dlsym(module_, name) : nullptr;
  if (address == nullptr) SetLastError(SystemError::kProcedureNotFound);
  return reinterpret_cast<AnyFunction*>(address);
}

}  // namespace tarn::platform
