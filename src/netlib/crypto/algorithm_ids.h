// The numbers and names of all algorithms, and what is known about each without running it. Names ignore case; a
// null one counts as empty.
#pragma once

#include <cstdint>

namespace tarn::crypto {

struct AlgorithmId {
  enum : int {
    kNone = -1,
    kAes = 0,
    kDes = 1,
    kTripleDes = 2,
    kCast5 = 3,
    kBlowfish = 4,
    kTwofish = 5,
    kIdea = 6,
    kRc4 = 7,
    kRc2 = 8,
    kTea = 9,
    kXtea = 10,
    kXxtea = 11,
    kRijndael = 12,
    kChaCha20 = 13,
    kSalsa20 = 14,
    kAesGcm = 15,
    kAesOcb = 16,
    kChaCha20Poly1305 = 17,

    kRsa = 18,
    kDsa = 19,
    kEcc = 22,

    kSha1 = 23,
    kMd5 = 24,
    kSha256 = 25,
    kSha224 = 26,
    kSha512 = 27,
    kSha512_224 = 28,
    kSha512_256 = 29,
    kSha384 = 30,
    kRipemd160 = 31,
    kMd4 = 32,
    kMd2 = 33,
    kMd5Sha1 = 34,
    kSha3_224 = 35,
    kSha3_256 = 36,
    kSha3_384 = 37,
    kSha3_512 = 38,
    kShake128 = 39,
    kShake256 = 40,
    kKeccak224 = 41,
    kKeccak256 = 42,
    kKeccak384 = 43,
    kKeccak512 = 44,

    kHmacSha1 = 45,
    kHmacMd5 = 46,
    kHmacSha256 = 47,
    kHmacSha224 = 48,
    kHmacSha512 = 49,
    kHmacSha384 = 50,
    kHmacRipemd160 = 51,

    kUmac = 52,
    kPlatformXtsKey = 53,
  };
};

// "SHA256", "sha-256"; -1 for another name.
int HashAlgorithmIdFromName(const char* name);
// Any name that holds HMAC and then a hash, such as "hmacsha256" or "HMAC-SHA256"; -1.
int HmacAlgorithmIdFromName(const char* name);
// "aes", "3des", also between blanks. CryptoError::kUnknownAlgorithm, which is no algorithm's number either.
int CipherAlgorithmIdFromName(const char* name);

const char* CipherAlgorithmName(int id);      // empty for another number
const char* HmacAlgorithmHashName(int id);    // null for another number, HMAC-SHA224 and HMAC-RIPEMD160
int GetHashSize(int id);                      // of a hash or an HMAC in bytes; -1
int CipherBlockSizeByName(const char* name);  // in bits; -1
int CipherTagLengthByName(const char* name);  // of AES-GCM and ChaCha20-Poly1305, in bytes; 0

// The number by which the library's own classes know an algorithm; -1.
int HashLocalIndex(int id);
int HmacLocalIndex(int id);
int CipherLocalIndex(int id);

// The number by which CngHasher and CngHmac know it; -1 when the platform doesn't serve it.
int HashPlatformIndex(int id);
int HmacPlatformIndex(int id);

// Whether UseFIPSCompliantAPI lets it pass. SHA-224 does, though the platform lacks it.
bool IsFipsHash(int id);
bool IsFipsHmac(int id);
bool IsFipsCipher(int id);  // Triple DES only with Allow3DESInFIPS

}  // namespace tarn::crypto
