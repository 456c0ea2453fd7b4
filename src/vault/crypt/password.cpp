/*
 * Checks encryption modes, recognises passwords and derives keys. Hash and key come from the same
 * password and random value, but their salts differ in order and label, so that the stored hash is
 * not the key. PBKDF2 or a callback of the application does the work, depending on the high bits
 * of the mode. The form that VaultCheckPasswordHash finds is the one to pass to VaultDeriveKey,
 * with a buffer of VaultKeyLength bytes.
 */
#include "vault/crypt/password.h"

#include <algorithm>
#include <string_view>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/constant_time.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

// Part of the format, like the labels: with another value the same password gives other hashes and
// keys, and existing containers no longer open.
constexpr uint32_t kIterations = 4096;
// Both labels need exactly 12 characters. With 4 bytes of random value and 16 of identifier they
// fill the 32 bytes of a salt, which is not initialised otherwise.
constexpr std::string_view kHashLabel = "kelmorivatun";
constexpr std::string_view kKeyLabel = "tolvane_rix_";
using Salt = std::array<uint8_t, 32>;

Salt HashSalt(const VaultCryptHooks& hooks, uint32_t random) {
  Salt salt;
  StoreLittle(salt.data(), random);
  std::copy(hooks.identifier.begin(), hooks.identifier.end(), salt.begin() + 4);
  std::copy(kHashLabel.begin(), kHashLabel.end(), salt.begin() + 20);
  return salt;
}

Salt KeySalt(const VaultCryptHooks& hooks, uint32_t random) {
  Salt salt;
  std::copy(hooks.identifier.begin(), hooks.identifier.end(), salt.begin());
  StoreLittle(salt.data() + 16, random);
  std::copy(kKeyLabel.begin(), kKeyLabel.end(), salt.begin() + 20);
  return salt;
}

int Ask(const VaultCryptHooks& hooks, VaultCryptHooks::DeriveCallback callback, Password password,
        const Salt& salt, std::span<uint8_t> out) {
  // If a callback fills less than it was asked for, the rest is zeros and not chance values, so
  // the same password gives the same result again.
  std::fill(out.begin(), out.end(), uint8_t{0});
  return callback(hooks.context, password.data(), static_cast<uint32_t>(password.size()), salt.data(),
                  sizeof salt, out.data(), static_cast<uint32_t>(out.size()));
}

bool IsApplicationCipher(uint8_t cipher) {
  return cipher >= CipherMode::kApplication32 && cipher <= CipherMode::kApplication128;
}

}  // namespace

int VaultCheckEncryptionMode(const VaultCryptHooks& hooks, uint8_t mode) {
  const uint8_t cipher = mode & CipherMode::kCipherMask;
  const uint8_t key = mode & CipherMode::kKeyMask;
  // Only a mode of exactly 0 means no encryption. 0x20 names a source for the key but no cipher,
  // and is refused below.
  if (mode == CipherMode::kNone) return 0;
  const bool is_own = IsApplicationCipher(cipher);
  if (!is_own && cipher != CipherMode::kAes && cipher != CipherMode::kCamellia)
    return VaultError::kInvalidParameter;
  if (is_own && (hooks.encrypt == nullptr || hooks.decrypt == nullptr))
    return VaultError::kNoEncryptionHandlers;
  if (key == CipherMode::kKeyFromPassword) return 0;
  if (key == CipherMode::kKeyFromApplication)
    return hooks.key != nullptr ? 0 : int{VaultError::kNoEncryptionHandlers};
  // A password can have any length, while AES and Camellia need 64 bytes, so only the
  // application's ciphers take it as the key: 0x43 goes on to the hash callback, 0x42 is refused.
  if (key != CipherMode::kPasswordIsKey || !is_own) return VaultError::kInvalidParameter;
  return hooks.hash != nullptr ? 0 : int{VaultError::kNoEncryptionHandlers};
}

uint32_t VaultKeyLength(uint8_t mode, size_t password_length) {
  if ((mode & CipherMode::kKeyMask) == CipherMode::kPasswordIsKey)
    return static_cast<uint32_t>(password_length);
  switch (mode & CipherMode::kCipherMask) {
    case CipherMode::kApplication32:
      return 32;
    // XTS needs two keys of 32 bytes, one for the data and one for the tweak.
    case CipherMode::kAes:
    case CipherMode::kCamellia:
    case CipherMode::kApplication64:
      return 64;
    case CipherMode::kApplication128:
      return 128;
    default:
      return 0;
  }
}

int VaultPasswordHash(const VaultCryptHooks& hooks, uint8_t mode, Password password, uint32_t random,
                      bool legacy, VaultHash* hash) {
  if (int error = VaultCheckEncryptionMode(hooks, mode)) return error;
  const Salt salt = HashSalt(hooks, random);
  // With kKeyFromApplication the hash still comes from PBKDF2. The callback is not told about the
  // legacy form.
  if ((mode & CipherMode::kKeyMask) == CipherMode::kPasswordIsKey)
    return Ask(hooks, hooks.hash, password, salt, *hash);
  VaultPbkdf2(password.data(), password.size(), salt.data(), salt.size(), kIterations, hash->data(),
              hash->size(), legacy);
  return 0;
}

int VaultDeriveKey(const VaultCryptHooks& hooks, uint8_t mode, Password password, uint32_t random,
                   bool legacy, std::span<uint8_t> key) {
  const Salt salt = KeySalt(hooks, random);
  switch (mode & CipherMode::kKeyMask) {
    case CipherMode::kPasswordIsKey:
      // Reads as many bytes as the key has, so its size has to come from VaultKeyLength for this
      // same password; a longer one would read past the password's end.
      std::copy_n(password.begin(), key.size(), key.begin());
      return 0;
    case CipherMode::kKeyFromPassword:
      VaultPbkdf2(password.data(), password.size(), salt.data(), salt.size(), kIterations, key.data(),
                  key.size(), legacy);
      return 0;
    case CipherMode::kKeyFromApplication:
      if (hooks.key != nullptr) return Ask(hooks, hooks.key, password, salt, key);
      [[fallthrough]];
    default:
      return VaultError::kNoEncryptionHandlers;
  }
}

int VaultCheckPasswordHash(const VaultCryptHooks& hooks, uint8_t mode, Password password, uint32_t random,
                           const VaultHash& stored, bool* legacy) {
  *legacy = false;
  if (mode == CipherMode::kNone) return 0;
  // The current form is tried before the legacy one, so a wrong password costs two derivations.
  for (bool form : {false, true}) {
    VaultHash hash;
    if (int error = VaultPasswordHash(hooks, mode, password, random, form, &hash)) return error;
    // Takes the same time wherever the first difference is, so that the time doesn't tell how much
    // of the hash was right.
    if (!crypto::BytesEqualConstantTime(hash.data(), stored.data(), hash.size())) continue;
    *legacy = form;
    return 0;
  }
  return VaultError::kInvalidPassword;
}

}  // namespace tarn::vault
