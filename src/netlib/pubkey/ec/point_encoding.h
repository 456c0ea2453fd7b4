// Points as key formats, certificates and TLS write them (SEC 1, 2.3.3 and 2.3.4). Coordinates are unsigned numbers,
// the most significant byte first; the point at infinity has two empty ones.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

enum class EcPointForm { kUncompressed, kCompressed, kHybrid };

// False, and nothing changed, for what is no encoding on that curve. Only a compressed point is sure to be on it.
[[nodiscard]] bool EcDecodePoint(ByteView encoded, int curve_id, String& x, String& y);

// kEcInvalidKey for a coordinate that is missing or longer than the curve's.
[[nodiscard]] int EcPointEncode(ByteView x, ByteView y, int curve_id, EcPointForm form, ByteString& out);

}  // namespace tarn::pubkey
