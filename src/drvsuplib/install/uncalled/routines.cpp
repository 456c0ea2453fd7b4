#include "drvsuplib/install/uncalled/routines.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/inf.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/modules/modules.h"
#include "platform/setup/inf.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::SystemError;

namespace {

// Where a product's own values are; its service has to be installed.
bool FindProductKey(std::u16string_view base_name, std::u16string_view product, std::u16string* key) {
  std::u16string service;
  if (!DsGetInstalledServiceName(base_name, product, 0, &service)) return false;
  *key = DsComposeServiceParametersKey(service) + u"\\" + std::u16string(product);
  return true;
}

bool IsInstanceOf(std::u16string_view service, std::u16string_view base_name) {
  if (!platform::StartsWithIgnoreCase(service, base_name)) return false;
  const std::u16string_view rest = service.substr(base_name.size());
  const std::u16string_view number = rest.substr(std::min<size_t>(1, rest.size()));
  return rest.empty() || (rest[0] == u'-' && !number.empty() &&
                          std::ranges::all_of(number, [](char16_t c) { return c >= u'0' && c <= u'9'; }));
}

std::u16string_view FolderOf(std::u16string_view path) {
  const size_t name = DsGetFilePart(path).size();
  return path.substr(0, path.size() - std::min(path.size(), name + 1));
}

}  // namespace

bool DsDeleteFile(const std::u16string& path) {
  using platform::FileAttribute;
  FsRedirectionOff off;
  unsigned attributes = 0;
  int error = platform::GetFileAttributes(path.c_str(), &attributes);
  if (error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) return true;
  if (error == 0 && (attributes & FileAttribute::kReadOnly))
    (void)!platform::SetFileAttributes(path.c_str(), attributes & ~FileAttribute::kReadOnly);
  error = platform::DeleteFile(path.c_str());
  if (error != 0) DsLogCallFailure("DeleteFile");
  return error == 0;
}

bool DsIsSha2SigningSupported() {
  platform::Module* module = platform::LoadModule("Crypt32.dll");
  const bool has_both = module && platform::FindEntryPoint(module, "CertIsStrongHashToSign") &&
                        platform::FindEntryPoint(module, "CryptCATAdminAcquireContext2");
  if (module) platform::FreeModule(module);
  return has_both;
}

bool DsHasSha1Subfolder(const std::u16string& directory) {
  if (DsDirectoryExistsEx(directory + u"\\i386\\SHA1")) return true;
  if (platform::GetLastError() == SystemError::kFileNotFound) platform::SetLastError(0);
  return false;
}

bool DsInstallDriver(const std::u16string& service, const DriverInstallation& installation, bool* restart) {
  if (installation.product.empty()) return Fail(SystemError::kInvalidParameter);
  return DsiInstallDriver(service, installation, restart);
}

bool DsInstallDriverCounted(const std::u16string& service, DriverInstallation installation, bool is_counted,
                            bool* restart) {
  installation.product = is_counted ? kCountedInstallation : u"";
  return DsiInstallDriver(service, installation, restart);
}

bool DsUninstallDriver(const std::u16string& service, const std::u16string& product,
                       DsReadyToUninstall ready_to_uninstall, bool* restart) {
  if (product.empty()) return Fail(SystemError::kInvalidParameter);
  return DsiUninstallDriver(service, product, ready_to_uninstall, restart);
}

bool DsGetProductParameter(std::u16string_view base_name, std::u16string_view product,
                           std::u16string_view name, platform::RegistryValue* value) {
  std::u16string key;
  if (!FindProductKey(base_name, product, &key)) return false;
  const int error = platform::RegistryRead(key, name, value);
  return error == 0 || error == SystemError::kFileNotFound;
}

bool DsSetProductParameter(std::u16string_view base_name, std::u16string_view product,
                           std::u16string_view name, const platform::RegistryValue& value) {
  std::u16string key;
  return FindProductKey(base_name, product, &key) && platform::RegistryWrite(key, name, value) == 0;
}

bool DsGetInstalledHelperDllServiceName(std::u16string_view base_name, const std::u16string& module,
                                        std::u16string* service) {
  std::u16string name, directory;
  for (int i = 0; platform::RegistryEnumKey(kServicesKey, i, &name) == 0; ++i) {
    if (!IsInstanceOf(name, base_name) || !DsGetServicePath(name, &directory) ||
        !platform::EqualsIgnoreCase(directory, FolderOf(module)))
      continue;
    *service = name;
    return true;
  }
  return Fail(SystemError::kFileNotFound);
}

bool DsGetInfLegacyDriverServiceName(const std::u16string& path, int index, std::u16string* service) {
  platform::InfFile inf;
  platform::InfLine line;
  if (inf.Open(path) != 0) return DsLogCallFailure("SetupOpenInfFile"), false;
  if (inf.GetLineByIndex(u"LegacyDrivers", index, &line) != 0) return Fail(SystemError::kFileNotFound);
  const std::u16string key = line.Text(0);
  *service = key.substr(0, key.rfind(u'.'));
  return true;
}

std::u16string DsGetWindowsInfDirectory() {
  return DsGetWindowsDirectory() + u"\\INF\\";
}

bool DsComposeWindowsInfPath(std::u16string_view inf, std::u16string* path) {
  const std::u16string_view name = DsGetFilePart(inf);
  if (name.empty() || name.size() == inf.size()) return Fail(SystemError::kInvalidName);
  *path = DsGetWindowsInfDirectory() + std::u16string(name);
  return true;
}

bool DsComposeVersionedInfName(const std::u16string& inf, const std::u16string& directory,
                               std::u16string* path) {
  const std::u16string_view name = DsGetFilePart(inf);
  const size_t dot = name.rfind(u'.');
  uint64_t version = 0;
  if (name.size() == inf.size() || dot == name.npos) return Fail(SystemError::kInvalidParameter);
  if (!DsGetInfFileVersion(inf, &version)) return false;
  const std::string major = std::to_string(version >> 48);
  *path = (directory.empty() ? DsGetWindowsDirectory() + u"\\inf" : directory) + u"\\" +
          std::u16string(name.substr(0, dot)) + std::u16string(major.begin(), major.end()) +
          std::u16string(name.substr(dot));
  return true;
}

}  // namespace tarn
