#include "platform/system/registry.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/system/machine_registry.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr std::u16string_view kProductPrefix = u"Guid-tarn24-";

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
  return StartsWithIgnoreCase(path, kServicesKey) && StartsWithIgnoreCase(name, u"Guid-");
}

// The name of a key directly below another; empty for every other key.
std::u16string_view NameBelow(std::u16string_view parent, std::u16string_view path) {
  if (path.size() <= parent.size() + 1 || path[parent.size()] != u'\\') return {};
  if (!EqualsIgnoreCase(path.substr(0, parent.size()), parent)) return {};
  std::u16string_view name = path.substr(parent.size() + 1);
  return name.find(u'\\') == name.npos ? name : std::u16string_view();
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
  const int last_error = GetLastError();
  const int error = ReadKeys([&](const std::vector<RegistryKey>& keys) -> int {
    const NamedValue* found = FindValue(FindKey(keys, path), name);
    if (found != nullptr) *value = found->value;
    return found ? 0 : SystemError::kFileNotFound;
  });
  const bool asks_for_product =
      error != 0 && EqualsIgnoreCase(path, kDriverKey) && StartsWithIgnoreCase(name, kProductPrefix);
  if (!asks_for_product || !HasPretendedDriver()) return error;
  *value = RegistryNumber(1);
  SetLastError(last_error);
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
  return ChangeKeys(write, is_claim ? Saving::kFromHereOn : Saving::kWhenSaved);
}

int RegistryDeleteValue(std::u16string_view path, std::u16string_view name) {
  return ChangeKeys([&](std::vector<RegistryKey>* keys) -> int {
    RegistryKey* key = FindKey(keys, path);
    NamedValue* value = FindValue(key, name);
    if (value == nullptr) return SystemError::kFileNotFound;
    key->values.erase(key->values.begin() + (value - key->values.data()));
    return 0;
  });
}

int RegistryDeleteKey(std::u16string_view path) {
  return ChangeKeys([&](std::vector<RegistryKey>* keys) -> int {
    RegistryKey* key = FindKey(keys, path);
    if (key == nullptr) return SystemError::kFileNotFound;
    for (const RegistryKey& other : *keys)
      if (!NameBelow(path, other.path).empty()) return SystemError::kAccessDenied;
    keys->erase(keys->begin() + (key - keys->data()));
    return 0;
  });
}

int RegistryDeleteTree(std::u16string_view path) {
  return ChangeKeys([&](std::vector<RegistryKey>* keys) -> int {
    const std::u16string below = std::u16string(path) + u"\\";
    const size_t deleted = std::erase_if(*keys, [&](const RegistryKey& key) {
      return EqualsIgnoreCase(key.path, path) || StartsWithIgnoreCase(key.path, below);
    });
    return deleted ? 0 : SystemError::kFileNotFound;
  });
}

int RegistryEnumValue(std::u16string_view path, int index, std::u16string* name, RegistryValue* value) {
  return ReadKeys([&](const std::vector<RegistryKey>& keys) -> int {
    const RegistryKey* key = FindKey(keys, path);
    if (key == nullptr) return SystemError::kFileNotFound;
    if (index < 0 || index >= static_cast<int>(key->values.size())) return SystemError::kNoMoreItems;
    *name = key->values[index].name;
    *value = key->values[index].value;
    return 0;
  });
}

int RegistryEnumKey(std::u16string_view path, int index, std::u16string* name) {
  return ReadKeys([&](const std::vector<RegistryKey>& keys) -> int {
    if (FindKey(keys, path) == nullptr) return SystemError::kFileNotFound;
    for (const RegistryKey& key : keys) {
      const std::u16string_view below = NameBelow(path, key.path);
      if (below.empty() || index-- > 0) continue;
      *name = below;
      return 0;
    }
    return SystemError::kNoMoreItems;
  });
}

}  // namespace tarn::platform
