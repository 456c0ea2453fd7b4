#include "drvsuplib/install/driver.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/file_identity.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/product.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/silolib.h"
#include "platform/errors.h"
#include "platform/system/machine_lock.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::MachineLock;
using platform::ServiceState;
using platform::SystemError;

namespace {

// One service while something is installed or removed. Stopped for that, it runs again at the end, and what can't be done at
// once is left to the computer's restart.
class ServiceInWork {
 public:
  ServiceInWork(const std::u16string& name, DsReadyToUninstall ready_to_uninstall, bool* restart)
      : name_(name), ready_to_uninstall_(ready_to_uninstall), restart_(restart) {}
  ~ServiceInWork() {
    const int last_error = platform::GetLastError();
    if (starts_again_ && !DsStartService(name_)) needs_restart = true;
    if (needs_restart) *restart_ = true;
    platform::SetLastError(last_error);
  }
  ServiceInWork(const ServiceInWork&) = delete;
  ServiceInWork& operator=(const ServiceInWork&) = delete;

  // False when it can't be told.
  bool Look() { return DsGetServiceStatus(name_, &exists, &status_); }
  void TakeForRunning() {
    exists = true;
    status_.state = ServiceState::kRunning;
  }
  bool IsRunning() const { return exists && status_.state == ServiceState::kRunning; }

  // True unless a running service refuses. One that was to be deleted is gone then.
  bool Stop() {
    if (!IsRunning()) return true;
    if (!DsStopService(name_, ready_to_uninstall_)) {
      needs_restart = true;
      return false;
    }
    starts_again_ = true;
    if (Look() && !exists) starts_again_ = false;
    return true;
  }

  // Unless the restart will.
  void Start() {
    if (needs_restart) return;
    starts_again_ = false;
    if (!DsStartService(name_) || !Look() || !IsRunning()) needs_restart = true;
  }

  void StaysStopped() { starts_again_ = false; }

  bool exists = false;
  bool needs_restart = false;

