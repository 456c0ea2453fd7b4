#include "ctlclass/tarn/install_methods.h"

#include "drvsuplib/errors.h"
#include "tarnapi/install.h"
#include "tarnapi/storage.h"

namespace tarn {

int Install(ComponentBase&, MethodCall& call) {
  constexpr int kAnswer = 5;
  uint32_t restart = 0;
  const int error =
      ErrorUnless(TarnInstall(call.Text(0), call.Text(1), call.Text(2), static_cast<uint32_t>(call.Int(4)),
                              static_cast<uint32_t>(call.Int(3)), &restart));
  call.SetInt(kAnswer, restart);
  return error;
}

int Uninstall(ComponentBase&, MethodCall& call) {
  constexpr int kAnswer = 4;
  uint32_t restart = 0;
  const int error = ErrorUnless(
      TarnInitialize(call.Text(1)) &&
      TarnUninstall(call.Text(0), call.Text(1), call.Text(2), static_cast<uint32_t>(call.Int(3)), &restart));
  call.SetInt(kAnswer, restart);
  return error;
}

}  // namespace tarn
