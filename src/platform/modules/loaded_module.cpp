/*
 * Fills a module's list of function addresses on loading and clears it on unloading. Each
 * LoadedAddress links itself in when constructed, which works because the LoadedModule base is
 * built before the members of a derived struct.
 */
#include "platform/modules/loaded_module.h"

namespace tarn::platform {

LoadedAddress::LoadedAddress(LoadedModule* module, const char* name) : name_(name), next_(module->first_) {
  module->first_ = this;
}

bool LoadedModule::Load() {
  if (module_ != nullptr) return true;
  module_ = LoadModule(name_);
  if (module_ == nullptr) return false;
  for (LoadedAddress* function = first_; function != nullptr; function = function->next_)
    function->address_ = FindEntryPoint(module_, function->name_);
  return true;
}

void LoadedModule::Unload() {
  for (LoadedAddress* function = first_; function != nullptr; function = function->next_)
    function->address_ = nullptr;
  FreeModule(module_);
  module_ = nullptr;
}

}  // namespace tarn::platform
