#include "tarnapi/installed.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/driver.h"
#include "drvsuplib/install/service.h"
#include "drvsuplib/misc/log.h"
#include "tarnapi/control.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kBusBaseName = u"tarnpnpbus";

bool ReadServiceStatus(std::u16string_view base_name, const ProductId& product, TarnModuleStatus* status) {
  DriverStatus driver;
  if (!DsGetInfDeviceInfo(std::u16string(base_name), product.text(), &driver))
    return DsLogCallFailure("DsGetInfDeviceInfo"), false;
  *status = {driver.is_installed, driver.version, driver.service.state};
  return true;
}

bool ReadDriverStatus(const std::u16string& service, const ProductId& product, TarnModuleStatus* status) {
  if (!TarnGetDriverVersion(service, &status->version))
    return ReadServiceStatus(kDriverBaseName, product, status);
  status->is_installed = true;
  status->state = platform::ServiceState::kRunning;
  return true;
}

bool ReadShellStatus(const std::u16string& service, TarnModuleStatus* status) {
  std::u16string folder;
  if (!DsGetServicePath(service, &folder)) return DsLogCallFailure("DsGetServicePath"), false;
  DsGetDevicePresence(folder + u"\\" + kShellModuleName, &status->is_installed, &status->version);
  return true;
}

}  // namespace

ProductId TarnMangleProductGuid(const std::u16string& product_guid) {
  constexpr size_t kMostCharacters = 199;
  const std::u16string text = std::u16string(kDriverBaseName) + u"-" + product_guid;
  if (!product_guid.empty() && text.size() <= kMostCharacters) return ProductId(text, kDriverBaseName);
  Fail(SystemError::kInvalidParameter);
  DsLogCallFailure("TarnMangleProductGuid");
  return {};
}

std::u16string TarnFindService(const std::u16string& product_guid) {
  const ProductId product = TarnMangleProductGuid(product_guid);
  std::u16string service;
  if (product.empty() || DsGetInstalledServiceName(kDriverBaseName, product.text(), 0, &service))
    return service;
  if (platform::GetLastError() == SystemError::kFileNotFound) Fail(DriverError::kDriverNotInstalled);
  return {};
}

bool TarnGetModuleStatus(const std::u16string& product_guid, uint32_t module, TarnModuleStatus* status) {
  *status = {};
  if (module != kBusModule && module != kDriverModule && module != kShellModule)
    return Fail(SystemError::kInvalidParameter);
  const ProductId product = TarnMangleProductGuid(product_guid);
  if (product.empty()) return false;
  if (module == kBusModule) return ReadServiceStatus(kBusBaseName, product, status);
  const std::u16string service = TarnFindService(product_guid);
  if (service.empty()) return platform::GetLastError() == DriverError::kDriverNotInstalled;
  return module == kDriverModule ? ReadDriverStatus(service, product, status)
                                 : ReadShellStatus(service, status);
}

}  // namespace tarn
