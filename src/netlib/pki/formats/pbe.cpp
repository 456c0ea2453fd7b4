/*
 * Runs password-based encryption over one buffer in memory, with the scheme chosen by OID.
 * Decryption parses the AlgorithmIdentifier, looks its OID up in the tables below and takes one of
 * three branches: PBES2 and the older PBES1 schemes hand their settings to PemCipherDecrypt, while
 * those of PKCS #12 derive key and IV here. Before a derivation the file's iteration count is
 * drawn from the budget in the caller's PbePassword, so one such object has to serve a whole file.
 * Encryption makes a fresh salt and writes the identifier that decryption reads back.
 */
#include "netlib/pki/formats/pbe.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/base/process_settings.h"
#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/kdf/password_keys.h"
#include "netlib/crypto/kdf/pkcs12_keys.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/password_cipher.h"
#include "netlib/pki/keys/algorithm.h"

namespace tarn::pki {

namespace {

using crypto::AlgorithmId;
using crypto::CryptoError;

constexpr char kPbkdf2[] = "1.2.840.113549.1.5.12";
// For writing only; in reading, the count comes from the file.
constexpr int kIterations = 2000;

struct Pkcs12Scheme {
  std::string_view oid;
  int algorithm, key_length;
  bool has_iv;
};
// Key lengths are in bytes: 5 are the 40-bit variants, and triple DES with 16 uses two keys
// instead of three. RC4 is a stream cipher, so its rows have no IV.
constexpr Pkcs12Scheme kPkcs12Schemes[] = {
    {"1.2.840.113549.1.12.1.1", AlgorithmId::kRc4, 16, false},
    {"1.2.840.113549.1.12.1.2", AlgorithmId::kRc4, 5, false},
    {PbeOid::kPkcs12TripleDes, AlgorithmId::kTripleDes, 24, true},
    {"1.2.840.113549.1.12.1.4", AlgorithmId::kTripleDes, 16, true},
    {"1.2.840.113549.1.12.1.5", AlgorithmId::kRc2, 16, true},
    {PbeOid::kPkcs12Rc2With40Bits, AlgorithmId::kRc2, 5, true},
};

// For decryption only, as PbeEncrypt doesn't search this table. The cipher and hash names go to
// PemCipherDecrypt as they stand.
struct Pbes1Scheme {
  std::string_view oid, cipher;
  const char* hash;
};
constexpr Pbes1Scheme kPbes1Schemes[] = {
    {"1.2.840.113549.1.5.1", "DES-CBC", "MD2"},   {"1.2.840.113549.1.5.4", "RC2-CBC", "MD2"},
    {"1.2.840.113549.1.5.3", "DES-CBC", "MD5"},   {"1.2.840.113549.1.5.6", "RC2-CBC", "MD5"},
    {"1.2.840.113549.1.5.10", "DES-CBC", "SHA1"}, {"1.2.840.113549.1.5.11", "RC2-CBC", "SHA1"},
};

// Decryption passes the name on and checks the IV against iv_length; encryption uses the algorithm
// and both lengths, in bytes.
struct Pbes2Cipher {
  std::string_view oid, name;
  int algorithm, key_length, iv_length;
};
constexpr Pbes2Cipher kPbes2Ciphers[] = {
    {PbeOid::kAes256Cbc, "AES-256-CBC", AlgorithmId::kAes, 32, 16},
    {PbeOid::kAes128Cbc, "AES-128-CBC", AlgorithmId::kAes, 16, 16},
    {PbeOid::kTripleDesCbc, "DES-EDE3-CBC", AlgorithmId::kTripleDes, 24, 8},
};

struct Prf {
  std::string_view oid;
  const char* name;
};
// HMAC-SHA1 has to stay first: ReadPrf takes row 0 as the default.
constexpr Prf kPrfs[] = {
    {"1.2.840.113549.2.7", "HMAC-SHA1"},    {"1.2.840.113549.2.8", "HMAC-SHA224"},
    {"1.2.840.113549.2.9", "HMAC-SHA256"},  {"1.2.840.113549.2.10", "HMAC-SHA384"},
    {"1.2.840.113549.2.11", "HMAC-SHA512"},
};

template <typename Row, size_t kCount>
const Row* Find(const Row (&rows)[kCount], std::string_view oid) {
  for (const Row& row : rows)
    if (row.oid == oid) return &row;
  return nullptr;
}

// The salt is only a view, so the parameters or the string behind it must outlive this.
struct Salting {
  ByteView salt;
  int iterations = 0;
};

// The salt and the count, which all schemes have first.
int ReadSalting(ByteView parameters, PbePassword& password, Salting* salting) {
  if (int error = DerGetElementValue(parameters, 0, &salting->salt)) return error;
  if (int error = DerGetElement(parameters, 1, &salting->iterations)) return error;
  // The count is charged before any key is derived, so an excessive one costs no time. Zero and
  // negative counts end here too.
  return password.AllowsSteps(salting->iterations) ? 0 : int{PkiError::kUnsupported};
}

// RFC 8018, A.2: behind them a key length, and the function unless it is HMAC with SHA-1.
int ReadPrf(ByteView parameters, const char** hash_name) {
  *hash_name = kPrfs[0].name;
  Asn1Element list(parameters);
  if (int error = list.ParseChildren()) return error;
  // The function comes last if it is there at all. Salt and count alone make two children, and in
  // salt, 2000, 32 the last is an INTEGER, the key length: both cases keep HMAC-SHA1. Only a
  // SEQUENCE in third place or later names another.
  const Asn1Element last = list.Child(list.ChildCount() - 1);
  if (list.ChildCount() < 3 || last.Tag() != DerTag::kSequence) return 0;
  AlgorithmIdentifier prf;
  if (int error = AlgorithmIdentifierParse(last.Der(), prf)) return error;
  const Prf* row = Find(kPrfs, prf.algorithm.View());
  if (row == nullptr) return PkiError::kUnsupported;
  *hash_name = row->name;
  return 0;
}

int Pbes2Decrypt(ByteView data, ByteView parameters, PbePassword& password, ByteString& out) {
  Asn1Element list(parameters);
  AlgorithmIdentifier derivation, encryption;
  Salting salting;
  PasswordCipher cipher;
  if (int error = list.ParseChildren()) return error;
  if (int error = AlgorithmIdentifierParse(list.Child(0).Der(), derivation)) return error;
  if (int error = AlgorithmIdentifierParse(list.Child(1).Der(), encryption)) return error;
  const Pbes2Cipher* row = Find(kPbes2Ciphers, encryption.algorithm.View());
  if (row == nullptr || !(derivation.algorithm == kPbkdf2)) return PkiError::kUnsupported;
  // ReadSalting counts elements from the start of the contents, so the SEQUENCE header must be
  // off; ReadPrf parses the children itself and needs the header.
  const ByteView derivation_list = Asn1Element(derivation.parameters).Contents();
  if (int error = ReadSalting(derivation_list, password, &salting)) return error;
  if (int error = ReadPrf(derivation.parameters, &cipher.hash_name)) return error;
  cipher.cipher = row->name;
  cipher.salt = salting.salt;
  cipher.iterations = salting.iterations;
  if (int error = DerGetElementValue(encryption.parameters, 0, &cipher.iv)) return error;
  // AES needs 16 bytes and triple DES 8. Another length is damage in the file and keeps its own
  // code, so that the user isn't asked for the password again.
  if (cipher.iv.size() != static_cast<size_t>(row->iv_length)) return PkiError::kBadElement;
  return PemCipherDecrypt(data, password.text, cipher, out);
}

int Pkcs12Select(const Pkcs12Scheme& scheme, const Salting& salting, const ByteString& wide_password,
                 bool decrypts, crypto::CryptoAlgorithm& algorithm) {
  // Both block ciphers in the table, triple DES and RC2, have blocks of 8 bytes.
  constexpr int kIv = 8;
  crypto::PbeParams params;
  String key, iv;
  params.is_wide_password = true;
  params.password = wide_password;
  if (int error = params.hash_name.AssignSz("SHA1")) return error;
  if (int error = params.salt.Assign(salting.salt)) return error;
  if (int error = params.DeriveKey(salting.iterations, scheme.key_length, key)) return error;
  if (!scheme.has_iv) return algorithm.SelectCipher(scheme.algorithm, {.key = key, .decrypt = decrypts});
  // Key and IV are two separate derivations from the same password, salt and count.
  if (int error = params.DeriveIv(salting.iterations, kIv, iv)) return error;
  return algorithm.SelectCipher(scheme.algorithm, {.key = key,
                                                   .iv = iv,
                                                   .decrypt = decrypts,
                                                   .mode = crypto::CipherMode::kCbc,
                                                   .padding = crypto::CipherPadding::kPkcs7});
}

// With the first form of the password that gives an element.
int Pkcs12Decrypt(const Pkcs12Scheme& scheme, ByteView data, const Salting& salting,
                  const PbePassword& password, ByteString& out) {
  for (const String& form : password.pkcs12) {
    crypto::CryptoAlgorithm algorithm;
    String plain;
    // A failure to set up the cipher isn't about the password, so the other form isn't tried.
    if (int error = Pkcs12Select(scheme, salting, form, true, algorithm)) return error;
    // Success of the cipher alone proves little: a wrong key gives valid padding about once in 256
    // times, and RC4 has no padding to check. So the plain text must also be one whole DER element
    // before a form counts as right.
    if (algorithm.GetCipher()->Decrypt(data, true, plain, nullptr) == 0 && DerIsSingleElement(plain))
      return plain.CopyTo(out);
  }
  return PkiError::kWrongPassword;
}

bool IsWrongPassword(int error) {
  // The last is the platform's ciphers' word for bad padding.
  return error == CryptoError::kNotWholeBlocks || error == CryptoError::kBadPadding ||
         error == Error::kRefused;
}

int Pbes2Encrypt(ByteView data, const Pbes2Cipher& row, const String& salt, std::string_view password,
                 DerWriter& writer, ByteString& out) {
  // The initialisation vector comes out of the password behind the key.
  String derived, encrypted;
  // One derivation yields both parts: for AES-256 it gives 48 bytes, the first 32 as key and the
  // last 16 as IV. The fresh salt makes both differ from file to file.
  if (int error = crypto::Pbkdf2ByHmacName("HMAC-SHA256", BytesOf(password), salt, kIterations,
                                           row.key_length + row.iv_length, derived))
    return error;
  const ByteView key = ByteView(derived).first(static_cast<size_t>(row.key_length));
  const ByteView iv = ByteView(derived).subspan(key.size());
  crypto::CryptoAlgorithm algorithm;
  if (int error = algorithm.SelectCipher(
          row.algorithm,
          {.key = key, .iv = iv, .mode = crypto::CipherMode::kCbc, .padding = crypto::CipherPadding::kPkcs7}))
    return error;
  if (int error = algorithm.GetCipher()->Encrypt(data, true, encrypted, nullptr)) return error;
  // Nothing is written before the encryption has succeeded, so an early return leaves the writer
  // as it was.
  writer.Sequence([&] {
    writer.AppendOid(PbeOid::kPbes2);
    writer.Sequence([&] {
      writer.Sequence([&] {
        writer.AppendOid(kPbkdf2);
        writer.Sequence([&] {
          writer.AppendTlv(salt);
          writer.AppendInt32(kIterations);
          // Must name the same function as the derivation above. It can't be left out, because a
          // reader would then assume HMAC-SHA1 and get another key.
          AlgorithmIdentifierWrite(AlgorithmIdentifier("1.2.840.113549.2.9"), AbsentParameters::kNull,
                                   writer);
        });
      });
      writer.Sequence([&] {
        writer.AppendOid(row.oid);
        writer.AppendTlv(iv);
      });
    });
  });
  return encrypted.CopyTo(out);
}

int Pkcs12Encrypt(ByteView data, const Pkcs12Scheme& scheme, const String& salt, std::string_view password,
                  DerWriter& writer, ByteString& out) {
  crypto::CryptoAlgorithm algorithm;
  String encrypted;
  const std::vector<String> forms = Pkcs12PasswordTexts(password);
  // The list has at least one form, and the first is the one that WriteMac in pkcs12.cpp uses as
  // well.
  if (int error = Pkcs12Select(scheme, {salt, kIterations}, forms[0], false, algorithm)) return error;
  if (int error = algorithm.GetCipher()->Encrypt(data, true, encrypted, nullptr)) return error;
  writer.Sequence([&] {
    writer.AppendOid(scheme.oid);
    writer.Sequence([&] {
      writer.AppendTlv(salt);
      writer.AppendInt32(kIterations);
    });
  });
  return encrypted.CopyTo(out);
}

}  // namespace

std::vector<String> Pkcs12PasswordTexts(std::string_view password) {
  // The length is given because a view made from the literal alone would end at its first zero and
  // be empty.
  constexpr std::string_view kTerminator("\0\0", 2);
  if (password.empty()) return {String(), String(kTerminator)};
  // Twice the size is enough: a UTF-8 byte gives at most one UTF-16 unit, and four bytes give two.
  std::string wide(password.size() * 2, '\0'), bytewise;
  int length = 0;
  const bool is_utf8 = Utf8ToUtf16(wide.data(), &length, password.data(), static_cast<int>(password.size()));
  wide.resize(static_cast<size_t>(length));
  // PKCS #12 wants the high byte of each unit first.
  for (size_t i = 0; i < wide.size(); i += 2) std::swap(wide[i], wide[i + 1]);
  for (char c : password) bytewise += {'\0', c};
  bytewise += kTerminator;
  wide += kTerminator;
  // For plain ASCII both forms are the same, and one saves a second derivation. They differ beyond
  // it: the UTF-8 bytes C3 A9 become 00 E9 00 00 as UTF-16, but 00 C3 00 A9 00 00 byte by byte.
  // Text that isn't UTF-8 has only the second form.
  if (!is_utf8 || wide == bytewise) return {String(bytewise)};
  return {String(wide), String(bytewise)};
}

bool PbePassword::AllowsSteps(int iterations) {
  constexpr int kMostAtOnce = 10'000'000;
  // Three keys with 10,000,000 steps each use up the budget, and then even a count of 1 is
  // refused. A refusal takes nothing from what is left.
  if (iterations < 1 || iterations > kMostAtOnce || iterations > steps_left_) return false;
  steps_left_ -= iterations;
  return true;
}

int PbeDecrypt(ByteView data, ByteView algorithm, PbePassword& password, ByteString& out) {
  AlgorithmIdentifier identifier;
  String plain;
  if (int error = AlgorithmIdentifierParse(algorithm, identifier)) return error;
  const std::string_view oid = identifier.algorithm.View();
  const ByteView parameters = Asn1Element(identifier.parameters).Contents();
  int error = 0;
  Salting salting;
  if (oid == PbeOid::kPbes2) {
    // This error is kept instead of returned, since the end of the function may turn it into
    // kWrongPassword.
    error = Pbes2Decrypt(data, identifier.parameters, password, plain);
  } else if (const Pkcs12Scheme* scheme = Find(kPkcs12Schemes, oid)) {
    if (ProcessSettings::use_fips_compliant_api) return CryptoError::kRefusedInFips;
    if (int damage = ReadSalting(parameters, password, &salting)) return damage;
    // Returned at once, because Pkcs12Decrypt has already checked the plain text and chosen its
    // code.
    return Pkcs12Decrypt(*scheme, data, salting, password, out);
  } else if (const Pbes1Scheme* old = Find(kPbes1Schemes, oid)) {
    if (int damage = ReadSalting(parameters, password, &salting)) return damage;
    error = PemCipherDecrypt(data, password.text,
                             {.cipher = old->cipher,
                              .salt = salting.salt,
                              .hash_name = old->hash,
                              .iterations = salting.iterations},
                             plain);
  } else {
    return PkiError::kUnsupported;
  }
  // By chance a wrong key can pass the padding check, so plain text that isn't one element counts
  // as a wrong password too. The caller's buffer is filled only after this.
  if (IsWrongPassword(error) || (error == 0 && !DerIsSingleElement(plain))) return PkiError::kWrongPassword;
  return error != 0 ? error : plain.CopyTo(out);
}

int PbeEncrypt(ByteView data, std::string_view oid, std::string_view password, DerWriter& algorithm,
               ByteString& out) {
  String salt;
  // FIPS mode asks for at least 128 bits of salt.
  if (int error = crypto::RandomGenerator::FillString(ProcessSettings::use_fips_compliant_api ? 16 : 8, salt))
    return error;
  // For PBES2 the caller names the cipher, such as kAes256Cbc; kPbes2 itself is in neither table
  // and ends as kUnsupported.
  if (const Pbes2Cipher* row = Find(kPbes2Ciphers, oid))
    return Pbes2Encrypt(data, *row, salt, password, algorithm, out);
  if (const Pkcs12Scheme* scheme = Find(kPkcs12Schemes, oid))
    return Pkcs12Encrypt(data, *scheme, salt, password, algorithm, out);
  return PkiError::kUnsupported;
}

}  // namespace tarn::pki
