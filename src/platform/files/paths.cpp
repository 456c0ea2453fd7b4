/*
 * Turns names in the API's form into host paths, and back. Utf8FromWide begins the way in;
 * PrefixOf and HasDrive tell the form, Steps splits the rest and works out the dots, and Join puts
 * it together again. HostPath consults the disk for names on a drive, where PathOnDrive also finds
 * them in another case, and leaves the dots of other names to the host. GetFullPathName needs only
 * the text and the current folder, and GetPathOnDrive builds on both.
 */
#include "platform/files/paths.h"

#include <dirent.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/text/ascii.h"
#include "platform/text/text.h"

namespace tarn::platform {

namespace {

bool IsSeparator(char c) {
  return c == '/' || c == '\\';
}

std::string_view PrefixOf(std::string_view path) {
  for (std::string_view prefix : {R"(\\?\)", R"(\??\)"})
    if (path.starts_with(prefix)) return prefix;
  return {};
}

bool HasDrive(std::string_view path) {
  char letter = path.empty() ? '\0' : static_cast<char>(path[0] | 0x20);
  return path.size() >= 2 && path[1] == ':' && letter >= 'a' && letter <= 'z';
}

int Utf8FromWide(const char16_t* name, std::string* utf8) {
  if (name == nullptr || name[0] == 0) return FailWith(SystemError::kPathNotFound);
  int length = static_cast<int>(std::char_traits<char16_t>::length(name));
  // Three bytes are enough for each UTF-16 unit: a character up to U+FFFF takes at most 3, and a
  // pair of surrogates takes 4 for its two units.
  std::string text(static_cast<size_t>(length) * 3, '\0');
  int bytes = WideCharToMultiByte(CodePage::kUtf8, name, length, text.data(), static_cast<int>(text.size()));
  if (bytes == 0) return FailWith(SystemError::kInvalidName);
  text.resize(static_cast<size_t>(bytes));
  *utf8 = std::move(text);
  return 0;
}

// The names along a path, with "." and ".." worked out and nothing above the root.
std::vector<std::string_view> Steps(std::string_view path) {
  // The steps are views into the path, so its text must outlive them. a/./b/../c gives a and c; a
  // ".." with nothing left to drop does nothing, which keeps a path inside its drive.
  std::vector<std::string_view> steps;
  while (!path.empty()) {
    size_t end = std::find_if(path.begin(), path.end(), IsSeparator) - path.begin();
    std::string_view step = path.substr(0, end);
    // The last name has no separator after it, so end + 1 would lie past the end.
    path.remove_prefix(std::min(end + 1, path.size()));
    if (step.empty() || step == ".") continue;
    if (step != "..")
      steps.push_back(step);
    else if (!steps.empty())
      steps.pop_back();
  }
  return steps;
}

std::string Join(std::string folder, const std::vector<std::string_view>& steps, char separator) {
  for (std::string_view step : steps) {
    if (folder.empty() || folder.back() != separator) folder += separator;
    folder += step;
  }
  return folder;
}

bool Exists(const std::string& path) {
  struct stat status;
  return lstat(path.c_str(), &status) == 0;
}

// The entry that is meant by a name; the name itself when there is none. Of several the first in byte order.
std::string FindIgnoringCase(const std::string& folder, std::string_view name) {
  // A folder that can't be opened counts as one without entries, and the name comes back as
  // written.
  std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
  std::string found;
  while (dirent* entry = entries ? readdir(entries.get()) : nullptr)
    if (EqualsIgnoreCase(entry->d_name, name) && (found.empty() || entry->d_name < found))
      found = entry->d_name;
  return found.empty() ? std::string(name) : found;
}

std::string PathOnDrive(const std::string& folder, std::string_view path) {
  std::vector<std::string_view> steps = Steps(path);
  std::string whole = Join(folder, steps, '/');
  // The usual case costs one look; only a miss goes step by step. With Docs/a.txt on the disk,
  // docs/A.TXT finds Docs first and then a.txt in it. What isn't found stays as written, so that a
  // new file can get its name from here.
  if (Exists(whole)) return whole;
  std::string found = folder;
  for (std::string_view step : steps) {
    std::string next = Join(found, {step}, '/');
    found = Exists(next) ? next : Join(found, {FindIgnoringCase(found, step)}, '/');
  }
  return found;
}

}  // namespace

int HostPath(const char16_t* name, std::string* path) {
  std::string text;
  if (int error = Utf8FromWide(name, &text)) return error;
  std::string_view rest = text;
  rest.remove_prefix(PrefixOf(rest).size());
  if (HasDrive(rest)) {
    std::string folder = Machine::Current().DriveFolder(rest[0]);
    if (folder.empty()) folder = Machine::VolumeFolder(rest[0]);
    if (folder.empty()) return FailWith(SystemError::kInvalidDrive);
    *path = PathOnDrive(folder, rest.substr(2));
    return 0;
  }
  std::string host(rest);
  std::replace(host.begin(), host.end(), '\\', '/');
  *path = std::move(host);
  return 0;
}

int HostPathToMoveTo(const char16_t* name, const std::string& moved, std::string* path) {
  if (int error = HostPath(name, path)) return error;
  // HostPath finds the old entry when only the case differs. With C: at /d, moving /d/Readme to
  // C:\README gives /d/Readme again, and the rename would change nothing; the last step as written
  // makes it /d/README.
  if (*path != moved || !IsOnDrive(name)) return 0;
  std::string text;
  if (int error = Utf8FromWide(name, &text)) return error;
  const std::vector<std::string_view> steps = Steps(std::string_view(text).substr(PrefixOf(text).size() + 2));
  if (!steps.empty()) *path = Join(HostFolderOf(moved), {steps.back()}, '/');
  return 0;
}

bool IsOnDrive(const char16_t* name) {
  std::string text;
  return Utf8FromWide(name, &text) == 0 && HasDrive(std::string_view(text).substr(PrefixOf(text).size()));
}

int GetFullPathName(const char16_t* name, std::u16string* full_path) {
  std::string text;
  if (int error = Utf8FromWide(name, &text)) return error;
  std::string_view rest = text, prefix = PrefixOf(text);
  rest.remove_prefix(prefix.size());
  std::string root = "/", whole;
  char separator = '/';
  if (HasDrive(rest)) {
    separator = '\\';
    root = std::string(rest.substr(0, 2)) + separator;
    whole = rest.substr(2);
  } else if (!rest.empty() && IsSeparator(rest[0])) {
    // The first separator sets the style for the whole path: \a/b becomes \a\b.
    separator = rest[0];
    root = separator;
    whole = rest;
  } else {
    char current[PATH_MAX];
    if (getcwd(current, sizeof current) == nullptr) return FailWith(ErrorFromErrno(errno));
    whole = std::string(current) + "/" + std::string(rest);
  }
  std::string full = Join(std::string(prefix) + root, Steps(whole), separator);
  if (IsSeparator(text.back()) && full.back() != separator) full += separator;
  return WideFromHost(full, full_path);
}

int GetPathOnDrive(const char16_t* name, std::u16string* path) {
  std::u16string full;
  if (int error = GetFullPathName(name, &full)) return error;
  if (full.starts_with(u"\\\\?\\") || full.starts_with(u"\\??\\")) full.erase(0, 4);
  if (!IsOnDrive(full.c_str())) {
    std::string host;
    if (int error = HostPath(full.c_str(), &host)) return error;
    const std::string root = Join(Machine::Current().DriveFolder('C') + "/", {}, '/');
    // Steps removes doubled and trailing separators, since the folder is compared as text below.
    const std::string folder = Join("/", Steps(root), '/');
    // The added slash keeps /tmp/test-170 from counting as inside /tmp/test-17.
    const bool is_inside = folder == "/" || host == folder || host.starts_with(folder + "/");
    if (is_inside) {
      // With C: at /tmp/t, /tmp/t/a becomes C:\a, and /tmp/t itself becomes the root of C:. When
      // C: is / nothing is cut, because that first slash turns into the backslash after the colon.
      host.erase(0, folder == "/" ? 0 : folder.size());
      std::replace(host.begin(), host.end(), '/', '\\');
      if (int error = WideFromHost("C:" + (host.empty() ? "\\" : host), &full)) return error;
    }
  }
  constexpr size_t kRoot = 3;  // "C:\"
  if (full.size() > kRoot && (full.back() == u'\\' || full.back() == u'/')) full.pop_back();
  *path = std::move(full);
  return 0;
}

int GetFinalPathName(const char16_t* name, std::u16string* final_path) {
  std::string path;
  if (int error = HostPath(name, &path)) return error;
  char real[PATH_MAX];
  if (realpath(path.c_str(), real) == nullptr) return FailWithErrno(errno, path);
  return WideFromHost(real, final_path);
}

int GetModuleFileName(std::u16string* path) {
  char program[PATH_MAX];
  // readlink writes no final zero, so the length has to go along.
  ssize_t length = readlink("/proc/self/exe", program, sizeof program);
  if (length < 0) return FailWith(ErrorFromErrno(errno));
  return WideFromHost(std::string(program, static_cast<size_t>(length)), path);
}

int WideFromHost(const std::string& name, std::u16string* wide) {
  // One unit for each byte is enough: four bytes of UTF-8 give at most two units.
  std::u16string text(name.size(), u'\0');
  int units = MultiByteToWideChar(CodePage::kUtf8, name.data(), static_cast<int>(name.size()), text.data(),
                                  static_cast<int>(text.size()));
  if (units == 0) return FailWith(SystemError::kNoUnicodeTranslation);
  text.resize(static_cast<size_t>(units));
  *wide = std::move(text);
  return 0;
}

constexpr char16_t kHidden = 0xF000;

void HideSeparators(std::u16string* name, std::u16string_view separators) {
  for (char16_t& unit : *name)
    if (separators.find(unit) != separators.npos) unit += kHidden;
}

// The subtraction wraps in 16 bits: U+F05C gives 0x5C, a separator, while a plain "a" (0x61) gives
// 0x1061 and stays as it is.
void ShowSeparators(std::u16string* name, std::u16string_view separators) {
  for (char16_t& unit : *name)
    if (separators.find(static_cast<char16_t>(unit - kHidden)) != separators.npos) unit -= kHidden;
}

std::string HostFolderOf(const std::string& path) {
  // Separators at the end don't count: /a/b/ gives /a. /a gives /, because at least one character
  // is kept, and a bare name gives the current folder.
  size_t end = path.find_last_not_of('/');
  size_t separator = end == path.npos ? path.npos : path.find_last_of('/', end);
  if (separator == path.npos) return path.starts_with('/') ? "/" : ".";
  return path.substr(0, std::max<size_t>(separator, 1));
}

int FailWithErrno(int error_number, const std::string& path) {
  // ENOENT is the same for a missing file and a missing folder, so the folder is looked up. The
  // number came as a copy, which the lstat behind Exists can't change.
  if (error_number == ENOENT && !Exists(HostFolderOf(path))) return FailWith(SystemError::kPathNotFound);
  return FailWith(ErrorFromErrno(error_number));
}

}  // namespace tarn::platform
