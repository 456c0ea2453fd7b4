#include "platform/files/search.h"

#include <dirent.h>
#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string_view>

#include "platform/errors.h"
#include "platform/files/host_status.h"
#include "platform/files/paths.h"
#include "platform/text/mask.h"
#include "platform/text/text.h"

namespace tarn::platform {

namespace {

// For comparing with a mask; a name that is not UTF-8 has to match too before it can be reported.
std::u16string Readable(const char* name) {
  char16_t text[NAME_MAX + 1];
  int units =
      MultiByteToWideChar(CodePage::kUtf8, name, -1, text, NAME_MAX + 1, ConvertOption::kReplaceInvalid);
  return std::u16string(text, static_cast<size_t>(std::max(units - 1, 0)));
}

int ListMatches(const std::string& folder, std::u16string_view mask, bool case_sensitive,
                FindHandle* search) {
  std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
  if (entries == nullptr)
    return FailWith(errno == ENOENT ? SystemError::kPathNotFound : ErrorFromErrno(errno));
  errno = 0;
  while (dirent* entry = readdir(entries.get()))
    if (WideWildcardMatch(Readable(entry->d_name), mask, case_sensitive))
      search->names.push_back(entry->d_name);
  if (errno != 0) return FailWith(ErrorFromErrno(errno));
  std::sort(search->names.begin(), search->names.end());
  search->folder = folder;
  return 0;
}

// A mask without wildcards names one entry, which may be spelt otherwise on the disk.
int FindByName(const char16_t* name, FindHandle* search) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  FileAttributeData data;
  if (!QueryStatusOfName(path, &data)) return FailWithErrno(errno, path);
  search->folder = HostFolderOf(path);
  search->names.push_back(path.substr(path.find_last_of('/') + 1));
  return 0;
}

}  // namespace

int FindFirstFile(const char16_t* mask, FindHandle* search, FindData* entry) {
  std::u16string_view whole = mask ? mask : u"";
  size_t end_of_folder = whole.find_last_of(IsOnDrive(mask) ? u"/\\:" : u"/\\") + 1;
  std::u16string_view last = whole.substr(end_of_folder);
  if (last.empty()) return FailWith(SystemError::kFileNotFound);
  *search = {};
  if (last.find_first_of(u"*?") == last.npos) {
    if (int error = FindByName(mask, search)) return error;
  } else {
    std::string folder = ".";
    std::u16string wide_folder(whole.substr(0, end_of_folder));
    if (!wide_folder.empty())
      if (int error = HostPath(wide_folder.c_str(), &folder)) return error;
    if (int error = ListMatches(folder, last, !IsOnDrive(mask), search)) return error;
  }
  int error = FindNextFile(*search, entry);
  return error == SystemError::kNoMoreFiles ? FailWith(SystemError::kFileNotFound) : error;
}

int FindNextFile(FindHandle& search, FindData* entry) {
  while (search.next < search.names.size()) {
    const std::string& name = search.names[search.next++];
    FindData found;
    if (!QueryStatusOfName(search.folder + "/" + name, &found)) {
      if (errno == ENOENT) continue;  // deleted since the start
      return FailWith(ErrorFromErrno(errno));
    }
    if (name.find('\\') != name.npos) return FailWith(SystemError::kInvalidName);
    if (int error = WideFromHost(name, &found.name)) return error;
    *entry = std::move(found);
    return 0;
  }
  return FailWith(SystemError::kNoMoreFiles);
}

}  // namespace tarn::platform
