#include "storlib/icons.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/files/names.h"
#include "platform/modules/program_module.h"

namespace tarn {

namespace {

// One function of the module, which stays loaded as long as this lives.
template <typename Signature>
class CompanionCall {
 public:
  CompanionCall(const std::u16string& path, const char* name) {
    if (module_.Load(path.c_str()) != 0)
      DsLogCallFailure("LoadLibraryW");
    else if ((function_ = module_.Find<Signature>(name)) == nullptr)
      DsLogCallFailure("GetProcAddress");
  }

  // 0 without the function.
  template <typename... Arguments>
  int32_t operator()(Arguments... arguments) const {
    return function_ ? function_(arguments...) : 0;
  }
  explicit operator bool() const { return function_ != nullptr; }

 private:
  platform::ProgramModule module_;
  Signature* function_ = nullptr;
};

using IconInstalled = int32_t(const char16_t* file, const char16_t* id);
using InstallIcon = int32_t(const char16_t* file, const char16_t* id);  // these two return an error
using UninstallIcon = int32_t(const char16_t* id);
using SetIcon = int32_t(uint32_t storage, const char16_t* id);
using ResetIcon = int32_t(uint32_t storage);

}  // namespace

bool StorLibIconInstalled(const std::u16string& module, const std::u16string& icon_id) {
  return CompanionCall<IconInstalled>(module, "IconInstalled")(nullptr, icon_id.c_str()) != 0;
}

bool StorLibInstallIcon(const std::u16string& module, const std::u16string& icon_file,
                        const std::u16string& icon_id, bool* changed) {
  unsigned attributes;
  const int missing = platform::GetFileAttributes(icon_file.c_str(), &attributes);
  if (missing == platform::SystemError::kFileNotFound) return false;
  const bool was_installed =
      CompanionCall<IconInstalled>(module, "IconInstalled")(icon_file.c_str(), icon_id.c_str()) != 0;
  const CompanionCall<InstallIcon> install(module, "InstallIcon");
  if (!install) return false;
  if (int error = install(icon_file.c_str(), icon_id.c_str())) return Fail(error);
  *changed = !was_installed;
  return true;
}

bool StorLibUninstallIcon(const std::u16string& module, const std::u16string& icon_id, bool* changed) {
  *changed = false;
  const CompanionCall<UninstallIcon> uninstall(module, "UninstallIcon");
  if (!uninstall) return false;
  if (int error = uninstall(icon_id.c_str())) return Fail(error);
  *changed = true;
  return true;
}

bool StorLibSetIcon(const std::u16string& module, uint32_t storage, const std::u16string& icon_id) {
  return CompanionCall<SetIcon>(module, "SetIcon")(storage, icon_id.c_str()) != 0;
}

bool StorLibResetIcon(const std::u16string& module, uint32_t storage) {
  return CompanionCall<ResetIcon>(module, "ResetIcon")(storage) != 0;
}

}  // namespace tarn
