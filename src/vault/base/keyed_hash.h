// The hashes by which a container knows its password. Old containers have a legacy form, in which every SHA-256
// starts from zeros; their passwords go on working.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tarn::vault {

using VaultHash = std::array<uint8_t, 32>;

VaultHash VaultHashBuffer(const void* data, size_t length, bool legacy = false);

// HMAC-SHA-256 of the first piece of data followed by the second.
VaultHash VaultHmacSha256(const void* key, size_t key_length, const void* data_1, size_t length_1,
                          const void* data_2, size_t length_2, bool legacy = false);

// PBKDF2 over that. Only whole blocks of 32 bytes are filled; the rest of `out` stays.
void VaultPbkdf2(const void* password, size_t password_length, const void* salt, size_t salt_length,
                 uint32_t iterations, uint8_t* out, size_t length, bool legacy = false);

}  // namespace tarn::vault
