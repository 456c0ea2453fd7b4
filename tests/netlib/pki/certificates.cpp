// Certificates and requests made here, as openssl sees them, and its own as they are read here.
#include <doctest/doctest.h>

#include "netlib/asn1/pem.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_key.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/keys.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

KeyContainer MakeKey(const char* algorithm) {
  KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName(algorithm, 1024, key) == 0);
  return key;
}

void WritePem(const WorkFolder& folder, const char* name, ByteView der, const char* label) {
  String text;
  REQUIRE(PemEncode(der, label, text) == 0);
  folder.Write(name, text.View());
}

X509Certificate ReadPem(const WorkFolder& folder, const char* name) {
  std::vector<PemBlock> blocks;
  REQUIRE(PemParse(folder.Read(name).View(), blocks) == 0);
  X509Certificate certificate;
  REQUIRE(X509CertificateParse(blocks[0].body, certificate) == 0);
  return certificate;
}

}  // namespace

TEST_CASE("openssl accepts certificates and requests with a key of every kind") {
  WorkFolder folder;
  const KeyContainer ca_key = MakeKey("ECDSA_P384");
  X509Extension ca;
  REQUIRE(X509ExtensionParse(FromHex("300F0603551D130101FF040530030101FF"), ca) == 0);
  X509Certificate root;
  REQUIRE(CertificateCreate({.subject_key = &ca_key,
                             .subject = "C=DE, O=\"Firm, Inc\", CN=Root",
                             .serial = "1",
                             .end_day = 40000,
                             .extensions = {&ca, 1}},
                            root) == 0);
  WritePem(folder, "root.pem", root.der, PemLabel::kCertificate);
  CHECK(CertificateSignatureVerify(root, root) == 0);

  for (const char* algorithm : {"RSA", "DSA", "ECDSA_P256", "ECDSA_P521", "ECDSA_SECP256K1",
                                "ECDSA_BRAINPOOLP320R1", "Ed25519", "Ed448"}) {
    CAPTURE(algorithm);
    const KeyContainer key = MakeKey(algorithm);
    X509Certificate leaf;
    REQUIRE(CertificateCreate({.subject_key = &key,
                               .subject = "CN=host",
                               .serial = "00ff01",
                               .end_day = 30,
                               .issuer = "C=DE, O=\"Firm, Inc\", CN=Root",
                               .issuer_key = &ca_key},
                              leaf) == 0);
    CHECK(leaf.tbs.serial_hex == "ff01");
    CHECK(CertificateSignatureVerify(leaf, root) == 0);
    WritePem(folder, "leaf.pem", leaf.der, PemLabel::kCertificate);
    CHECK(folder.Output("openssl verify -auth_level 0 -CAfile root.pem leaf.pem") == "leaf.pem: OK\n");

    String request;
    REQUIRE(CertificateRequestCreate(key, "CN=host", "SHA256", {}, request) == 0);
    WritePem(folder, "request.pem", request, "CERTIFICATE REQUEST");
    CHECK(folder.Runs("openssl req -verify -noout -in request.pem && ! grep -i fail err"));
  }
}

