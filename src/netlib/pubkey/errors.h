// The result codes of big numbers, RSA, DSA, Diffie–Hellman and elliptic curves. Statuses of the platform's
// pass through as they are; no random bytes is CryptoError::kNotOnPlatform.
#pragma once

namespace tarn::pubkey {

struct PubkeyError {
  enum : int {
    kNoKeyHandle = -2,  // a platform object was given no key
    kNoSigningKey = 272,
    kDhGroupRefused = 278,
    kDamagedBlob = 280,
    kNoPrivatePart = 290,
    kKeyKindRefused = 1424,  // by the form or the store that a key was to go to

    kRsaNoModulus = 1101,
    kRsaZeroModulus = 1102,
    kRsaNoExponent = 1103,
    kRsaZeroPublicExponent = 1104,
    kRsaZeroPrivateExponent = 1105,
    kRsaUnknownHash = 1106,
    kRsaNoDigest = 1107,
    kRsaNoSignature = 1108,
    kRsaDigestLength = 1109,
    kRsaNoPublicKey = 1110,
    kRsaNoPrivateKey = 1111,  // or one that is not the public key's
    kRsaModulusTooShort = 1112,
    kRsaNoInput = 1113,
    kRsaBadBlock = 1114,
    kRsaBlockType = 1115,
    kRsaShortPadding = 1116,
    kRsaNoSeparator = 1117,
    kRsaMessageTooLong = 1118,
    kRsaPssMismatch = 1119,

    kDsaIncompleteKey = 1201,
    kDsaNoDigest = 1202,
    kDsaNoParameters = 1203,
    kDsaNoPrivateKey = 1204,
    kDsaNoSignature = 1205,
    kKeySize = 1206,

    kEcInvalidKey = 1401,
    kEcNoDigest = 1402,
    kEcNoPublicKey = 1403,  // or a public value that must not be used
    kEcNoPrivateKey = 1404,
    kEcNoSignature = 1405,
    kEcPrfSeedLength = 1407,
    kEcPrfNoLabel = 1408,
    kEcKeyBlob = 1409,  // the platform's, of no known curve
    kEcUnsupported = 1410,
    kEcNoAlgorithmId = 1411,
    kEcNoPartyUInfo = 1412,
    kEcNoPartyVInfo = 1413,
    kEcCurvesDiffer = 1414,
    kIesKdfHash = 1415,
    kIesMacHash = 1416,
    kIesScheme = 1417,
    kIesBadMessage = 1418,

    kDivisionByZero = 2001,
    kNotInvertible = 2002,
    kModulusNotPositive = 2003,
    kNegativeExponent = 2004,
  };
};

}  // namespace tarn::pubkey
