// The forms in which ECDSA signatures arrive: r and s back to back, or the DER SEQUENCE of two INTEGERs.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

// Finds r and s in a DER signature. Long lengths are taken and bytes behind s ignored; false when it isn't DER.
[[nodiscard]] bool DerDecodeEcdsaSignature(ByteView signature, ByteView* r, ByteView* s);

// r and s of a DER signature, both as long as the curve's coordinates; empty for one that isn't DER.
// kIndexOutOfBounds when one of them is longer.
[[nodiscard]] int EcdsaDerToRawSignature(ByteView signature, int curve_id, ByteString& out);

}  // namespace tarn::pubkey
