#include "vault/base/text.h"

#include <algorithm>

#include "netlib/base/text/wildcard.h"
#include "platform/errors.h"
#include "platform/text/text.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr size_t kNone = std::u16string_view::npos;

// What begins a sequence of that many bytes, and the first character that needs more.
struct Utf8Length {
  uint32_t end;
  uint8_t lead;
};
constexpr Utf8Length kUtf8Lengths[] = {{0x80, 0x00},     {0x800, 0xC0},     {0x10000, 0xE0},
                                       {0x200000, 0xF0}, {0x4000000, 0xF8}, {0x80000000, 0xFC}};

uint32_t TakeCharacter(std::u16string_view text, size_t* index) {
  const char16_t unit = text[(*index)++];
  const bool is_pair = (unit & 0xFC00) == 0xD800 && *index < text.size() && (text[*index] & 0xFC00) == 0xDC00;
  if (!is_pair) return unit;
  return 0x10000 + ((unit & 0x3FFu) << 10) + (text[(*index)++] & 0x3FFu);
}

void AppendUtf8(uint32_t character, std::string* text) {
  int length = 1;
  while (character >= kUtf8Lengths[length - 1].end) ++length;
  for (int i = length - 1; i >= 0; --i) {
    const uint32_t bits = character >> (6 * i);
    text->push_back(
        static_cast<char>(i == length - 1 ? kUtf8Lengths[length - 1].lead | bits : 0x80 | (bits & 0x3F)));
  }
}

uint32_t TakeCharacter(std::string_view text, size_t* index) {
  const uint8_t lead = static_cast<uint8_t>(text[(*index)++]);
  if (lead < 0xC0) return lead;
  int more = 1;
  while (more < 5 && lead >= kUtf8Lengths[more + 1].lead) ++more;
  uint32_t character = lead & (0x3Fu >> more);
  for (; more > 0 && *index < text.size() && text[*index] != 0; --more)
    character = character << 6 | (static_cast<uint8_t>(text[(*index)++]) & 0x3Fu);
  return character;
}

void AppendWide(uint32_t character, std::u16string* text) {
  if (character < 0x10000) {
    text->push_back(static_cast<char16_t>(character));
    return;
  }
  character -= 0x10000;
  text->push_back(static_cast<char16_t>(0xD800 | (character >> 10 & 0x3FF)));
  text->push_back(static_cast<char16_t>(0xDC00 | (character & 0x3FF)));
}

template <typename To, typename From>
std::basic_string<To> Convert(std::basic_string_view<From> text,
                              void (*append)(uint32_t, std::basic_string<To>*), size_t most_units = kNone) {
  std::basic_string<To> converted;
  for (size_t index = 0; index < text.size();) {
    const size_t whole = converted.size();
    append(TakeCharacter(text, &index), &converted);
    if (converted.size() <= most_units) continue;
    converted.resize(whole);
    break;
  }
  return converted;
}

template <typename To, typename From>
int ConvertInto(std::basic_string_view<From> text, void (*append)(uint32_t, std::basic_string<To>*),
                To* buffer, size_t* size) {
  const size_t needed = (Convert(text, append).size() + 1) * sizeof(To);
  if (buffer == nullptr) {
    *size = needed;
    return 0;
  }
  if (*size == 0) return VaultError::kInvalidParameter;
  const std::basic_string<To> fitting = Convert(text, append, *size / sizeof(To));
  std::copy(fitting.begin(), fitting.end(), buffer);
  if (*size >= needed) buffer[fitting.size()] = 0;
  return 0;
}

std::string_view UpToZero(std::string_view text) {
  return text.substr(0, text.find('\0'));
}

}  // namespace

bool VaultIsPathSeparator(char16_t separator, char16_t unit) {
  return unit == separator || unit == u'\\' || unit == u'/' || unit == 0;
}

void VaultScanForwardWhile(char16_t separator, std::u16string_view text, size_t* index) {
  while (*index < text.size() && VaultIsPathSeparator(separator, text[*index])) ++*index;
}

void VaultScanForwardUntil(char16_t separator, std::u16string_view text, size_t* index, bool colon_allowed) {
  while (*index < text.size() && !VaultIsPathSeparator(separator, text[*index]) &&
         (colon_allowed || text[*index] != u':'))
    ++*index;
}

void VaultScanBackWhile(char16_t separator, std::u16string_view text, size_t* index) {
  while (*index > 0 && VaultIsPathSeparator(separator, text[*index - 1])) --*index;
}

void VaultScanBackUntil(char16_t separator, std::u16string_view text, size_t* index) {
  while (*index > 0 && !VaultIsPathSeparator(separator, text[*index - 1])) --*index;
}

PathComponent VaultPathNextComponent(char16_t separator, std::u16string_view path, size_t* index) {
  PathComponent component;
  component.is_stream = *index < path.size() && path[*index] == u':';
  if (component.is_stream)
    ++*index;
  else
    VaultScanForwardWhile(separator, path, index);
  const size_t start = *index;
  VaultScanForwardUntil(separator, path, index);
  component.name = path.substr(start, *index - start);
  component.is_last = *index == path.size();
  return component;
}