TEST_CASE("a certificate of openssl's is read field by field") {
  WorkFolder folder;
  REQUIRE(folder.Runs(
      "openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -days 20 -set_serial "
      "0x80ff01 -subj '/C=DE/O=Firm, Inc/CN=host.example+OU=unit' "
      "-addext subjectAltName=DNS:a.example,IP:10.0.0.1 -addext keyUsage=digitalSignature "
      "-addext extendedKeyUsage=serverAuth,clientAuth "
      "-addext crlDistributionPoints=URI:http://crl.example/1 "
      "-addext 'authorityInfoAccess=OCSP;URI:http://ocsp.example/'"));
  const X509Certificate certificate = ReadPem(folder, "cert.pem");
  const TbsCertificate& tbs = certificate.tbs;
  CHECK(tbs.version == 2);
  CHECK(tbs.serial_hex == "80ff01");
  CHECK(tbs.subject_text == "C=DE, O=\"Firm, Inc\", OU=unit CN=host.example");
  CHECK(certificate.IsSelfIssued());
  CHECK(tbs.signature.algorithm == "1.2.840.113549.1.1.11");
  CHECK(SubjectAltNameText(certificate, NamePrefixes::kWritten) == "dns:a.example,ip:10.0.0.1");
  CHECK(ExtendedKeyUsageText(certificate) == "1.3.6.1.5.5.7.3.1, 1.3.6.1.5.5.7.3.2");
  CHECK(KeyUsageRead(certificate) == KeyUsage::kDigitalSignature);
  CHECK(CrlDistributionPointsText(certificate) == "http://crl.example/1");
  std::vector<AccessDescription> access;
  REQUIRE(AuthorityInfoAccessRead(certificate, access) == 0);
  REQUIRE(access.size() == 1);
  CHECK(access[0].location == "http://ocsp.example/");
  CHECK(CertificateSignatureVerify(certificate, certificate) == 0);

  std::string digest = folder.Output("openssl x509 -in cert.pem -noout -fingerprint -sha256 | cut -d= -f2");
  std::erase(digest, ':');
  std::erase(digest, '\n');
  CHECK(CertMatchesThumbprint(certificate, digest));
  CHECK_FALSE(CertMatchesThumbprint(certificate, digest.substr(0, 30)));

  String now;
  REQUIRE(TimeTextInSeconds(0, now) == 0);
  CHECK(tbs.not_before.View() <= now.View());
  CHECK(tbs.not_after.View() > now.View());
}

TEST_CASE("an RSASSA-PSS certificate verifies, and one changed anywhere doesn't") {
  WorkFolder folder;
  REQUIRE(
      folder.Runs("openssl req -x509 -newkey rsa:2048 -nodes -keyout key.pem -out cert.pem -subj /CN=pss "
                  "-sigopt rsa_padding_mode:pss -sigopt rsa_pss_saltlen:17 -sha384"));
  X509Certificate certificate = ReadPem(folder, "cert.pem");
  CHECK(CertificateSignatureVerify(certificate, certificate) == 0);
  certificate.tbs_der.Bytes()[certificate.tbs_der.Length() - 1] ^= 1;
  CHECK(CertificateSignatureVerify(certificate, certificate) != 0);
}

TEST_CASE("a signature counts in one form, and by an algorithm of its key's kind") {
  const KeyContainer key = MakeKey("RSA");
  X509Certificate certificate;
  CertificateFields fields = {.subject_key = &key, .subject = "CN=x", .serial = "1", .end_day = 9};
  REQUIRE(CertificateCreate(fields, certificate) == 0);
  CHECK(CertificateSignatureVerify(certificate, certificate) == 0);
  REQUIRE(BytesPadLeftZeros(certificate.signature, certificate.signature.Length() + 1) == 0);
  CHECK(CertificateSignatureVerify(certificate, certificate) != 0);

  fields.hash_name = "RIPEMD160";  // which has no identifier here for a signature
  CHECK(CertificateCreate(fields, certificate) != 0);
  fields.hash_name = "1.2.840.10045.4.3.2";  // ECDSA with SHA-256
  REQUIRE(CertificateCreate(fields, certificate) == 0);
  CHECK(CertificateSignatureVerify(certificate, certificate) != 0);
}

TEST_CASE("a certificate for a bare key is made with it, or for it by a key that nobody keeps") {
  const KeyContainer key = MakeKey("ECDSA_P256");
  KeyContainer public_key;
  REQUIRE(key.CopyPublic(public_key) == 0);
  X509Certificate own, others;
  REQUIRE(CreateSelfSignedCertForKey(key, own) == 0);
  CHECK(CertificateSignatureVerify(own, own) == 0);
  REQUIRE(CreateSelfSignedCertForKey(public_key, others) == 0);
  CHECK(CertificateSignatureVerify(others, others) != 0);
  CHECK(others.PublicKey().Equals(public_key));
  CHECK(CertificateCreate({.subject_key = &key, .subject = "CN=x", .serial = "1", .issuer = "CN=y"}, own) ==
        PkiError::kNotFound);
}
