// The password of a container. Until an encrypted one has it, only the root folder's own records can be read.
#pragma once

#include <cstdint>
#include <string_view>

#include "vault/base/progress.h"
#include "vault/crypt/password.h"
#include "vault/handle/handle.h"

namespace tarn::vault {

// Gives an open container its password: kInvalidPassword for a wrong one, and nothing changes. Only now is a container
// recovered that was not closed. One that is not encrypted takes any.
[[nodiscard]] int VaultChangePassword(VaultHandle& handle, Password password);

// Only looks whether it is the right one, and tells how the container is encrypted.
[[nodiscard]] int VaultCheckPassword(VaultHandle& handle, Password password, bool* is_valid, uint8_t* mode);

// Encrypts everything with another key; mode 0 removes the encryption. kSharingViolation while somebody works in the
// container. After an error the old password holds.
//
// A container in a single file is written anew beside the old one and takes its place when it is complete. In parts
// and behind callbacks there is no such moment: a crash there can leave it without any password that fits.
[[nodiscard]] int VaultSetEncryption(VaultHandle& handle, uint8_t mode, Password password,
                                     const VaultProgress& progress = {});
[[nodiscard]] int VaultReplaceEncryption(VaultHandle& handle, Password old_password, uint8_t mode,
                                         Password password, const VaultProgress& progress = {});

// How new files are encrypted that come without a password of their own. The first password opens files.
[[nodiscard]] int VaultSetFileEncryptionDefaults(VaultHandle& handle, uint8_t mode, Password opens,
                                                 Password encrypts);

// Keys of single files, so that they open without a password: for some time, or with 0 seconds once.
[[nodiscard]] int VaultCheckFileKey(VaultHandle& handle, std::u16string_view path, Password password,
                                    bool* is_valid);
[[nodiscard]] int VaultCacheFileKey(VaultHandle& handle, std::u16string_view path, Password password,
                                    uint32_t seconds);
[[nodiscard]] int VaultForgetFileKey(VaultHandle& handle, std::u16string_view path);
void VaultForgetAllFileKeys(VaultHandle& handle);

}  // namespace tarn::vault