 private:
  const std::u16string name_;
  const DsReadyToUninstall ready_to_uninstall_;
  bool* const restart_;
  platform::ServiceStatus status_;
  bool starts_again_ = false;
};

bool FailWithLog() {
  DsLogError(platform::GetLastError());
  return false;
}

bool IsOutOfMemory() {
  return platform::GetLastError() == SystemError::kNotEnoughMemory;
}

bool CreateDriver(const std::u16string& name, const DriverInstallation& installation,
                  ServiceInWork* service) {
  if (!DsRegisterService(name, name, installation.kind, installation.source, installation.directory,
                         installation.load_order_group, &service->needs_restart))
    return FailWithLog();
  if (!DsSetServiceParameters(name, installation.parameters)) return FailWithLog();
  service->Start();
  return true;
}

// It may have been deleted while it ran, and starts as this installation wants it to.
bool KeepService(const std::u16string& name, uint32_t start_type) {
  std::u16string key;
  if (!DsRegOpenServiceKey(name, &key)) return FailWithLog();
  platform::RegistryValue flag;
  if (platform::RegistryRead(key, u"DeleteFlag", &flag) == 0 &&
      platform::RegistryDeleteValue(key, u"DeleteFlag") != 0)
    return DsLogCallFailure("RegDeleteValue"), false;
  if (platform::RegistryWrite(key, u"Start", platform::RegistryNumber(start_type)) != 0)
    return DsLogCallFailure("RegSetValueEx"), false;
  return true;
}

// The service may vanish on the way, when it is stopped after its deletion: then it has to be created.
enum class Update { kDone, kFailed, kHasToBeCreated };

Update UpdateDriver(const std::u16string& name, const DriverInstallation& installation,
                    ServiceInWork* service) {
  if (!installation.parameters.empty()) {
    if (!service->Stop() && platform::GetLastError() == SystemError::kTimeout) return Update::kFailed;
    if (!service->exists) return Update::kHasToBeCreated;
    if (!DsSetServiceParameters(name, installation.parameters)) return Update::kFailed;
  }
  std::u16string installed;
  if (!DsGetServiceImageName(name, &installed)) {
    FailWithLog();
    if (IsOutOfMemory()) return Update::kFailed;
    service->needs_restart = true;
    return Update::kHasToBeCreated;
  }
  if (DsIsReplacementFor(installed, installation.source, installation.overwrite)) {
    (void)service->Stop();
    if (!service->exists) return Update::kHasToBeCreated;
    if (!DsReplaceFileInUse(installation.source, installed, &service->needs_restart)) return Update::kFailed;
    service->Start();
  }
  return KeepService(name, installation.kind.start_type) ? Update::kDone : Update::kFailed;
}

void Claim(const std::u16string& service, const std::u16string& product) {
  if (product.empty()) return;
  if (product == kCountedInstallation)
    (void)DsIncrementInstallationCounter(service);
  else
    (void)!DsSetDriverInstallationGuid(service, product);
}

// Takes the product's claim away, and tells whether it was the last one. In doubt it was.
bool ReleaseLastClaim(const std::u16string& service, const std::u16string& product) {
  if (product.empty()) return true;
  uint32_t count = 0;
  if (DsDoesDriverInstallationGuidExist(service, product)) {
    (void)!DsDeleteDriverInstallationGuid(service, product);
    DsGetInstallationCounter(service, &count);
    return count == 0 && !DsDoesDriverInstallationGuidExist(service, product, ClaimOf::kOthers);
  }
  if (!DsDecrementInstallationCounter(service, &count)) return true;
  return count == 0 && !DsDoesDriverInstallationGuidExist(service, {});
}

// The service that a module is installed in, or removed from.
bool FindModuleService(const std::u16string& base_name, const DriverInstallation& module,
                       std::u16string* service) {
  if (DsGetInstalledServiceName(base_name, module.product, 0, service)) return true;
  if (platform::GetLastError() != SystemError::kFileNotFound) return false;
  *service = base_name;
  return module.directory.empty() || DsComposeServiceName(base_name, service);
}

}  // namespace

bool DsIsInContainer() {
  platform::Guid silo = kHostSilo;
  const bool is_inside = SiloLibIoctl22200C(&silo) && silo != kHostSilo;
  platform::SetLastError(0);
  return is_inside;
}

bool DsiInstallDriver(const std::u16string& name, const DriverInstallation& installation, bool* restart) {
  if (!DsFileExists(installation.source)) return Fail(SystemError::kFileNotFound);
  if (!installation.marker.empty() && !DsIsBinaryContainSignature(installation.source, installation.marker))
    return Fail(kBadDriver);
  MachineLock lock;
  ServiceInWork service(name, installation.ready_to_uninstall, restart);
  if (!service.Look()) {
    if (IsOutOfMemory()) return false;
    service.exists = false;
  }
  const Update update = service.exists ? UpdateDriver(name, installation, &service) : Update::kHasToBeCreated;
  if (update == Update::kFailed) return false;
  if (update == Update::kHasToBeCreated && !CreateDriver(name, installation, &service)) return false;
  Claim(name, installation.product);
  return true;
}

bool DsIsDriverFileShared(const std::u16string& service) {
  std::u16string file, other, other_file, key;
  if (!DsGetServiceImageName(service, &file)) return false;
  for (int i = 0; platform::RegistryEnumKey(kServicesKey, i, &other) == 0; ++i) {
    uint32_t start_type;  // one that is deleted needs no file any more
    if (platform::EqualsIgnoreCase(other, service) || !DsGetDriverStartType(other, &start_type)) continue;
    if (DsGetServiceImageName(other, &other_file) && DsIsSameFile(file, other_file)) return true;
  }
  return false;
}

