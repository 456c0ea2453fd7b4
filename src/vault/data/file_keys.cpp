#include "vault/data/file_keys.h"

#include "vault/base/os.h"

namespace tarn::vault {

void FileKeyCache::Put(uint32_t seed, const VaultHash& check, VaultCipherKey key, uint32_t seconds) {
  constexpr uint64_t kSecond = 10'000'000;
  std::lock_guard lock(lock_);
  keys_.insert_or_assign(seed,
                         Kept{check, std::move(key), seconds != 0 ? VaultNow() + seconds * kSecond : 0});
}

bool FileKeyCache::Take(uint32_t seed, const VaultHash& check, VaultCipherKey* key) {
  std::lock_guard lock(lock_);
  auto found = keys_.find(seed);
  if (found == keys_.end()) return false;
  const Kept& kept = found->second;
  const uint64_t now = VaultNow();
  const bool is_valid = kept.check == check && (kept.until == 0 || kept.until >= now);
  if (is_valid) *key = kept.key.Copy();
  if (kept.until < now) keys_.erase(found);
  return is_valid;
}

void FileKeyCache::Remove(uint32_t seed) {
  std::lock_guard lock(lock_);
  keys_.erase(seed);
}

void FileKeyCache::Clear() {
  std::lock_guard lock(lock_);
  keys_.clear();
}

}  // namespace tarn::vault
