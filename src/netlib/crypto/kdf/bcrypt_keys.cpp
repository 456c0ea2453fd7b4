/*
 * Stretches a password into a 32-byte key and a 16-byte IV, in the shape of PBKDF2 but with a
 * bcrypt hash as its inner function. BcryptPbkdf digests the password once, then builds two
 * blocks: the first hash of each is salted by NumberedSalt, each later one by the digest of the
 * hash before it, and all of them are XORed. The two sums are interleaved before key and IV are
 * cut from them.
 */
#include "netlib/crypto/kdf/bcrypt_keys.h"

#include <array>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/process_settings.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/blowfish.h"
#include "netlib/crypto/primitives/sha2.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

constexpr size_t kKey = 32, kIv = 16;
constexpr size_t kBlocks = 2;
// Of the 32 bytes of each sum, (32 + 16) / 2 = 24 are used.
constexpr size_t kFromBlock = (kKey + kIv) / kBlocks;

using Digest = std::array<uint8_t, Sha512::kDigestSize>;
using Hash = std::array<uint8_t, 32>;

Digest NumberedSalt(ByteView salt, uint32_t block) {
  uint8_t number[4];
  StoreBig(number, block);
  Sha512 sha;
  sha.Update(salt.data(), salt.size());
  sha.Update(number, sizeof number);
  Digest digest;
  sha.Finish(digest.data());
  return digest;
}

Hash BcryptHash(const Digest& password, const Digest& salt) {
  constexpr int kRepeats = 64;
  BlowfishState state;
  BlowfishInitState(state);
  BlowfishExpandState(state, password, salt);
  // Salt first, then password: the order decides the state. This work is fixed; the caller's
  // rounds multiply it.
  for (int i = 0; i < kRepeats; ++i) {
    BlowfishExpandState(state, salt, {});
    BlowfishExpandState(state, password, {});
  }
  const char* text = "OxychromaticBlowfishSwatDynamite";
  Hash hash;
  for (size_t at = 0; at < hash.size(); at += kBlowfishBlock) {
    // Read as big-endian words but stored as little-endian ones below; using the same order for
    // both would change the keys.
    auto left = LoadBig<uint32_t>(text + at), right = LoadBig<uint32_t>(text + at + 4);
    for (int i = 0; i < kRepeats; ++i) BlowfishEncryptWords(state, left, right);
    StoreLittle(&hash[at], left);
    StoreLittle(&hash[at + 4], right);
  }
  platform::WipeMemory(&state, sizeof state);
  return hash;
}

}  // namespace

int BcryptPbkdf(std::string_view password, const char* kdf_name, ByteView salt, uint32_t rounds,
                ByteString& key, ByteString& iv) {
  if (!EqualsIgnoreCase(kdf_name, "bcrypt")) return 0;
  if (ProcessSettings::use_fips_compliant_api) return CryptoError::kRefusedInFips;
  Digest password_digest = Sha512::Of(password.data(), password.size());
  std::array<uint8_t, kKey + kIv> derived;
  // Block 0 fills the even bytes of `derived` and block 1 the odd ones, so both key and IV depend
  // on both blocks. Byte 5 of the second sum lands at 2 * 5 + 1 = 11.
  for (uint32_t block = 0; block < kBlocks; ++block) {
    Hash hash = BcryptHash(password_digest, NumberedSalt(salt, block + 1)), sum = hash;
    for (uint32_t round = 1; round < rounds; ++round) {
      hash = BcryptHash(password_digest, Sha512::Of(hash.data(), hash.size()));
      for (size_t i = 0; i < sum.size(); ++i) sum[i] ^= hash[i];
    }
    // Every block gives to the whole length.
    for (size_t i = 0; i < kFromBlock; ++i) derived[kBlocks * i + block] = sum[i];
    platform::WipeMemory(&hash, sizeof hash);
    platform::WipeMemory(&sum, sizeof sum);
  }
  int error = key.Assign(ByteView(derived).first(kKey));
  if (error == 0) error = iv.Assign(ByteView(derived).last(kIv));
  // The error is returned only after these wipes, so they also run when an assignment fails.
  platform::WipeMemory(&derived, sizeof derived);
  platform::WipeMemory(&password_digest, sizeof password_digest);
  return error;
}

}  // namespace tarn::crypto
