#include "ctlclass/tarn/icon_methods.h"

#include "ctlclass/tarn/tarn_core.h"
#include "drvsuplib/errors.h"
#include "tarnapi/icons.h"

namespace tarn {

namespace {

// Whose companion module it is follows from the product, unless a storage says it already.
int InitializeFor(ComponentBase& core, const char16_t* product_guid) {
  TarnVolume& volume = TarnCoreOf(core).Volume();
  return volume.HasStorage() || *product_guid == 0 ? 0 : volume.Initialize(product_guid);
}

}  // namespace

int IsIconInstalled(ComponentBase&, MethodCall& call) {
  call.SetInt(1, TarnIconInstalled(call.Text(0)));
  return 0;
}

int InstallIcon(ComponentBase& core, MethodCall& call) {
  if (int error = InitializeFor(core, call.Text(1))) return error;
  bool changed = false;
  const int error = ErrorUnless(TarnInstallIcon(call.Text(0), call.Text(2), &changed));
  call.SetInt(3, changed);
  return error;
}

int UninstallIcon(ComponentBase& core, MethodCall& call) {
  if (int error = InitializeFor(core, call.Text(0))) return error;
  bool changed = false;
  const int error = ErrorUnless(TarnUninstallIcon(call.Text(1), &changed));
  call.SetInt(2, changed);
  return error;
}

int SetIcon(ComponentBase& core, MethodCall& call) {
  TarnVolume& volume = TarnCoreOf(core).Volume();
  if (!volume.HasStorage()) return TarnCoreOf(core).RefuseInactive();
  return ErrorUnless(TarnSetIcon(volume.StorageId(), call.Text(0)));
}

int ResetIcon(ComponentBase& core, MethodCall&) {
  TarnVolume& volume = TarnCoreOf(core).Volume();
  if (!volume.HasStorage()) return TarnCoreOf(core).RefuseInactive();
  return ErrorUnless(TarnResetIcon(volume.StorageId()));
}

}  // namespace tarn
