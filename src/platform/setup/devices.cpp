#include "platform/setup/devices.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/files/copy.h"
#include "platform/files/machine.h"
#include "platform/files/names.h"
#include "platform/files/search.h"
#include "platform/setup/inf.h"
#include "platform/setup/services.h"
#include "platform/system/machine_lock.h"
#include "platform/system/pending_renames.h"
#include "platform/system/registry.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kTable = u"SYSTEM\\CurrentControlSet\\Enum\\";
constexpr const char16_t *kRoot = u"ROOT", *kClass = u"ClassGUID", *kHardwareIds = u"HardwareID",
                         *kService = u"Service", *kRemoved = u"RemovedAtRestart";

std::u16string KeyOf(std::u16string_view instance_id) {
  return std::u16string(kTable) + std::u16string(instance_id);
}

RegistryValue Read(std::u16string_view key, const char16_t* name) {
  RegistryValue value;
  (void)!RegistryRead(key, name, &value);
  return value;
}

bool IsRemoved(std::u16string_view instance_id) {
  RegistryValue value;
  return RegistryRead(KeyOf(instance_id), kRemoved, &value) == 0;
}

bool HasHardwareId(const DeviceInfo& device, std::u16string_view hardware_id) {
  return std::ranges::any_of(device.hardware_ids,
                             [&](const auto& each) { return EqualsIgnoreCase(each, hardware_id); });
}

std::u16string InfFolder() {
  return Machine::Current().WindowsDirectory() + u"\\INF\\";
}

// What an INF says about its driver, as far as an installation needs it.
struct InfDriver {
  std::u16string hardware_id;
  std::u16string date_and_version;
  std::u16string binary;  // where it lies, seen from the INF's folder
  std::u16string service;
  ServiceConfig config;
};

int ReadDriver(const std::u16string& path, InfDriver* driver) {
  InfFile inf;
  InfLine line;
  if (int error = inf.Open(path)) return error;
  if (inf.FindFirstLine(u"Version", u"DriverVer", &line) == 0) driver->date_and_version = line.Text(2);
  if (int error = inf.FindFirstLine(u"Manufacturer", u"", &line)) return error;
  if (int error = inf.FindFirstLine(inf.GetActualSection(line.Text(1)), u"", &line)) return error;
  driver->hardware_id = line.Text(2);
  const std::u16string services = inf.GetActualSection(line.Text(1)) + u".Services";
  if (int error = inf.FindFirstLine(services, u"", &line)) return error;
  driver->service = line.Text(1);
  const std::u16string section = line.Text(3);
  ServiceConfig& config = driver->config;
  const struct {
    const char16_t* key;
    uint32_t* number;
  } numbers[] = {{u"ServiceType", &config.type},
                 {u"StartType", &config.start_type},
                 {u"ErrorControl", &config.error_control}};
  for (const auto& row : numbers) {
    if (int error = inf.FindFirstLine(section, row.key, &line)) return error;
    if (int error = GetIntField(line, 1, row.number)) return error;
  }
  if (int error = inf.FindFirstLine(section, u"ServiceBinary", &line)) return error;
  config.binary_path = line.Text(1);
  config.display_name = driver->service;
  driver->binary = inf.GetSourceName(config.binary_path.substr(config.binary_path.rfind(u'\\') + 1));
  return 0;
}

// The system's copy of an INF for this hardware id; else the first name that is free.
std::u16string OemName(std::u16string_view hardware_id, bool* exists) {
  *exists = false;
  for (int i = 0;; ++i) {
    const std::string number = std::to_string(i);
    std::u16string name = InfFolder() + u"oem" + std::u16string(number.begin(), number.end()) + u".inf";
    unsigned attributes;
    if (GetFileAttributes(name.c_str(), &attributes) != 0) return name;
    InfDriver driver;
    if (ReadDriver(name, &driver) != 0 || !EqualsIgnoreCase(driver.hardware_id, hardware_id)) continue;
    *exists = true;
    return name;
  }
}

