/*
 * Makes a ready key from a password and runs bytes through the cipher that the mode names. Make
 * checks the mode, derives the key bytes and expands them into Schedules once, so that later calls
 * only read them. Encrypt and Decrypt both lead to Crypt, which uses AES and Camellia in XTS mode
 * and leaves other ciphers to the application's callbacks. Key bytes and schedules are wiped by
 * their owners, and moving and copying are arranged to keep that true.
 */
#include "vault/crypt/cipher_key.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/aes.h"
#include "netlib/crypto/primitives/xts.h"
#include "vault/base/camellia.h"
#include "vault/base/os.h"
#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr size_t kHalf = 32;  // the first half of a key is for the data, the second for the tweak

void CryptRow(const CamelliaSubkeys& subkeys, uint8_t* blocks, size_t length) {
  for (size_t i = 0; i < length; i += kCamelliaBlock) CamelliaCryptBlock(subkeys, blocks + i, blocks + i);
}

}  // namespace

struct VaultCipherKey::Schedules {
  // The schedules give the key away as much as its bytes do. They are wiped as raw memory, so the
  // members have to stay plain data without pointers.
  ~Schedules() { VaultWipeMemory(this, sizeof *this); }

  crypto::AesKeySchedule encrypt, decrypt, tweak;
  CamelliaSubkeys camellia_encrypt, camellia_decrypt, camellia_tweak;
};

VaultCipherKey::VaultCipherKey() = default;
VaultCipherKey::VaultCipherKey(VaultCipherKey&&) noexcept = default;

// Swaps, so that the old key passes to the other object and is wiped by its destructor. Moving the
// vector alone would free the old bytes without wiping them.
VaultCipherKey& VaultCipherKey::operator=(VaultCipherKey&& other) noexcept {
  std::swap(cipher_, other.cipher_);
  std::swap(key_, other.key_);
  std::swap(schedules_, other.schedules_);
  return *this;
}

VaultCipherKey::~VaultCipherKey() {
  VaultWipeMemory(key_.data(), key_.size());
}

VaultCipherKey VaultCipherKey::Copy() const {
  VaultCipherKey copy;
  copy.cipher_ = cipher_;
  copy.key_ = key_;
  // A full copy, so that either key can go and wipe its own schedules without touching the
  // other's.
  if (schedules_ != nullptr) copy.schedules_ = std::make_unique<Schedules>(*schedules_);
  return copy;
}

int VaultCipherKey::Make(const VaultCryptHooks& hooks, uint8_t mode, Password password, uint32_t random,
                         bool legacy, VaultCipherKey* made) {
  // kUsual is refused here, as the check knows only the stored ciphers; StoredMode has to turn 1
  // into 2 before.
  if (int error = VaultCheckEncryptionMode(hooks, mode)) return error;
  VaultCipherKey key;
  if (mode != CipherMode::kNone) {
    key.cipher_ = mode & CipherMode::kCipherMask;
    // The size comes first, because VaultDeriveKey fills just the bytes it is given. Mode 0x02
    // takes 64: bytes 0 to 31 for the data, 32 to 63 for the tweak.
    key.key_.resize(VaultKeyLength(mode, password.size()));
    if (int error = VaultDeriveKey(hooks, mode, password, random, legacy, key.key_)) return error;
  }
  const std::span<const uint8_t> bytes = key.key_;
  // Also made for the application's ciphers, which have no use for it, because Crypt dereferences
  // schedules_ before it looks at which cipher it has.
  key.schedules_ = std::make_unique<Schedules>();
  Schedules& schedules = *key.schedules_;
  bool is_good = true;
  if (key.cipher_ == CipherMode::kAes)
    is_good = crypto::AesSetupEncryptKey(schedules.encrypt, bytes.first(kHalf)) &&
              crypto::AesSetupDecryptKey(schedules.decrypt, bytes.first(kHalf)) &&
              crypto::AesSetupEncryptKey(schedules.tweak, bytes.subspan(kHalf));
  if (key.cipher_ == CipherMode::kCamellia)
    is_good = CamelliaSetupEncryptKey(bytes.data(), 256, &schedules.camellia_encrypt) == 0 &&
              CamelliaSetupDecryptKey(bytes.data(), 256, &schedules.camellia_decrypt) == 0 &&
              CamelliaSetupEncryptKey(bytes.data() + kHalf, 256, &schedules.camellia_tweak) == 0;
  if (!is_good) return VaultError::kInvalidParameter;
  *made = std::move(key);
  return 0;
}

int VaultCipherKey::Encrypt(const VaultCryptHooks& hooks, std::span<uint8_t> bytes, uint32_t number,
                            uint32_t word) const {
  return Crypt(hooks, true, bytes, number, word);
}

int VaultCipherKey::Decrypt(const VaultCryptHooks& hooks, std::span<uint8_t> bytes, uint32_t number,
                            uint32_t word) const {
  return Crypt(hooks, false, bytes, number, word);
}

int VaultCipherKey::Crypt(const VaultCryptHooks& hooks, bool encrypt, std::span<uint8_t> bytes,
                          uint32_t number, uint32_t word) const {
  // Has to come before schedules_ is used, since a key that was only default constructed has none.
  if (cipher_ == CipherMode::kNone || bytes.empty()) return 0;
  const Schedules& keys = *schedules_;
  crypto::XtsTweak tweak = crypto::XtsUnitNumber(number);
  if (cipher_ == CipherMode::kAes) {
    // XTS encrypts the tweak in both directions, which is why there is no decrypting schedule for
    // it.
    crypto::AesEncryptBlocks(keys.tweak, tweak.data(), tweak.data(), 1);
    return crypto::XtsCryptUnit(encrypt, tweak, bytes.data(), bytes.size(), bytes.data(),
                                [&](uint8_t* blocks, size_t length) {
                                  const size_t count = length / crypto::kAesBlock;
                                  if (encrypt)
                                    crypto::AesEncryptBlocks(keys.encrypt, blocks, blocks, count);
                                  else
                                    crypto::AesDecryptBlocks(keys.decrypt, blocks, blocks, count);
                                  return 0;
                                });
  }
  if (cipher_ == CipherMode::kCamellia) {
    CamelliaCryptBlock(keys.camellia_tweak, tweak.data(), tweak.data());
    return crypto::XtsCryptUnit(
        encrypt, tweak, bytes.data(), bytes.size(), bytes.data(), [&](uint8_t* blocks, size_t length) {
          CryptRow(encrypt ? keys.camellia_encrypt : keys.camellia_decrypt, blocks, length);
          return 0;
        });
  }
  // The hooks come with each call and are not kept from Make, so the callback is checked again.
  const VaultCryptHooks::CryptCallback callback = encrypt ? hooks.encrypt : hooks.decrypt;
  if (callback == nullptr) return VaultError::kNoEncryptionHandlers;
  uint8_t iv[8];
  // The number fills bytes 0 to 3 and the word bytes 4 to 7, lowest byte first: 5 and 1 give 05 00
  // 00 00 01 00 00 00. With another layout the application could not decrypt what it encrypted
  // before.
  StoreLittle(iv, number);
  StoreLittle(iv + 4, word);
  return callback(hooks.context, key_.data(), static_cast<uint32_t>(key_.size()), iv, sizeof iv,
                  hooks.identifier.data(), static_cast<uint32_t>(hooks.identifier.size()), bytes.data(),
                  static_cast<uint32_t>(bytes.size()));
}

}  // namespace tarn::vault
