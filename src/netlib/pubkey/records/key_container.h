// A key of any kind; `kind` says which of the records is in use.
#pragma once

#include "netlib/pubkey/records/dsa_key_data.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/rsa_key_data.h"

namespace tarn::pubkey {

struct KeyContainer {
  enum Kind : int {
    kNoKey = 0,
    kRsa = 1,
    kDsa = 2,
    kEllipticCurve = 3,
    kEdwards = 4,  // the curves whose keys are byte strings of their own form
  };

  Kind kind = kNoKey;
  RsaKeyData rsa;
  DsaKeyData dsa;
  EcKeyData ec;       // kEllipticCurve
  EcKeyData edwards;  // kEdwards
};

}  // namespace tarn::pubkey