// Beside the target first, so that a failure leaves what was there. A binary that is loaded waits for the restart.
int ReplaceFile(const std::u16string& from, const std::u16string& to, bool* needs_restart) {
  const std::u16string next = to + u".new";
  (void)!DeleteFile(next.c_str());
  if (int error = CopyFile(from.c_str(), next.c_str())) return error;
  if (MoveFile(next.c_str(), to.c_str(), MoveOption::kReplaceExisting) == 0) return 0;
  *needs_restart = true;
  return MoveFileEx(next.c_str(), to.c_str(), MoveOption::kReplaceExisting | MoveOption::kDelayUntilRestart);
}

int StartDriver(const InfDriver& driver, bool* needs_restart) {
  const int error = OpenService(driver.service) == 0 ? 0 : CreateService(driver.service, driver.config);
  if (error != 0 || *needs_restart) return error;
  const int started = StartService(driver.service);
  return started == ServiceError::kAlreadyRunning ? 0 : started;
}

int InstallDriver(const std::u16string& inf, std::u16string_view hardware_id, bool force,
                  bool* needs_restart) {
  InfDriver driver, installed;
  if (int error = ReadDriver(inf, &driver)) return error;
  std::vector<DeviceInfo> devices = ListDevices(nullptr);
  std::erase_if(devices, [&](const DeviceInfo& device) { return !HasHardwareId(device, hardware_id); });
  if (devices.empty()) return FailWith(DeviceError::kNoSuchDevice);
  RegistryValue flag;
  if (RegistryRead(std::u16string(kServicesKey) + u"\\" + driver.service, u"DeleteFlag", &flag) == 0)
    return FailWith(ServiceError::kMarkedForDelete);

  bool has_copy = false;
  const std::u16string copy = OemName(hardware_id, &has_copy);
  const bool is_known = has_copy && ReadDriver(copy, &installed) == 0;
  const bool all_have_it = std::ranges::all_of(
      devices, [&](const DeviceInfo& device) { return EqualsIgnoreCase(device.service, driver.service); });
  const bool is_as_good = is_known && installed.date_and_version == driver.date_and_version;
  if (!force && all_have_it && is_as_good && OpenService(driver.service) == 0)
    return FailWith(SystemError::kNoMoreItems);

  const std::u16string folder = inf.substr(0, inf.find_last_of(u"\\/") + 1);
  if (force || !is_as_good) {
    const bool did_run = StopService(driver.service) == 0;
    const int error =
        ReplaceFile(folder + driver.binary, ImageFile(driver.config.binary_path), needs_restart);
    if (error != 0 && did_run) (void)!StartService(driver.service);
    if (error != 0) return FailWith(error);
  }
  bool ignored = false;
  if (int error = ReplaceFile(inf, copy, &ignored)) return error;
  if (int error = StartDriver(driver, needs_restart)) return error;
  for (const DeviceInfo& device : devices) {
    if (IsRemoved(device.instance_id)) (void)!RegistryDeleteValue(KeyOf(device.instance_id), kRemoved);
    if (int error = RegistryWrite(KeyOf(device.instance_id), kService, RegistryText(driver.service)))
      return error;
  }
  return 0;
}

}  // namespace

std::vector<DeviceInfo> ListDevices(const Guid* device_class) {
  const int last_error = GetLastError();
  std::vector<DeviceInfo> devices;
  std::u16string group, number;
  for (int i = 0; RegistryEnumKey(KeyOf(kRoot), i, &group) == 0; ++i) {
    const std::u16string parent = std::u16string(kRoot) + u"\\" + group;
    for (int j = 0; RegistryEnumKey(KeyOf(parent), j, &number) == 0; ++j) {
      DeviceInfo device = {.instance_id = parent + u"\\" + number, .hardware_ids = {}, .service = {}};
      const std::u16string key = KeyOf(device.instance_id);
      (void)CLSIDFromString(Read(key, kClass).Text(), &device.device_class);
      device.hardware_ids = Read(key, kHardwareIds).Texts();
      device.service = Read(key, kService).Text();
      if (device_class == nullptr || device.device_class == *device_class)
        devices.push_back(std::move(device));
    }
  }
  SetLastError(last_error);
  return devices;
}

