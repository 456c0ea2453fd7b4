#include "netlib/base/component/config_setting.h"

#include <cstring>

#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

bool IsBlank(char c) {
  return static_cast<unsigned char>(c) <= ' ';
}

int AppendUnescaped(std::string_view text, String* out) {
  for (size_t i = 0; i < text.size(); ++i) {
    char c = text[i];
    if (c == '\\' && i + 1 < text.size()) {
      c = text[++i];
      c = c == 'r' ? '\r' : c == 'n' ? '\n' : c == 't' ? '\t' : c;
    }
    if (int error = out->AppendBytes(&c, 1)) return error;
  }
  return 0;
}

}  // namespace

int ConfigSetting::Parse(const char* text, bool unescape) {
  name.Clear();
  value.Clear();
  value_utf16_.Clear();
  is_query = false;
  if (text == nullptr) return 0;

  for (; *text != 0 && *text != '='; ++text) {
    if (*text == '[' || *text == '(') {
      size_t length = std::strcspn(++text, "])");
      if (int error = index_text.Assign({text, length})) return error;
      index = StrToInt(index_text.Data());
      index_text.TrimBlanks();
      text += length;
      if (*text == 0) break;
    } else if (int error = name.AppendBytes(text, 1)) {
      return error;
    }
  }
  if (*text == 0) {
    is_query = true;
    return 0;
  }
  std::string_view rest = text + 1;
  if (rest.empty()) return 0;

  name.TrimBlanks();
  while (!rest.empty() && IsBlank(rest.front())) rest.remove_prefix(1);
  while (!rest.empty() && IsBlank(rest.back())) rest.remove_suffix(1);
  bool quoted = rest.starts_with('"');
  if (quoted) rest.remove_prefix(1);
  if (quoted && rest.ends_with('"')) rest.remove_suffix(1);
  return unescape && quoted ? AppendUnescaped(rest, &value) : value.Assign(rest);
}

bool ConfigSetting::Is(std::string_view setting_name) const {
  return EqualsIgnoreCase(name.View(), setting_name);
}

bool ConfigSetting::GetBool() const {
  return value.EqualsIgnoreCase("TRUE") || value.EqualsIgnoreCase("yes") || value == "1";
}

int ConfigSetting::GetInt() const {
  if (value.EqualsIgnoreCase("TRUE") || value.EqualsIgnoreCase("yes")) return 1;
  if (value.EqualsIgnoreCase("FALSE") || value.EqualsIgnoreCase("no")) return 0;
  bool hexadecimal = value.StartsWith("0x") || value.StartsWith("0X");
  return hexadecimal ? ParseHexInt(value.Data() + 2) : StrToInt(value.Data());
}

int64_t ConfigSetting::GetInt64() const {
  bool hexadecimal = value.StartsWith("0x") || value.StartsWith("0X");
  return hexadecimal ? ParseHex64(value.Data() + 2) : StrToInt64(value.Data());
}

const char16_t* ConfigSetting::GetValueUtf16(int code_page) {
  if (value_utf16_.IsEmpty() && value_utf16_.AssignUtf16FromCodePage(value.Data(), code_page) != 0)
    return nullptr;
  return value_utf16_.Utf16();
}

}  // namespace tarn
