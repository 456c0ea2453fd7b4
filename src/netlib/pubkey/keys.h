// Making keys by name or size, completing and exporting them. With UseFIPSCompliantAPI the platform does the
// work, else the library's own code; where a path can be chosen, it is one of CryptoPath's.
//
// Results are codes of PubkeyError and CryptoError or the platform's statuses; outputs are written on success
// only.
#pragma once

#include "netlib/crypto/algorithm.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pubkey {

// kRefusedInFips for less than 2048 bits, and why as `error_text`, which may be null.
[[nodiscard]] int RsaCreateKeyParameters(int bits, RsaKeyData& key, ByteString* error_text = nullptr);
[[nodiscard]] int DsaCreateKeyParameters(int bits, DsaKeyData& key, ByteString* error_text = nullptr);
// The platform has the curves P-256, P-384 and P-521 only: kEcUnsupported and a text for all others.
[[nodiscard]] int EcGenerateKeyForCurve(int curve_id, EcKeyData& key, int path = crypto::CryptoPath::kDefault,
                                        ByteString* error_text = nullptr);

// "RSA", "DSA", "ECDSA_P256", "ECDSA_SECP256K1", "ECDSA_BRAINPOOLP256R1", "ED25519" and the like, in any
// case. The size counts for the first two. Other names are CryptoError::kUnknownAlgorithm.
[[nodiscard]] int CreateKeyByAlgorithmName(const char* name, int bits, KeyContainer& key);

// Computes the numbers that speed up the private operation, and the public point.
[[nodiscard]] int RsaKeyComplete(RsaKeyData& key, int path = crypto::CryptoPath::kDefault);
[[nodiscard]] int EccKeyComplete(EcKeyData& key);

}  // namespace tarn::pubkey