int RegisterDevice(const Guid& device_class, std::u16string_view class_name, std::u16string_view hardware_id,
                   std::u16string* instance_id) {
  constexpr int kMostDevices = 10000;
  MachineLock lock;
  for (int i = 0; i < kMostDevices; ++i) {
    const std::string number = std::to_string(kMostDevices + i).substr(1);
    const std::u16string id = std::u16string(kRoot) + u"\\" + std::u16string(class_name) + u"\\" +
                              std::u16string(number.begin(), number.end());
    RegistryValue value;
    if (RegistryRead(KeyOf(id), kClass, &value) == 0) continue;
    std::u16string ids(hardware_id);
    ids += u'\0';
    *instance_id = id;
    return RegistryWriteAll(KeyOf(id), {{kClass, RegistryText(StringFromGUID2(device_class))},
                                        {kHardwareIds, RegistryText(ids, RegistryType::kTexts)}});
  }
  return FailWith(SystemError::kNoSystemResources);
}

int RemoveDevice(std::u16string_view instance_id, bool* needs_restart) {
  MachineLock lock;
  const std::u16string key = KeyOf(instance_id), service = Read(key, kService).Text();
  RegistryValue value;
  if (RegistryRead(key, kClass, &value) != 0) return FailWith(DeviceError::kNoSuchDevice);
  if (!service.empty() && !CanServiceStop(service)) {
    *needs_restart = true;
    return RegistryWrite(key, kRemoved, RegistryNumber(1));
  }
  return RegistryDeleteTree(key);
}

void DropRemovedDevices() {
  for (const DeviceInfo& device : ListDevices(nullptr))
    if (IsRemoved(device.instance_id)) (void)!RegistryDeleteTree(KeyOf(device.instance_id));
}

int GetNodeStatus(std::u16string_view instance_id, uint32_t* status) {
  const std::u16string service = Read(KeyOf(instance_id), kService).Text();
  ServiceStatus state;
  const bool runs = !service.empty() && QueryServiceStatus(service, &state) == 0 &&
                    state.state == ServiceState::kRunning && !IsRemoved(instance_id);
  *status = runs ? uint32_t{NodeStatus::kStarted} : 0;
  return 0;
}

std::u16string InterfacePath(const DeviceInfo& device, std::u16string_view interface_class) {
  uint32_t status = 0;
  if (!EqualsIgnoreCase(interface_class, kBusInterface) || GetNodeStatus(device.instance_id, &status) != 0 ||
      !(status & NodeStatus::kStarted))
    return {};
  std::u16string id = device.instance_id;
  std::ranges::replace(id, u'\\', u'#');
  return u"\\\\?\\" + id + u"#" + std::u16string(interface_class);
}

int SetupDiGetINFClass(const std::u16string& path, Guid* device_class, std::u16string* class_name) {
  InfFile inf;
  InfLine line;
  if (int error = inf.Open(path)) return error;
  if (int error = inf.FindFirstLine(u"Version", u"ClassGuid", &line)) return error;
  if (!CLSIDFromString(line.Text(1), device_class)) return FailWith(SystemError::kInvalidData);
  if (int error = inf.FindFirstLine(u"Version", u"Class", &line)) return error;
  *class_name = line.Text(1);
  return 0;
}

int32_t UpdateDriverForPlugAndPlayDevicesW(uint64_t, const char16_t* hardware_id, const char16_t* inf,
                                           uint32_t flags, int32_t* needs_restart) {
  constexpr uint32_t kForce = 1;
  MachineLock lock;
  bool restart = false;
  const int error = InstallDriver(inf, hardware_id, flags & kForce, &restart);
  if (needs_restart != nullptr) *needs_restart = restart;
  return error == 0;
}

int32_t SetupUninstallOEMInfW(const char16_t* file_name, uint32_t, void*) {
  return DeleteFile((InfFolder() + file_name).c_str()) == 0;
}

std::span<const EntryPoint> NewdevEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<UpdateDriverForPlugAndPlayDevicesW>("UpdateDriverForPlugAndPlayDevicesW"),
  };
  return kEntryPoints;
}

std::span<const EntryPoint> SetupapiEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<SetupUninstallOEMInfW>("SetupUninstallOEMInfW"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
