// Keys through every form in both directions, with libcrypto on the other side. The faults sit where a number begins
// or ends with a zero byte, or has its top bit set: many keys find them.
#include <doctest/doctest.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/x509.h>

#include <memory>

#include "netlib/base/process_settings.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_key.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/keys/key_decoding.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/records/object_ids.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

struct FreeLibcrypto {
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(BIO* bio) const { BIO_free(bio); }
  void operator()(X509_SIG* sig) const { X509_SIG_free(sig); }
};
using OtherKey = std::unique_ptr<EVP_PKEY, FreeLibcrypto>;
using Bio = std::unique_ptr<BIO, FreeLibcrypto>;

OtherKey FromDer(ByteView der) {
  const unsigned char* at = der.data();
  return OtherKey(d2i_AutoPrivateKey(nullptr, &at, static_cast<long>(der.size())));
}

OtherKey FromPem(const String& text, const char* password = "") {
  const Bio bio(BIO_new_mem_buf(text.Data(), text.Length()));
  return OtherKey(PEM_read_bio_PrivateKey(bio.get(), nullptr, nullptr, const_cast<char*>(password)));
}

template <typename Encode>
String DerOf(const OtherKey& key, Encode encode) {
  unsigned char* bytes = nullptr;
  const int length = encode(key.get(), &bytes);
  REQUIRE(length > 0);
  String der;
  REQUIRE(der.Assign(length, bytes) == 0);
  OPENSSL_free(bytes);
  return der;
}

String Pkcs8Of(const OtherKey& key) {
  const Bio bio(BIO_new(BIO_s_mem()));
  REQUIRE(i2d_PKCS8PrivateKey_bio(bio.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) == 1);
  char* bytes = nullptr;
  const long length = BIO_get_mem_data(bio.get(), &bytes);
  return String(std::string_view(bytes, static_cast<size_t>(length)));
}

}  // namespace

TEST_CASE("a key of any kind is the same key in libcrypto's hands, and back") {
  struct {
    const char* algorithm;
    int count;
  } kinds[] = {{"RSA", 12},
               {"DSA", 2},
               {"ECDSA_P256", 60},
               {"ECDSA_P384", 12},
               {"ECDSA_P521", 12},
               {"ECDSA_SECP256K1", 30},
               {"ECDSA_BRAINPOOLP256R1", 30},
               {"ED25519", 20},
               {"ED448", 5}};
  for (auto& kind : kinds) {
    CAPTURE(kind.algorithm);
    for (int i = 0; i < kind.count; ++i) {
      KeyContainer key, read, read_public;
      String pkcs8, spki, pem;
      REQUIRE(pubkey::CreateKeyByAlgorithmName(kind.algorithm, 512, key) == 0);
      REQUIRE(KeyToPkcs8(key, KeyForm::kDer, pkcs8) == 0);
      const OtherKey other = FromDer(pkcs8);
      REQUIRE(other != nullptr);
      REQUIRE(SubjectPublicKeyInfoExport(key, KeyForm::kDer, spki) == 0);
      CHECK(spki == DerOf(other, i2d_PUBKEY));

      REQUIRE(Pkcs8PrivateKeyParse(Pkcs8Of(other), read) == 0);
      String again;
      REQUIRE(KeyToPkcs8(read, KeyForm::kDer, again) == 0);
      CHECK(again == pkcs8);
      REQUIRE(SubjectPublicKeyInfoToKey(spki, read_public) == 0);
      KeyContainer own_public;
      REQUIRE(key.CopyPublic(own_public) == 0);
      CHECK(read_public.Equals(own_public));

      if (key.kind == KeyContainer::kEdwards) continue;
      const String traditional = DerOf(other, i2d_PrivateKey);
      KeyContainer old;
      old.kind = key.kind;
      if (key.kind == KeyContainer::kRsa) REQUIRE(RsaPrivateKeyDecode(traditional, old.rsa) == 0);
      if (key.kind == KeyContainer::kDsa) REQUIRE(DsaPrivateKeyDecode(traditional, old.dsa) == 0);
      if (key.kind == KeyContainer::kEllipticCurve) REQUIRE(EcPrivateKeyDecode(traditional, old.ec) == 0);
      CHECK(old.Equals(read));
      if (key.kind == KeyContainer::kEllipticCurve) continue;
      REQUIRE(KeyToTraditional(key, KeyForm::kDer, again) == 0);
      CHECK(again == traditional);
    }
  }
}

