#include "nfs/state/names.h"

#include <algorithm>

#include "nfs/wire/status.h"
#include "platform/text/unicode.h"

namespace tarn::nfs {

namespace {

bool IsValidUtf8(std::string_view text) {
  while (!text.empty())
    if (platform::TakeUtf8(&text) == platform::kInvalidCharacter) return false;
  return true;
}

}  // namespace

bool IsText(std::string_view text) {
  return IsValidUtf8(text) && text.find('\0') == text.npos;
}

uint32_t CheckName(std::string_view name) {
  if (name.empty() || !IsValidUtf8(name)) return Status::kInvalid;  // converted, two broken ones would be one
  if (name == "." || name == "..") return Status::kBadName;
  constexpr std::string_view kSeparators("/\0", 2);
  return name.find_first_of(kSeparators) == name.npos ? uint32_t{Status::kOk}
                                                      : uint32_t{Status::kBadCharacter};
}

std::string PathBelow(const std::string& directory, std::string_view name) {
  std::string path = directory;
  if (!path.ends_with('/')) path += '/';
  return path += name;
}

std::string FolderOf(const std::string& path) {
  return path.substr(0, std::max<size_t>(path.rfind('/'), 1));
}

}  // namespace tarn::nfs
