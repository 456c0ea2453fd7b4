// Keys out of their DER forms: PKCS #1, the older form of DSA, SEC 1, PKCS #8 and SubjectPublicKeyInfo. Numbers of
// PKCS #8 keep the zero that makes them positive, the other forms lose it, but for RSA's public exponent.
//
// Codes are those of the DER readers; kBadElement for an unknown algorithm or curve parameters that are none of ours,
// Error::kRefused for the identifier of an unknown curve. After a failure the key may be half filled.
#pragma once

#include "netlib/pki/keys/public_key_info.h"

namespace tarn::pki {

[[nodiscard]] int RsaPrivateKeyDecode(ByteView der, pubkey::RsaKeyData& key);
[[nodiscard]] int RsaPublicKeyDecode(ByteView der, pubkey::RsaKeyData& key);
[[nodiscard]] int DsaPublicKeyDecode(ByteView der, pubkey::DsaKeyData& key);  // p, q, g and y
// These two also take PKCS #8.
[[nodiscard]] int DsaPrivateKeyDecode(ByteView der, pubkey::DsaKeyData& key);
[[nodiscard]] int EcPrivateKeyDecode(ByteView der, pubkey::EcKeyData& key);

// A PrivateKeyInfo (PKCS #8), with its attributes.
[[nodiscard]] int KeyParseByAlgorithmOid(ByteView der, PublicKeyInfo& info);
// A SubjectPublicKeyInfo. An unknown algorithm gives no key and is no error.
[[nodiscard]] int KeyParseByAlgorithmName(ByteView der, PublicKeyInfo& info);
[[nodiscard]] int SubjectPublicKeyInfoToKey(ByteView der, KeyContainer& key);
// The key's bits alone. kBadElement unless it has exactly two parts.
[[nodiscard]] int SubjectPublicKeyInfoParse(ByteView der, ByteView* bits);

// Whether a text is Base64 with nothing but white space between.
bool IsBase64Text(ByteView text);

}  // namespace tarn::pki
