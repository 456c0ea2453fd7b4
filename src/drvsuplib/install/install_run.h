// One way through a cabinet, in either direction (install_cab.h). Who makes one has the machine's lock for as long as it lives.
#pragma once

#include "drvsuplib/install/install_cab.h"

namespace tarn {

class InstallRun {
 public:
  InstallRun(const CabModules& modules, const CabInstallation& installation);
  InstallRun(const CabModules& modules, const CabRemoval& removal);
  ~InstallRun();  // deletes the unpacked cabinet; the last error stays
  InstallRun(const InstallRun&) = delete;
  InstallRun& operator=(const InstallRun&) = delete;

  [[nodiscard]] bool Run(uint32_t* restart);

 private:
  bool Installs() const { return mode_ == ModuleMode::kInstall; }
  bool OnlyUpdates() const { return Installs() && modules_.product.empty(); }

  bool CheckCabinet() const;
  bool CheckRemoval() const;
  bool Unpack();
  bool InstallEventModule() const;
  bool PrepareDirectory();

  // One module each. False ends the run; a removal goes on as long as it can, and asks for a restart.
  bool Process(const std::u16string& module, bool* restart) const;
  bool ProcessBus(const std::u16string& module, bool* restart) const;
  bool ProcessDriver(const std::u16string& module, bool* restart) const;
  bool ProcessCompanion(const std::u16string& module, bool* restart) const;
  void RemoveOlderCompanion(std::u16string_view older_name, std::u16string_view module, bool* restart) const;

  const ModuleMode mode_;
  const CabModules& modules_;
  const CabInstallation installation_;
  const CabRemoval removal_;
  const uint32_t flags_;            // RemovalFlag
  const std::u16string base_name_;  // of the driver's service
  std::u16string unpacked_;         // the folder with the cabinet's files
  std::u16string directory_;        // where the product's files are; empty: among the system's
};

}  // namespace tarn
