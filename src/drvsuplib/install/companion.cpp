#include "drvsuplib/install/companion.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/driver.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/install/pending.h"
#include "drvsuplib/install/service.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "drvsuplib/misc/privileges.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/modules/program_module.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kGuestFolder = u"\\WOW64";

bool IsModuleName(std::u16string_view name) {
  constexpr std::u16string_view kExtension = u".dll";
  return name.size() > kExtension.size() && name.find_first_of(u"\\/") == name.npos &&
         platform::EqualsIgnoreCase(name.substr(name.size() - kExtension.size()), kExtension);
}

// Programs of another kind than the machine's have a folder of their own in an installation directory.
bool HasGuestFolder(std::u16string_view directory, uint16_t machine) {
  return !directory.empty() && machine != DsGetNativeMachine();
}

bool DsCopyHelperDllToDestination(const std::u16string& source, std::u16string_view directory, bool overwrite,
                                  uint16_t machine, bool* restart) {
  const std::u16string path = DsComposeHelperDllPath(directory, DsGetFilePart(source), machine);
  if (path.empty()) return false;
  if (HasGuestFolder(directory, machine))
    (void)!platform::CreateDirectory(DsComposeHelperDllPath(directory, {}, machine).c_str());
  return !DsIsReplacementFor(path, source, overwrite) || DsReplaceOrDeleteFile(source, path, restart);
}

void RemoveGuestFolder(const std::u16string& folder, bool* restart) {
  const int error = platform::RemoveDirectory(folder.c_str());
  if (error == 0 || error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) return;
  *restart = true;
  (void)!DsMoveFileEx(folder, {}, MoveOption::kDelayUntilRestart);
}

bool DsRemoveHelperDllFromDestination(std::u16string_view directory, std::u16string_view name,
                                      uint16_t machine, bool* restart) {
  const std::u16string path = DsComposeHelperDllPath(directory, name, machine);
  PendingReplacement pending;
  if (path.empty() || !DsFindPendingReplacement(path, &pending)) return false;
  if (pending.is_pending && pending.source.empty()) return *restart = true;
  if (!pending.is_pending && !DsFileExists(path)) return true;
  if (!DsReplaceOrDeleteFile(path, {}, restart)) return false;
  if (HasGuestFolder(directory, machine))
    RemoveGuestFolder(DsComposeHelperDllPath(directory, {}, machine), restart);
  return true;
}

// Calls the module's own part in it.
bool DsiInstallHelperDll(bool install, const std::u16string& path, const std::u16string& command,
                         bool* restart) {
  constexpr int kRestartNeeded = 3010;
  if (!DsDoesUserHaveAdminRights()) {
    DsLogError(SystemError::kPrivilegeNotHeld);
    return Fail(SystemError::kPrivilegeNotHeld);
  }
  platform::ProgramModule module;
  if (module.Load(path.c_str()) != 0) {
    DsLogCallFailure("LoadLibrary");
    return false;
  }
  auto* dll_install = module.Find<uint32_t(int32_t install, const char16_t* command)>("DllInstall");
  if (dll_install == nullptr) {
    DsLogError(platform::GetLastError());
    return false;
  }
  const uint32_t result = dll_install(install, command.c_str());
  int error = 0;
  if (!HResultToWin32(result, &error)) error = static_cast<int>(result);
  if (error == kRestartNeeded) return *restart = true;
  if (error == 0) return true;
  DsLogError(error);
  return Fail(error);
}

}  // namespace

std::u16string DsComposeHelperDllPath(std::u16string_view directory, std::u16string_view name,
                                      uint16_t machine) {
  if (!name.empty() && !IsModuleName(name))
    return platform::SetLastError(SystemError::kInvalidParameter), u"";
  if (directory.ends_with(u'\\') || directory.ends_with(u'/')) directory.remove_suffix(1);
  std::u16string path =
      directory.empty() ? DsGetSystemDirectoryForMachine(machine) : std::u16string(directory);
  if (!directory.empty() && machine == MachineType::kX86) path += kGuestFolder;
  if (!name.empty()) path.append(u"\\").append(name);
  return path;
}

bool DsInstallHelperDll(const CompanionModule& module, bool overwrite, bool* restart) {
  for (uint16_t machine : DsGetSupportedMachines()) {
    const std::u16string source = DsComposeModulePath(module.source, module.name, machine);
    if (DsCopyHelperDllToDestination(source, module.directory, overwrite, machine, restart)) continue;
    DsLogCallFailure("DsCopyHelperDllToDestination");
    return false;
  }
  if (DsiInstallHelperDll(true, DsComposeModulePath(module.source, module.name), module.product, restart))
    return true;
  DsLogCallFailure("DsiInstallHelperDll");
  return false;
}

void DsUninstallHelperDll(const CompanionModule& module, bool* restart) {
  std::u16string path = DsComposeModulePath(module.source, module.name);
  if (!DsFileExists(path))  // an older version's, which this cabinet doesn't have
    path = DsComposeHelperDllPath(module.directory, module.name, DsGetNativeMachine());
  if (!DsiInstallHelperDll(false, path, module.product, restart)) *restart = true;
  for (uint16_t machine : DsGetSupportedMachines())
    if (!DsRemoveHelperDllFromDestination(module.directory, module.name, machine, restart)) *restart = true;
}

bool DsUpdateNetworkProviderHelperDll(const std::u16string& service, const CompanionModule& module,
                                      bool* restart) {
  bool exists = false;
  if (!DsGetServiceStatus(service, &exists)) return false;
  std::u16string first_value;
  platform::RegistryValue value;
  const std::u16string key = DsComposeServiceKeyPath(service) + u"\\NetworkProvider";
  if (!exists) return true;
  const int error = platform::RegistryEnumValue(key, 0, &first_value, &value);  // whether the key is there
  if (error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) return true;
  if (error != 0 && error != SystemError::kNoMoreItems) return false;
  for (uint16_t machine : DsGetSupportedMachines()) {
    const std::u16string source = DsComposeModulePath(module.source, module.name, machine);
    if (!DsCopyHelperDllToDestination(source, module.directory, true, machine, restart)) return false;
  }
  return true;
}

}  // namespace tarn
