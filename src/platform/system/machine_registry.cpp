#include "platform/system/machine_registry.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/system/machine_lock.h"
#include "platform/system/proxy_environment.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kUserPrefix = u"HKEY_CURRENT_USER\\";

struct Registry {
  std::vector<RegistryKey> keys;
  bool has_every_product = false;
  std::optional<StateFile> file = {};  // none for a test's
  bool is_saved = false;               // something is installed
  bool is_first_installation = false;
  bool is_unfinished = false;  // another process makes its first installation
  RegistryVersion version = {};
};

uint64_t NextNumber() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

// Stands in the state file until the first installation has succeeded.
constexpr std::u16string_view kUnfinished = u"SYSTEM\\Unfinished";

// What the installer leaves behind, so that an application runs at once.
Registry FreshMachine() {
  constexpr uint32_t kStartAtBoot = 1;
  RegistryKey driver = {
      std::u16string(kDriverKey),
      {{u"Start", RegistryNumber(kStartAtBoot)},
       {u"ImagePath", RegistryText(u"system32\\drivers\\tarn24.sys", RegistryType::kExpandableText)}}};
  RegistryKey parameters = {std::u16string(kDriverKey) + u"\\Parameters",
                            {{u"StorLibBusGuid", RegistryText(kBusGuid)}}};
  RegistryKey services = {std::u16string(kServicesKey), {}};
  RegistryKey session = {std::u16string(kSessionManager), {{kBootId, RegistryText(CurrentBootId())}}};
  return {{std::move(services), std::move(driver), std::move(parameters), std::move(session)}, true};
}

// A fresh machine whose user has the proxy that the environment names.
Registry OwnMachine() {
  Registry registry = FreshMachine();
  ProxyEnvironment proxy = ReadProxyEnvironment();
  auto text = [](const std::string& value) {
    return RegistryText(std::u16string(value.begin(), value.end()));
  };
  RegistryKey settings = {
      u"HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings", {}};
  if (!proxy.servers.empty())
    settings.values = {{u"ProxyEnable", RegistryNumber(1)}, {u"ProxyServer", text(proxy.servers)}};
  if (!proxy.exceptions.empty()) settings.values.push_back({u"ProxyOverride", text(proxy.exceptions)});
  registry.keys.push_back(std::move(settings));
  return registry;
}

std::mutex mutex;  // guards what follows; the machine's lock comes before it
std::optional<Registry>& OfTest() {
  static auto& registry = *new std::optional<Registry>;  // threads may read until the process is gone
  return registry;
}
std::map<std::string, Registry>& Machines() {  // by their state folders
  static auto& machines = *new std::map<std::string, Registry>;
  return machines;
}

void SetKeys(Registry* registry, std::vector<RegistryKey> keys) {
  registry->keys = std::move(keys);
  registry->version.version = NextNumber();
}

// Another process has installed something: its state is the machine's. What belongs to the user stays, and from a machine
// that was not saved yet so do the settings of programs.
int Reload(Registry* registry) {
  const bool was_saved = registry->is_saved;
  std::vector<RegistryKey> keys;
  int error = registry->file->Read(&keys);
  const bool is_missing = error == SystemError::kFileNotFound || error == SystemError::kPathNotFound;
  if (error != 0 && !is_missing) return error;
  registry->is_unfinished = FindKey(keys, kUnfinished) != nullptr && IsMachineLockedElsewhere();
  const bool was_killed = FindKey(keys, kUnfinished) != nullptr && !registry->is_unfinished;
  registry->is_saved = !is_missing && !was_killed;
  registry->has_every_product = !registry->is_saved;
  if (!registry->is_saved) keys = FreshMachine().keys;
  std::erase_if(keys, [](const RegistryKey& key) { return key.path == kUnfinished; });
  for (RegistryKey& key : registry->keys) {
    const bool is_users = StartsWithIgnoreCase(key.path, kUserPrefix);
    const bool is_setting = !was_saved && !StartsWithIgnoreCase(key.path, u"SYSTEM");
    if ((is_users || is_setting) && FindKey(keys, key.path) == nullptr) keys.push_back(std::move(key));
  }
  SetKeys(registry, std::move(keys));
  return 0;
}

