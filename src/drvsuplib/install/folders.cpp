#include "drvsuplib/install/folders.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/errors.h"
#include "platform/files/copy.h"
#include "platform/modules/environment.h"
#include "platform/modules/system_function.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr platform::SystemFunction<decltype(platform::GetTempPath2W)> kGetTempPath2("Kernel32.dll",
                                                                                    "GetTempPath2W");

// The answer of a function that tells the size needed first, without a separator at its end; empty on failure.
template <typename Query>
std::u16string ReadPath(const char* name, Query query) {
  const uint32_t needed = query(nullptr, 0);
  if (needed == 0) return {};
  std::u16string path(needed, u'\0');
  const uint32_t length = query(path.data(), needed);
  if (length == 0 || length >= needed) {
    DsLogCallFailure(name);
    return {};
  }
  path.resize(length);
  if (path.ends_with(u'\\') || path.ends_with(u'/')) path.pop_back();
  return path;
}

template <typename PathFunction>
std::u16string GetTempPathSys(const char* name, const PathFunction& function) {
  return ReadPath(name, [&](char16_t* to, uint32_t size) { return function(size, to); });
}

std::u16string GetEnvPath(const char16_t* variable) {
  return ReadPath("GetEnvironmentVariable", [=](char16_t* to, uint32_t size) {
    return platform::GetEnvironmentVariableW(variable, to, size);
  });
}

std::u16string TempIn(const std::u16string& folder) {
  return folder.empty() ? folder : folder + u"\\Temp";
}

std::u16string FindTempDirectory() {
  constexpr std::u16string (*kCandidates[])() = {
      [] { return GetTempPathSys("GetTempPath", platform::GetTempPathW); },
      [] { return GetTempPathSys("GetTempPath2", kGetTempPath2); },
      [] { return TempIn(GetEnvPath(u"SYSTEMROOT")); },
      [] { return TempIn(GetEnvPath(u"LOCALAPPDATA")); },
  };
  for (auto* candidate : kCandidates) {
    std::u16string folder = candidate();
    if (!folder.empty() && DsDirectoryExistsEx(folder)) return folder;
  }
  return {};
}

}  // namespace

std::u16string DsGetTempDirectory(std::u16string_view sub_name) {
  std::u16string folder = FindTempDirectory();
  if (folder.empty()) return platform::SetLastError(SystemError::kPathNotFound), folder;
  if (!sub_name.empty()) folder.append(u"\\").append(sub_name);
  return folder;
}

bool DsCreateDirectoryRecursively(const std::u16string& path) {
  for (size_t end = 0; end != path.npos;) {
    end = path.find_first_of(u"\\/", end + 1);
    const std::u16string level = path.substr(0, end);
    if (level.ends_with(u':')) continue;
    const int error = platform::CreateDirectory(level.c_str());
    if (error == 0 || error == SystemError::kAlreadyExists) continue;
    DsLogCallFailure("CreateDirectory", error, DsLogFormat("%S", level.c_str()));
    return Fail(error);
  }
  return true;
}

int DsCreateDirectoryWithLimitedAccess(const std::u16string& path) {
  const int error = platform::CreatePrivateDirectory(path.c_str());
  if (error != 0 && error != SystemError::kAlreadyExists) DsLogCallFailure("CreateDirectory", error);
  return error;
}

bool DsDeleteDirectoryRecursively(std::u16string path) {
  if (path.ends_with(u'\\') || path.ends_with(u'/')) path.pop_back();
  const int error = platform::DeleteTree(path.c_str());
  if (error == 0 || error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) return true;
  DsLogCallFailure("SHFileOperation", error);
  return Fail(error);
}

bool IsInFolder(std::u16string_view path, std::u16string_view folder) {
  if (folder.ends_with(u'\\') || folder.ends_with(u'/')) folder.remove_suffix(1);
  if (folder.empty() || !platform::StartsWithIgnoreCase(path, folder)) return false;
  return path.size() == folder.size() || path[folder.size()] == u'\\' || path[folder.size()] == u'/';
}

std::u16string_view DsGetArchSubfolder(uint16_t machine) {
  switch (machine) {
    case MachineType::kX86:
      return u"\\i386";
    case MachineType::kItanium:
      return u"\\ia64";
    case MachineType::kX64:
      return u"\\x64";
    case MachineType::kArm64:
      return u"\\arm64";
  }
  return {};
}

std::u16string DsComposeModulePath(std::u16string_view directory, std::u16string_view name,
                                   uint16_t machine) {
  std::u16string path(directory);
  path += DsGetArchSubfolder(machine != 0 ? machine : DsGetNativeMachine());
  return path.append(u"\\").append(name);
}

}  // namespace tarn
