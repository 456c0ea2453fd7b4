#include "drvsuplib/install/install_run.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/install/bus_device.h"
#include "drvsuplib/install/cabinet.h"
#include "drvsuplib/install/files.h"
#include "drvsuplib/install/folders.h"
#include "drvsuplib/misc/event_log_switch.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "drvsuplib/misc/privileges.h"
#include "platform/error_words.h"
#include "platform/errors.h"
#include "platform/files/machine.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kNoProduct = u"{00000000-0000-0000-0000-000000000000}";

bool FailWithMessage(int error, const std::string& message) {
  DsLogWrite(platform::EventType::kError, message);
  return Fail(error);
}

// Everything goes into the state folder: whoever can't write there hears its name.
bool FailAtStateFolder(int error, const std::string& message) {
  DsLogWrite(platform::EventType::kError, message);
  platform::FailWithWords(error, platform::Machine::Current().StateFolder() + " can't be written.");
  return false;
}

uint32_t EffectiveFlags(const CabRemoval& removal) {
  uint32_t flags = removal.flags & (RemovalFlag::kOlderVersions | RemovalFlag::kCurrentVersion);
  if (removal.older_names.empty()) flags &= ~uint32_t{RemovalFlag::kOlderVersions};
  return flags != 0 ? flags : uint32_t{RemovalFlag::kCurrentVersion};
}

// The folder of that name is deleted with all that is in it.
bool CanNameFolder(std::u16string_view product) {
  return product.find_first_of(u"\\/:") == product.npos && product != u"." && product != u"..";
}

}  // namespace

InstallRun::InstallRun(const CabModules& modules, const CabInstallation& installation)
    : mode_(ModuleMode::kInstall),
      modules_(modules),
      installation_(installation),
      flags_(RemovalFlag::kCurrentVersion),
      base_name_(WithoutExtension(modules.driver_file)) {}

InstallRun::InstallRun(const CabModules& modules, const CabRemoval& removal)
    : mode_(ModuleMode::kRemove),
      modules_(modules),
      removal_(removal),
      flags_(EffectiveFlags(removal)),
      base_name_(WithoutExtension(modules.driver_file)) {}

InstallRun::~InstallRun() {
  if (unpacked_.empty()) return;
  const int error = platform::GetLastError();
  (void)!DsDeleteDirectoryRecursively(unpacked_);
  platform::SetLastError(error);
}

bool InstallRun::Run(uint32_t* restart) {
  if (!CheckCabinet() || !CheckRemoval()) return false;
  *restart = 0;
  if (!Unpack() || !InstallEventModule() || !PrepareDirectory()) return false;
  if (!modules_.product.empty()) DsCreatePnpBusDevice(modules_.product.text());
  uint32_t bit = 1;
  for (const std::u16string& module : modules_.modules) {
    bool needs_restart = false;
    if (!Process(module, &needs_restart)) return false;
    if (needs_restart) *restart |= bit;
    bit <<= 1;
  }
  return true;
}

bool InstallRun::CheckCabinet() const {
  if (!DsFileExists(modules_.cabinet))
    return FailWithMessage(
        SystemError::kFileNotFound,
        DsLogFormat("CAB file not found or is a directory. The path to CAB is %S", modules_.cabinet.c_str()));
  if (!DsDoesUserHaveAdminRights())
    return FailAtStateFolder(SystemError::kPrivilegeNotHeld,
                             DsLogFormat("%d", SystemError::kPrivilegeNotHeld));
  return modules_.skip_signer_check || DsRequireCabSigner(modules_.cabinet, kMaker);
}

bool InstallRun::CheckRemoval() const {
  const bool asks = (flags_ & RemovalFlag::kCurrentVersion) && removal_.may_remove;
  if (!asks || removal_.may_remove()) return true;
  DsLogCallFailure("ReadyToUninstall");
  return false;
}

bool InstallRun::Unpack() {
  const std::u16string name = modules_.product.empty() ? std::u16string(kNoProduct) : modules_.product.text();
  if (!CanNameFolder(name)) return Fail(SystemError::kInvalidParameter);
  // Beside what is installed: in the system's temporary folder another user could have taken the name.
  const std::u16string own = DsGetWindowsDirectory() + u"\\Temp";
  const std::u16string folder = own + u"\\" + name;
  int error = DsCreateDirectoryRecursively(own) ? 0 : platform::GetLastError();
  if (error == 0) {
    (void)!DsDeleteDirectoryRecursively(folder);  // what a run that was killed left there
    error = DsCreateDirectoryWithLimitedAccess(folder);
  }
  if (error != 0)
    return FailAtStateFolder(
        error, DsLogFormat("A temporary directory could not be created due to error %d", error));
  unpacked_ = folder;
  // Once more, as the file that was checked may no longer be the one that is copied.
  if (DsExtractCab(modules_.cabinet, folder, modules_.skip_signer_check ? u"" : kMaker)) return true;
  error = platform::GetLastError();
  return FailWithMessage(
      error, DsLogFormat("CAB file extraction into '%S' failed with error code %d", folder.c_str(), error));
}

bool InstallRun::InstallEventModule() const {
  const std::u16string& name = installation_.event_module;
  if (name.empty()) return true;
  const std::u16string target = DsComposeSystemDirPath(DsGetNativeMachine(), name);
  if (target.empty()) return false;
  (void)!DsCopyFile(unpacked_ + u"\\" + name, target);
  if (!EvtLogRegisterMsgDll(name)) DsLogError(platform::GetLastError());
  return true;
}

bool InstallRun::PrepareDirectory() {
  if (modules_.directory.empty()) return true;
  const std::u16string windows = DsGetWindowsDirectory();
  if (windows.empty()) return false;
  if (IsInFolder(modules_.directory, windows)) return true;
  directory_ = modules_.directory;
  return !Installs() || DsCreateDirectoryRecursively(directory_);
}

}  // namespace tarn
