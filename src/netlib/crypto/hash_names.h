// Names of hashes as signatures, TLS and the platform write them. Names ignore case.
#pragma once

#include <cstdint>

#include "netlib/base/text/string.h"

namespace tarn::crypto {

// Appends what stands before the digest in a PKCS #1 signature (RFC 8017, 9.2); its last byte is the digest's length.
// Without a name SHA-1 is meant, "MD5SHA1" has that length alone, and "RAW" empties the output.
// Any other name is CryptoError::kUnknownHashName.
[[nodiscard]] int HashDigestInfoPrefix(const char* name, ByteString& out);

// Whether RSA may sign and verify with the hash while UseFIPSCompliantAPI is on.
bool IsFipsHashName(const char* name);

// The hash of a signature scheme of TLS 1.3: empty for EdDSA, null for an unknown one.
const char* HashIdToName(uint16_t signature_scheme);
// The hash of a signature-and-hash pair of TLS 1.2; empty for none and for an unknown one.
const char* HashNameForSignatureHash(uint16_t pair);

// The platform's name of the hash, SHA-1's without a name; null for "RAW" and unknown ones.
const char16_t* CngHashName(const char* name);

// The number of a CryptoAPI algorithm such as "CALG_AES_256". False, and nothing stored, for an unknown name.
bool CapiAlgIdFromName(const char* name, uint32_t* id);

}  // namespace tarn::crypto
