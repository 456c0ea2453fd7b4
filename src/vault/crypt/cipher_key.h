// A key and what the ciphers make of it. Used for whole pages of a container, and for the data of single files.
//
//   VaultCipherKey key;
//   if (int error = VaultCipherKey::Make(hooks, mode, password, random, legacy, &key)) return error;
//   return key.Encrypt(hooks, bytes, number, word);
//
// Any thread may use a key that nobody changes. It wipes what it knows when it goes.
#pragma once

#include <memory>
#include <vector>

#include "vault/crypt/password.h"

namespace tarn::vault {

class VaultCipherKey {
 public:
  VaultCipherKey();
  VaultCipherKey(VaultCipherKey&&) noexcept;
  VaultCipherKey& operator=(VaultCipherKey&&) noexcept;
  ~VaultCipherKey();

  // A key for mode 0 leaves the bytes as they are. On an error `made` stays what it was.
  [[nodiscard]] static int Make(const VaultCryptHooks& hooks, uint8_t mode, Password password,
                                uint32_t random, bool legacy, VaultCipherKey* made);
  VaultCipherKey Copy() const;

  bool Encrypts() const { return cipher_ != CipherMode::kNone; }
  bool IsApplications() const {
    return cipher_ >= CipherMode::kApplication32 && cipher_ <= CipherMode::kApplication128;
  }

  // In place; whole blocks of 16 bytes. The number gives equal bytes in different places different forms. The word
  // goes to the application's ciphers only.
  [[nodiscard]] int Encrypt(const VaultCryptHooks& hooks, std::span<uint8_t> bytes, uint32_t number,
                            uint32_t word) const;
  [[nodiscard]] int Decrypt(const VaultCryptHooks& hooks, std::span<uint8_t> bytes, uint32_t number,
                            uint32_t word) const;

 private:
  struct Schedules;
  [[nodiscard]] int Crypt(const VaultCryptHooks& hooks, bool encrypt, std::span<uint8_t> bytes,
                          uint32_t number, uint32_t word) const;

  uint8_t cipher_ = CipherMode::kNone;
  std::vector<uint8_t> key_;
  std::unique_ptr<Schedules> schedules_;
};

}  // namespace tarn::vault
