#include "tarnapi/installed.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/system/registry.h"
#include "tarnapi/control.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kServicesKey = u"SYSTEM\\CurrentControlSet\\Services";
constexpr std::u16string_view kServiceBaseName = u"tarn24";
constexpr std::u16string_view kProductPrefix = u"tarn24-";
constexpr size_t kMostProductCharacters = 199;

}  // namespace

std::u16string TarnFindService(const std::u16string& product_guid) {
  if (product_guid.empty() || product_guid.size() + kProductPrefix.size() > kMostProductCharacters) {
    Fail(SystemError::kInvalidParameter);
    DsLogCallFailure("TarnMangleProductGuid");
    return {};
  }
  std::u16string mark = u"Guid-" + std::u16string(kProductPrefix) + product_guid;
  std::u16string name;
  platform::RegistryValue value;
  for (int i = 0; platform::RegistryEnumKey(kServicesKey, i, &name) == 0; ++i) {
    std::u16string key = std::u16string(kServicesKey) + u"\\" + name;
    if (name.starts_with(kServiceBaseName) && platform::RegistryRead(key, mark, &value) == 0) return name;
  }
  Fail(DriverError::kDriverNotInstalled);
  return {};
}

bool TarnGetModuleStatus(const std::u16string& product_guid, uint32_t module, TarnModuleStatus* status) {
  constexpr uint32_t kBusModule = 0x1, kShellModule = 0x10000, kRunning = 4;
  *status = {};
  if (module == kBusModule || module == kShellModule) return Fail(SystemError::kNotSupported);
  if (product_guid.empty() || module != kDriverModule) return Fail(SystemError::kInvalidParameter);
  std::u16string service = TarnFindService(product_guid);
  if (service.empty()) return platform::GetLastError() == DriverError::kDriverNotInstalled;
  if (!TarnGetDriverVersion(service, &status->version)) return false;
  status->is_installed = true;
  status->state = kRunning;
  return true;
}

}  // namespace tarn