bool DsiUninstallDriver(const std::u16string& name, const std::u16string& product,
                        DsReadyToUninstall ready_to_uninstall, bool* restart) {
  if (!SiloLibIsInitialized()) (void)!SiloLibOpenControlDevice(name);
  MachineLock lock;
  ServiceInWork service(name, ready_to_uninstall, restart);
  if (!service.Look()) service.TakeForRunning();
  if (!service.exists) return true;
  std::u16string file;
  const bool has_file = DsGetServiceImageName(name, &file) && !DsIsDriverFileShared(name);
  if (!ReleaseLastClaim(name, product)) return true;
  (void)service.Stop();
  service.StaysStopped();
  const bool is_deleted = !service.exists || DsUnregisterService(name);
  const int error = platform::GetLastError();
  if (has_file) (void)!DsReplaceOrDeleteFile(file, {}, &service.needs_restart);
  return is_deleted || Fail(error);
}

bool DsUpdateDriverBinary(const std::u16string& name, const std::u16string& source, bool* restart) {
  MachineLock lock;
  ServiceInWork service(name, nullptr, restart);
  if (!service.Look()) return false;
  if (!service.exists) return true;
  std::u16string installed;
  if (!DsGetServiceImageName(name, &installed)) return false;
  (void)service.Stop();
  return DsReplaceOrDeleteFile(source, installed, &service.needs_restart);
}

bool DsiProcessDriverModule(ModuleMode mode, uint32_t removal_flags,
                            std::span<const std::u16string> older_names, const ProductId& product,
                            DriverInstallation module, bool* restart) {
  if (DsIsInContainer()) return true;
  const bool with_older = (removal_flags & RemovalFlag::kOlderVersions) && !older_names.empty();
  std::vector<std::u16string> names = {std::u16string(WithoutExtension(DsGetFilePart(module.source)))};
  if (with_older && mode == ModuleMode::kRemove)
    names.insert(names.end(), older_names.begin(), older_names.end());
  module.load_order_group = DsDriverLoadOrderGroup();
  for (const std::u16string& name : names) {
    const bool is_current = &name == &names.front();
    if (with_older) module.product = product.With(name).text();
    std::u16string service;
    if (!FindModuleService(name, module, &service)) return FailWithLog();
    bool done = true;
    if (mode == ModuleMode::kInstall)
      done = DsiInstallDriver(service, module, restart);
    else if (!is_current || (removal_flags & RemovalFlag::kCurrentVersion))
      done = DsiUninstallDriver(service, module.product, module.ready_to_uninstall, restart);
    if (!done) return FailWithLog();
  }
  return true;
}

void DsGetDevicePresence(const std::u16string& path, bool* is_present, uint64_t* version) {
  *is_present = DsFileExists(path);
  *version = 0;
  if (*is_present && !DsGetFileVersion(path, version)) *version = 0;
}

bool DsGetDriverStatus(const std::u16string& base_name, const std::u16string& product, DriverStatus* status) {
  DriverStatus read;
  std::u16string service = base_name;
  if (!product.empty() && !DsGetInstalledServiceName(base_name, product, 0, &service)) service = base_name;
  DsGetInstallationCounter(service, &read.installation_count);
  platform::ServiceStatus state;
  if (!DsGetServiceStatus(service, &read.is_installed, &state)) return false;
  const bool is_others = state.state == ServiceState::kRunning && !product.empty() &&
                         !DsDoesDriverInstallationGuidExist(service, product);
  if (read.is_installed && is_others) {
    read.is_installed = false;
  } else if (read.is_installed) {
    read.service = state;
    std::u16string file;
    bool is_present;
    if (DsGetServiceImageName(service, &file)) DsGetDevicePresence(file, &is_present, &read.version);
  }
  *status = read;
  return true;
}

bool DsGetInfDeviceInfo(const std::u16string& base_name, const std::u16string& product,
                        DriverStatus* status) {
  if (product.empty()) return Fail(SystemError::kInvalidParameter);
  return DsGetDriverStatus(base_name, product, status);
}

}  // namespace tarn
