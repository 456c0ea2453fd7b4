/*
 * Reads and writes private keys in PKCS #8 and in the older PEM forms. Reading an encrypted key
 * peels off the password layer with PbeDecrypt and hands the plain DER to Pkcs8PrivateKeyParse.
 * Writing goes the other way: the key is first encoded as DER, then encrypted, then wrapped as
 * PEM. An empty password means no encryption, and the writers then go straight to the plain PEM
 * encoders.
 */
#include "netlib/pki/formats/encrypted_key.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/formats/password_cipher.h"
#include "netlib/pki/formats/pbe.h"
#include "netlib/pki/keys/key_decoding.h"
#include "netlib/pki/keys/key_encoding.h"

namespace tarn::pki {

namespace {

// What all readers understand: Triple DES and PBKDF2 with its default function.
int Encrypt(ByteView key, std::string_view password, DerWriter& writer) {
  // The IV is one Triple DES block, 8 bytes. The salt grows to 16 bytes in FIPS mode, where 8
  // would be too short for PBKDF2.
  constexpr int kIv = 8, kIterations = 2048;
  const int salt_length = ProcessSettings::use_fips_compliant_api ? 16 : 8;
  String salt, iv, encrypted;
  if (int error = crypto::RandomGenerator::FillString(salt_length, salt)) return error;
  if (int error = crypto::RandomGenerator::FillString(kIv, iv)) return error;
  // The hash must remain HMAC-SHA1 as long as the parameters written below name no function: a
  // reader then assumes that default, and with another hash it would derive a different key.
  const PasswordCipher cipher = {.salt = salt, .iv = iv, .hash_name = "HMAC-SHA1", .iterations = kIterations};
  if (int error = PemCipherEncrypt(key, password, cipher, encrypted)) return error;
  // The outer sequence holds the scheme and then the ciphertext. Inside the scheme stand the key
  // derivation with its salt and iterations, and the cipher with its IV; these must be the very
  // values used for the encryption above.
  writer.Sequence([&] {
    writer.Sequence([&] {
      writer.AppendOid(PbeOid::kPbes2);
      writer.Sequence([&] {
        writer.Sequence([&] {
          writer.AppendOid("1.2.840.113549.1.5.12");
          writer.Sequence([&] {
            writer.AppendTlv(salt);
            writer.AppendInt32(kIterations);
          });
        });
        writer.Sequence([&] {
          writer.AppendOid(PbeOid::kTripleDesCbc);
          writer.AppendTlv(iv);
        });
      });
    });
    writer.AppendTlv(encrypted);
  });
  // The appends aren't checked one by one, so this is the place where a failure of the writer
  // comes out.
  return writer.Error();
}

}  // namespace

int Pkcs8PrivateKeyParse(ByteView der, KeyContainer& key) {
  PublicKeyInfo info;
  if (int error = KeyParseByAlgorithmOid(der, info)) return error;
  // Assigned only after a successful parse, so a failure leaves the caller's key as it was.
  key = std::move(info.key);
  return 0;
}

int Pkcs8EncryptedKeyParse(ByteView der, std::string_view password, KeyContainer& key) {
  Asn1Element sequence(der);
  ByteView encrypted;
  PbePassword forms(password);
  String plain;
  plain.MakeSecure();
  // Each step runs only if the ones before it succeeded. Child 0 describes the scheme and child 1
  // holds the ciphertext, so neither is touched before the children are parsed.
  int error = sequence.ParseChildren();
  if (error == 0) error = DerGetElementValue(sequence.Child(1).Der(), 0, &encrypted);
  if (error == 0) error = PbeDecrypt(encrypted, sequence.Child(0).Der(), forms, plain);
  if (error == 0) error = Pkcs8PrivateKeyParse(plain, key);
  // A wrong password usually shows only as garbage that fails to parse, so the step that failed
  // tells the caller little, and the codes are folded into one. The FIPS refusal is kept apart
  // because another password wouldn't help.
  return error == 0 || error == crypto::CryptoError::kRefusedInFips ? error : int{PkiError::kNoSuchForm};
}

int KeyToPkcs8Pem(const KeyContainer& key, std::string_view password, ByteString& out) {
  if (password.empty()) return KeyToPkcs8(key, KeyForm::kPem, out);
  String plain;
  plain.MakeSecure();
  DerWriter writer;
  if (int error = KeyToPkcs8(key, KeyForm::kDer, plain)) return error;
  if (int error = Encrypt(plain, password, writer)) return error;
  return PemEncode(writer.Bytes(), PemLabel::kEncryptedPrivateKey, out);
}

int KeyToTraditionalPem(const KeyContainer& key, std::string_view password, ByteString& out) {
  if (password.empty()) return KeyToTraditional(key, KeyForm::kPem, out);
  String plain;
  plain.MakeSecure();
  if (int error = KeyToTraditional(key, KeyForm::kDer, plain)) return error;
  const char* label = key.kind == KeyContainer::kRsa ? PemLabel::kRsaPrivateKey : PemLabel::kDsaPrivateKey;
  return PemEncryptAndEncode(plain, label, password, out);
}

}  // namespace tarn::pki
