// AES on a whole buffer in one call, in place. A key has 16, 24 or 32 bytes; with another one the functions do nothing
// and return false.
#pragma once

#include <span>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

// CFB with whole blocks; the initialisation vector has 16 bytes.
[[nodiscard]] bool AesCfbEncryptBuffer(std::span<uint8_t> data, ByteView key, const uint8_t* iv);
[[nodiscard]] bool AesCfbDecryptBuffer(std::span<uint8_t> data, ByteView key, const uint8_t* iv);

// ECB with PKCS #7 padding. Encryption needs room for 16 bytes behind the data; decryption ends with length 0 when the
// last byte can't be a padding's.
[[nodiscard]] bool AesEncryptEcbPadded(uint8_t* data, size_t* length, ByteView key);
[[nodiscard]] bool AesDecryptEcbPadded(uint8_t* data, size_t* length, ByteView key);

// The key stream of zip's AES members, whose counter is little-endian and begins with 1. The 16 bytes of the counter go on
// for the next call; a part of a block uses up a whole one.
[[nodiscard]] bool AesZipCryptBuffer(std::span<uint8_t> data, ByteView key, uint8_t* counter);

}  // namespace tarn::crypto
