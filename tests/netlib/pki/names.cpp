#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "netlib/pki/x509/extensions.h"
#include "netlib/pki/x509/general_names.h"
#include "netlib/pki/x509/name_reader.h"
#include "netlib/pki/x509/name_text.h"
#include "netlib/pki/x509/times.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;
using namespace std::string_view_literals;

TEST_CASE("a name becomes DER and a text again") {
  struct {
    const char* text;
    const char* back;
  } cases[] = {
      {"CN=Test", "CN=Test"},
      {"C=US,O=\"Firm, Inc\", CN=host", "C=US, O=\"Firm, Inc\", CN=host"},
      {"CN=x, ST=Bavaria, TITLE=Dr, EMAILADDRESS=a@b.de", "CN=x, S=Bavaria, T=Dr, E=a@b.de"},
      {"O=\"a\\\"b\", CN=x", "O=\"a\\\"b\", CN=x"},
      {"CN=Jos\xC3\xA9", "CN=Jos\xC3\xA9"},
      {"CN=Jos\xE9", "CN=Jos\xE9"},
      {"2.5.4.65=p, CN= blank", "2.5.4.65=p, CN=\" blank\""},
      {"CN=\"AB\"", "CN=\"\\\"AB\\\"\""},
      {"", ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    DerWriter writer;
    DnTextToDer(c.text, writer);
    REQUIRE(writer.Error() == 0);
    String text;
    REQUIRE(X509NameToText(writer.Bytes(), text) == 0);
    CHECK(text == c.back);
  }
  DerWriter test, unknown;
  DnTextToDer("CN=Test", test);
  CHECK(TextOf(test.Bytes()) == FromHex("300F310D300B0603550403130454657374").View());
  DnTextToDer("CN=x, PLANET=Mars", unknown);
  CHECK(unknown.Error() == Error::kRefused);
}

TEST_CASE("two spellings are the same name, two texts that are no names aren't") {
  CHECK(DnStringParse("O=Firm, CN=host") == "CN=host,O=Firm");
  CHECK(DnStringParse("OID.2.5.4.3=host") == "CN=host");
  CHECK(DnStringParse("S=Bavaria") == "ST=Bavaria");
  CHECK(DnStringParse("CN=a,,O=b").empty());
  struct {
    const char* a;
    const char* b;
    bool equal;
  } cases[] = {
      {"cn=host,o=Firm", "O=Firm, CN=host", true},
      {"CN=host", "CN=Host", false},
      {"CN=a OU=b", "CN=c OU=d", false},
      {"EMAIL=a@b", "E=a@b", true},
      {"", "CN=a OU=b", false},
  };
  for (auto& c : cases) {
    CAPTURE(c.a);
    CHECK(DnEquals(c.a, c.b) == c.equal);
  }
}

TEST_CASE("alternative names travel in both directions") {
  DerWriter writer;
  SubjectAltNameWrite(
      "dns:a.example, email:a@b.de, foo:bar, ip:10.0.0.1, ip:2001:db8::1, rid:1.2.3, dirname:CN=x, "
      "uri:http://h/",
      writer);
  REQUIRE(writer.Error() == 0);
  X509Extension extension;
  REQUIRE(X509ExtensionParse(writer.Bytes(), extension) == 0);
  CHECK(extension.oid == ExtensionOid::kSubjectAltName);
  String text;
  REQUIRE(GeneralNamesToText(ExtensionListFindValue({&extension, 1}, ExtensionOid::kSubjectAltName),
                             NamePrefixes::kWritten, text) == 0);
  CHECK(text == "dns:a.example,email:a@b.de,ip:10.0.0.1,ip:2001:db8::1,rid:1.2.3,dirname:CN=x,uri:http://h/");

  struct {
    const char* der;
    const char* text;
  } read[] = {
      {"3006 8201 61 8201 62", "a, b"}, {"3007 8405 434E3D6F6C", "CN=ol"},  // as this library once wrote them
      {"3005 8803 312E32", "1.2"},      {"3006 8704 C0A80001", "192.168.0.1"},
      {"3008 8206 610000622E63", "a"},
  };
  for (auto& c : read) {
    CAPTURE(c.der);
    REQUIRE(GeneralNamesToText(FromHex(c.der), NamePrefixes::kNone, text) == 0);
    CHECK(text == c.text);
  }
  for (const char* wrong : {"ip:10.0.1", "x400:foo"}) {
    DerWriter refused;
    GeneralNameWrite(wrong, refused);
    CHECK(refused.Error() == Error::kRefused);
  }
  DerWriter none;
  SubjectAltNameWrite("", none);
  CHECK(TextOf(none.Bytes()) == FromHex("30090603551D1104023000").View());
}

TEST_CASE("an extension and its key usage are read and written") {
  const String der = FromHex("300E0603551D0F0101FF0404030205A0");
  X509Extension extension;
  REQUIRE(X509ExtensionParse(der, extension) == 0);
  CHECK(extension.critical);
  DerWriter writer;
  X509ExtensionWrite(extension, writer);
  CHECK(TextOf(writer.Bytes()) == der.View());

  uint32_t usage = 0;
  String text;
  REQUIRE(KeyUsageBitsParse(FromHex("030205A0"), &usage) == 0);
  CHECK(usage == (KeyUsage::kDigitalSignature | KeyUsage::kKeyEncipherment));
  REQUIRE(KeyUsageText(usage, text) == 0);
  CHECK(text == "Digital Signature, Key Encipherment");
  CHECK(KeyUsageFromText(text.View()) == usage);
  REQUIRE(KeyUsageBitsParse(FromHex("0303070880"), &usage) == 0);
  CHECK(usage == (KeyUsage::kKeyAgreement | KeyUsage::kDecipherOnly));
}

TEST_CASE("times are read in every form and written as RFC 5280 wants") {
  struct {
    const char* contents;
    uint8_t tag;
    const char* text;
  } cases[] = {
      {"490101000000Z", DerTag::kUtcTime, "20490101000000"},
      {"500101000000Z", DerTag::kUtcTime, "19500101000000"},
      {"4901010000Z", DerTag::kUtcTime, "20490101000000"},
      {"20501231235959Z", DerTag::kGeneralizedTime, "20501231235959"},
      {"20240131235959.5+0100", DerTag::kGeneralizedTime, "20240131225959"},
      {"20240131235959-0130", DerTag::kGeneralizedTime, "20240201012959"},
      {"20241331235959Z", DerTag::kGeneralizedTime, ""},
      {"2024", DerTag::kGeneralizedTime, ""},
      {"240101000000Z", DerTag::kIa5String, ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.contents);
    String text;
    CHECK((X509TimeRead(BytesOf(c.contents), c.tag, text) == 0) == (*c.text != 0));
    CHECK(text == c.text);
  }
  DerWriter writer;
  X509TimeWrite("20240101120000", writer);
  X509TimeWrite("20500101000000", writer);
  CHECK(TextOf(writer.Bytes()) ==
        "\x17\x0D"
        "240101120000Z\x18\x0F"
        "20500101000000Z"sv);
}
