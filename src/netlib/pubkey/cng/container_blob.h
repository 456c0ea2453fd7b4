// Keys of any kind as blobs for the platform's key stores, which hold RSA keys and those of the NIST curves.
#pragma once

#include "netlib/pubkey/records/key_container.h"

namespace tarn::pubkey {

// The private key as RSAPRIVATEBLOB or ECCPRIVATEBLOB. kNoPrivatePart for a public key, kKeyKindRefused for DSA,
// kEcUnsupported for a curve that the platform hasn't.
[[nodiscard]] int KeyToCngPrivateBlob(const KeyContainer& key, ByteString& blob);

// Missing numbers of an RSA key are computed by the platform. Blobs of other keys leave the container as it
// is.
[[nodiscard]] int KeyFromCngBlob(ByteView blob, KeyContainer& key);

}  // namespace tarn::pubkey
