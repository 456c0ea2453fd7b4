#include "platform/system/registry.h"

#include <algorithm>
#include <atomic>
#include <fstream>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "platform/errors.h"
#include "platform/system/machine.h"
#include "platform/system/machine_lock.h"
#include "platform/system/proxy_environment.h"
#include "platform/system/state_file.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kServices = u"SYSTEM\\CurrentControlSet\\Services\\";
constexpr std::u16string_view kDriverKey = u"SYSTEM\\CurrentControlSet\\Services\\tarn24";
constexpr std::u16string_view kProductPrefix = u"Guid-tarn24-";
constexpr std::u16string_view kUserPrefix = u"HKEY_CURRENT_USER\\";

struct Registry {
  std::vector<RegistryKey> keys;
  bool has_every_product = false;
  std::optional<StateFile> file = {};  // none for a test's
  RegistryVersion version = {};
};

uint64_t NextNumber() {
  static std::atomic<uint64_t> last{0};
  return ++last;
}

// What the installer leaves behind, so that an application runs at once.
Registry FreshMachine() {
  constexpr uint32_t kStartAtBoot = 1;
  RegistryKey driver = {
      std::u16string(kDriverKey),
      {{u"Start", RegistryNumber(kStartAtBoot)},
       {u"ImagePath", RegistryText(u"system32\\drivers\\tarn24.sys", RegistryType::kExpandableText)}}};
  RegistryKey parameters = {std::u16string(kDriverKey) + u"\\Parameters",
                            {{u"StorLibBusGuid", RegistryText(kBusGuid)}}};
  RegistryKey services = {std::u16string(kDriverKey.substr(0, kDriverKey.rfind(u'\\'))), {}};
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
std::optional<Registry> test_registry;
std::map<std::string, Registry>& Machines() {  // by their state folders
  static auto& machines = *new std::map<std::string, Registry>;
  return machines;
}

const RegistryKey* FindKey(const std::vector<RegistryKey>& keys, std::u16string_view path) {
  for (const RegistryKey& key : keys)
    if (EqualsIgnoreCase(key.path, path)) return &key;
  return nullptr;
}
RegistryKey* FindKey(std::vector<RegistryKey>* keys, std::u16string_view path) {
  return const_cast<RegistryKey*>(FindKey(*keys, path));
}

void SetKeys(Registry* registry, std::vector<RegistryKey> keys) {
  registry->keys = std::move(keys);
  registry->version.version = NextNumber();
}

// Another process has installed something: its state is the machine's. What belongs to the user stays, and from a machine
// that was not saved yet so do the settings of programs.
int Reload(Registry* registry) {
  const bool was_saved = registry->file->Exists();
  std::vector<RegistryKey> keys;
  int error = registry->file->Read(&keys);
  if (error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) {
    keys = FreshMachine().keys;
    registry->has_every_product = true;
  } else if (error != 0) {
    return error;
  } else {
    registry->has_every_product = false;
  }
  for (RegistryKey& key : registry->keys) {
    const bool is_users = StartsWithIgnoreCase(key.path, kUserPrefix);
    const bool is_setting = !was_saved && !StartsWithIgnoreCase(key.path, u"SYSTEM");
    if ((is_users || is_setting) && FindKey(keys, key.path) == nullptr) keys.push_back(std::move(key));
  }
  SetKeys(registry, std::move(keys));
  return 0;
}

Registry& Current() {
  if (test_registry) return *test_registry;
  const std::string folder = Machine::Current().StateFolder();
  auto found = Machines().find(folder);
  if (found == Machines().end()) {
    found = Machines().emplace(folder, OwnMachine()).first;
    found->second.file.emplace(folder);
    found->second.version = {NextNumber(), NextNumber()};
  }
  Registry& registry = found->second;
  const int last_error = GetLastError();
  if (!registry.file->IsCurrent()) (void)Reload(&registry);
  SetLastError(last_error);
  return registry;
}

int Save(Registry* registry, const std::vector<RegistryKey>& keys) {
  std::vector<RegistryKey> machines_own;
  std::ranges::copy_if(keys, std::back_inserter(machines_own),
                       [](const RegistryKey& key) { return !StartsWithIgnoreCase(key.path, kUserPrefix); });
  return registry->file->Write(machines_own);
}

// A machine is saved from its first claim on, and then with each change.
enum class Saving { kWhenSaved, kFromHereOn };

template <typename Apply>
int Change(Apply apply, Saving saving = Saving::kWhenSaved) {
  std::optional<MachineLock> machine_lock;
  for (;;) {
    std::unique_lock lock(mutex);
    Registry& registry = Current();
    const bool saves = registry.file && (saving == Saving::kFromHereOn || registry.file->Exists());
    if (saves && !machine_lock) {
      lock.unlock();
      machine_lock.emplace();
      continue;
    }
    std::vector<RegistryKey> keys = registry.keys;
    if (int error = apply(&keys)) return FailWith(error);
    if (saves)
      if (int error = Save(&registry, keys)) return FailWith(error);
    SetKeys(&registry, std::move(keys));
    return 0;
  }
}

RegistryKey& CreateKey(std::vector<RegistryKey>* keys, std::u16string_view path) {
  if (RegistryKey* key = FindKey(keys, path)) return *key;
  size_t separator = path.rfind(u'\\');
  if (separator != path.npos) CreateKey(keys, path.substr(0, separator));
  return keys->emplace_back(RegistryKey{std::u16string(path)});
}

const NamedValue* FindValue(const RegistryKey* key, std::u16string_view name) {
  if (key == nullptr) return nullptr;
  for (const NamedValue& value : key->values)
    if (EqualsIgnoreCase(value.name, name)) return &value;
  return nullptr;
}
NamedValue* FindValue(RegistryKey* key, std::u16string_view name) {
  return const_cast<NamedValue*>(FindValue(const_cast<const RegistryKey*>(key), name));
}

bool IsClaim(std::u16string_view path, std::u16string_view name) {
  return StartsWithIgnoreCase(path, kServices) && StartsWithIgnoreCase(name, u"Guid-");
}

// The name of a key directly below another; empty for every other key.
std::u16string_view NameBelow(std::u16string_view parent, std::u16string_view path) {
  if (path.size() <= parent.size() + 1 || path[parent.size()] != u'\\') return {};
  if (!EqualsIgnoreCase(path.substr(0, parent.size()), parent)) return {};
  std::u16string_view name = path.substr(parent.size() + 1);
  return name.find(u'\\') == name.npos ? name : std::u16string_view();
}

int Result(int error) {
  if (error != 0) SetLastError(error);
  return error;
}

}  // namespace

