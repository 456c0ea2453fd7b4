/*
 * Keeps services as registry keys and remembers in memory which of their drivers run in this
 * process, with one table per machine. Lookups hold the mutex and go through CurrentTable, which
 * calls Update when the registry's version has changed; Update matches the table to the keys and
 * starts new services that start by themselves. Running means a flag here and, for a real binary,
 * a mark on its file. The count of storages decides whether the file system's and the bus's
 * drivers may stop. Where the machine's lock is needed as well, it is taken before the mutex.
 */
#include "platform/setup/services.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <vector>

#include "platform/errors.h"
#include "platform/files/file_version.h"
#include "platform/files/in_use.h"
#include "platform/files/machine.h"
#include "platform/files/names.h"
#include "platform/setup/devices.h"
#include "platform/setup/restart.h"
#include "platform/system/machine_lock.h"
#include "platform/system/registry.h"
#include "platform/system/tokens.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kFileSystemDriver = u"tarn24", kBusDriver = u"tarnpnpbus";
constexpr uint32_t kLastAutomaticStart = 2, kStartOnDemand = 3;
// Four parts of 16 bits, the highest first: 0x0018 is 24 and 0x234B is 9035.
constexpr uint64_t kUnknownVersion = 0x00180000'234B0000;  // of a binary that doesn't say: 24.0.9035.0

struct Driver {
  bool is_running = false;
  bool is_stubborn = false;
  std::u16string file_name;  // of its binary
  FileId image = {};         // in use while it runs
  uint64_t version = kUnknownVersion;
};

// Makes "Tarn24" and "TARN24" one entry of the map, as they are one service. Only ASCII letters
// are folded.
struct IgnoreCase {
  bool operator()(const std::u16string& a, const std::u16string& b) const {
    return std::ranges::lexicographical_compare(
        a, b, [](char16_t x, char16_t y) { return ToLowerAscii(x) < ToLowerAscii(y); });
  }
};

// What runs in this process, of one machine's services.
struct Table {
  std::map<std::u16string, Driver, IgnoreCase> drivers;
  uint64_t registry_version = 0;
  // Stays true while is_kept is, so that Update still knows where the drivers came from when the
  // last storage goes.
  bool is_pretended = false;  // as long as one of them is a new machine's
  bool is_kept = false;       // after an installation, only by the storages that stand on it
};

std::atomic<int> storages{0};
std::mutex mutex;  // guards Tables(); the machine's lock comes before it
// The map is never destroyed, so code that runs while the process exits can still use it.
std::map<uint64_t, Table>& Tables() {
  static auto& tables = *new std::map<uint64_t, Table>;
  return tables;
}

std::u16string KeyOf(std::u16string_view service) {
  return std::u16string(kServicesKey) + u"\\" + std::u16string(service);
}

// Values that are missing count as 0 and "".
RegistryValue ReadValue(std::u16string_view service, std::u16string_view name) {
  // A missing value is an ordinary case here, so the failed read must not show in the thread's
  // last error.
  const int last_error = GetLastError();
  RegistryValue value;
  (void)!RegistryRead(KeyOf(service), name, &value);
  SetLastError(last_error);
  return value;
}
uint32_t ReadNumber(std::u16string_view service, std::u16string_view name) {
  return ReadValue(service, name).Number();
}

// Needs the mutex. The file name is set even when the start fails, while is_running turns true
// only at the end. With a pretended driver no file is looked at: the image stays empty and the
// version as it was.
int Start(std::u16string_view service, Driver* driver) {
  const std::u16string path = ImageFile(ReadValue(service, u"ImagePath").Text());
  driver->file_name = path.substr(path.find_last_of(u"\\/") + 1);
  if (!HasPretendedDriver()) {
    if (int error = GetFileId(path.c_str(), &driver->image)) return error;
    if (GetFileVersion(path.c_str(), &driver->version) != 0) driver->version = kUnknownVersion;
    // A file that already has some use keeps that mark.
    if (UseOfFile(path.c_str()) == FileUse::kNone) MarkFile(path.c_str(), FileUse::kLoaded);
  }
  driver->is_running = true;
  return 0;
}

