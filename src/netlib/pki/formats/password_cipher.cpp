/*
 * Encrypts and decrypts data under a key derived from a password, with the cipher looked up by
 * name. Both directions find the row, let Select derive the key and choose the initialisation
 * vector, and then run the cipher over the data in one go. Whether a hash name is given and
 * whether the data is SSH2 decide how the key is derived.
 */
#include "netlib/pki/formats/password_cipher.h"

#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/kdf/password_keys.h"

namespace tarn::pki {

namespace {

using crypto::AlgorithmId;
using crypto::CipherMode;

// Derived behind the key in each case, but used just for the old ciphers, whose blocks have 8
// bytes.
constexpr int kDerivedIv = 8;
constexpr size_t kPemSalt = 8;

struct Row {
  std::string_view name;
  int algorithm, key_length, mode;
  // The password gives the initialisation vector too (RFC 8018, 6.1), and nothing new is written so.
  bool is_old;
};
// Names are compared exactly, case included; key lengths are in bytes.
constexpr Row kCiphers[] = {
    {"DES-EDE3-CBC", AlgorithmId::kTripleDes, 24, CipherMode::kCbc, false},
    {"3des-cbc", AlgorithmId::kTripleDes, 24, CipherMode::kCbc, false},
    {"DES-EDE3-CFB", AlgorithmId::kTripleDes, 24, CipherMode::kCfb, false},
    {"AES-128-CBC", AlgorithmId::kAes, 16, CipherMode::kCbc, false},
    {"AES-256-CBC", AlgorithmId::kAes, 32, CipherMode::kCbc, false},
    {"DES-CBC", AlgorithmId::kDes, 8, CipherMode::kCbc, true},
    {"RC2-CBC", AlgorithmId::kRc2, 8, CipherMode::kCbc, true},
};

const Row* FindCipher(std::string_view name) {
  for (const Row& row : kCiphers)
    if (row.name == name) return &row;
  return nullptr;
}

int Select(const Row& row, std::string_view password, const PasswordCipher& cipher, bool decrypts,
           crypto::CryptoAlgorithm& algorithm) {
  const bool is_pem = cipher.hash_name == nullptr;
  // Without a hash name this is the PEM scheme with MD5, which takes 8 bytes of salt. For AES the
  // salt can be the 16-byte vector: its first 8 bytes go into the key, and all 16 serve as the
  // vector below.
  const ByteView salt = is_pem ? cipher.salt.first(std::min(cipher.salt.size(), kPemSalt)) : cipher.salt;
  const auto order = cipher.is_ssh2 ? crypto::ChainOrder::kPasswordFirst : crypto::ChainOrder::kLastFirst;
  String derived;
  derived.MakeSecure();
  // For DES-CBC this gives 8 + 8 = 16 bytes, key first and vector behind it; for AES-256-CBC 32 +
  // 8 = 40, of which the last 8 go unused.
  if (int error =
          crypto::PasswordDeriveKeyByName(is_pem ? "MD5" : cipher.hash_name, BytesOf(password), salt,
                                          cipher.iterations, row.key_length + kDerivedIv, derived, order))
    return error;
  const ByteView bytes = derived;
  const size_t key_length = static_cast<size_t>(row.key_length);
  constexpr uint8_t kZeros[kDerivedIv] = {};
  // SSH2 data gets a vector of zeros whatever the caller gave. Otherwise the caller's vector
  // counts, and without one it comes from the password for an old cipher and from the whole salt
  // for the others.
  ByteView iv = cipher.iv;
  if (cipher.is_ssh2)
    iv = kZeros;
  else if (iv.empty())
    iv = row.is_old ? bytes.subspan(key_length) : cipher.salt;
  // Other programs put anything behind the data, whose length stands in it.
  const bool may_have_padding = !cipher.is_ssh2 || !decrypts;
  return algorithm.SelectCipher(row.algorithm, {.key = bytes.first(key_length),
                                                .iv = iv,
                                                .decrypt = decrypts,
                                                .mode = row.mode,
                                                .padding = may_have_padding ? crypto::CipherPadding::kPkcs7
                                                                            : crypto::CipherPadding::kNone});
}

}  // namespace

// An old cipher gets the same error as an unknown one, though PemCipherDecrypt still reads it.
int PemCipherEncrypt(ByteView data, std::string_view password, const PasswordCipher& cipher,
                     ByteString& out) {
  const Row* row = FindCipher(cipher.cipher);
  if (row == nullptr || row->is_old) return crypto::CryptoError::kUnknownAlgorithm;
  crypto::CryptoAlgorithm algorithm;
  if (int error = Select(*row, password, cipher, false, algorithm)) return error;
  String encrypted;
  if (int error = algorithm.GetCipher()->Encrypt(data, true, encrypted, nullptr)) return error;
  return encrypted.CopyTo(out);
}

// From SSH2 data the padding isn't removed, so the caller must cut the result by the length that
// stands in it.
int PemCipherDecrypt(ByteView data, std::string_view password, const PasswordCipher& cipher,
                     ByteString& out) {
  const Row* row = FindCipher(cipher.cipher);
  if (row == nullptr) return crypto::CryptoError::kUnknownAlgorithm;
  crypto::CryptoAlgorithm algorithm;
  if (int error = Select(*row, password, cipher, true, algorithm)) return error;
  String plain;
  if (int error = algorithm.GetCipher()->Decrypt(data, true, plain, nullptr)) return error;
  return plain.CopyTo(out);
}

}  // namespace tarn::pki
