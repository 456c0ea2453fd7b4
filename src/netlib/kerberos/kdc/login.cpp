#include "netlib/kerberos/kdc/login.h"

namespace tarn {

std::string KrbLogin::EnctypeNames() const {
  std::string names;
  for (uint8_t enctype : enctypes) names += (names.empty() ? "" : ",") + std::string(KrbEnctypeName(enctype));
  return names;
}

void KrbLogin::TakeSelection() {
  const KrbKeytabEntry* selected = keytab.Selected();
  if (selected == nullptr) return;
  realm = selected->realm;
  if (service.empty()) service = selected->principal;
}

}  // namespace tarn
