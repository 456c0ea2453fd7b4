// The part of a run that knows the kinds of modules.
#include "drvsuplib/errors.h"
#include "drvsuplib/install/bus_device.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/companion.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/install/inf.h"
#include "drvsuplib/install/install_run.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "drvsuplib/misc/text.h"
#include "platform/errors.h"
#include "platform/text/ascii.h"

namespace tarn {

namespace {

// "tarnShellHelper24.dll" of "tarn24" is "tarnShellHelper22.dll" of "tarn22".
std::u16string OlderCompanionName(std::u16string_view older_name, std::u16string_view older_base_name,
                                  std::u16string_view module) {
  const size_t digits = DsFindFirstDigit(older_name), end_of_infix = DsFindFirstDigit(module);
  std::u16string name(older_name.substr(0, digits));
  if (older_base_name.size() < end_of_infix)
    name += module.substr(older_base_name.size(), end_of_infix - older_base_name.size());
  return name.append(older_name.substr(digits)).append(u".dll");
}

// Whether the product is the last one that needs what lies beside its driver.
bool IsLastUser(const std::u16string& service, const ProductId& product) {
  return !DsDoesDriverInstallationGuidExist(service, product.text(), ClaimOf::kOthers) &&
         !DsIsDriverFileShared(service);
}

}  // namespace

bool InstallRun::Process(const std::u16string& module, bool* restart) const {
  constexpr size_t kExtension = 4;
  const std::u16string_view extension =
      std::u16string_view(module).substr(module.size() - std::min(module.size(), kExtension));
  if (platform::EqualsIgnoreCase(extension, u".inf")) return ProcessBus(module, restart);
  if (platform::EqualsIgnoreCase(extension, u".sys")) return ProcessDriver(module, restart);
  return ProcessCompanion(module, restart);
}

bool InstallRun::ProcessBus(const std::u16string& module, bool* restart) const {
  const std::u16string inf = DsComposeModulePath(unpacked_, module), product = modules_.product.text();
  if (OnlyUpdates()) {
    std::u16string service, binary, source;
    return DsGetInfDeviceServiceParameters(inf, nullptr, &service, &binary) &&
           DsGetInfSourceName(inf, binary, &source) && DsUpdateDriverBinary(service, source, restart);
  }
  if (Installs()) return DsInstallInfDevice(inf, product, installation_.overwrite, restart);
  if (DsUninstallInfDevice(inf, product, flags_ & RemovalFlag::kOlderVersions,
                           flags_ & RemovalFlag::kCurrentVersion, restart))
    return true;
  *restart = true;
  return platform::GetLastError() != kWrongProcessKind;
}

bool InstallRun::ProcessDriver(const std::u16string& module, bool* restart) const {
  const std::u16string path = DsComposeModulePath(unpacked_, module);
  if (OnlyUpdates()) return DsUpdateDriverBinary(std::u16string(WithoutExtension(module)), path, restart);
  DriverInstallation driver = {.product = modules_.product.text(),
                               .source = path,
                               .directory = directory_,
                               .overwrite = installation_.overwrite,
                               .kind = {installation_.service_type, installation_.start_type},
                               .parameters = installation_.parameters,
                               .ready_to_uninstall = modules_.ready_to_uninstall};
  const std::u16string inf = unpacked_ + u"\\" + std::u16string(WithoutExtension(module)) + u".inf";
  DriverKind kind;
  if (Installs() && DsGetInfDeviceServiceParameters(inf, &kind, nullptr, nullptr)) driver.kind = kind;
  if (DsiProcessDriverModule(mode_, flags_, removal_.older_names, modules_.product, driver, restart))
    return true;
  const int error = platform::GetLastError();
  if (Installs()) return DsLogError(error), Fail(error);
  if (error != platform::ServiceError::kDoesNotExist) *restart = true;
  return true;
}

bool InstallRun::ProcessCompanion(const std::u16string& module, bool* restart) const {
  const CompanionModule companion = {modules_.product.text(), unpacked_, module, directory_};
  if (OnlyUpdates()) return DsUpdateNetworkProviderHelperDll(base_name_, companion, restart);
  if (Installs()) {
    if (DsInstallHelperDll(companion, installation_.overwrite, restart)) return true;
    const int error = platform::GetLastError();
    const std::u16string path = DsComposeModulePath(unpacked_, module);
    DsLogWrite(platform::EventType::kError, DsLogFormat("\"%S\", %d", path.c_str(), error));
    return Fail(error);
  }
  std::u16string service;
  if ((flags_ & RemovalFlag::kCurrentVersion) &&
      DsGetInstalledServiceName(base_name_, modules_.product.text(), 0, &service) &&
      IsLastUser(service, modules_.product))
    DsUninstallHelperDll(companion, restart);
  if (flags_ & RemovalFlag::kOlderVersions)
    for (const std::u16string& older_name : removal_.older_names)
      RemoveOlderCompanion(older_name, module, restart);
  return true;
}

void InstallRun::RemoveOlderCompanion(std::u16string_view older_name, std::u16string_view module,
                                      bool* restart) const {
  const ProductId product = modules_.product.With(older_name);
  std::u16string service, folder;
  if (!DsGetInstalledServiceName(older_name, product.text(), 0, &service) || !IsLastUser(service, product) ||
      !DsGetServiceBinaryInSystemDir(service, DsGetNativeMachine(), &folder))
    return;
  if (IsInFolder(folder, DsGetWindowsDirectory())) folder.clear();
  DsUninstallHelperDll(
      {product.text(), unpacked_, OlderCompanionName(older_name, removal_.older_base_name, module), folder},
      restart);
}

}  // namespace tarn