void Stop(Driver* driver) {
  ClearFileMark(driver->image);
  driver->is_running = false;
}

// Goes by the binary's file name and not by the service's, so a service of any name may run one of
// these drivers.
bool IsOurs(const Driver& driver) {
  return StartsWithIgnoreCase(driver.file_name, kFileSystemDriver) ||
         StartsWithIgnoreCase(driver.file_name, kBusDriver);
}

// Also for a device of its own.
bool StartsByItself(const std::u16string& service) {
  // Start values 0 to 2 are automatic, and 3 counts only if a listed device names this service. A
  // missing value reads as 0 and so starts too.
  const uint32_t start = ReadNumber(service, u"Start");
  return start <= kLastAutomaticStart ||
         (start == kStartOnDemand && std::ranges::any_of(ListDevices(nullptr), [&](const DeviceInfo& device) {
            return EqualsIgnoreCase(device.service, service);
          }));
}

// Services that came since the last look, by the computer's start or another process, run if they start by themselves.
// Those that went have stopped, unless storages of this process stand on them.
void Update(Table* table) {
  const bool is_new_machine = HasPretendedDriver();
  // Holds when the pretended driver has ended but storages still stand on it. Once they are gone
  // the next Update finds is_kept false and is_pretended still true, clears the table on the line
  // below, and takes every service for a new one.
  table->is_kept = table->is_pretended && !is_new_machine && storages > 0;
  if (table->is_pretended != is_new_machine && !table->is_kept && storages == 0) table->drivers.clear();
  table->is_pretended = is_new_machine || table->is_kept;
  std::vector<std::u16string> names;
  std::u16string name;
  // Keys without an ImagePath have no binary to run and are left out.
  for (int i = 0; RegistryEnumKey(kServicesKey, i, &name) == 0; ++i)
    if (!ReadValue(name, u"ImagePath").data.empty()) names.push_back(name);
  std::erase_if(table->drivers, [&](const auto& entry) {
    const auto& [service, driver] = entry;
    const bool is_there =
        std::ranges::any_of(names, [&](const auto& each) { return EqualsIgnoreCase(each, service); });
    // A driver with storages outlives its registry key, or the storages would lose what they stand
    // on.
    if (is_there || (driver.is_running && IsOurs(driver) && storages > 0)) return false;
    if (driver.is_running) ClearFileMark(driver.image);
    return true;
  });
  for (const std::u16string& service : names) {
    auto [entry, is_new] = table->drivers.try_emplace(service);
    // Only new entries are tried. If the start fails, say because the binary is missing, the
    // service stays listed as stopped, and later updates don't try it again.
    if (is_new && StartsByItself(service)) (void)!Start(service, &entry->second);
  }
}

bool CanStop(const Driver& driver) {
  return !driver.is_stubborn && (!IsOurs(driver) || storages == 0);
}

// Call with the mutex held. The version check spares most lookups a walk through the registry. The
// second condition is there because a change in the count of storages doesn't alter the registry's
// version.
Table& CurrentTable() {
  const int last_error = GetLastError();
  const RegistryVersion now = CurrentRegistryVersion();
  Table& table = Tables()[now.machine];
  if (table.registry_version != now.version || (table.is_kept && storages == 0)) {
    table.registry_version = now.version;
    Update(&table);
  }
  SetLastError(last_error);
  return table;
}

// The pointer is good only while the mutex is held, as a later Update may erase the entry. Null
// means that there is no such service.
Driver* FindDriver(std::u16string_view service) {
  auto& drivers = CurrentTable().drivers;
  auto found = drivers.find(std::u16string(service));
  return found == drivers.end() ? nullptr : &found->second;
}

bool IsMarkedForDelete(std::u16string_view service) {
  return ReadNumber(service, u"DeleteFlag") != 0;
}

