#include "storlib/icons.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/files/names.h"
#include "platform/modules/program_module.h"

namespace tarn {

namespace {

// The module's function, as long as `module` lives; null without it.
template <typename Signature>
Signature* StorLibLoadMntNtfDll(const std::u16string& path, const char* name,
                                platform::ProgramModule* module) {
  if (module->Load(path.c_str()) != 0) return DsLogCallFailure("LoadLibraryW"), nullptr;
  Signature* function = module->Find<Signature>(name);
  if (function == nullptr) DsLogCallFailure("GetProcAddress");
  return function;
}

// 0 when the module can't be used.
template <typename Signature, typename... Arguments>
int32_t Call(const std::u16string& path, const char* name, Arguments... arguments) {
  platform::ProgramModule module;
  auto* function = StorLibLoadMntNtfDll<Signature>(path, name, &module);
  return function ? function(arguments...) : 0;
}

using IconInstalled = int32_t(const char16_t* file, const char16_t* id);
using InstallIcon = int32_t(const char16_t* file, const char16_t* id);  // these two return an error
using UninstallIcon = int32_t(const char16_t* id);
using SetIcon = int32_t(uint32_t storage, const char16_t* id);
using ResetIcon = int32_t(uint32_t storage);

}  // namespace

bool StorLibIconInstalled(const std::u16string& module, const std::u16string& icon_id) {
  return Call<IconInstalled>(module, "IconInstalled", nullptr, icon_id.c_str()) != 0;
}

bool StorLibInstallIcon(const std::u16string& module, const std::u16string& icon_file,
                        const std::u16string& icon_id, bool* changed) {
  unsigned attributes;
  const int missing = platform::GetFileAttributes(icon_file.c_str(), &attributes);
  if (missing == platform::SystemError::kFileNotFound) return false;
  const bool was_installed =
      Call<IconInstalled>(module, "IconInstalled", icon_file.c_str(), icon_id.c_str()) != 0;
  platform::ProgramModule loaded;
  auto* install = StorLibLoadMntNtfDll<InstallIcon>(module, "InstallIcon", &loaded);
  if (install == nullptr) return false;
  if (int error = install(icon_file.c_str(), icon_id.c_str())) return Fail(error);
  *changed = !was_installed;
  return true;
}

bool StorLibUninstallIcon(const std::u16string& module, const std::u16string& icon_id, bool* changed) {
  *changed = false;
  platform::ProgramModule loaded;
  auto* uninstall = StorLibLoadMntNtfDll<UninstallIcon>(module, "UninstallIcon", &loaded);
  if (uninstall == nullptr) return false;
  if (int error = uninstall(icon_id.c_str())) return Fail(error);
  *changed = true;
  return true;
}

bool StorLibSetIcon(const std::u16string& module, uint32_t storage, const std::u16string& icon_id) {
  return Call<SetIcon>(module, "SetIcon", storage, icon_id.c_str()) != 0;
}

bool StorLibResetIcon(const std::u16string& module, uint32_t storage) {
  return Call<ResetIcon>(module, "ResetIcon", storage) != 0;
}

}  // namespace tarn
