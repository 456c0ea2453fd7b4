// Encrypts the pages of a container where they meet the disk; everything above sees them in the clear. The header of
// each page stays readable, and so do whole pages whose type says so: those of the bitmap, and the root folder.
// Any thread may use one.
#pragma once

#include <span>

#include "vault/crypt/cipher_key.h"

namespace tarn::vault {

class VaultPageCipher {
 public:
  VaultPageCipher(const VaultCryptHooks& hooks, VaultCipherKey key) : hooks_(hooks), key_(std::move(key)) {}

  static bool IsPlain(const uint8_t* page);

  // In place. To write only the beginning of a page, only that has to be encrypted, unless the cipher wants all.
  [[nodiscard]] int Encrypt(uint32_t number, std::span<uint8_t> page) const;
  [[nodiscard]] int Decrypt(uint32_t number, std::span<uint8_t> page) const;
  bool WholePagesOnly() const { return key_.IsApplications(); }

 private:
  const VaultCryptHooks hooks_;
  const VaultCipherKey key_;
};

}  // namespace tarn::vault
