#include "tarnapi/icons.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/service.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "storlib/icons.h"
#include "tarnapi/control.h"
#include "tarnapi/installed.h"

namespace tarn {

std::u16string TarnGetShellHelperPath() {
  constexpr size_t kMostFolderCharacters = 4073;
  std::u16string folder;
  if (!DsGetServiceBinaryInSystemDir(TarnServiceName(), DsGetNativeMachine(), &folder)) {
    DsLogCallFailure("DsGetServiceBinaryInSystemDir");
    return {};
  }
  if (folder.size() > kMostFolderCharacters) {
    platform::SetLastError(platform::SystemError::kInsufficientBuffer);
    return {};
  }
  return folder + u"\\" + kShellModuleName;
}

bool TarnIconInstalled(const std::u16string& icon_id) {
  const std::u16string module = TarnGetShellHelperPath();
  return !module.empty() && StorLibIconInstalled(module, icon_id);
}

bool TarnInstallIcon(const std::u16string& icon_file, const std::u16string& icon_id, bool* changed) {
  const std::u16string module = TarnGetShellHelperPath();
  return !module.empty() && StorLibInstallIcon(module, icon_file, icon_id, changed);
}

bool TarnUninstallIcon(const std::u16string& icon_id, bool* changed) {
  const std::u16string module = TarnGetShellHelperPath();
  return !module.empty() && StorLibUninstallIcon(module, icon_id, changed);
}

bool TarnSetIcon(uint32_t storage, const std::u16string& icon_id) {
  const std::u16string module = TarnGetShellHelperPath();
  return !module.empty() && StorLibSetIcon(module, storage, icon_id);
}

bool TarnResetIcon(uint32_t storage) {
  const std::u16string module = TarnGetShellHelperPath();
  return !module.empty() && StorLibResetIcon(module, storage);
}

}  // namespace tarn