std::u16string RegistryValue::Text() const {
  std::u16string text;
  for (size_t i = 0; i + 1 < data.size(); i += 2) {
    const auto unit = static_cast<char16_t>(data[i] | data[i + 1] << 8);
    if (unit == 0) break;
    text += unit;
  }
  return text;
}

std::vector<std::u16string> RegistryValue::Texts() const {
  std::vector<std::u16string> texts;
  RegistryValue rest = *this;
  for (std::u16string text = rest.Text(); !text.empty(); text = rest.Text()) {
    rest.data.erase(rest.data.begin(), rest.data.begin() + std::min(rest.data.size(), 2 * (text.size() + 1)));
    texts.push_back(std::move(text));
  }
  return texts;
}

uint32_t RegistryValue::Number() const {
  uint32_t number = 0;
  if (type == RegistryType::kNumber && data.size() == sizeof number)
    for (size_t i = 0; i < sizeof number; ++i) number |= uint32_t{data[i]} << 8 * i;
  return number;
}

RegistryValue RegistryNumber(uint32_t number) {
  RegistryValue value = {RegistryType::kNumber, {}};
  for (int shift = 0; shift < 32; shift += 8) value.data.push_back(static_cast<uint8_t>(number >> shift));
  return value;
}

RegistryValue RegistryText(std::u16string_view text, RegistryType type) {
  RegistryValue value = {type, {}};
  for (char16_t unit : text)
    value.data.insert(value.data.end(), {static_cast<uint8_t>(unit), static_cast<uint8_t>(unit >> 8)});
  value.data.insert(value.data.end(), {0, 0});
  return value;
}

