// Good files of every format with bytes changed at random: nothing may crash, hang or read where it shouldn't.
#include <doctest/doctest.h>

#include <random>

#include "forge.h"
#include "netlib/asn1/pem.h"
#include "netlib/pki/formats/export.h"
#include "netlib/pki/formats/import.h"
#include "netlib/pki/formats/pbe.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pki/trust/crl.h"
#include "netlib/pki/trust/name_constraints.h"
#include "netlib/pki/trust/ocsp.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

// Whatever reads such bytes, and whatever is asked about what was read.
void ReadAll(ByteView bytes) {
  CertRefList list;
  CertKeyReport report;
  (void)CertKeyImport({.data = bytes, .password = "x"}, list, report);
  CrlRecord crl;
  String text;
  bool is_revoked;
  if (CrlParse(bytes, crl) == 0) (void)FindRevocation(crl, bytes.first(1), &is_revoked, text);
  for (const CertRef& item : list.entries) {
    for (const char* format : {"Auto", "PKCS8", "P7B", "JWK", "PPK", "OpenSSH"})
      (void)CertKeyExport(item, {.format = format}, text);
    for (const X509Certificate* certificate : item.Certificates()) {
      std::vector<AccessDescription> access;
      (void)SubjectAltNameText(*certificate, NamePrefixes::kWritten);
      (void)CrlDistributionPointsText(*certificate);
      (void)AuthorityInfoAccessRead(*certificate, access);
      (void)ObeysNameConstraints(*certificate, certificate->GetExtension(ExtensionOid::kNameConstraints));
      (void)CertificateSignatureVerify(*certificate, *certificate);
    }
  }
}

}  // namespace

TEST_CASE("damaged files do no harm") {
  WorkFolder folder;
  Forge forge;
  const X509Certificate certificate = forge.Make(
      "CN=a, O=\"b, c\"", "CN=a, O=\"b, c\"",
      {.extensions = {BasicConstraints(true, 3), AltNames("dns:a.example,ip:10.0.0.1,dirname:CN=x,rid:1.2"),
                      NameConstraints({{0x82, "example"}, {0x86, "x"}}), Purposes("1.2.3,1.2.4")}});
  std::vector<String> files(4);
  REQUIRE(BuildP7b({&certificate, 1}, files[0]) == 0);
  REQUIRE(Pkcs12Build(certificate, forge.Key("CN=a, O=\"b, c\""), "x",
                      {PbeOid::kAes256Cbc, PbeOid::kPkcs12TripleDes}, files[1]) == 0);
  REQUIRE(PemEncode(certificate.der, PemLabel::kCertificate, files[2]) == 0);
  REQUIRE(KeyToPkcs8(forge.Key("CN=a, O=\"b, c\""), KeyForm::kDer, files[3]) == 0);
  files.push_back(certificate.der);
  REQUIRE(folder.Runs(
      "openssl ecparam -name prime256v1 -genkey -noout -param_enc explicit -outform der -out ec && "
      "openssl pkcs8 -topk8 -in ec -inform der -outform der -passout pass:x -iter 1 -out p8"));
  files.push_back(folder.Read("ec"));
  files.push_back(folder.Read("p8"));
  const CertRef key(forge.Key("CN=a, O=\"b, c\""));
  for (const char* format : {"OpenSSH", "PPK", "SSH2PrivateKey", "SSH2PublicKey", "JWK"})
    REQUIRE(CertKeyExport(key, {.format = format, .with_private_key = true, .password = "x"},
                          files.emplace_back()) == 0);

  std::mt19937 random(20);
  for (const String& file : files) {
    for (int round = 0; round < 150; ++round) {
      String damaged = file;
      for (unsigned changes = random() % 3 + 1; changes > 0; --changes)
        damaged.Bytes()[random() % static_cast<unsigned>(damaged.Length())] = static_cast<uint8_t>(random());
      if (random() % 8 == 0)
        REQUIRE(damaged.SetLength(static_cast<int>(random() % static_cast<unsigned>(damaged.Length()))) == 0);
      ReadAll(damaged);
    }
  }
}

TEST_CASE("however many keys a file has, their derivation ends") {
  PbePassword password("x");
  int keys = 0;
  while (keys < 100 && password.AllowsSteps(9'000'000)) ++keys;
  CHECK(keys == 3);
  CHECK(password.AllowsSteps(2000));
}

TEST_CASE("a damaged answer of a responder is refused, not followed") {
  Forge forge;
  const X509Certificate ca = forge.Issuer("CN=CA", "CN=CA"), host = forge.Make("CN=a", "CN=CA", {});
  OcspRequest request;
  REQUIRE(request.Add(host, ca) == 0);
  const String answer = FromHex("3003 0A0100");
  OcspResponse response;
  CHECK(response.Parse(answer, request, ca, "20240101000000") == 275);
  CHECK(response.error_text == "ResponseTypes field is missed");
  CHECK(response.Parse(FromHex("30030A0103"), request, ca, "20240101000000") == 275);
  CHECK(response.error_text == "Try again later");
  CHECK(response.Parse({}, request, ca, "20240101000000") != 0);
}
