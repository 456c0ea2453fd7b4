/*
 * Derives keys, IVs and MAC keys from a password as PKCS #12 defines it, and computes the MAC with
 * such a key. The three methods of PbeParams share Pkcs12DeriveBytes and differ in the purpose
 * byte, which gives unrelated output for the same password and salt. Each turn there hashes the
 * purpose block, salt and password, iterates on the digest, and adds the outcome to the input of
 * the next turn.
 */
#include "netlib/crypto/kdf/pkcs12_keys.h"

#include <algorithm>

#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/one_shot.h"

namespace tarn::crypto {

namespace {

// These values are hashed, so changing one changes all keys of that kind.
struct Purpose {
  static constexpr char kKey = 1;
  static constexpr char kIv = 2;
  static constexpr char kMacKey = 3;
};

// Each byte behind a zero, and two zeros at the end; an empty password stays empty.
int WidenPassword(const PbeParams& params, ByteString& out) {
  const String& password = params.password;
  // A password that is already wide is taken as it is, with no closing zeros added.
  if (params.is_wide_password) return password.CopyTo(out);
  for (char c : password.View()) {
    // "ab" becomes 00 61 00 62, and 00 00 after the loop.
    const char wide[] = {0, c};
    if (int error = out.AppendBytes(wide, sizeof wide)) return error;
  }
  return password.IsEmpty() ? 0 : out.AppendRepeated(2, 0);
}

// Appends the source again and again, up to the next multiple of the block.
int AppendFilled(const ByteString& source, int block, ByteString& out) {
  // Rounds up: 20 bytes of salt with a block of 64 give 64 bytes, three copies and 4 bytes of a
  // fourth. For an empty source the length is 0, which also keeps the loop from running forever on
  // steps of 0.
  const int length = (source.Length() + block - 1) / block * block;
  for (int done = 0; done < length; done += source.Length())
    if (int error = out.AppendBytes(source.Data(), std::min(source.Length(), length - done))) return error;
  return 0;
}

// number += addend + 1, both with the most significant byte first.
void AddWithOne(uint8_t* number, const uint8_t* addend, int length) {
  // Starting the carry at 1 adds the one: 00 FF plus 00 01 gives 01 01. A carry out of the top
  // byte is dropped.
  unsigned carry = 1;
  for (int i = length - 1; i >= 0; --i) {
    carry += number[i];
    carry += addend[i];
    number[i] = static_cast<uint8_t>(carry);
    carry >>= 8;
  }
}

int Pkcs12DeriveBytes(const PbeParams& params, char purpose, int iterations, int length, ByteString& out) {
  if (ProcessSettings::use_fips_compliant_api) return CryptoError::kRefusedInFips;
  const int block = params.block_length;
  String password, input, diversifier, digest, addend, result;
  if (int error = WidenPassword(params, password)) return error;
  // Salt and password are filled separately, salt first, so each starts on a block boundary.
  if (int error = AppendFilled(params.salt, block, input)) return error;
  if (int error = AppendFilled(password, block, input)) return error;
  if (int error = diversifier.AppendRepeated(block, purpose)) return error;

  CryptoAlgorithm hash;
  if (int error = hash.SelectHashByName(params.hash_name.Data())) return error;
  while (result.Length() < length) {
    if (int error = HashParts(hash, {diversifier, input}, digest)) return error;
    for (int i = 1; i < iterations; ++i)
      if (int error = HashParts(hash, {digest}, digest)) return error;
    if (int error = result.AppendBytes(digest)) return error;
    addend.Clear();
    // Repeats the digest until it covers a block: four copies of 20 bytes for 64, of which
    // AddWithOne reads the first 64 bytes.
    while (addend.Length() < block)
      if (int error = addend.AppendBytes(digest)) return error;
    // Each block is a number of its own; no carry passes between them.
    for (int at = 0; at < input.Length(); at += block) AddWithOne(input.Bytes() + at, addend.Bytes(), block);
  }
  return out.Assign(length, result.Data());
}

}  // namespace

int PbeParams::DeriveKey(int iterations, int length, ByteString& out) const {
  return Pkcs12DeriveBytes(*this, Purpose::kKey, iterations, length, out);
}

int PbeParams::DeriveIv(int iterations, int length, ByteString& out) const {
  return Pkcs12DeriveBytes(*this, Purpose::kIv, iterations, length, out);
}

int PbeParams::DeriveMacKey(int iterations, int length, ByteString& out) const {
  return Pkcs12DeriveBytes(*this, Purpose::kMacKey, iterations, length, out);
}

int Pkcs12ComputeMac(const PbeParams& params, int iterations, ByteView data, ByteString& out) {
  const int hash_id = HashAlgorithmIdFromName(params.hash_name.Data());
  String key, hmac_name;
  if (int error = hmac_name.Format("HMAC-%s", params.hash_name.Data())) return error;
  // The MAC key is as long as the hash's digest.
  if (int error = params.DeriveMacKey(iterations, GetHashSize(hash_id), key)) return error;
  return HmacBufferByName(hmac_name.Data(), key, data, out);
}

}  // namespace tarn::crypto
