// One driver for several products: each claims the service (claims.h), only a newer binary replaces the installed one, and
// the last product takes the driver with it. A running driver is stopped for its replacement and started again; one that
// won't stop gets its new binary at the computer's restart.
//
//   bool restart = false;
//   if (!DsiInstallDriver(u"tarn24", {.product = product, .source = file, .kind = kind}, &restart)) …
//
// Functions return false with the last error set. `restart` is only ever set. Installations in several processes wait for
// each other.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "drvsuplib/install/service.h"

namespace tarn {

class ProductId;

struct DriverInstallation {
  std::u16string product = {};    // its identifier, kCountedInstallation, or none
  std::u16string source = {};     // the new binary
  std::u16string directory = {};  // where it goes; among the system's drivers without one
  bool overwrite = false;         // also a binary of the same version
  std::string marker = {};        // what the binary has to contain
  DriverKind kind = {};
  std::u16string load_order_group = {};
  ServiceParameters parameters = {};
  DsReadyToUninstall ready_to_uninstall = nullptr;
};
[[nodiscard]] bool DsiInstallDriver(const std::u16string& service, const DriverInstallation& installation,
                                    bool* restart);

// Takes the product's claim away, and with the last one the driver. Without a product the driver goes at once.
[[nodiscard]] bool DsiUninstallDriver(const std::u16string& service, const std::u16string& product,
                                      DsReadyToUninstall ready_to_uninstall, bool* restart);

constexpr int kBadDriver = 2001;  // the new binary lacks its marker

// Whether another service has its driver in the same file, which then stays when this one goes.
bool DsIsDriverFileShared(const std::u16string& service);

// A new binary for a service that exists; nothing for others.
[[nodiscard]] bool DsUpdateDriverBinary(const std::u16string& service, const std::u16string& source,
                                        bool* restart);

// What a removal takes away.
struct RemovalFlag {
  enum : uint32_t { kOlderVersions = 0x1, kCurrentVersion = 0x2 };
};

// A .sys module of a cabinet, for the product that `module.product` stands for as well. Its service is the product's own, or
// the one that the file is named after, or with an installation directory the next free instance of it.
enum class ModuleMode { kRemove, kInstall };
[[nodiscard]] bool DsiProcessDriverModule(ModuleMode mode, uint32_t removal_flags,
                                          std::span<const std::u16string> older_names,
                                          const ProductId& product, DriverInstallation module, bool* restart);

// Whether the process runs in a container, where drivers are left alone.
bool DsIsInContainer();

struct DriverStatus {
  bool is_installed = false;
  uint64_t version = 0;  // the file's; 0 when it can't be read
  uint32_t installation_count = 0;
  platform::ServiceStatus service = {};
};
// Of the product's service, or without one of the service named so.
[[nodiscard]] bool DsGetDriverStatus(const std::u16string& base_name, const std::u16string& product,
                                     DriverStatus* status);
// The same for a product that has to be named, and for a file.
[[nodiscard]] bool DsGetInfDeviceInfo(const std::u16string& base_name, const std::u16string& product,
                                      DriverStatus* status);
void DsGetDevicePresence(const std::u16string& path, bool* is_present, uint64_t* version);

}  // namespace tarn
