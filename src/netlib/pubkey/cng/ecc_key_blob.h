// Keys of the NIST curves in the form that the platform's key store takes and gives: a magic, the length of a
// coordinate, x, y and for private keys d.
#pragma once

#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pubkey {

// kEcUnsupported for other curves. The point of a private key may be missing, the platform computes it.
[[nodiscard]] int EcKeyToCngBlob(const EcKeyData& key, bool with_private_key, bool for_agreement,
                                 ByteString& out);

// The curve shows in the blob's length; kEcKeyBlob for that of none.
[[nodiscard]] int EcKeyFromCngBlob(ByteView blob, EcKeyData& key);

}  // namespace tarn::pubkey
