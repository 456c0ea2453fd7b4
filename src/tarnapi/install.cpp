#include "tarnapi/install.h"

#include <span>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/install_cab.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/errors.h"
#include "storlib/bus.h"
#include "tarnapi/control.h"
#include "tarnapi/install_wow64.h"

namespace tarn {

using platform::SystemError;

namespace {

struct Module {
  uint32_t bit;
  const char16_t* file;
};
constexpr Module kInstallOrder[] = {
    {kBusModule, u"tarnpnpbus.inf"}, {kDriverModule, u"tarn24.sys"}, {kShellModule, kShellModuleName}};
constexpr Module kRemovalOrder[] = {
    {kShellModule, kShellModuleName}, {kDriverModule, u"tarn24.sys"}, {kBusModule, u"tarnpnpbus.inf"}};
constexpr uint32_t kAllModules = kBusModule | kDriverModule | kShellModule;

ModuleList FilesOf(std::span<const Module> order, uint32_t modules) {
  ModuleList files;
  for (const Module& module : order)
    if (modules & module.bit) files.push_back(module.file);
  return files;
}

// The installer numbers the modules that it was given.
uint32_t ModulesOfBits(std::span<const Module> order, uint32_t modules, uint32_t bits) {
  uint32_t found = 0;
  for (const Module& module : order) {
    if (!(modules & module.bit)) continue;
    if (bits & 1) found |= module.bit;
    bits >>= 1;
  }
  return found;
}

CabModules ModulesOf(const std::u16string& cabinet, const ProductId& product, const std::u16string& directory,
                     uint32_t flags) {
  return {.cabinet = cabinet,
          .product = product,
          .driver_file = u"tarn24.sys",
          .directory = directory,
          .skip_signer_check = (flags & TarnInstallFlag::kSkipSignerCheck) != 0,
          .ready_to_uninstall = &TarnReadyToUninstall};
}

uint32_t StartType(uint32_t flags) {
  constexpr uint32_t kAtSystemStart = 1;
  uint32_t start_type = kAtSystemStart;
  const bool keeps = flags & TarnInstallFlag::kKeepStartType;
  return keeps && DsGetDriverStartType(kDriverBaseName, &start_type) ? start_type : kAtSystemStart;
}

bool IsBusIdle() {
  uint32_t storages = 0;
  if (!StorLibBusDeviceIoControl(0, StorLibControl::kStorageCount, nullptr, 0, &storages, sizeof storages))
    return false;
  return storages == 0 || Fail(SystemError::kBusy);
}

// What the new driver has to know, and this process of it.
bool FinishInstallation(const std::u16string& product_guid, uint32_t modules) {
  const std::u16string service = TarnFindService(product_guid);
  if (service.empty()) return DsLogCallFailure("DsGetInstalledServiceName"), false;
  TarnSetServiceName(service);
  if ((modules & kBusModule) &&
      !DsSetServiceParameter(service, u"PnPBusInstalled", platform::RegistryNumber(1)))
    return DsLogCallFailure("DsSetServiceParameter"), false;
  if (TarnNotifyInstallationCompleted()) return true;
  DsLogCallFailure("TarnNotifyInstallationCompleted");
  return false;
}

}  // namespace

bool TarnInstall(const std::u16string& cabinet, const std::u16string& product_guid,
                 const std::u16string& directory, uint32_t flags, uint32_t modules, uint32_t* restart) {
  *restart = 0;
  const uint32_t removal_flags =
      flags & (TarnInstallFlag::kRemoveOlderVersions | TarnInstallFlag::kSkipSignerCheck);
  if ((flags & TarnInstallFlag::kRemoveOlderVersions) &&
      !TarnUninstall(cabinet, product_guid, directory, removal_flags, restart))
    return DsLogCallFailure("TarnUninstall"), false;
  const ProductId product = TarnMangleProductGuid(product_guid);
  if (product.empty()) return false;
  if (DsIsProcessUnderWoW())
    return TarnInstallWow64({/* install */ true, flags, cabinet, product_guid, directory, modules}, restart);

  CabModules cab = ModulesOf(cabinet, product, directory, flags);
  cab.modules = FilesOf(kInstallOrder, modules);
  const CabInstallation installation = {.overwrite = (flags & TarnInstallFlag::kOverwriteSameVersion) != 0,
                                        .event_module = u"tarnevtmsg.dll",
                                        .start_type = StartType(flags)};
  uint32_t bits = 0;
  if (!DsInstallCab(cab, installation, &bits)) {
    DsLogWrite(platform::EventType::kError,
               DsLogFormat("DsInstallCab failed to install Modules %x with error %d", modules,
                           platform::GetLastError()));
    return false;
  }
  *restart |= ModulesOfBits(kInstallOrder, modules, bits);
  return FinishInstallation(product_guid, modules);
}

bool TarnUninstall(const std::u16string& cabinet, const std::u16string& product_guid,
                   const std::u16string& directory, uint32_t flags, uint32_t* restart) {
  *restart = 0;
  constexpr uint32_t kKnownFlags = TarnInstallFlag::kRemoveOlderVersions |
                                   TarnInstallFlag::kRemoveThisVersion | TarnInstallFlag::kSkipSignerCheck;
  flags &= kKnownFlags;
  const ProductId product = TarnMangleProductGuid(product_guid);
  if (product.empty()) return false;
  if (DsIsProcessUnderWoW())
    return TarnInstallWow64({/* install */ false, flags, cabinet, product_guid, directory}, restart);

  CabModules cab = ModulesOf(cabinet, product, directory, flags);
  cab.modules = FilesOf(kRemovalOrder, kAllModules);
  const CabRemoval removal = {.flags = flags,
                              .older_names = {u"tarn22", u"tarn20", u"tarnconnect2017", u"tarn7", u"tarn6",
                                              u"tarn5", u"tarn4", u"tarn3", u"tarn2", u"tarn"},
                              .older_base_name = u"tarn",
                              .may_remove = &IsBusIdle};
  uint32_t bits = 0;
  const bool done = DsUninstallCabEx(cab, removal, &bits);
  *restart = ModulesOfBits(kRemovalOrder, kAllModules, bits);
  return done;
}

}  // namespace tarn
