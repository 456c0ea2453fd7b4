/*
 * Derives keys from passwords, by PBKDF2 or by an older chain of plain digests.
 * PasswordDeriveKeyByName chooses by name: HMAC names pass through Pbkdf2ByHmacName to
 * Pbkdf2ByHmacId, the others go to ChainedDigests. Pbkdf2ByHmacId runs on the platform in FIPS
 * mode and otherwise on the function in the digest's table row. The functions that fill a string
 * build the key locally and hand it over when it is complete.
 */
#include "netlib/crypto/kdf/password_keys.h"

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/hash/digest_state.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/crypto/one_shot.h"

namespace tarn::crypto {

namespace {

int PlatformPbkdf2(int hmac_id, ByteView password, ByteView salt, int iterations, std::span<uint8_t> out) {
  constexpr size_t kMinSalt = 16;
  // Checked first, so a short salt is reported as kRefusedInFips even when the HMAC isn't
  // supported either.
  if (salt.size() < kMinSalt) return CryptoError::kRefusedInFips;
  const char* hash_name = HmacAlgorithmHashName(hmac_id);
  if (!IsFipsHmac(hmac_id) || hash_name == nullptr) return CryptoError::kUnavailable;
  platform::CryptoHandle provider;
  // The platform's PBKDF2 needs a provider opened for HMAC; one for the plain hash is refused.
  if (int error = CngOpenProvider(CngHashName(hash_name), platform::BCryptFlag::kHmac, &provider))
    return error;
  return Cng().bcrypt.DeriveKeyPBKDF2(provider, password.data(), static_cast<uint32_t>(password.size()),
                                      salt.data(), static_cast<uint32_t>(salt.size()),
                                      static_cast<uint64_t>(iterations), out.data(),
                                      static_cast<uint32_t>(out.size()));
}

int ChainedDigests(CryptoAlgorithm& hash, ByteView password, ByteView salt, int iterations, int length,
                   ChainOrder order, ByteString& out) {
  // `digest` is empty in the first turn, so either order starts from the password and the salt
  // alone.
  String digest, chain;
  while (chain.Length() < length) {
    const bool is_last_first = order == ChainOrder::kLastFirst;
    const ByteView last = digest;
    if (int error =
            HashParts(hash, {is_last_first ? last : password, is_last_first ? password : last, salt}, digest))
      return error;
    // Starts at 1 because the digest above is the first iteration. The later ones hash just the
    // digest, without password or salt.
    for (int i = 1; i < iterations; ++i)
      if (int error = HashParts(hash, {digest}, digest)) return error;
    if (int error = chain.AppendBytes(digest)) return error;
  }
  // Cuts the last digest: 24 bytes from MD5 take two turns, and 8 of the 32 bytes are dropped.
  return out.Assign(length, chain.Data());
}

}  // namespace

int Pbkdf2ByHmacId(int hmac_id, ByteView password, ByteView salt, int iterations, std::span<uint8_t> out) {
  constexpr size_t kMaxDigests = 29;
  // Stands before both paths, which cast the count to an unsigned type where a negative one would
  // become huge.
  if (iterations < 1) return CryptoError::kUnavailable;
  if (ProcessSettings::use_fips_compliant_api)
    return PlatformPbkdf2(hmac_id, password, salt, iterations, out);
  const DigestRow* hash = FindDigest(HmacLocalIndex(hmac_id));
  if (hash == nullptr) return CryptoError::kUnavailable;
  // For a digest of 32 bytes the limit is 29 * 32 = 928 bytes. It holds on this path, not on the
  // platform's.
  if (out.size() > kMaxDigests * hash->digest_size) return Error::kOutOfMemory;
  hash->pbkdf2(password, salt, static_cast<uint32_t>(iterations), out);
  return 0;
}

int Pbkdf2ByHmacName(const char* hmac_name, ByteView password, ByteView salt, int iterations, int length,
                     ByteString& out) {
  String key;
  if (int error = key.SetLength(length)) return error;
  const std::span<uint8_t> bytes(key.Bytes(), static_cast<size_t>(key.Length()));
  if (int error = Pbkdf2ByHmacId(HmacAlgorithmIdFromName(hmac_name), password, salt, iterations, bytes))
    return error;
  return key.CopyTo(out);
}

int PasswordDeriveKeyByName(const char* name, ByteView password, ByteView salt, int iterations, int length,
                            ByteString& out, ChainOrder order) {
  if (name == nullptr) name = "";
  // Matches anywhere in the name and in any case.
  if (StrIStrA(name, "hmac") != nullptr) {
    if (HmacAlgorithmIdFromName(name) == AlgorithmId::kNone) return CryptoError::kUnknownDerivation;
    return Pbkdf2ByHmacName(name, password, salt, iterations, length, out);
  }
  // PBKDF2 has left by now, so this refuses the digest chain only. It comes before the name check,
  // so in FIPS mode an unknown name gets this error too.
  if (ProcessSettings::use_fips_compliant_api) return CryptoError::kRefusedInFips;
  if (!EqualsIgnoreCase(name, "MD5") && !EqualsIgnoreCase(name, "SHA1") && !EqualsIgnoreCase(name, "MD2"))
    return CryptoError::kUnknownDerivation;
  CryptoAlgorithm hash;
  if (int error = hash.SelectHashByName(name)) return error;
  return ChainedDigests(hash, password, salt, iterations, length, order, out);
}

}  // namespace tarn::crypto
