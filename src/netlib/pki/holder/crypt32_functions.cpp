#include "netlib/pki/holder/crypt32_functions.h"

namespace tarn::pki {

Crypt32Functions& Crypt32() {
  // Never destroyed: threads may outlive the static objects when the process ends.
  static Crypt32Functions* functions = [] {
    auto* made = new Crypt32Functions;
    made->Load();
    return made;
  }();
  return *functions;
}

bool PlatformCertificate::HasKey() const {
  uint32_t length = 0;
  return handle_ != 0 &&
         Crypt32().GetProperty(handle_, platform::CertProperty::kKeySpec, nullptr, &length) != 0;
}

}  // namespace tarn::pki
