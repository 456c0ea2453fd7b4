// From a password to the hash that recognises it and the key that encrypts. A container and an encrypted file do
// the same with their own random values. Who can compare the stored hash learns nothing about the key.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "vault/base/keyed_hash.h"

namespace tarn::vault {

// The low bits of an encryption mode are the cipher, the high ones say where its key comes from.
struct CipherMode {
  enum : uint8_t {
    kNone = 0,
    kUsual = 1,  // what users ask for; stored as kAes
    kAes = 2,
    kApplication32 = 3,  // with the length of their keys in bytes
    kApplication64 = 4,
    kApplication128 = 5,
    kCamellia = 6,
    kCipherMask = 0x1F,
    kKeyFromPassword = 0x00,
    kKeyFromApplication = 0x20,
    kPasswordIsKey = 0x40,
    kKeyMask = 0xE0,
  };
};
constexpr uint8_t StoredMode(uint8_t mode) {
  return mode == CipherMode::kUsual ? uint8_t{CipherMode::kAes} : mode;
}

// What the application can do itself; each returns 0 or an error. Any may be missing.
struct VaultCryptHooks {
  using DeriveCallback = int (*)(void* context, const void* password, uint32_t length, const void* salt,
                                 uint32_t salt_length, void* out, uint32_t out_length);
  using CryptCallback = int (*)(void* context, const void* key, uint32_t key_length, const void* iv,
                                uint32_t iv_length, const void* identifier, uint32_t identifier_length,
                                void* data, uint32_t length);
  // Asked for the password of a file. `size` is the buffer's size in bytes, then the password's.
  using PasswordCallback = int (*)(void* context, const char16_t* name, void* password, uint32_t* size,
                                   uint32_t* cache_seconds);

  std::array<uint8_t, 16> identifier = {};  // the container's
  void* context = nullptr;
  DeriveCallback hash = nullptr;
  DeriveCallback key = nullptr;
  CryptCallback encrypt = nullptr;
  CryptCallback decrypt = nullptr;
  PasswordCallback file_password = nullptr;
};

using Password = std::span<const uint8_t>;

// kNoEncryptionHandlers or kInvalidParameter for a mode that can't be used.
[[nodiscard]] int VaultCheckEncryptionMode(const VaultCryptHooks& hooks, uint8_t mode);

uint32_t VaultKeyLength(uint8_t mode, size_t password_length);

// `random` is the container's or the file's own value. Old containers need the legacy form of both.
[[nodiscard]] int VaultPasswordHash(const VaultCryptHooks& hooks, uint8_t mode, Password password,
                                    uint32_t random, bool legacy, VaultHash* hash);
[[nodiscard]] int VaultDeriveKey(const VaultCryptHooks& hooks, uint8_t mode, Password password,
                                 uint32_t random, bool legacy, std::span<uint8_t> key);

// kInvalidPassword unless the password has this hash, in either form.
[[nodiscard]] int VaultCheckPasswordHash(const VaultCryptHooks& hooks, uint8_t mode, Password password,
                                         uint32_t random, const VaultHash& stored, bool* legacy);

}  // namespace tarn::vault