int RegistryRead(std::u16string_view path, std::u16string_view name, RegistryValue* value) {
  std::lock_guard lock(mutex);
  const Registry& registry = Current();
  if (const NamedValue* found = FindValue(FindKey(registry.keys, path), name)) {
    *value = found->value;
    return 0;
  }
  bool asks_for_product = EqualsIgnoreCase(path, kDriverKey) &&
                          EqualsIgnoreCase(name.substr(0, kProductPrefix.size()), kProductPrefix);
  if (!registry.has_every_product || !asks_for_product) return Result(SystemError::kFileNotFound);
  *value = RegistryNumber(1);
  return 0;
}

int RegistryWrite(std::u16string_view path, std::u16string_view name, const RegistryValue& value) {
  return RegistryWriteAll(path, {{std::u16string(name), value}});
}

int RegistryWriteAll(std::u16string_view path, const std::vector<NamedValue>& values) {
  auto write = [&](std::vector<RegistryKey>* keys) {
    RegistryKey& key = CreateKey(keys, path);
    for (const NamedValue& value : values) {
      if (NamedValue* found = FindValue(&key, value.name))
        found->value = value.value;
      else
        key.values.push_back(value);
    }
    return 0;
  };
  const bool is_claim =
      std::ranges::any_of(values, [&](const NamedValue& value) { return IsClaim(path, value.name); });
  return Change(write, is_claim ? Saving::kFromHereOn : Saving::kWhenSaved);
}

int RegistryDeleteValue(std::u16string_view path, std::u16string_view name) {
  return Change([&](std::vector<RegistryKey>* keys) -> int {
    RegistryKey* key = FindKey(keys, path);
    NamedValue* value = FindValue(key, name);
    if (value == nullptr) return SystemError::kFileNotFound;
    key->values.erase(key->values.begin() + (value - key->values.data()));
    return 0;
  });
}

int RegistryCreateKey(std::u16string_view path) {
  return RegistryWriteAll(path, {});
}

int RegistryDeleteKey(std::u16string_view path) {
  return Change([&](std::vector<RegistryKey>* keys) -> int {
    RegistryKey* key = FindKey(keys, path);
    if (key == nullptr) return SystemError::kFileNotFound;
    for (const RegistryKey& other : *keys)
      if (!NameBelow(path, other.path).empty()) return SystemError::kAccessDenied;
    keys->erase(keys->begin() + (key - keys->data()));
    return 0;
  });
}

int RegistryDeleteTree(std::u16string_view path) {
  return Change([&](std::vector<RegistryKey>* keys) -> int {
    const std::u16string below = std::u16string(path) + u"\\";
    const size_t deleted = std::erase_if(*keys, [&](const RegistryKey& key) {
      return EqualsIgnoreCase(key.path, path) || StartsWithIgnoreCase(key.path, below);
    });
    return deleted ? 0 : SystemError::kFileNotFound;
  });
}

int RegistryEnumValue(std::u16string_view path, int index, std::u16string* name, RegistryValue* value) {
  std::lock_guard lock(mutex);
  const RegistryKey* key = FindKey(Current().keys, path);
  if (key == nullptr) return Result(SystemError::kFileNotFound);
  if (index < 0 || index >= static_cast<int>(key->values.size())) return Result(SystemError::kNoMoreItems);
  *name = key->values[index].name;
  *value = key->values[index].value;
  return 0;
}

int RegistryEnumKey(std::u16string_view path, int index, std::u16string* name) {
  std::lock_guard lock(mutex);
  const Registry& registry = Current();
  if (FindKey(registry.keys, path) == nullptr) return Result(SystemError::kFileNotFound);
  for (const RegistryKey& key : registry.keys) {
    std::u16string_view below = NameBelow(path, key.path);
    if (below.empty() || index-- > 0) continue;
    *name = below;
    return 0;
  }
  return Result(SystemError::kNoMoreItems);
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

TestRegistry::TestRegistry(Machine kind) {
  std::lock_guard lock(mutex);
  test_registry = kind == Machine::kFresh ? FreshMachine() : Registry();
  test_registry->version = {NextNumber(), NextNumber()};
}

TestRegistry::~TestRegistry() {
  std::lock_guard lock(mutex);
  test_registry.reset();
  Machines().clear();
}

}  // namespace tarn::platform
