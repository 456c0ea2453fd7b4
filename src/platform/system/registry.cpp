#include "platform/system/registry.h"

#include <memory>
#include <mutex>

#include "platform/errors.h"
#include "platform/system/proxy_environment.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kDriverKey = u"SYSTEM\\CurrentControlSet\\Services\\tarn24";
constexpr std::u16string_view kProductPrefix = u"Guid-tarn24-";

struct Value {
  std::u16string name;
  RegistryValue value;
};

struct Key {
  std::u16string path;
  std::vector<Value> values;  // in the order in which they came, as enumerations show them
};

struct Registry {
  std::vector<Key> keys;
  bool has_every_product = false;
};

// What the installer leaves behind, so that an application runs at once.
Registry FreshMachine() {
  constexpr uint32_t kStartAtBoot = 1;
  Key driver = {
      std::u16string(kDriverKey),
      {{u"Start", RegistryNumber(kStartAtBoot)},
       {u"ImagePath", RegistryText(u"system32\\drivers\\tarn24.sys", RegistryType::kExpandableText)}}};
  Key parameters = {std::u16string(kDriverKey) + u"\\Parameters",
                    {{u"StorLibBusGuid", RegistryText(u"{5D1B7A5E-3C0F-4E62-9A83-7F2E61C4B0D9}")}}};
  Key services = {std::u16string(kDriverKey.substr(0, kDriverKey.rfind(u'\\'))), {}};
  return {{std::move(services), std::move(driver), std::move(parameters)}, true};
}

// A fresh machine whose user has the proxy that the environment names.
Registry OwnMachine() {
  Registry registry = FreshMachine();
  ProxyEnvironment proxy = ReadProxyEnvironment();
  auto text = [](const std::string& value) {
    return RegistryText(std::u16string(value.begin(), value.end()));
  };
  Key settings = {u"HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings", {}};
  if (!proxy.servers.empty())
    settings.values = {{u"ProxyEnable", RegistryNumber(1)}, {u"ProxyServer", text(proxy.servers)}};
  if (!proxy.exceptions.empty()) settings.values.push_back({u"ProxyOverride", text(proxy.exceptions)});
  registry.keys.push_back(std::move(settings));
  return registry;
}

std::mutex mutex;  // guards machine
std::unique_ptr<Registry> machine;

Registry& Machine() {
  if (machine == nullptr) machine = std::make_unique<Registry>(OwnMachine());
  return *machine;
}

Key* FindKey(std::u16string_view path) {
  for (Key& key : Machine().keys)
    if (EqualsIgnoreCase(key.path, path)) return &key;
  return nullptr;
}

Key& CreateKey(std::u16string_view path) {
  if (Key* key = FindKey(path)) return *key;
  size_t separator = path.rfind(u'\\');
  if (separator != path.npos) CreateKey(path.substr(0, separator));
  return Machine().keys.emplace_back(Key{std::u16string(path), {}});
}

Value* FindValue(Key* key, std::u16string_view name) {
  if (key == nullptr) return nullptr;
  for (Value& value : key->values)
    if (EqualsIgnoreCase(value.name, name)) return &value;
  return nullptr;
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
  if (Value* found = FindValue(FindKey(path), name)) {
    *value = found->value;
    return 0;
  }
  bool asks_for_product = EqualsIgnoreCase(path, kDriverKey) &&
                          EqualsIgnoreCase(name.substr(0, kProductPrefix.size()), kProductPrefix);
  if (!Machine().has_every_product || !asks_for_product) return Result(SystemError::kFileNotFound);
  *value = RegistryNumber(1);
  return 0;
}

int RegistryWrite(std::u16string_view path, std::u16string_view name, const RegistryValue& value) {
  std::lock_guard lock(mutex);
  Key& key = CreateKey(path);
  if (Value* found = FindValue(&key, name))
    found->value = value;
  else
    key.values.push_back({std::u16string(name), value});
  return 0;
}

int RegistryDeleteValue(std::u16string_view path, std::u16string_view name) {
  std::lock_guard lock(mutex);
  Key* key = FindKey(path);
  Value* value = FindValue(key, name);
  if (value == nullptr) return Result(SystemError::kFileNotFound);
  key->values.erase(key->values.begin() + (value - key->values.data()));
  return 0;
}

int RegistryCreateKey(std::u16string_view path) {
  std::lock_guard lock(mutex);
  CreateKey(path);
  return 0;
}

int RegistryDeleteKey(std::u16string_view path) {
  std::lock_guard lock(mutex);
  Key* key = FindKey(path);
  if (key == nullptr) return Result(SystemError::kFileNotFound);
  for (const Key& other : Machine().keys)
    if (!NameBelow(path, other.path).empty()) return Result(SystemError::kAccessDenied);
  Machine().keys.erase(Machine().keys.begin() + (key - Machine().keys.data()));
  return 0;
}

int RegistryEnumValue(std::u16string_view path, int index, std::u16string* name, RegistryValue* value) {
  std::lock_guard lock(mutex);
  Key* key = FindKey(path);
  if (key == nullptr) return Result(SystemError::kFileNotFound);
  if (index < 0 || index >= static_cast<int>(key->values.size())) return Result(SystemError::kNoMoreItems);
  *name = key->values[index].name;
  *value = key->values[index].value;
  return 0;
}

int RegistryEnumKey(std::u16string_view path, int index, std::u16string* name) {
  std::lock_guard lock(mutex);
  if (FindKey(path) == nullptr) return Result(SystemError::kFileNotFound);
  for (const Key& key : Machine().keys) {
    std::u16string_view below = NameBelow(path, key.path);
    if (below.empty() || index-- > 0) continue;
    *name = below;
    return 0;
  }
  return Result(SystemError::kNoMoreItems);
}

TestRegistry::TestRegistry(Machine kind) {
  std::lock_guard lock(mutex);
  machine = std::make_unique<Registry>(kind == Machine::kFresh ? FreshMachine() : Registry());
}

TestRegistry::~TestRegistry() {
  std::lock_guard lock(mutex);
  machine.reset();
}

}  // namespace tarn::platform