bool IsAdministrator() {
  const int last_error = GetLastError();
  // A thread that acts for another user has a token of its own, which goes before the process's.
  // Without one this fails, which is no error here, so the last error is put back.
  std::shared_ptr<Token> token = OpenThreadToken();
  SetLastError(last_error);
  if (token == nullptr) token = OpenProcessToken();
  return token->IsIn(Administrators());
}

}  // namespace

int OpenSCManager(ScmAccess access) {
  // Comes before any lock: a restart takes the machine's lock and then the mutex, which can't be
  // locked twice by one thread.
  CatchUpWithRestart();
  return access == ScmAccess::kConnect || IsAdministrator() ? 0 : FailWith(SystemError::kAccessDenied);
}

int OpenService(std::u16string_view name) {
  std::lock_guard lock(mutex);
  return FindDriver(name) ? 0 : FailWith(ServiceError::kDoesNotExist);
}

// Fails with kMarkedForDelete instead of kExists when the old service of that name still waits to
// go. If writing the values fails, the table gets no entry.
int CreateService(std::u16string_view name, const ServiceConfig& config) {
  MachineLock machine;
  std::lock_guard lock(mutex);
  if (FindDriver(name))
    return FailWith(IsMarkedForDelete(name) ? ServiceError::kMarkedForDelete : ServiceError::kExists);
  std::vector<NamedValue> values = {
      {u"Type", RegistryNumber(config.type)},
      {u"Start", RegistryNumber(config.start_type)},
      {u"ErrorControl", RegistryNumber(config.error_control)},
      {u"ImagePath", RegistryText(config.binary_path, RegistryType::kExpandableText)},
      {u"DisplayName", RegistryText(config.display_name)},
  };
  if (!config.load_order_group.empty()) values.push_back({u"Group", RegistryText(config.load_order_group)});
  if (int error = RegistryWriteAll(KeyOf(name), values)) return error;
  // Entering the service now, as stopped, keeps Update from finding it new. Otherwise one created
  // with start type 2 would run at the next lookup, without StartService.
  Driver& driver = Tables()[CurrentRegistryVersion().machine].drivers[std::u16string(name)];
  driver = {};
  // The driver's own work at its first start.
  if (!StartsWithIgnoreCase(name, kFileSystemDriver)) return 0;
  return RegistryWrite(KeyOf(name) + u"\\Parameters", u"StorLibBusGuid", RegistryText(kBusGuid));
}

int QueryServiceStatus(std::u16string_view name, ServiceStatus* status) {
  std::lock_guard lock(mutex);
  const Driver* driver = FindDriver(name);
  if (driver == nullptr) return FailWith(ServiceError::kDoesNotExist);
  *status = {};
  status->type = ReadNumber(name, u"Type");
  status->state = driver->is_running ? ServiceState::kRunning : ServiceState::kStopped;
  status->accepted_controls = driver->is_running;
  return 0;
}

// A running service that is marked for deletion answers kAlreadyRunning, since that is checked
// first.
int StartService(std::u16string_view name) {
  std::lock_guard lock(mutex);
  Driver* driver = FindDriver(name);
  if (driver == nullptr) return FailWith(ServiceError::kDoesNotExist);
  if (driver->is_running) return FailWith(ServiceError::kAlreadyRunning);
  if (IsMarkedForDelete(name)) return FailWith(ServiceError::kMarkedForDelete);
  return Start(name, driver);
}

int StopService(std::u16string_view name) {
  MachineLock machine;
  std::lock_guard lock(mutex);
  Driver* driver = FindDriver(name);
  if (driver == nullptr) return FailWith(ServiceError::kDoesNotExist);
  if (!driver->is_running) return FailWith(ServiceError::kNotActive);
  if (!CanStop(*driver)) return FailWith(ServiceError::kCannotStop);
  Stop(driver);
  // Finishes what DeleteService put off while the driver ran. The table's entry is left to Update,
  // which drops it once the key is gone.
  return IsMarkedForDelete(name) ? RegistryDeleteTree(KeyOf(name)) : 0;
}

