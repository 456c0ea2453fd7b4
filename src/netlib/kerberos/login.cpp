#include "netlib/kerberos/login.h"

namespace tarn {

void KrbLogin::TakeSelection() {
  const KrbKeytabEntry* selected = keytab.Selected();
  if (selected == nullptr) return;
  realm = selected->realm;
  if (service.empty()) service = selected->principal;
}

}  // namespace tarn
