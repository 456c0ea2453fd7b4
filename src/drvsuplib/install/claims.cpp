#include "drvsuplib/install/claims.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/service.h"
#include "drvsuplib/misc/log.h"
#include "platform/text/ascii.h"

namespace tarn {

using platform::RegistryType;
using platform::RegistryValue;
using platform::SystemError;

namespace {

constexpr std::u16string_view kClaim = u"Guid";
constexpr const char16_t* kCounter = u"InstallationCounter";
constexpr uint32_t kYes = 1;

// Looks at the values one by one until `visit` says that it has seen enough.
template <typename Visit>
bool VisitValues(std::u16string_view service, Visit visit) {
  std::u16string key, name;
  if (!DsRegOpenServiceKey(service, &key)) return false;
  RegistryValue value;
  for (int i = 0;; ++i) {
    const int error = platform::RegistryEnumValue(key, i, &name, &value);
    if (error == SystemError::kNoMoreItems) return true;
    if (error != 0) return Fail(error);
    if (visit(name)) return true;
  }
}

// A value of another type is none, and goes.
uint32_t ReadCounterToChange(const std::u16string& key) {
  RegistryValue value;
  const int error = platform::RegistryRead(key, kCounter, &value);
  if (error == 0 && value.type == RegistryType::kNumber && value.data.size() == sizeof(uint32_t))
    return value.Number();
  DsLogCallFailure("RegQueryValueEx", error ? error : SystemError::kInvalidData);
  if (error == 0) (void)!platform::RegistryDeleteValue(key, kCounter);
  return 0;
}

}  // namespace

std::u16string DsComposeInstallationGuidValueName(std::u16string_view product) {
  return std::u16string(kClaim) + u"-" + std::u16string(product);
}

bool DsIsInstallationGuidValueName(std::u16string_view name) {
  return platform::StartsWithIgnoreCase(name, kClaim);
}

bool DsSetDriverInstallationGuid(std::u16string_view service, std::u16string_view product) {
  if (DsDoesDriverInstallationGuidExist(service, product)) return true;
  std::u16string key;
  if (!DsRegOpenServiceKey(service, &key)) return false;
  const int error = platform::RegistryWrite(key, DsComposeInstallationGuidValueName(product),
                                            platform::RegistryNumber(kYes));
  if (error != 0) DsLogCallFailure("RegSetValueEx");
  return error == 0;
}

bool DsDeleteDriverInstallationGuid(std::u16string_view service, std::u16string_view product) {
  const int error = platform::RegistryDeleteValue(DsComposeServiceKeyPath(service),
                                                  DsComposeInstallationGuidValueName(product));
  if (error != 0) DsLogCallFailure("RegDeleteValue");
  return error == 0;
}

bool DsGetDriverInstallationGuidCount(std::u16string_view service, uint32_t* count) {
  uint32_t claims = 0;
  const bool counted = VisitValues(service, [&](const std::u16string& name) {
    claims += DsIsInstallationGuidValueName(name);
    return false;
  });
  if (counted) *count = claims;
  return counted;
}

bool DsDoesDriverInstallationGuidExist(std::u16string_view service, std::u16string_view product,
                                       ClaimOf whose) {
  const std::u16string own_name = DsComposeInstallationGuidValueName(product);
  if (!product.empty() && whose == ClaimOf::kProduct) {
    RegistryValue value;
    return platform::RegistryRead(DsComposeServiceKeyPath(service), own_name, &value) == 0;
  }
  bool exists = false;
  const bool looked = VisitValues(service, [&](const std::u16string& name) {
    const bool is_own = !product.empty() && platform::EqualsIgnoreCase(name, own_name);
    return exists = DsIsInstallationGuidValueName(name) && !is_own;
  });
  return looked && exists;
}

bool DsGetInstallationCounter(std::u16string_view service, uint32_t* count) {
  *count = 0;
  RegistryValue value;
  if (int error = platform::RegistryRead(DsComposeServiceKeyPath(service), kCounter, &value))
    return Fail(error);
  if (value.type != RegistryType::kNumber || value.data.size() != sizeof *count)
    return Fail(SystemError::kInvalidData);
  *count = value.Number();
  return true;
}

bool DsIncrementInstallationCounter(std::u16string_view service) {
  std::u16string key;
  if (!DsRegOpenServiceKey(service, &key)) return false;
  const uint32_t count = ReadCounterToChange(key);
  const int error = platform::RegistryWrite(key, kCounter, platform::RegistryNumber(count + 1));
  if (error != 0) DsLogCallFailure("RegSetValueEx");
  return error == 0;
}

bool DsDecrementInstallationCounter(std::u16string_view service, uint32_t* new_count) {
  std::u16string key;
  if (!DsRegOpenServiceKey(service, &key)) return false;
  const uint32_t count = ReadCounterToChange(key);
  *new_count = count > 0 ? count - 1 : 0;
  const int error = *new_count > 0
                        ? platform::RegistryWrite(key, kCounter, platform::RegistryNumber(*new_count))
                        : platform::RegistryDeleteValue(key, kCounter);
  if (error == 0 || (*new_count == 0 && error == SystemError::kFileNotFound)) return true;
  DsLogCallFailure("RegSetValueEx");
  return false;
}

}  // namespace tarn
