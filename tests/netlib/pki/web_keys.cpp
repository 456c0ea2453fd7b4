// Keys as JSON and XML, with jose and xmlsec1 on the other side, and the descriptions of keys on security tokens.
#include <doctest/doctest.h>

#include "forge.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/export.h"
#include "netlib/pki/formats/import.h"
#include "netlib/pki/formats/jwk.h"
#include "netlib/pki/formats/security_key.h"
#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/formats/xml_key.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/keys.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

// RFC 8037, appendix A.1 and A.2.
constexpr char kEd25519[] =
    "{\"kty\":\"OKP\",\"crv\":\"Ed25519\",\"d\":\"nWGxne_9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A\","
    "\"x\":\"11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo\"}";

// The size matters for RSA and DSA; the names of the curves already fix theirs.
KeyContainer NewKey(const char* algorithm) {
  KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName(algorithm, 1024, key) == 0);
  return key;
}

String JwkOf(const KeyContainer& key, bool is_private) {
  String text;
  REQUIRE(JwkExport(key, is_private, text) == 0);
  return text;
}

// The item is emptied first because tests use one item for several texts. Otherwise a private key
// from an earlier text could be taken for one from this text.
int Parse(std::string_view text, KeyWithChain& item) {
  item = KeyWithChain();
  return JwkParse(BytesOf(text), item);
}

}  // namespace

TEST_CASE("jose signs with the keys written here, and its keys are read") {
  WorkFolder folder;
  folder.Write("text", "hello");
  // Pairs the name of a key here with the algorithm that jose uses for it. The digits of the
  // latter are those of the hash, so P-521 goes with ES512.
  struct {
    const char *own, *algorithm;
  } kinds[] = {{"ECDSA_P256", "ES256"}, {"ECDSA_P384", "ES384"}, {"ECDSA_P521", "ES512"}, {"RSA", "RS256"}};
  for (auto& kind : kinds) {
    CAPTURE(kind.own);
    KeyContainer key;
    // RS256 asks for at least 2048 bits, so the shorter keys of NewKey won't do.
    REQUIRE(pubkey::CreateKeyByAlgorithmName(kind.own, 2048, key) == 0);
    folder.Write("private", JwkOf(key, true).View());
    folder.Write("public", JwkOf(key, false).View());
    // jose signs with the private text and verifies with the public one, so the two must describe
    // the same key.
    CHECK(folder.Runs("jose jws sig -I text -k private -o signed && jose jws ver -i signed -k public"));

    KeyWithChain item;
    REQUIRE(Parse(folder.Output(std::string("jose jwk gen -i '{\"alg\":\"") + kind.algorithm + "\"}'"),
                  item) == 0);
    CHECK(item.key.HasPrivateKey());
    // A member that isn't part of the key's numbers is kept as an attribute under its own name
    // with a prefix.
    CHECK(item.key.GetAttribute("JWK_2_alg") == std::string(kind.algorithm));
    String pem;
    REQUIRE(KeyToPkcs8(item.key, KeyForm::kPem, pem) == 0);
    folder.Write("key.pem", pem.View());
    // With -check openssl tests that the numbers belong together, which a mere read wouldn't show.
    CHECK(folder.Runs("openssl pkey -in key.pem -check -noout"));
  }
}

TEST_CASE("every kind of key goes through JSON, whatever its numbers begin with") {
  // JSON gives the coordinates of a curve in full length, with zeros in front: 66 bytes for P-521,
  // even when the first is 0. Random keys meet such a beginning now and then, so the quick curves
  // get 20 rounds and RSA 3.
  for (const char* algorithm : {"RSA", "ECDSA_P256", "ECDSA_P521", "ECDSA_SECP256K1", "ECDSA_BRAINPOOLP256R1",
                                "ECDSA_BRAINPOOLP512R1", "ED25519", "ED448"})
    for (int i = 0; i < (algorithm[0] == 'E' ? 20 : 3); ++i) {
      CAPTURE(algorithm);
      const KeyContainer key = NewKey(algorithm);
      KeyWithChain item;
      REQUIRE(Parse(JwkOf(key, true).View(), item) == 0);
      CHECK(item.key.Equals(key));
      REQUIRE(Parse(JwkOf(key, false).View(), item) == 0);
      CHECK_FALSE(item.key.HasPrivateKey());
    }
  String text;
  // JSON keys have no type for DSA.
  CHECK(JwkExport(NewKey("DSA"), true, text) == PkiError::kNoSuchForm);
}

