// Installing and removing what a signed cabinet carries: drivers (.sys), the storage bus (.inf) and the companion module.
//
//   CabModules product = {.cabinet = u"C:\\product.cab", .product = {u"tarn24-{…}", u"tarn24"}, …};
//   uint32_t restart = 0;                                      // bit i: module i needs a restart of the computer
//   if (!DsInstallCab(product, {.event_module = u"tarnevtmsg.dll"}, &restart)) return platform::GetLastError();
//
// Functions return false with the last error set. One process at a time installs; others wait.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "drvsuplib/install/driver.h"
#include "drvsuplib/install/product.h"

namespace tarn {

struct CabModules {
  std::u16string cabinet = {};
  ProductId product = {};
  ModuleList modules = {};          // in the order in which they are installed, or removed
  std::u16string driver_file = {};  // "tarn24.sys"; the product's service is named after it
  std::u16string directory = {};    // where the files are; empty: among the system's
  bool skip_signer_check = false;
  DsReadyToUninstall ready_to_uninstall = nullptr;
};

struct CabInstallation {
  bool overwrite = false;            // also modules of the same version
  std::u16string event_module = {};  // has the event log's texts; it stays after a removal
  uint32_t service_type = 2;         // for drivers whose INF doesn't say
  uint32_t start_type = 1;
  ServiceParameters parameters = {};
};

// Without a product only what is installed gets updated. A failed installation is taken back by a removal, whatever was
// there before; an update without a product isn't, since that would take the driver from every product.
[[nodiscard]] bool DsInstallCab(CabModules modules, const CabInstallation& installation, uint32_t* restart);

struct CabRemoval {
  uint32_t flags = 0;                     // RemovalFlag; 0 is the current version
  ModuleList older_names = {};            // base names of older versions' services
  std::u16string older_base_name = {};    // what all of them begin with
  std::function<bool()> may_remove = {};  // asked before the current version goes
};

// Goes on whatever fails, to remove as much as can be; a module that failed has its restart bit.
[[nodiscard]] bool DsUninstallCabEx(CabModules modules, const CabRemoval& removal, uint32_t* restart);

}  // namespace tarn
