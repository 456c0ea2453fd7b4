// TarnCore: when a setting may change, and how the driver learns of it.
#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "platform/errors.h"

namespace tarn {

int TarnCore::RefuseActive() {
  return SetErrorW(platform::SystemError::kActiveConnections, u"Storage is Active");
}

int TarnCore::RefuseInactive() {
  return SetErrorW(DriverError::kStorageNotActive, u"Storage is Not Active");
}

int TarnCore::CheckGuard(TarnGuard guard) {
  bool is_refused = (guard == TarnGuard::kUntilStorage && volume_.HasStorage()) ||
                    (guard == TarnGuard::kUntilMount && volume_.IsMounted());
  return is_refused ? RefuseActive() : 0;
}

int TarnCore::ChangeSetting(TarnGuard guard, TarnSettingSend send, FunctionRef<void(TarnSettings&)> change) {
  if (int error = CheckGuard(guard)) return error;
  if (send != nullptr && volume_.IsMounted()) {
    TarnSettings changed = settings_;
    change(changed);
    if (!send(volume_.StorageId(), changed)) return SetErrorFromSystem(platform::GetLastError());
  }
  change(settings_);
  return 0;
}

int TarnCore::SetAllInMainThread(bool on) {
  if (int error = CheckGuard(TarnGuard::kUntilStorage)) return error;
  volume_.Owner().Set(on);
  return 0;
}

}  // namespace tarn
