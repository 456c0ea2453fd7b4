#include "vault/upkeep/keys.h"

#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/paths/files.h"
#include "vault/paths/path_walk.h"
#include "vault/upkeep/reencryption.h"

namespace tarn::vault {

namespace {

// Nobody begins to work in the container while this lives.
class Standstill {
 public:
  explicit Standstill(VaultTxManager& manager) : manager_(manager), error_(VaultTxManagerPause(manager)) {}
  ~Standstill() {
    if (error_ == 0) VaultTxManagerResume(manager_);
  }
  Standstill(const Standstill&) = delete;
  Standstill& operator=(const Standstill&) = delete;
  int error() const { return error_; }

 private:
  VaultTxManager& manager_;
  const int error_;
};

int Check(VaultHandle& handle, const HeaderPage& header, Password password, bool* legacy) {
  VaultHash stored;
  std::copy_n(header.bytes() + HeaderOffset::kPasswordHash, stored.size(), stored.begin());
  return VaultCheckPasswordHash(handle.crypt, header.Get<uint8_t>(HeaderOffset::kEncryptionMode), password,
                                header.Get32(HeaderOffset::kRandomValue), stored, legacy);
}

// Everything on the disk, so that its pages can be read past the cache.
int WriteBack(VaultHandle& handle) {
  VaultMount& mount = *handle.mount;
  if (int error = VaultTxManagerFinishCommits(*mount.transactions)) return error;
  return VaultCacheFlushAll(*mount.cache);
}

}  // namespace

int VaultChangePassword(VaultHandle& handle, Password password) {
  std::lock_guard lock(handle.key_lock);
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  const HeaderPage header = handle.mount->container->Header();
  if (!header.IsEncrypted()) return 0;
  bool legacy = false;
  if (int error = Check(handle, header, password, &legacy)) return error;
  if (handle.mount->accessible) return 0;
  VaultCipherKey key;
  if (int error = VaultCipherKey::Make(handle.crypt, header.Get<uint8_t>(HeaderOffset::kEncryptionMode),
                                       password, header.Get32(HeaderOffset::kRandomValue), legacy, &key))
    return error;
  return VaultMountAgain(handle, std::make_shared<VaultPageCipher>(handle.crypt, std::move(key)));
}

int VaultCheckPassword(VaultHandle& handle, Password password, bool* is_valid, uint8_t* mode) {
  std::lock_guard lock(handle.key_lock);
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  const HeaderPage header = handle.mount->container->Header();
  bool legacy = false;
  const int error = Check(handle, header, password, &legacy);
  if (error != 0 && error != VaultError::kInvalidPassword) return error;
  *is_valid = error == 0;
  *mode = header.Get<uint8_t>(HeaderOffset::kEncryptionMode);
  return 0;
}

int VaultSetEncryption(VaultHandle& handle, uint8_t mode, Password password, const VaultProgress& progress) {
  std::lock_guard lock(handle.key_lock);
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (handle.read_only) return VaultError::kReadOnly;
  VaultMount& mount = *handle.mount;
  if (!mount.accessible) return VaultError::kInvalidPassword;
  EncryptionChange change{.mode = StoredMode(mode)};
  const uint32_t random = mount.container->Header().Get32(HeaderOffset::kRandomValue);
  VaultCipherKey key;
  if (int error = VaultCipherKey::Make(handle.crypt, change.mode, password, random, false, &key))
    return error;
  if (change.mode != CipherMode::kNone) {
    if (int error = VaultPasswordHash(handle.crypt, change.mode, password, random, false, &change.hash))
      return error;
    change.cipher = std::make_shared<VaultPageCipher>(handle.crypt, std::move(key));
  }
  const AutoCompaction::Hold hold(*handle.compaction);
  if (int error = VaultEntryTableFlushAll(*handle.entries)) return error;
  const Standstill standstill(*mount.transactions);
  if (standstill.error() != 0) return standstill.error();
  if (int error = WriteBack(handle)) return error;
  return VaultReencrypt(handle, change, progress);
}

int VaultReplaceEncryption(VaultHandle& handle, Password old_password, uint8_t mode, Password password,
                           const VaultProgress& progress) {
  if (int error = VaultChangePassword(handle, old_password)) return error;
  return VaultSetEncryption(handle, mode, password, progress);
}

int VaultSetFileEncryptionDefaults(VaultHandle& handle, uint8_t mode, Password opens, Password encrypts) {
  std::lock_guard lock(handle.key_lock);
  handle.file_encryption.Set(mode, opens, encrypts);
  return 0;
}

int VaultCheckFileKey(VaultHandle& handle, std::u16string_view path, Password password, bool* is_valid) {
  return VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath place;
    EntryRecords records;
    if (int error = VaultResolvePath(handle, tx, path, LastName::kTarget, &place)) return error;
    if (int error = EntryRecords::Load(tx, place.entry, &records)) return error;
    const EncryptionRecord encryption = records.Encryption();
    bool legacy = false;
    const int error = VaultCheckPasswordHash(handle.crypt, encryption.algorithm, password,
                                             records.Size().seed, encryption.password_check, &legacy);
    *is_valid = error == 0;
    return error == VaultError::kInvalidPassword ? 0 : error;
  });
}

int VaultCacheFileKey(VaultHandle& handle, std::u16string_view path, Password password, uint32_t seconds) {
  bool is_valid = false;
  if (int error = VaultCheckFileKey(handle, path, password, &is_valid)) return error;
  if (!is_valid) return VaultError::kInvalidPassword;
  StreamOwner stream;
  if (int error = VaultOpenFileEx(handle, path, {}, password, &stream)) return error;
  if (int error = VaultStreamKeepKey(*stream, seconds)) return error;
  return VaultStreamClose(std::move(stream));
}

int VaultForgetFileKey(VaultHandle& handle, std::u16string_view path) {
  return VaultReadRecords(handle, path, LastName::kTarget, [&handle](const EntryRecords& records) {
    handle.file_keys.Remove(records.Size().seed);
    return 0;
  });
}

void VaultForgetAllFileKeys(VaultHandle& handle) {
  handle.file_keys.Clear();
}

}  // namespace tarn::vault
