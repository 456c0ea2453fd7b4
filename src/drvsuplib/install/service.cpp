#include "drvsuplib/install/service.h"

#include <algorithm>
#include <mutex>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/companion.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/files/machine.h"
#include "platform/setup/services.h"
#include "platform/text/ascii.h"
#include "platform/threads/sleep.h"

namespace tarn {

using platform::RegistryValue;
using platform::ScmAccess;
using platform::ServiceError;
using platform::ServiceState;
using platform::SystemError;

namespace {

constexpr size_t kMostNameCharacters = 59;  // of a service that is found

std::mutex group_mutex;  // guards load_order_group
std::u16string load_order_group;

std::string Narrow(std::u16string_view text) {
  return DsLogFormat("%S", std::u16string(text).c_str());
}

// A failed call's error is the thread's last one.
bool Succeeded(int error, const char* callee, std::u16string_view subject) {
  if (error == 0) return true;
  DsLogCallFailure(callee, error, Narrow(subject));
  return Fail(error);
}

bool OpenForChange(std::u16string_view service) {
  return Succeeded(platform::OpenSCManager(ScmAccess::kChange), "OpenSCManager", service) &&
         Succeeded(platform::OpenService(service), "OpenService", service);
}

bool ReadText(std::u16string_view key, std::u16string_view name, std::u16string* text) {
  RegistryValue value;
  if (int error = platform::RegistryRead(key, name, &value)) return Fail(error);
  *text = value.Text();
  return true;
}

// Where the binary goes and how the service names it: relative to the Windows directory where it can.
struct ServiceImage {
  std::u16string file;
  std::u16string path;
};

bool PlaceBinary(const std::u16string& source, const std::u16string& directory, ServiceImage* image,
                 bool* restart) {
  const std::u16string name(DsGetFilePart(source));
  if (!directory.empty()) {
    image->file = image->path = directory + u"\\" + name;
    return DsReplaceFileInUse(source, image->file, restart);
  }
  const std::u16string system = DsGetSystemDirectoryForMachine(DsGetNativeMachine());
  if (system.empty()) return DsLogCallFailure("GetSystemDirectory"), false;
  constexpr std::u16string_view kDrivers = u"\\drivers\\", kUsualEnd = u"\\system32";
  image->file = system + std::u16string(kDrivers) + name;
  const bool is_usual =
      system.size() > kUsualEnd.size() &&
      platform::EqualsIgnoreCase(system.substr(system.size() - kUsualEnd.size()), kUsualEnd);
  image->path = is_usual ? u"system32" + std::u16string(kDrivers) + name : image->file;
  return DsReplaceOrDeleteFile(source, image->file, restart);
}

}  // namespace

std::u16string DsComposeServiceKeyPath(std::u16string_view service) {
  return std::u16string(kServicesKey) + u"\\" + std::u16string(service);
}

std::u16string DsComposeServiceParametersKey(std::u16string_view service) {
  return DsComposeServiceKeyPath(service) + u"\\Parameters";
}

bool DsRegOpenServiceKey(std::u16string_view service, std::u16string* key) {
  const std::u16string path = DsComposeServiceKeyPath(service);
  std::u16string name;
  RegistryValue value;
  const int error = platform::RegistryEnumValue(path, 0, &name, &value);
  if (error != 0 && error != SystemError::kNoMoreItems) return Fail(error);
  *key = path;
  return true;
}

bool DsRegisterService(const std::u16string& service, const std::u16string& display_name,
                       const DriverKind& kind, const std::u16string& source, const std::u16string& directory,
                       const std::u16string& load_order_group, bool* restart) {
  ServiceImage image;
  if (!PlaceBinary(source, directory, &image, restart)) return false;
  if (!Succeeded(platform::OpenSCManager(ScmAccess::kChange), "OpenSCManager", service)) return false;
  const platform::ServiceConfig config = {.display_name = display_name,
                                          .type = kind.type,
                                          .start_type = kind.start_type,
                                          .error_control = kind.error_control,
                                          .binary_path = image.path,
                                          .load_order_group = load_order_group};
  return Succeeded(platform::CreateService(service, config), "CreateService", service);
}

bool DsSetDriverLoadOrderGroup(const std::u16string& group) {
  constexpr size_t kMostCharacters = 64;
  constexpr int kTooLong = 8348;
  if (group.size() > kMostCharacters) return Fail(kTooLong);
  std::lock_guard lock(group_mutex);
  load_order_group = group;
  return true;
}

std::u16string DsDriverLoadOrderGroup() {
  std::lock_guard lock(group_mutex);
  return load_order_group;
}

bool DsComposeServiceName(std::u16string_view base_name, std::u16string* service) {
  constexpr size_t kFirstTooLong = 39;
  if (base_name.size() >= kFirstTooLong) return Fail(DriverError::kBufferOverflow);
  for (int i = 0;; ++i) {
    const std::string number = std::to_string(i);
    std::u16string key,
        name = std::u16string(base_name) + u"-" + std::u16string(number.begin(), number.end());
    if (DsRegOpenServiceKey(name, &key)) continue;
    const int error = platform::GetLastError();
    if (error != SystemError::kFileNotFound) return Succeeded(error, "RegOpenKeyEx", name);
    *service = std::move(name);
    return true;
  }
}

bool DsGetInstalledServiceName(std::u16string_view base_name, std::u16string_view product, int index,
                               std::u16string* service) {
  std::u16string name;
  for (int i = 0;; ++i) {
    const int error = platform::RegistryEnumKey(kServicesKey, i, &name);
    if (error == SystemError::kNoMoreItems) return Fail(SystemError::kFileNotFound);
    if (error != 0) return Succeeded(error, "RegEnumKeyEx", kServicesKey);
    if (name.size() > kMostNameCharacters || !platform::StartsWithIgnoreCase(name, base_name)) continue;
    if (!DsDoesDriverInstallationGuidExist(name, product) || index-- > 0) continue;
    *service = name;
    return true;
  }
}

bool DsGetDriverStartType(std::u16string_view service, uint32_t* start_type) {
  if (service.empty()) return Fail(SystemError::kInvalidParameter);
  std::u16string key;
  if (!DsRegOpenServiceKey(service, &key)) return false;
  RegistryValue flag, start;
  if (platform::RegistryRead(key, u"DeleteFlag", &flag) == 0 && flag.Number() != 0)
    return Fail(ServiceError::kMarkedForDelete);
  if (int error = platform::RegistryRead(key, u"Start", &start)) return Fail(error);
  *start_type = start.Number();
  return true;
}

bool DsGetServiceImageName(const std::u16string& service, std::u16string* path) {
  std::u16string key, image;
  if (!Succeeded(platform::OpenSCManager(ScmAccess::kConnect), "OpenSCManager", service) ||
      !Succeeded(platform::OpenService(service), "OpenService", service))
    return false;
  if (!ReadText(DsComposeServiceKeyPath(service), u"ImagePath", &image))
    return Succeeded(platform::GetLastError(), "QueryServiceConfig", service);
  *path = platform::ImageFile(image);
  return true;
}

bool DsGetServicePath(std::u16string_view service, std::u16string* directory) {
  std::u16string key, path;
  if (!DsRegOpenServiceKey(service, &key) || !ReadText(key, u"ImagePath", &path)) return false;
  path.resize(path.size() - DsGetFilePart(path).size());
  if (!path.empty()) path.pop_back();
  if (path.starts_with(u"\\??\\")) path.erase(0, 4);
  const std::u16string system = DsGetSystemDirectoryForMachine(DsGetNativeMachine());
  for (std::u16string_view form : {u"\\SystemRoot\\system32", u"%SystemRoot%\\System32", u"system32"})
    if (IsInFolder(path, form)) path = system;
  *directory = IsInFolder(path, system) ? system : path;
  return true;
}

bool DsGetServiceBinaryInSystemDir(std::u16string_view service, uint16_t machine, std::u16string* directory) {
  std::u16string path;
  if (!DsGetServicePath(service, &path)) return false;
  const bool is_systems =
      platform::EqualsIgnoreCase(path, DsGetSystemDirectoryForMachine(DsGetNativeMachine()));
  path = DsComposeHelperDllPath(is_systems ? u"" : path, {}, machine);
  if (path.empty()) return false;
  *directory = std::move(path);
  return true;
}

bool DsGetServiceStatus(const std::u16string& service, bool* exists, platform::ServiceStatus* status) {
  if (!Succeeded(platform::OpenSCManager(ScmAccess::kConnect), "OpenSCManager", service)) return false;
  int error = platform::OpenService(service);
  *exists = error != ServiceError::kDoesNotExist;
  if (!*exists) return true;
  if (!Succeeded(error, "OpenService", service)) return false;
  return status == nullptr ||
         Succeeded(platform::QueryServiceStatus(service, status), "QueryServiceStatus", service);
}

bool DsStartService(const std::u16string& service) {
  constexpr int kMostLooks = 10;
  constexpr uint32_t kBetweenLooks = 500;
  if (!OpenForChange(service)) return false;
  const int error = platform::StartService(service);
  if (error == ServiceError::kAlreadyRunning) return true;
  if (!Succeeded(error, "StartService", service)) return false;
  platform::ServiceStatus status;
  for (int look = 1;; ++look) {
    if (!Succeeded(platform::QueryServiceStatus(service, &status), "QueryServiceStatus", service))
      return false;
    if (status.state != ServiceState::kStartPending || look == kMostLooks) break;
    platform::Sleep(kBetweenLooks);
  }
  return status.state == ServiceState::kRunning;
}

bool DsStopService(const std::u16string& service, DsReadyToUninstall ready_to_uninstall) {
  if (!OpenForChange(service) || (ready_to_uninstall && !ready_to_uninstall(service))) return false;
  return Succeeded(platform::StopService(service), "ControlService", service);
}

bool DsUnregisterService(const std::u16string& service) {
  return OpenForChange(service) && Succeeded(platform::DeleteService(service), "DeleteService", service);
}

bool DsGetServiceParameter(std::u16string_view service, std::u16string_view name, RegistryValue* value) {
  return Succeeded(platform::RegistryRead(DsComposeServiceParametersKey(service), name, value),
                   "RegQueryValueEx", name);
}

bool DsSetServiceParameter(std::u16string_view service, std::u16string_view name,
                           const RegistryValue& value) {
  return Succeeded(platform::RegistryWrite(DsComposeServiceParametersKey(service), name, value),
                   "RegSetValueEx", name);
}

bool DsSetServiceParameters(std::u16string_view service, const ServiceParameters& parameters) {
  return std::ranges::all_of(parameters, [&](const ServiceParameter& parameter) {
    return DsSetServiceParameter(service, parameter.name, parameter.value);
  });
}

}  // namespace tarn
