// A key with the identifier of its algorithm, as certificates and PKCS #8 hold it.
#pragma once

#include "netlib/pubkey/records/algorithm_identifier.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

using pubkey::AlgorithmIdentifier;
using pubkey::KeyContainer;

struct PublicKeyInfo {
  AlgorithmIdentifier algorithm;
  KeyContainer key;
};

}  // namespace tarn::pki
