// The traditional password hash of Unix, crypt(3): DES with the password as key and two characters of salt. And DES over
// rows of blocks.
//
//   if (CryptDesCrypt(password, stored) == stored) …
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace tarn::crypto {

// The salt and eleven characters. Of the password the first eight bytes count, of the setting the first two: what is
// missing there is a dot.
std::string CryptDesCrypt(const char* password, const char* setting);

// In place, over blocks of 8 bytes and with a key of as many.
void CryptDesEncryptEcb(uint8_t* data, size_t blocks, const uint8_t* key);
void CryptDesDecryptEcb(uint8_t* data, size_t blocks, const uint8_t* key);
void CryptDesCbcEncrypt(uint8_t* data, size_t blocks, const uint8_t* key, const uint8_t* iv);
void CryptDesCbcDecrypt(uint8_t* data, size_t blocks, const uint8_t* key, const uint8_t* iv);

}  // namespace tarn::crypto
