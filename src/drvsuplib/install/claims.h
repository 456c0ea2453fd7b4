// Which products use a driver service. Each has a value of its own on the service's key; counted installations, which have
// no product, share a counter. A service goes with its last claim. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn {

// Takes a product's place in an installation that is only counted.
constexpr std::u16string_view kCountedInstallation = u"{82B5234F-DF61-4638-95D5-341CAD244D19}";

// "Guid-" and the identifier: the name of a product's value.
std::u16string DsComposeInstallationGuidValueName(std::u16string_view product);
bool DsIsInstallationGuidValueName(std::u16string_view name);  // of any product

[[nodiscard]] bool DsSetDriverInstallationGuid(std::u16string_view service, std::u16string_view product);
[[nodiscard]] bool DsDeleteDriverInstallationGuid(std::u16string_view service, std::u16string_view product);
[[nodiscard]] bool DsGetDriverInstallationGuidCount(std::u16string_view service, uint32_t* count);

enum class ClaimOf {
  kProduct,  // without an identifier: any product
  kOthers,
};
bool DsDoesDriverInstallationGuidExist(std::u16string_view service, std::u16string_view product,
                                       ClaimOf whose = ClaimOf::kProduct);

// The counter: 0 after a failure. An increment takes a value that is no number for none.
bool DsGetInstallationCounter(std::u16string_view service, uint32_t* count);
bool DsIncrementInstallationCounter(std::u16string_view service);
[[nodiscard]] bool DsDecrementInstallationCounter(std::u16string_view service, uint32_t* new_count);

}  // namespace tarn