TEST_CASE("members of a JSON key that mean nothing here are kept, and secrets are not") {
  KeyWithChain item;
  REQUIRE(Parse(kEd25519, item) == 0);
  // Only "d" is dropped; the other members come out with the same text as in the source.
  CHECK(JwkOf(item.key, false) ==
        "{\"kty\":\"OKP\",\"crv\":\"Ed25519\",\"x\":\"11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo\"}");
  // The digit in an attribute's name tells how the value is written: 2 as a quoted string with
  // escapes, 3 as a bare number, 1 as JSON text that is already complete, such as an array.
  REQUIRE(item.key.SetAttribute("JWK_2_kid", "a \"quoted\\ name\n") == 0);
  REQUIRE(item.key.SetAttribute("JWK_3_exp", "1709251199") == 0);
  // In an RSA key "oth" holds further primes, so it is secret and must stay out of a public
  // export, even though this key isn't RSA.
  REQUIRE(item.key.SetAttribute("JWK_1_oth", "[{\"r\":\"secret\"}]") == 0);
  const String text = JwkOf(item.key, false);
  CHECK(text.View().ends_with(",\"kid\":\"a \\\"quoted\\\\ name\\u000a\",\"exp\":1709251199}"));
  CHECK(text.View().find("secret") == std::string_view::npos);
  REQUIRE(Parse(text.View(), item) == 0);
  CHECK(item.key.GetAttribute("JWK_2_kid") == std::string("a \"quoted\\ name\n"));
  // 1709251199 is 2024-02-29 23:59:59 UTC, one second before March. No member tells when the key
  // begins to hold, so that date is empty.
  CHECK(ExpirationDateText(item, "yyyy") == "2024");
  CHECK(EffectiveDateText(item, "yyyy") == "");
}

TEST_CASE("a JSON key without what makes it one is refused") {
  KeyWithChain item;
  // In turn: no type, a symmetric key, RSA without its exponent, EC and OKP without a curve, a
  // curve that doesn't fit its type, a member given twice, and an object that isn't closed. They
  // all give the same error.
  for (const char* text : {"{}", "{\"kty\":\"oct\",\"k\":\"AA\"}", "{\"kty\":\"RSA\",\"n\":\"AA\"}",
                           "{\"kty\":\"EC\",\"x\":\"AA\"}", "{\"kty\":\"OKP\",\"x\":\"AA\"}",
                           "{\"kty\":\"EC\",\"crv\":\"Ed25519\",\"x\":\"AA\",\"y\":\"AA\"}",
                           "{\"kty\":\"RSA\",\"n\":\"AQ\",\"n\":\"Aw\",\"e\":\"AQ\"}",
                           "{\"kty\":\"RSA\",\"n\":\"AQ\",\"e\":\"AQ\""}) {
    CAPTURE(text);
    CHECK(Parse(text, item) == PkiError::kUnsupported);
  }
}

TEST_CASE("certificates come with a JSON key") {
  Forge forge;
  const X509Certificate certificate = forge.Make("CN=a", "CN=a", {});
  String base64, text;
  REQUIRE(Base64Encode(base64, certificate.der.Data(), certificate.der.Length()) == 0);
  // This is the key that the certificate was made for, so the two belong to one item.
  KeyContainer key = forge.Key("CN=a");
  // The array is handed over as ready JSON text. Its certificate is in plain base64, not in the
  // URL form that the key's numbers use.
  REQUIRE(key.SetAttribute("JWK_1_x5c", "[\"" + std::string(base64.View()) + "\"]") == 0);
  CertRefList list;
  CertKeyReport report;
  REQUIRE(CertKeyImport({.data = JwkOf(key, true)}, list, report) == 0);
  CHECK(report.store_type == StoreType::kJwkBytes);
  // Certificate and key must come back joined in one entry, not as two.
  REQUIRE(list.entries.size() == 1);
  REQUIRE(list.entries[0].GetCertificate() != nullptr);
  CHECK(list.entries[0].GetCertificate()->der == certificate.der);
  CHECK(list.entries[0].HasPrivateKey());
  // The JSON has no "exp", so the date can only come from the certificate.
  CHECK(ExpirationDate(list.entries[0]) == ExpirationDate(CertRef(certificate)));
}

