#include "drvsuplib/install/uncalled/network_provider.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/driver.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/system/registry.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::RegistryText;
using platform::SystemError;

namespace {

constexpr std::u16string_view kOrderKey = u"SYSTEM\\CurrentControlSet\\Control\\NetworkProvider\\Order";
constexpr std::u16string_view kOtherOrderKey =
    u"SYSTEM\\CurrentControlSet\\Control\\NetworkProvider\\ProviderOrder";
constexpr const char16_t* kOrder = u"ProviderOrder";
constexpr std::u16string_view kSeparators = u", \t";

bool Succeeded(int error, const char* callee) {
  if (error == 0) return true;
  DsLogCallFailure(callee, error);
  DsLogError(error);
  return Fail(error);
}

bool ReadOrder(std::u16string* order) {
  platform::RegistryValue value;
  if (!Succeeded(platform::RegistryRead(kOrderKey, kOrder, &value), "RegQueryValueEx")) return false;
  *order = value.Text();
  return true;
}

bool WriteOrder(const std::u16string& order) {
  return Succeeded(platform::RegistryWrite(kOrderKey, kOrder, RegistryText(order)), "RegSetValueEx");
}

// Where the service stands in the list; npos when it doesn't.
size_t FindEntry(std::u16string_view order, std::u16string_view service) {
  for (size_t start = 0; start < order.size();) {
    const size_t end = std::min(order.find_first_of(kSeparators, start), order.size());
    if (platform::EqualsIgnoreCase(order.substr(start, end - start), service)) return start;
    start = end + 1;
  }
  return order.npos;
}

bool AddToOrder(const std::u16string& service) {
  std::u16string order;
  if (!ReadOrder(&order)) return false;
  return FindEntry(order, service) != order.npos || WriteOrder(service + u"," + order);
}

}  // namespace

bool DsInstallNetworkProviderDll(const NetworkProvider& provider) {
  constexpr uint64_t kFirstWithoutOrder = 0x00030003;  // upper half
  DriverStatus status;
  if (!DsGetDriverStatus(provider.service, {}, &status)) return DsLogError(platform::GetLastError()), false;
  std::u16string directory;
  if (!status.is_installed) return Succeeded(SystemError::kFileNotFound, "DsGetDriverStatus");
  if (!DsGetServicePath(provider.service, &directory)) return false;
  if (!provider.subfolder.empty() && !IsInFolder(directory, DsGetWindowsDirectory()))
    directory += u"\\" + provider.subfolder;
  const std::u16string key = DsComposeServiceKeyPath(provider.service) + u"\\NetworkProvider";
  const std::u16string path = directory + u"\\" + std::u16string(DsGetFilePart(provider.module));
  if (!Succeeded(platform::RegistryWriteAll(key, {{u"DeviceName", RegistryText(provider.device_name)},
                                                  {u"Name", RegistryText(provider.display_name)},
                                                  {u"ProviderPath", RegistryText(path)}}),
                 "RegSetValueEx"))
    return false;
  uint64_t version = 0;
  const bool is_old = !DsGetFileVersion(provider.module, &version) || version >> 32 < kFirstWithoutOrder;
  return !is_old || AddToOrder(provider.service);
}

bool DsUninstallNetworkProviderDll(const std::u16string& service, const std::u16string& product) {
  if (DsDoesDriverInstallationGuidExist(service, product, ClaimOf::kOthers)) return true;
  std::u16string order;
  if (!ReadOrder(&order)) return false;
  size_t start = FindEntry(order, service);
  if (start != order.npos) {
    const bool has_comma_before = start > 0 && order[start - 1] == u',';
    start -= has_comma_before;
    order.erase(start, service.size() + has_comma_before);
    if (!has_comma_before && order.substr(start).starts_with(u',')) order.erase(start, 1);
    if (!WriteOrder(order)) return false;
  }
  const int error = platform::RegistryDeleteValue(kOtherOrderKey, service);
  return error == SystemError::kFileNotFound || Succeeded(error, "RegDeleteValue");
}

}  // namespace tarn
