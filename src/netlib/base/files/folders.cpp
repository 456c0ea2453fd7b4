#include "netlib/base/files/folders.h"

#include <string>
#include <utility>

#include "netlib/base/errors.h"
#include "netlib/base/files/files_by_name.h"
#include "netlib/base/files/path_text.h"
#include "netlib/base/files/wide_name.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/files/search.h"

namespace tarn {

namespace {

using platform::SystemError;

// A name that exists stands for the folder that was to be made, unless it is known to be something else.
int AcceptExisting(const char* name, int code_page) {
  unsigned attributes = GetFileDosAttributes(name, code_page);
  bool is_something_else = attributes != 0 && !IsDirectoryByName(name, code_page);
  return is_something_else ? SystemError::kAlreadyExists : SystemError::kNone;
}

int AppendName(const std::u16string& wide_name, int code_page, PackedStringList* names) {
  if (wide_name == u"." || wide_name == u"..") return 0;
  String name;
  if (int error = name.AssignMultiByteFromUtf16(wide_name.c_str(), code_page)) return error;
  return names->AppendSz(name.Data());
}

}  // namespace

int CreateDirectoryByName(const char* name, int code_page) {
  if (IsDirectoryByName(name, code_page)) return 0;
  int error = WithWideName(name, code_page, platform::CreateDirectory);
  return error == SystemError::kAlreadyExists ? AcceptExisting(name, code_page) : error;
}

int CreateDirectoryPath(const char* path, int code_page) {
  if (IsNullOrEmpty(path)) return 0;
  if (PathExists(path, code_page)) return AcceptExisting(path, code_page);
  String full;
  if (int error = GetFullPathNameOf(path, full, code_page)) return error;
  std::string whole(full.View());
  int separator = PathLastSeparator(whole.c_str());
  if (separator == full.Length() - 1) {
    whole.pop_back();
    separator = PathLastSeparator(whole.c_str());
  }
  if (separator > 0)
    if (int error = CreateDirectoryPath(whole.substr(0, separator).c_str(), code_page)) return error;
  return CreateDirectoryByName(whole.c_str(), code_page);
}

int ListDirectory(const char* mask, PackedStringList& out, int code_page) {
  out.Clear();
  std::string whole = mask ? mask : "";
  if (!whole.empty() && PathLastSeparator(whole.c_str()) == static_cast<int>(whole.size()) - 1) whole += '*';
  platform::FindHandle search;
  platform::FindData entry;
  PackedStringList names;
  int error = WithWideName(whole.c_str(), code_page, [&](const char16_t* wide) {
    return platform::FindFirstFile(wide, &search, &entry);
  });
  for (; error == 0; error = platform::FindNextFile(search, &entry))
    if (int refused = AppendName(entry.name, code_page, &names)) return refused;
  switch (error) {
    case SystemError::kFileNotFound:
    case SystemError::kPathNotFound:
    case SystemError::kNoMoreFiles:
      out = std::move(names);
      return 0;
    case SystemError::kNoUnicodeTranslation:
      return Error::kConversionFailed;
    default:
      return error;
  }
}

}  // namespace tarn
