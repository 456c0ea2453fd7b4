// Installing the driver, the storage bus and the companion module from a product's signed cabinet, and removing them.
// Functions return false with the last error set.
//
//   uint32_t restart = 0;                                      // modules that need a restart of the computer
//   if (!TarnInstall(u"C:\\product.cab", product_guid, u"", 0, kDriverModule | kBusModule, &restart)) …
#pragma once

#include <cstdint>
#include <string>

#include "tarnapi/installed.h"

namespace tarn {

struct TarnInstallFlag {
  enum : uint32_t {
    kRemoveOlderVersions = 0x1,
    kRemoveThisVersion = 0x2,  // of a removal
    kKeepStartType = 0x2,      // of an installation
    kOverwriteSameVersion = 0x4,
    kSkipSignerCheck = 0x10,
  };
};

// `directory` may be empty: the files then lie among the system's. Each module that needs a restart has its own bit.
[[nodiscard]] bool TarnInstall(const std::u16string& cabinet, const std::u16string& product_guid,
                               const std::u16string& directory, uint32_t flags, uint32_t modules,
                               uint32_t* restart);
// kBusy while this process has a storage.
[[nodiscard]] bool TarnUninstall(const std::u16string& cabinet, const std::u16string& product_guid,
                                 const std::u16string& directory, uint32_t flags, uint32_t* restart);

}  // namespace tarn
