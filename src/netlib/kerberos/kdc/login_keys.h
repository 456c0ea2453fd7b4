// The key by which a client and the KDC know each other: the password's, or one of the keytab. Which one the KDC means it has
// told in hints, and then in its reply.
#pragma once

#include <string>

#include "netlib/kerberos/base/kerberos_log.h"
#include "netlib/kerberos/kdc/kdc_hints.h"
#include "netlib/kerberos/kdc/login.h"

namespace tarn {

class LoginKeys {
 public:
  LoginKeys(ComponentBase& owner, KerberosLog& log, KrbLogin& login)
      : owner_(owner), log_(log), login_(login) {}

  void Reset();

  // Chooses the type for what the next request is to show; kNone until then. KerberosError::kWrongKey when the KDC knows none that
  // this client allows and has a key of.
  [[nodiscard]] int Choose(const KdcHints& hints);
  int ChosenEnctype() const { return chosen_; }

  // The key stays where it is until the next one is asked for. Without a version it is the newest.
  [[nodiscard]] int Find(int enctype, const KrbKey** key) { return Find(enctype, -1, {}, key); }
  [[nodiscard]] int Find(int enctype, int version, const KdcHints& hints, const KrbKey** key);

 private:
  bool Has(int enctype, int version = -1);
  int NoneInCommon();
  const KdcHints::Entry* TakeSalt(const KdcHints& hints, int enctype);
  int FromPassword(int enctype, ByteView parameters, const KrbKey** key);

  ComponentBase& owner_;
  KerberosLog& log_;
  KrbLogin& login_;
  int chosen_ = KrbEnctype::kNone;
  std::string salt_;  // empty: the usual one

  // Takes most of a login's time, and is needed twice.
  struct PasswordKey {
    KrbKey key;
    std::string salt;
    String parameters;
  };
  PasswordKey known_;
};

}  // namespace tarn
