// Keys of encrypted files that were given once and serve later openings. A file is known by the seed of its
// encryption, which stays the same when its pages move. Any thread may call anything here.
#pragma once

#include <cstdint>
#include <mutex>
#include <unordered_map>

#include "vault/crypt/cipher_key.h"

namespace tarn::vault {

class FileKeyCache {
 public:
  // Without a time it serves the next opening only. `check` is what the file knows its password by.
  void Put(uint32_t seed, const VaultHash& check, VaultCipherKey key, uint32_t seconds);
  // False when there is none, or when it was for another password.
  bool Take(uint32_t seed, const VaultHash& check, VaultCipherKey* key);
  void Remove(uint32_t seed);
  void Clear();

 private:
  struct Kept {
    VaultHash check;
    VaultCipherKey key;
    uint64_t until = 0;  // 0 = once
  };
  std::mutex lock_;  // guards the keys
  std::unordered_map<uint32_t, Kept> keys_;
};

}  // namespace tarn::vault