Registry& Current() {
  if (OfTest()) return *OfTest();
  const std::string folder = Machine::Current().StateFolder();
  auto found = Machines().find(folder);
  if (found == Machines().end()) {
    found = Machines().emplace(folder, OwnMachine()).first;
    found->second.file.emplace(folder);
    found->second.version = {NextNumber(), NextNumber()};
  }
  Registry& registry = found->second;
  const int last_error = GetLastError();
  const bool may_have_ended = registry.is_unfinished && !IsMachineLockedElsewhere();
  if (may_have_ended || !registry.file->IsCurrent()) (void)Reload(&registry);
  SetLastError(last_error);
  return registry;
}

int Save(Registry* registry, const std::vector<RegistryKey>& keys) {
  std::vector<RegistryKey> machines_own;
  std::ranges::copy_if(keys, std::back_inserter(machines_own),
                       [](const RegistryKey& key) { return !StartsWithIgnoreCase(key.path, kUserPrefix); });
  if (registry->is_first_installation) machines_own.push_back({std::u16string(kUnfinished)});
  if (int error = registry->file->Write(machines_own)) return error;
  registry->is_saved = true;
  return 0;
}

}  // namespace

const RegistryKey* FindKey(const std::vector<RegistryKey>& keys, std::u16string_view path) {
  for (const RegistryKey& key : keys)
    if (EqualsIgnoreCase(key.path, path)) return &key;
  return nullptr;
}

RegistryKey* FindKey(std::vector<RegistryKey>* keys, std::u16string_view path) {
  return const_cast<RegistryKey*>(FindKey(*keys, path));
}

int ReadKeys(const std::function<int(const std::vector<RegistryKey>& keys)>& read) {
  std::lock_guard lock(mutex);
  const int error = read(Current().keys);
  return error == 0 ? 0 : FailWith(error);
}

int ChangeKeys(const std::function<int(std::vector<RegistryKey>* keys)>& change, Saving saving) {
  std::optional<MachineLock> machine_lock;
  for (;;) {
    std::unique_lock lock(mutex);
    Registry& registry = Current();
    const bool saves = registry.file && (saving == Saving::kFromHereOn || registry.is_saved);
    if (saves && !machine_lock) {
      lock.unlock();
      machine_lock.emplace();
      continue;
    }
    std::vector<RegistryKey> keys = registry.keys;
    if (int error = change(&keys)) return FailWith(error);
    if (saves)
      if (int error = Save(&registry, keys)) return FailWith(error);
    SetKeys(&registry, std::move(keys));
    return 0;
  }
}

std::u16string CurrentBootId() {
  std::string id;
  std::ifstream("/proc/sys/kernel/random/boot_id") >> id;
  return {id.begin(), id.end()};
}

RegistryVersion CurrentRegistryVersion() {
  std::lock_guard lock(mutex);
  return Current().version;
}

bool HasPretendedDriver() {
  std::lock_guard lock(mutex);
  return Current().has_every_product;
}

void ForgetPretendedDriver(bool keep_service) {
  std::lock_guard lock(mutex);
  Registry& registry = Current();
  if (!std::exchange(registry.has_every_product, false)) return;
  std::vector<RegistryKey> keys = registry.keys;
  if (!keep_service)
    std::erase_if(keys, [](const RegistryKey& key) { return StartsWithIgnoreCase(key.path, kDriverKey); });
  SetKeys(&registry, std::move(keys));
}

FirstInstallation::FirstInstallation() {
  std::lock_guard lock(mutex);
  Registry& registry = Current();
  is_first_ = registry.file && !registry.is_saved;
  registry.is_first_installation = is_first_;
}

int FirstInstallation::Succeed() {
  std::lock_guard lock(mutex);
  Registry& registry = Current();
  if (!is_first_) return 0;
  registry.is_first_installation = false;
  if (registry.is_saved)  // else it had nothing to claim
    if (int error = Save(&registry, registry.keys)) return FailWith(error);
  is_first_ = false;
  return 0;
}

FirstInstallation::~FirstInstallation() {
  if (!is_first_) return;
  std::lock_guard lock(mutex);
  Registry& registry = Current();
  registry.is_first_installation = false;
  const int last_error = GetLastError();
  registry.file->Remove();
  (void)Reload(&registry);
  SetLastError(last_error);
}

TestRegistry::TestRegistry(Machine kind) {
  std::lock_guard lock(mutex);
  OfTest() = kind == Machine::kFresh ? FreshMachine() : Registry();
  OfTest()->version = {NextNumber(), NextNumber()};
}

TestRegistry::~TestRegistry() {
  std::lock_guard lock(mutex);
  OfTest().reset();
  Machines().clear();
}

}  // namespace tarn::platform
