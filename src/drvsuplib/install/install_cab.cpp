#include "drvsuplib/install/install_cab.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/install_run.h"
#include "drvsuplib/misc/nt_path.h"
#include "platform/errors.h"
#include "platform/system/machine_lock.h"
#include "platform/system/registry.h"

namespace tarn {

bool DsInstallCab(CabModules modules, const CabInstallation& installation, uint32_t* restart) {
  if (!modules.directory.empty() && !DsGetFullPathName(modules.directory, &modules.directory)) return false;
  const platform::MachineLock lock;  // until what was unpacked is gone, also after a removal
  platform::FirstInstallation first;
  const bool is_done = InstallRun(modules, installation).Run(restart);
  const int error = is_done ? first.Succeed() : platform::GetLastError();
  if (error == 0) return true;
  if (!modules.product.empty()) {
    std::ranges::reverse(modules.modules);
    uint32_t ignored = 0;
    (void)!InstallRun(modules, CabRemoval()).Run(&ignored);
  }
  return Fail(error);
}

bool DsUninstallCabEx(CabModules modules, const CabRemoval& removal, uint32_t* restart) {
  if (!modules.directory.empty() && !DsGetFullPathName(modules.directory, &modules.directory)) return false;
  const platform::MachineLock lock;
  return InstallRun(modules, removal).Run(restart);
}

}  // namespace tarn
