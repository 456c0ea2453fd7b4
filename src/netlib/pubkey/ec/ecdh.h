// What a key agreement on curves needs whoever does the work, the library's own engine or the platform.
#pragma once

#include "netlib/pubkey/interfaces.h"

namespace tarn::pubkey {

// The length of TLS's master secret, which its function makes.
constexpr int kTlsSecretBytes = 48;

// That both keys are there, on one curve, and that nothing is missing which the derivation needs.
[[nodiscard]] int CheckEcdhInput(const EcKeyData& own, const EcKeyData& peer, int kdf,
                                 const EcdhKdfInput& input);
[[nodiscard]] int CheckEcdhInput(const EcKeyData& own, const EcKeyData& peer, const ConcatKdfInput& input);

// The raw secret: the shared point's x, or its u on the Montgomery curves.
[[nodiscard]] int EcdhComputeSharedSecret(const EcKeyData& own, const EcKeyData& peer, ByteString& secret);

}  // namespace tarn::pubkey
