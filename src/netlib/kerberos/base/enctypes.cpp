/*
 * Carries out each Kerberos operation with the algorithm that the encryption type's number calls
 * for. DES and RC4 go to functions of their own, the AES types to KerberosKeyEntry and
 * KerberosKeyEntryEx, while kEnctypes supplies names, key sizes and checksum numbers. The inner
 * Encrypt, Decrypt and StringToKey only return codes; their public counterparts pass these through
 * Report, which gives the owner a text for two of them. A key carries its type, so key.enctype
 * must be set before the key is used.
 */
#include "netlib/kerberos/base/enctypes.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/kerberos_ntlm.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/kerberos/base/aes_enctypes.h"
#include "netlib/kerberos/base/old_enctypes.h"

namespace tarn {

namespace {

// The checksum types are the keyed ones where there is one, else MD5 (RFC 3961, 8).
struct Enctype {
  int number;
  const char* name;
  int key_size;
  int checksum_type;
};
// Rows are found by number or name, so their order is free. The names of the SHA-2 types also go
// into the salt of password keys and can't be reworded.
constexpr Enctype kEnctypes[] = {
    {KrbEnctype::kDesCbcMd5, "des-cbc-md5", 8, 7},
    {KrbEnctype::kAes128Sha1, "aes128-cts-hmac-sha1-96", 16, 15},
    {KrbEnctype::kAes256Sha1, "aes256-cts-hmac-sha1-96", 32, 16},
    {KrbEnctype::kAes128Sha256, "aes128-cts-hmac-sha256-128", 16, 19},
    {KrbEnctype::kAes256Sha384, "aes256-cts-hmac-sha384-192", 32, 20},
    {KrbEnctype::kRc4, "rc4-hmac", 16, 7},
};

const Enctype* Find(int number) {
  const auto* found = std::ranges::find(kEnctypes, number, &Enctype::number);
  return found != std::end(kEnctypes) ? found : nullptr;
}

// The texts that go with the codes of this folder.
int Report(int error, ComponentBase& owner) {
  if (error == KerberosError::kWrongKey) return owner.SetError(error, "Integrity check error.");
  if (error == KerberosError::kUnknownType) return owner.SetError(error, "Unsupported encryption type.");
  // Success and codes from other layers pass unchanged, and the owner's last error is left alone.
  return error;
}

int Encrypt(const KrbKey& key, int usage, ByteView plaintext, ByteString& out) {
  if (key.enctype == KrbEnctype::kDesCbcMd5) return KrbDesCbcMd5Encrypt(plaintext, key.bytes, out);
  if (key.enctype == KrbEnctype::kRc4) return KrbRc4HmacEncrypt(plaintext, key.bytes, usage, out);
  if (!KerbIsAes(key.enctype)) return KerberosError::kUnknownType;
  KerberosKeyEntryEx entry;
  if (int error = entry.Init(key, usage, KerberosKeyEntryEx::kEncrypt)) return error;
  // The entry appends while callers expect out to be replaced, so the result is gathered here and
  // copied only on success.
  String ciphertext;
  if (int error = entry.Update(plaintext, true, ciphertext)) return error;
  return ciphertext.CopyTo(out);
}

int Decrypt(const KrbKey& key, int usage, ByteView ciphertext, ByteString& out) {
  if (key.enctype == KrbEnctype::kDesCbcMd5) return KrbDesCbcMd5Decrypt(ciphertext, key.bytes, out);
  if (key.enctype == KrbEnctype::kRc4) return KrbRc4HmacDecrypt(ciphertext, key.bytes, usage, out);
  if (!KerbIsAes(key.enctype)) return KerberosError::kUnknownType;
  KerberosKeyEntryEx entry;
  if (int error = entry.Init(key, usage, KerberosKeyEntryEx::kDecrypt)) return error;
  // Anything shorter can't hold a confounder and a MAC, for instance under 28 bytes for the SHA-1
  // types. The check follows Init because the least length depends on the type.
  if (ciphertext.size() < entry.LeastLength()) return KerberosError::kWrongKey;
  // Update writes plaintext before it has checked the MAC. Kept here, it doesn't reach the caller
  // when the key is wrong.
  String plaintext;
  if (int error = entry.Update(ciphertext, true, plaintext)) return error;
  return plaintext.CopyTo(out);
}

int StringToKey(int enctype, std::string_view password, std::string_view salt, ByteView parameters,
                ByteString& key) {
  // The salt matters to DES and AES but not to RC4, and the KDC's parameters only to AES.
  if (enctype == KrbEnctype::kDesCbcMd5) return KrbDesStringToKey(password, salt, key);
  if (enctype == KrbEnctype::kRc4) return KrbRc4StringToKey(password, key);
  return KerbIsAes(enctype) ? KerbAesStringToKey(enctype, password, salt, parameters, key)
                            : int{KerberosError::kUnknownType};
}

}  // namespace

int KrbEnctypeFromName(std::string_view name) {
  for (const Enctype& enctype : kEnctypes)
    if (EqualsIgnoreCase(name, enctype.name)) return enctype.number;
  return KrbEnctype::kNone;
}

const char* KrbEnctypeName(int enctype) {
  const Enctype* found = Find(enctype);
  return found != nullptr ? found->name : "Unknown";
}

std::string KrbEnctypeLogText(int enctype) {
  // A copy, because the table's text is constant and the letters are changed in place.
  std::string name = KrbEnctypeName(enctype);
  std::ranges::transform(name, name.begin(), [](char c) { return ToUpperAscii(c); });
  return name + " (" + std::to_string(enctype) + ")";
}

int KrbKeySize(int enctype) {
  const Enctype* found = Find(enctype);
  return found != nullptr ? found->key_size : 0;
}

int KrbEncrypt(const KrbKey& key, int usage, ByteView plaintext, ByteString& out, ComponentBase& owner) {
  return Report(Encrypt(key, usage, plaintext, out), owner);
}

int KrbDecrypt(const KrbKey& key, int usage, ByteView ciphertext, ByteString& out, ComponentBase& owner) {
  return Report(Decrypt(key, usage, ciphertext, out), owner);
}

int KrbStringToKey(int enctype, std::string_view password, std::string_view salt, ByteView parameters,
                   KrbKey* key, ComponentBase& owner) {
  // StringToKey fills only the bytes; the type has to be stored too, as later calls choose the
  // algorithm by it.
  key->enctype = enctype;
  return Report(StringToKey(enctype, password, salt, parameters, key->bytes), owner);
}

int KrbMakeRandomKey(int enctype, KrbKey* key, ComponentBase& owner) {
  const int size = KrbKeySize(enctype);
  // Size 0 marks an unknown type, and the key is left untouched.
  if (size == 0) return Report(KerberosError::kUnknownType, owner);
  key->enctype = enctype;
  return crypto::RandomGenerator::FillString(size, key->bytes);
}

int KrbChecksum(const KrbKey& key, int usage, ByteView data, ByteString& out, int* type) {
  const Enctype* enctype = Find(key.enctype);
  *type = enctype != nullptr ? enctype->checksum_type : 0;
  // Needed because the AES entry appends its MAC to out.
  out.Clear();
  // An unknown type is no failure: the result is 0 with an empty checksum, so callers have to look
  // at the type, which is 0 as well.
  if (enctype == nullptr) return 0;
  // For DES and RC4 this is a plain MD5 of the data; neither key nor usage has a part in it.
  if (!KerbIsAes(key.enctype)) return crypto::HashBufferByName(data, "MD5", out);
  KerberosKeyEntry entry;
  // A usage of 0 or less stands for the checksum of a TGS request, usage 6.
  if (int error = entry.Init(key, usage < 1 ? int{KrbUsage::kTgsChecksum} : usage)) return error;
  return entry.Update(data, true, out);
}

int KrbRandomUInt31(uint32_t* number) {
  uint8_t bytes[4];
  do {
    if (int error = crypto::RandomGenerator::Process().GetBytes(bytes, sizeof bytes)) return error;
    // Clears the sign bit, so the number is positive as a signed 32-bit integer too. A first byte
    // of 00 or 80 becomes 0 and is drawn again, about one draw in 128; results run from 0x01000000
    // to 0x7FFFFFFF.
    bytes[0] &= 0x7F;
  } while (bytes[0] == 0);  // would be no DER in four bytes
  *number = crypto::ReadUInt32BigEndian(bytes);
  return 0;
}

}  // namespace tarn
