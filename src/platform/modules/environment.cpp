#include "platform/modules/environment.h"

#include <cstdlib>
#include <string>

#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/modules/kernel32.h"
#include "platform/modules/text_answer.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

constexpr int kVariableNotFound = 203;

}  // namespace

uint32_t GetTempPathW(uint32_t size, char16_t* text) {
  const char* own = std::getenv("TMPDIR");
  std::u16string path;
  if (WideFromHost(own != nullptr && *own == '/' ? own : "/tmp", &path) != 0) return 0;
  if (GetPathOnDrive(path.c_str(), &path) != 0) return 0;
  const char16_t separator = IsOnDrive(path.c_str()) ? u'\\' : u'/';
  if (path.back() != separator) path += separator;
  return AnswerWithText(path, text, size);
}

uint32_t GetTempPath2W(uint32_t size, char16_t* text) {
  return GetTempPathW(size, text);
}

uint32_t GetEnvironmentVariableW(const char16_t* name, char16_t* text, uint32_t size) {
  if (EqualsIgnoreCase(std::u16string_view(name), u"SystemRoot")) return GetWindowsDirectoryW(text, size);
  std::string host_name;
  for (; *name != 0; ++name) host_name += static_cast<char>(*name);
  const char* value = std::getenv(host_name.c_str());
  std::u16string wide;
  if (value == nullptr) return SetLastError(kVariableNotFound), 0;
  return WideFromHost(value, &wide) == 0 ? AnswerWithText(wide, text, size) : 0;
}

}  // namespace tarn::platform