size_t VaultLastSeparator(std::u16string_view text, char16_t separator) {
  if (text.empty()) return 0;
  size_t index = text.size();
  VaultScanBackWhile(separator, text, &index);
  VaultScanBackUntil(separator, text, &index);
  return index > 0 ? index - 1 : kNone;
}

bool VaultHasWildcards(std::u16string_view text, size_t* prefix_length) {
  const size_t first = text.find_first_of(u"?*");
  if (prefix_length != nullptr) *prefix_length = std::min(first, text.size());
  return first != kNone;
}

int VaultNormalizePath(char16_t separator, std::u16string* buffer, std::u16string_view path, int path_error) {
  for (size_t index = 0;;) {
    if (index >= path.size() || path[index] != u':') {
      VaultScanForwardWhile(separator, path, &index);
      if (index >= path.size()) return 0;
      if (path[index] == u':') return VaultError::kInvalidName;
    }
    const PathComponent component = VaultPathNextComponent(separator, path, &index);
    if (component.name.empty())
      return index < path.size() && path[index] == u':' ? int{VaultError::kInvalidName} : path_error;
    if (component.name == u".") continue;
    if (component.name == u"..") {
      if (buffer->empty()) return path_error;
      size_t end = buffer->size();
      VaultScanBackUntil(separator, *buffer, &end);
      VaultScanBackWhile(separator, *buffer, &end);
      buffer->resize(end);
      continue;
    }
    buffer->push_back(component.is_stream ? u':' : separator);
    buffer->append(component.name);
  }
}

int VaultJoinPath(char16_t separator, const PathParts& parts, int path_error, std::u16string* joined) {
  std::u16string whole;
  const bool is_absolute = !parts.path.empty() && VaultIsPathSeparator(separator, parts.path.front());
  if (!is_absolute)
    if (int error = VaultNormalizePath(separator, &whole, parts.base, VaultError::kPathNotFound))
      return error;
  if (int error = VaultNormalizePath(separator, &whole, parts.path, path_error)) return error;
  if (!parts.stream.empty()) {
    std::u16string stream(1, parts.stream_with_colon ? u':' : separator);
    stream += parts.stream;
    if (int error = VaultNormalizePath(separator, &whole, stream, VaultError::kPathNotFound)) return error;
  }
  *joined = std::move(whole);
  return 0;
}

std::u16string VaultUnifySeparators(std::u16string_view text, char16_t separator) {
  std::u16string unified(text);
  for (char16_t& unit : unified)
    if (unit != 0 && VaultIsPathSeparator(separator, unit)) unit = separator;
  return unified;
}

bool VaultMatchMask(std::u16string_view name, std::u16string_view mask, bool case_sensitive) {
  return WideWildcardMatch(name, mask, case_sensitive);
}

std::string VaultWideToUtf8(std::u16string_view text) {
  return Convert<char>(text, AppendUtf8);
}

std::u16string VaultUtf8ToWide(std::string_view text) {
  return Convert<char16_t>(UpToZero(text), AppendWide);
}

int VaultWideToUtf8(std::u16string_view text, char* buffer, size_t* size) {
  return ConvertInto<char>(text, AppendUtf8, buffer, size);
}

int VaultUtf8ToWide(std::string_view text, char16_t* buffer, size_t* size) {
  return ConvertInto<char16_t>(UpToZero(text), AppendWide, buffer, size);
}

int VaultWideToAnsi(const char16_t* text, char* buffer, size_t* size) {
  if (text == nullptr || (buffer != nullptr && *size == 0)) return VaultError::kInvalidParameter;
  auto convert = [text](char* out, int capacity) {
    return platform::WideCharToMultiByte(platform::CodePage::kSystem, text, -1, out, capacity);
  };
  const int needed = convert(nullptr, 0);
  if (needed == 0) return platform::GetLastError();
  if (buffer == nullptr) {
    *size = static_cast<size_t>(needed);
    return 0;
  }
  std::string whole(static_cast<size_t>(needed), '\0');
  convert(whole.data(), needed);
  const size_t fitting = std::min(whole.size(), *size);
  std::copy_n(whole.begin(), fitting, buffer);
  buffer[fitting - 1] = 0;
  return 0;
}

int VaultWideToAnsi(const std::u16string& text, std::string* narrow) {
  size_t size = 0;
  if (int error = VaultWideToAnsi(text.c_str(), nullptr, &size)) return error;
  std::string whole(size, '\0');
  if (int error = VaultWideToAnsi(text.c_str(), whole.data(), &size)) return error;
  whole.pop_back();  // its terminator
  *narrow = std::move(whole);
  return 0;
}

std::u16string VaultAnsiToWide(std::string_view text) {
  const std::string source(text.substr(0, text.find('\0')));
  auto convert = [&source](char16_t* out, int capacity) {
    return platform::MultiByteToWideChar(platform::CodePage::kSystem, source.c_str(), -1, out, capacity);
  };
  std::u16string wide(static_cast<size_t>(convert(nullptr, 0)), u'\0');
  convert(wide.data(), static_cast<int>(wide.size()));
  return wide.c_str();
}

}  // namespace tarn::vault
