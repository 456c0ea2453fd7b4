// New keys on curves under the process's settings: by the library's own code, or by the platform.
#pragma once

#include "netlib/crypto/algorithm.h"
#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pubkey {

// `path` is one of CryptoPath; with UseFIPSCompliantAPI it is always the platform, which has the NIST curves only:
// kEcUnsupported for any other, and then the text, unless it is null, says why.
[[nodiscard]] int EcGenerateKeyForCurve(int curve_id, EcKeyData& key, int path = crypto::CryptoPath::kDefault,
                                        ByteString* error_text = nullptr);

}  // namespace tarn::pubkey
