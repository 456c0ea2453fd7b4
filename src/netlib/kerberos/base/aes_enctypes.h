// The encryption types with AES (RFC 3962 and 8009), for the whole message at once or in pieces.
//
//   KerberosKeyEntryEx entry;
//   if (int error = entry.Init(key, KrbUsage::kInitiatorSeal, KerberosKeyEntryEx::kEncrypt)) return error;
//   if (int error = entry.Update(first, false, out)) return error;
//   return entry.Update(last, true, out);
//
// Outputs are appended to. KerberosError::kNotSupported for other types.
#pragma once

#include "netlib/crypto/algorithm.h"
#include "netlib/kerberos/base/enctypes.h"

namespace tarn {

bool KerbIsAes(int enctype);

// The checksum that a key makes of a message.
class KerberosKeyEntry {
 public:
  [[nodiscard]] int Init(const KrbKey& key, int usage);  // begins a message
  [[nodiscard]] int Update(ByteView data, bool final, ByteString& out);

 protected:
  [[nodiscard]] int InitHmac(const KrbKey& key, int usage, uint8_t purpose);

 private:
  crypto::CryptoAlgorithm hmac_;
  int size_ = 0;  // of the MAC that counts
};

// A message encrypted or decrypted.
class KerberosKeyEntryEx : private KerberosKeyEntry {
 public:
  enum Direction { kEncrypt, kDecrypt };
  [[nodiscard]] int Init(const KrbKey& key, int usage, Direction direction);
  // What was decrypted is known to be right only after the last piece: kWrongKey.
  [[nodiscard]] int Update(ByteView data, bool final, ByteString& out);
  // Of the ciphertext of nothing.
  size_t LeastLength() const;

 private:
  int Encrypt(bool final, ByteString& out);
  int Decrypt(bool final, ByteString& out);
  int Crypt(size_t count, bool final, ByteString& out);

  crypto::CryptoAlgorithm cipher_;
  Direction direction_ = kEncrypt;
  bool signs_ciphertext_ = false;  // else the plaintext
  size_t integrity_size_ = 0;
  size_t confounder_left_ = 0;  // bytes of it that have not come out yet
  String pending_;
};

[[nodiscard]] int KerbAesStringToKey(int enctype, std::string_view password, std::string_view salt,
                                     ByteView parameters, ByteString& key);

// A key for one purpose (RFC 3961, 5.1, or RFC 8009, 3), of so many bytes.
[[nodiscard]] int KerbDeriveKey(const KrbKey& base, ByteView constant, int size, ByteString& out);

}  // namespace tarn