TEST_CASE("xmlsec1 checks signatures with the XML keys written here, and its keys are read") {
  constexpr char kSpace[] = "http://www.w3.org/2000/09/xmldsig#";
  WorkFolder folder;
  KeyContainer key;
  String pem, xml;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("RSA", 2048, key) == 0);
  REQUIRE(KeyToPkcs8(key, KeyForm::kPem, pem) == 0);
  REQUIRE(XmlKeyWrite(key, false, xml) == 0);
  const std::string space(kSpace);
  folder.Write("key.pem", pem.View());
  // The name "k" ties things together: it names the public key here, the private key on the
  // command line and the key that the signature asks for.
  folder.Write("keys.xml", "<Keys xmlns=\"http://www.aleksey.com/xmlsec/2002\"><KeyInfo xmlns=\"" + space +
                               "\"><KeyName>k</KeyName><KeyValue>" + std::string(xml.View()) +
                               "</KeyValue></KeyInfo></Keys>");
  // A template: xmlsec1 fills in the empty DigestValue and SignatureValue. The enveloped-signature
  // transform takes the Signature element out of what is hashed, as it couldn't contain its own
  // digest.
  folder.Write(
      "text.xml",
      "<a>text<Signature xmlns=\"" + space +
          "\"><SignedInfo><CanonicalizationMethod Algorithm=\"http://www.w3.org/2001/10/xml-exc-c14n#\"/>"
          "<SignatureMethod Algorithm=\"http://www.w3.org/2001/04/xmldsig-more#rsa-sha256\"/>"
          "<Reference URI=\"\"><Transforms><Transform Algorithm=\"" +
          space +
          "enveloped-signature\"/></Transforms><DigestMethod "
          "Algorithm=\"http://www.w3.org/2001/04/xmlenc#sha256\"/><DigestValue/></Reference></SignedInfo>"
          "<SignatureValue/><KeyInfo><KeyName>k</KeyName></KeyInfo></Signature></a>");
  REQUIRE(folder.Runs("xmlsec1 --sign --privkey-pem:k key.pem --output signed.xml text.xml"));
  // Here the key comes from keys.xml alone, so a wrong modulus or exponent in the XML makes the
  // check fail.
  CHECK(folder.Runs("xmlsec1 --verify --keys-file keys.xml signed.xml"));

  // The different sizes tell the two keys apart and show that they come out in the order of the
  // file.
  REQUIRE(folder.Runs("xmlsec1 keys --gen-key:a rsa-1024 --gen-key:b rsa-2048 other.xml"));
  CertRefList list;
  CertKeyReport report;
  REQUIRE(CertKeyImport({.data = folder.Read("other.xml")}, list, report) == 0);
  CHECK(report.store_type == StoreType::kXmlBytes);
  REQUIRE(list.entries.size() == 2);
  CHECK(KeyBits(list.entries[0]) == 1024);
  CHECK(KeyBits(list.entries[1]) == 2048);
}

TEST_CASE("keys and certificates come out of XML as they went in") {
  Forge forge;
  const X509Certificate certificate = forge.Make("CN=a", "CN=a", {});
  std::vector<X509Certificate> certificates;
  std::vector<KeyContainer> keys;
  String text, out;
  const KeyContainer rsa = NewKey("RSA"), dsa = NewKey("DSA");
  REQUIRE(XmlKeyWrite(rsa, true, out) == 0);
  // The RSA key is put one level deeper than the DSA key and the certificate, to show that keys
  // are found at any of these depths.
  REQUIRE(text.Append("<a><b>" + std::string(out.View()) + "</b>") == 0);
  REQUIRE(XmlKeyWrite(dsa, true, out) == 0);
  REQUIRE(text.Append(out.View()) == 0);
  REQUIRE(XmlCertificateWrite(certificate, out) == 0);
  REQUIRE(text.Append(std::string(out.View()) + "</a>") == 0);
  REQUIRE(XmlKeyParse(text, certificates, keys) == 0);
  REQUIRE(certificates.size() == 1);
  CHECK(certificates[0].der == certificate.der);
  REQUIRE(keys.size() == 2);
  // The order isn't that of the text: the DSA key directly under <a> comes before the RSA key
  // inside <b>, though it was written later.
  CHECK(keys[0].Equals(dsa));
  CHECK(keys[1].Equals(rsa));

  keys.clear();
  certificates.clear();
  // The name of a key element inside an attribute's value doesn't count as a key.
  CHECK(XmlKeyParse(BytesOf("<a b=\"RSAKeyValue\"/>"), certificates, keys) == PkiError::kBadData);
  // Here the element is found, but the exponent is missing, and that gives a different error.
  CHECK(XmlKeyParse(BytesOf("<RSAKeyValue><Modulus>AQAB</Modulus></RSAKeyValue>"), certificates, keys) ==
        208);
  REQUIRE(XmlKeyWrite(dsa, false, out) == 0);
  // X is the private number of a DSA key.
  CHECK(out.View().find("<X>") == std::string_view::npos);
  CHECK(CertKeyExport(CertRef(NewKey("ED25519")), {.format = "XML"}, out, &text) == PkiError::kCannotExport);
  CHECK(text == "Cannot export ECDSA key or EdDSA key to xml format.");
}