int DeleteService(std::u16string_view name) {
  MachineLock machine;
  std::lock_guard lock(mutex);
  const Driver* driver = FindDriver(name);
  if (driver == nullptr) return FailWith(ServiceError::kDoesNotExist);
  if (IsMarkedForDelete(name)) return FailWith(ServiceError::kMarkedForDelete);
  // The key has to stay while the driver runs, so only a flag is written. StopService deletes the
  // key later, or DropDeletedServices at a restart.
  if (driver->is_running) return RegistryWrite(KeyOf(name), u"DeleteFlag", RegistryNumber(1));
  return RegistryDeleteTree(KeyOf(name));
}

std::u16string ImageFile(std::u16string_view path) {
  constexpr std::u16string_view kSystemRoot = u"\\SystemRoot", kNative = u"\\??\\";
  const std::u16string windows = Machine::Current().WindowsDirectory();
  if (StartsWithIgnoreCase(path, kSystemRoot))
    return windows + std::u16string(path.substr(kSystemRoot.size()));
  if (path.starts_with(kNative)) path.remove_prefix(kNative.size());
  const bool has_drive = path.size() > 1 && path[1] == u':';
  return has_drive ? std::u16string(path) : windows + u"\\" + std::u16string(path);
}

bool IsDriverRunning(std::u16string_view service) {
  CatchUpWithRestart();
  std::lock_guard lock(mutex);
  const Driver* driver = FindDriver(service);
  return driver && driver->is_running && StartsWithIgnoreCase(driver->file_name, kFileSystemDriver);
}

// An unknown service gives kUnknownVersion. After a stop the version of the last start remains.
uint64_t DriverVersion(std::u16string_view service) {
  std::lock_guard lock(mutex);
  const Driver* driver = FindDriver(service);
  return driver ? driver->version : kUnknownVersion;
}

bool IsBusRunning() {
  CatchUpWithRestart();
  std::lock_guard lock(mutex);
  return std::ranges::any_of(CurrentTable().drivers, [](const auto& entry) {
    return entry.second.is_running && IsOurs(entry.second);
  });
}

// True also for a service that is unknown or not running, as nothing stands in the way then.
bool CanServiceStop(std::u16string_view service) {
  std::lock_guard lock(mutex);
  const Driver* driver = FindDriver(service);
  return driver == nullptr || !driver->is_running || CanStop(*driver);
}

// Needs no mutex, since the count is atomic. Each +1 must be matched by a -1, or the drivers can
// never stop.
void CountStorages(int change) {
  storages += change;
}

void PrepareInstallation() {
  const int last_error = GetLastError();
  Machine::Current().MakeStateFolder();
  const std::u16string windows = Machine::Current().WindowsDirectory();
  // Makes the parents first, since a folder can't be made in one that is missing. The search
  // starts at 3 to skip the "C:\" part: "D:\a\Windows" makes "D:\a" here, and the loop below makes
  // the rest. Folders that are already there fail harmlessly.
  for (size_t end = windows.find(u'\\', 3); end != windows.npos; end = windows.find(u'\\', end + 1))
    (void)!CreateDirectory(windows.substr(0, end).c_str());
  for (const char16_t* folder :
       {u"", u"\\System32", u"\\System32\\drivers", u"\\SysWOW64", u"\\INF", u"\\Temp"})
    (void)!CreateDirectory((windows + folder).c_str());
  ForgetPretendedDriver(storages > 0);
  SetLastError(last_error);
}

void StopAllDrivers() {
  std::lock_guard lock(mutex);
  // Forgetting the whole table makes each service new at the next lookup, which is how automatic
  // ones come to run again.
  Tables().erase(CurrentRegistryVersion().machine);
  ClearFileMarks();
}

StubbornService::StubbornService(std::u16string name) : name_(std::move(name)) {
  std::lock_guard lock(mutex);
  if (Driver* driver = FindDriver(name_)) driver->is_stubborn = true;
}

StubbornService::~StubbornService() {
  std::lock_guard lock(mutex);
  // Looked up by name again, because an update or a restart may have erased the entry since.
  if (Driver* driver = FindDriver(name_)) driver->is_stubborn = false;
}

}  // namespace tarn::platform
