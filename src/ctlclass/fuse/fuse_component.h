// The component with which an application serves a file system by FUSE-style operations. Beneath it is the core of the
// virtual volume: this class mounts it and shows the part of its settings that such a file system needs.
//
// Any thread may call. Failures of the core become this component's last error.
#pragma once

#include "ctlclass/fuse/fuse_operations.h"
#include "ctlclass/fuse/fuse_tarn_core.h"

namespace tarn {

class FuseComponent : public ComponentBase {
 public:
  explicit FuseComponent(FuseEvents& events) : operations_(*this, events) {}

  FuseEvents& Events() { return operations_.Events(); }
  FuseOperations& Operations() { return operations_; }
  FuseTarnCore& Volume() { return core_; }
  void Close() { core_.Close(); }  // for the owner's destructor, while it can still answer events

  int Config(ConfigSetting& setting, const char** result) override;
  int GetCodePage() const override { return core_.GetCodePage(); }

  // A drive ("X:"), a network name ("\\…") or a folder, "C:\…" or the machine's "/…". The storage lives until Unmount.
  int Mount(const std::u16string& mounting_point);
  int Unmount();

  // What the core reports of a failure is reported here.
  int RunInCore(FunctionRef<int(FuseTarnCore& core)> run);

  // Settings of this component alone.
  int timeout = 30000;  // in milliseconds
  bool async_mounting_point_notifications = true;
  int authentication_id = 0;

 private:
  FuseOperations operations_;
  FuseTarnCore core_{operations_};
};

}  // namespace tarn