TEST_CASE("encrypted keys open on the other side, and theirs here") {
  KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("RSA", 1024, key) == 0);
  String pkcs8;
  REQUIRE(KeyToPkcs8(key, KeyForm::kDer, pkcs8) == 0);
  for (const char* password : {"secret", "m\xC3\xBCller"}) {
    CAPTURE(password);
    String text;
    REQUIRE(KeyToPkcs8Pem(key, password, text) == 0);
    CHECK(text.StartsWith("-----BEGIN ENCRYPTED PRIVATE KEY-----\r\n"));
    CHECK(FromPem(text, password) != nullptr);
    REQUIRE(KeyToTraditionalPem(key, password, text) == 0);
    CHECK(FromPem(text, password) != nullptr);
    CHECK(FromPem(text, "wrong") == nullptr);
    String der;
    REQUIRE(PemDecryptKey(text, PemLabel::kRsaPrivateKey, password, true, der) == 0);
    KeyContainer read;
    REQUIRE(RsaPrivateKeyDecode(der, read.rsa) == 0);
    CHECK(read.rsa.d == key.rsa.d);
  }

  String text;
  ProcessSettings::use_fips_compliant_api = ProcessSettings::allow_3des_in_fips = true;
  const int error = KeyToPkcs8Pem(key, "secret", text);
  ProcessSettings::use_fips_compliant_api = ProcessSettings::allow_3des_in_fips = false;
  REQUIRE(error == 0);
  CHECK(FromPem(text, "secret") != nullptr);

  WorkFolder folder;
  folder.Write("key.der", pkcs8.View());
  REQUIRE(folder.Runs("openssl pkcs8 -inform der -in key.der -nocrypt -topk8 -out key.pem"));
  const char* schemes[] = {"-v2 aes-256-cbc",
                           "-v2 aes-128-cbc -v2prf hmacWithSHA512",
                           "-v2 des3 -v2prf hmacWithSHA1",
                           "-v1 PBE-SHA1-3DES",
                           "-v1 PBE-SHA1-RC2-40 -provider legacy -provider default",
                           "-v1 PBE-MD5-DES -provider legacy -provider default"};
  for (const char* scheme : schemes) {
    CAPTURE(scheme);
    REQUIRE(folder.Runs(
        std::string("openssl pkcs8 -topk8 -in key.pem -passout pass:secret -outform der -out enc.der ") +
        scheme));
    KeyContainer read;
    const String encrypted = folder.Read("enc.der");
    REQUIRE(Pkcs8EncryptedKeyParse(encrypted, "secret", read) == 0);
    CHECK(read.Equals(key));
    CHECK(Pkcs8EncryptedKeyParse(encrypted, "wrong", read) == PkiError::kNoSuchForm);
  }
  const char* ciphers[] = {"-des3", "-aes128", "-aes256", "-des -provider legacy -provider default"};
  for (const char* cipher : ciphers) {
    CAPTURE(cipher);
    REQUIRE(folder.Runs(
        std::string("openssl rsa -traditional -in key.pem -passout pass:secret -out enc.pem ") + cipher));
    String der;
    REQUIRE(PemDecryptKey(folder.Read("enc.pem"), PemLabel::kRsaPrivateKey, "secret", true, der) == 0);
    KeyContainer read;
    REQUIRE(RsaPrivateKeyDecode(der, read.rsa) == 0);
    CHECK(read.rsa.d == key.rsa.d);
  }
}

TEST_CASE("explicit curve parameters count only with the published base point") {
  WorkFolder folder;
  REQUIRE(folder.Runs(
      "openssl ecparam -name prime256v1 -genkey -noout -param_enc explicit -outform der -out key.der"));
  pubkey::EcKeyData key;
  String der = folder.Read("key.der");
  REQUIRE(EcPrivateKeyDecode(der, key) == 0);
  CHECK(key.curve_id == pubkey::EcCurveId::kSecp256r1);
  const String x = FromHex("6B17D1F2E12C4247");
  const size_t base_point = der.View().find(x.View());
  REQUIRE(base_point != std::string_view::npos);
  der.Bytes()[base_point + 3] ^= 1;
  CHECK(EcPrivateKeyDecode(der, key) == PkiError::kBadElement);
  REQUIRE(folder.Runs(
      "openssl ecparam -name brainpoolP256r1 -genkey -noout -param_enc explicit -outform der -out b.der"));
  CHECK(EcPrivateKeyDecode(folder.Read("b.der"), key) == PkiError::kBadElement);
}

TEST_CASE("what is Base64 and what isn't") {
  for (const char* text : {"QUJD", "QUI=", "QU I=", " QUJD\r\n"}) CHECK(IsBase64Text(BytesOf(text)));
  for (const char* text : {"QUI", "QUI=x", "  ", "", "Q===", "QU-_"})
    CHECK_FALSE(IsBase64Text(BytesOf(text)));
}
