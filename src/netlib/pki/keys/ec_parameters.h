// Which curve a key's parameters mean (RFC 3279, 2.3.5): the identifier of one, or all its numbers.
#pragma once

#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pki {

// Numbers count for the NIST and Koblitz curves that keys can be on, with the published base point and no other.
// Error::kRefused for an unknown identifier, kBadElement for numbers of another curve and for no parameters.
[[nodiscard]] int EcParametersParse(ByteView der, int* curve_id);

}  // namespace tarn::pki
