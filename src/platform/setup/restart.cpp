/*
 * Does to the saved machine what a restart of the computer would: drivers stop first, then
 * services marked for deletion, removed devices and pending renames get their turn.
 * CatchUpWithRestart sets this off when the boot id saved in the registry differs from the current
 * one, and saves the current one afterwards. Both leave the thread's last error as they found it.
 */
#include "platform/setup/restart.h"

#include <atomic>

#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/setup/devices.h"
#include "platform/system/machine_lock.h"
#include "platform/system/pending_renames.h"
#include "platform/system/registry.h"

namespace tarn::platform {

namespace {

// A deleted service whose driver still ran is gone now.
void DropDeletedServices() {
  std::u16string name;
  // The index moves on only past keys that stay. When key 2 is deleted the former key 3 takes its
  // place, so 2 is read again; a key that can't be deleted is passed over, or the loop would not
  // end.
  for (int i = 0; RegistryEnumKey(kServicesKey, i, &name) == 0;) {
    const std::u16string key = std::u16string(kServicesKey) + u"\\" + name;
    RegistryValue flag;
    const bool is_deleted = RegistryRead(key, u"DeleteFlag", &flag) == 0 && flag.Number() != 0;
    if (!is_deleted || RegistryDeleteTree(key) != 0) ++i;
  }
}

// A machine without a saved boot id doesn't count as restarted.
bool HasRestarted() {
  RegistryValue boot;
  return RegistryRead(kSessionManager, kBootId, &boot) == 0 && boot.Text() != CurrentBootId();
}

}  // namespace

void Machine::Restart() {
  const int last_error = GetLastError();
  MachineLock lock;
  StopAllDrivers();
  DropDeletedServices();
  DropRemovedDevices();
  RunPendingRenames();
  SetLastError(last_error);
}

void CatchUpWithRestart() {
  static std::atomic<uint64_t> last_checked{0};  // no process outlives its computer's restart
  const uint64_t machine = CurrentRegistryVersion().machine;
  // The exchange lets one of several threads go on to the registry; the others return at once.
  if (last_checked.exchange(machine) == machine) return;
  const int last_error = GetLastError();
  if (HasRestarted()) {
    MachineLock lock;
    if (HasRestarted()) {  // another process may have been here first
      Machine::Restart();
      (void)!RegistryWrite(kSessionManager, kBootId, RegistryText(CurrentBootId()));
    }
  }
  SetLastError(last_error);
}

}  // namespace tarn::platform
