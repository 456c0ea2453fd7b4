#include "platform/system/state_file.h"

#include <charconv>
#include <filesystem>
#include <string_view>

#include "platform/errors.h"
#include "platform/files/names.h"

namespace tarn::platform {

namespace {

constexpr std::string_view kFirstLine = "TarnConnect registry 1";
constexpr std::string_view kKey = "key ", kValue = "value ";
constexpr char kEscape = '%';
constexpr int kHex = 16;

void AppendHex(uint32_t number, int digits, std::string* text) {
  while (digits-- > 0) *text += "0123456789ABCDEF"[number >> 4 * digits & 0xF];
}

bool TakeHex(std::string_view* text, size_t digits, uint32_t* number) {
  if (text->size() < digits) return false;
  const char* end = text->data() + digits;
  if (std::from_chars(text->data(), end, *number, kHex).ptr != end) return false;
  text->remove_prefix(digits);
  return true;
}

// A name may hold anything, also the end of a line.
void AppendName(std::u16string_view name, std::string* text) {
  for (char16_t unit : name) {
    const bool is_plain = unit >= u' ' && unit < 0x7F && unit != kEscape;
    if (is_plain) {
      *text += static_cast<char>(unit);
    } else {
      *text += kEscape;
      AppendHex(unit, 4, text);
    }
  }
  *text += '\n';
}

bool ReadName(std::string_view text, std::u16string* name) {
  name->clear();
  while (!text.empty()) {
    uint32_t unit = static_cast<unsigned char>(text[0]);
    text.remove_prefix(1);
    if (unit == kEscape && !TakeHex(&text, 4, &unit)) return false;
    *name += static_cast<char16_t>(unit);
  }
  return true;
}

// "value 4 01000000 Start": type, bytes, name.
bool ReadValue(std::string_view line, NamedValue* value) {
  uint32_t type, byte;
  if (!TakeHex(&line, 1, &type) || !line.starts_with(' ')) return false;
  line.remove_prefix(1);
  value->value.type = static_cast<RegistryType>(type);
  while (!line.starts_with(' ')) {
    if (!TakeHex(&line, 2, &byte)) return false;
    value->value.data.push_back(static_cast<uint8_t>(byte));
  }
  return ReadName(line.substr(1), &value->name);
}

std::string TextOf(const std::vector<RegistryKey>& keys) {
  std::string text = std::string(kFirstLine) + "\n";
  for (const RegistryKey& key : keys) {
    text += kKey;
    AppendName(key.path, &text);
    for (const NamedValue& value : key.values) {
      text += kValue;
      AppendHex(static_cast<uint32_t>(value.value.type), 1, &text);
      text += ' ';
      for (uint8_t byte : value.value.data) AppendHex(byte, 2, &text);
      text += ' ';
      AppendName(value.name, &text);
    }
  }
  return text;
}

std::vector<RegistryKey> KeysIn(std::string_view text) {
  std::vector<RegistryKey> keys;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    RegistryKey key;
    NamedValue value;
    if (line.starts_with(kKey) && ReadName(line.substr(kKey.size()), &key.path))
      keys.push_back(std::move(key));
    else if (!keys.empty() && line.starts_with(kValue) && ReadValue(line.substr(kValue.size()), &value))
      keys.back().values.push_back(std::move(value));
  }
  return keys;
}

}  // namespace

StateFile::StateFile(const std::string& folder)
    : name_(std::filesystem::path(folder + "/registry").u16string()) {}

bool StateFile::IsCurrent() const {
  if (version_.IsOpen()) return HasName(version_, name_.c_str());
  const int last_error = GetLastError();
  unsigned attributes;
  const bool exists = GetFileAttributes(name_.c_str(), &attributes) == 0;
  SetLastError(last_error);
  return !exists;
}

int StateFile::Read(std::vector<RegistryKey>* keys) {
  if (int error = CreateFile(name_.c_str(), {}, &version_)) return error;
  uint64_t size = 0;
  if (int error = GetFileSize(version_, &size)) return error;
  std::string text(size, '\0');
  size_t read = 0;
  if (int error = ReadFile(version_, uint64_t{0}, text.data(), text.size(), &read)) return error;
  *keys = KeysIn(std::string_view(text).substr(0, read));
  return 0;
}

void StateFile::Remove() {
  version_ = File();
  (void)!DeleteFile(name_.c_str());
}

int StateFile::Write(const std::vector<RegistryKey>& keys) {
  const std::u16string next = name_ + u".new";
  const std::string text = TextOf(keys);
  File file;
  const FileOptions options = {.access = FileAccess::kReadWrite, .disposition = Disposition::kCreateAlways};
  if (int error = CreateFile(next.c_str(), options, &file)) return error;
  int error = WriteFile(file, text.data(), text.size());
  if (error == 0) error = FlushFileBuffers(file);
  if (error == 0) error = MoveFile(next.c_str(), name_.c_str(), MoveOption::kReplaceExisting);
  if (error == 0) error = FlushFolderOf(name_.c_str());
  if (error == 0) version_ = std::move(file);
  return error;
}

}  // namespace tarn::platform