TEST_CASE("a certificate setting gives its certificate or key as XML") {
  Forge forge;
  CertificateOwnerBase owner;
  String text;
  CHECK(owner.GetXml(true, text) == PkiError::kNothingSelected);
  owner.list.entries.emplace_back(NewKey("RSA"));
  REQUIRE(owner.GetXml(false, text) == 0);
  // D is the private exponent of an RSA key, so its element shows whether the private half was
  // written.
  CHECK(text.View().find("<D>") == std::string_view::npos);
  REQUIRE(owner.GetXml(true, text) == 0);
  CHECK(text.View().find("<D>") != std::string_view::npos);
  owner.list.entries[0] = CertRef(NewKey("ED25519"));
  // A key without an XML form is no error here, unlike in CertKeyExport: the call succeeds and the
  // RSA text from before is replaced by an empty one.
  REQUIRE(owner.GetXml(true, text) == 0);
  CHECK(text.IsEmpty());
  owner.list.entries[0] = CertRef(forge.Make("CN=a", "CN=a", {}));
  REQUIRE(owner.GetXml(true, text) == 0);
  // This entry has a certificate and no key, so the certificate is written even though the private
  // form was asked for.
  CHECK(text.StartsWith("<X509Data><X509Certificate>"));
}

TEST_CASE("a key on a security token is told by its description") {
  const KeyContainer key = NewKey("ECDSA_P256");
  CertificateWithKey item;
  String pem, text;
  REQUIRE(SubjectPublicKeyInfoExport(key, KeyForm::kPem, pem) == 0);
  // Names and values are parallel lists, so both must grow together.
  const auto add = [&](const char* name, std::string_view value) {
    REQUIRE(item.attribute_names.AppendSz(name) == 0);
    REQUIRE(item.attribute_values.Append(value) == 0);
  };
  add("PKCS11_DLL_PATH", "C:/token.dll");
  // The path of the library alone isn't enough; the description needs its other attributes too.
  CHECK(SecurityKeyWrite(item, text) == PkiError::kNoSuchAttribute);
  for (const char* name :
       {"PKCS11_SLOT_ID", "PKCS11_SLOT_DESC", "PKCS11_MANUFACTURER_ID", "PKCS11_HARDWARE_VERSION",
        "PKCS11_FIRMWARE_VERSION", "PKCS11_TOKEN_LABEL", "PKCS11_TOKEN_MANUFACTURER_ID", "PKCS11_TOKEN_MODEL",
        "PKCS11_SERIAL_NUMBER", "PKCS11_KEY_ID", "PKCS11_CERT_NAME", "PKCS11_PUBLIC_KEY_HANDLE",
        "PKCS11_CERT_SUBJECT"})
    add(name, name + 7);
  add("PKCS11_PUBLIC_KEY_PEM", pem.View());
  add("PKCS11_PRIVATE_KEY_HANDLE", "12");
  REQUIRE(SecurityKeyWrite(item, text) == 0);
  CertRefList list;
  CertKeyReport report;
  REQUIRE(CertKeyImport({.data = text}, list, report) == 0);
  CHECK(report.store_type == StoreType::kSecurityKey);
  REQUIRE(list.entries.size() == 1);
  const auto* read = list.entries[0].Get<CertificateWithKey>();
  REQUIRE(read != nullptr);
  // The path, the 13 names of the loop, the public key and the private handle make 16.
  CHECK(read->attribute_names.Count() == 16);
  // The point comes from the public key in PEM, the only part of the key that the text carries.
  CHECK(read->key.ec.x == key.ec.x);
  CHECK(list.CurrentCertificate() == nullptr);
  // The handle "12" stands for a private key that stays on the token. So the entry counts as
  // having one, and yet it can't be exported below.
  CHECK(list.entries[0].HasPrivateKey());
  CHECK(CertKeyExport(list.entries[0], {.format = "PKCS8", .with_private_key = true}, text) ==
        PkiError::kCannotExport);

  // A handle of "0" means that there is no private key. The index of the name serves for the value
  // because the lists are parallel.
  REQUIRE(item.attribute_values.SetAt(item.attribute_names.IndexOf("PKCS11_PRIVATE_KEY_HANDLE"), "0") == 0);
  REQUIRE(SecurityKeyWrite(item, text) == 0);
  REQUIRE(CertKeyImport({.data = text}, list, report) == 0);
  CHECK_FALSE(list.entries[0].HasPrivateKey());
  // A block that is well formed but lacks attributes gives the same error as writing an incomplete
  // description.
  CHECK(CertKeyImport(
            {.data = BytesOf("C:/a\n-----BEGIN SECURITY KEY-----\nMAMEAQA=\n-----END SECURITY KEY-----")},
            list, report) == PkiError::kNoSuchAttribute);
}
