#include <doctest/doctest.h>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/asn1/der_writer.h"
#include "netlib/asn1/object_id.h"
#include "netlib/asn1/object_names.h"
#include "netlib/pki/errors.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;
using namespace std::string_view_literals;

TEST_CASE("an element splits into its children, in every form of length") {
  struct {
    const char* der;
    int error;
    const char* children;  // joined
    int count;
  } cases[] = {
      {"3000", 0, "", 0},
      {"0400", 0, "", 0},
      {"30800201050000", 0, "020105", 1},
      {"308002010500", PkiError::kMalformed, "", 0},
      {"30030201", PkiError::kMalformed, "", 0},
      {"308480000000", PkiError::kMalformed, "", 0},
      {"30810502010504 00", 0, "0201050400", 2},
      {"3004020105 04", PkiError::kBadElement, "", 1},
      {"3080308002010100000000", 0, "30800201010000", 1},
  };
  for (auto& c : cases) {
    CAPTURE(c.der);
    const String der = FromHex(c.der);
    Asn1Element element(der);
    CHECK(element.ParseChildren() == c.error);
    CHECK(element.ChildCount() == c.count);
    String joined;
    for (const Asn1Element& child : element.Children()) REQUIRE(joined.AppendBytes(child.Der()) == 0);
    if (c.error == 0) CHECK(joined == FromHex(c.children));
  }
}

TEST_CASE("nesting without end is refused, not followed") {
  std::string nested;
  for (int i = 0; i < 100'000; ++i) nested += "\x30\x80"sv;
  Asn1Element element(BytesOf(nested));
  CHECK(element.ParseChildren() == PkiError::kMalformed);
}

TEST_CASE("numbers are read with their sign, and what doesn't fit is refused") {
  struct {
    const char* der;
    int32_t lenient, strict;
    int lenient_error, strict_error;
  } cases[] = {
      {"0201FF", -1, -1, 0, 0},
      {"020500FFFFFFFF", -1, -1, 0, 0},
      {"0206000000000001", 1, 0, 0, PkiError::kBadElement},
      {"02050100000000", 0, 0, PkiError::kBadElement, PkiError::kBadElement},
      {"0200", 0, 0, 0, 0},
      {"02020080", 128, 128, 0, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.der);
    int32_t lenient = 0, strict = 0;
    const String der = FromHex(c.der);
    CHECK(DerGetElement(der, 0, &lenient) == c.lenient_error);
    CHECK(DerGetElementInt32(der, 0, &strict) == c.strict_error);
    CHECK(lenient == c.lenient);
    CHECK(strict == c.strict);
  }
  const String two = FromHex("020101 020102");
  int32_t value = 0;
  CHECK(DerGetElement(two, 1, &value) == 0);
  CHECK(value == 2);
  CHECK(DerGetElement(two, 2, &value) == PkiError::kMalformed);
  CHECK(DerGetElement(two, 3, &value) == PkiError::kBadElement);
}

TEST_CASE("object identifiers are the same text on the way in and out, whatever their size") {
  struct {
    const char* der;
    const char* text;
  } cases[] = {
      {"06062A864886F70D", "1.2.840.113549"},
      {"0603550403", "2.5.4.3"},
      {"06028837", "2.999"},
      {"060127", "0.39"},
      {"06012A", "1.2"},
      {"060178", "2.40"},
      {"060755018FFFFFFF7F", "2.5.1.4294967295"},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    String text;
    const String der = FromHex(c.der);
    REQUIRE(DerGetElementOid(der, 0, text) == 0);
    CHECK(text == c.text);
    DerWriter writer;
    writer.AppendOid(c.text);
    CHECK(TextOf(writer.Bytes()) == der.View());
  }
  String uuid;  // X.667
  REQUIRE(DerGetElementOid(FromHex("0613698395E8BBA9C0E4B19AE8DED2B6C9D1E4F15D"), 0, uuid) == 0);
  CHECK(uuid.View().substr(0, 5) == "2.25.");
  CHECK(uuid.Length() > 30);
  String contents;
  CHECK(ObjectIdFromText("1.2.4294967296", contents) == PkiError::kEncodingFailed);
  CHECK(IsOidText("1.2"));
  for (const char* text : {"1", ".1", "1.", "1..2", "1.a", ""}) CHECK_FALSE(IsOidText(text));
}

TEST_CASE("lengths and numbers are written in their shortest form") {
  for (auto& [length, header] :
       {std::pair{0, "3000"}, {127, "307F"}, {128, "308180"}, {256, "30820100"}, {65536, "3083010000"}}) {
    CAPTURE(length);
    DerWriter writer;
    writer.Sequence([&] { writer.AppendEncoded(BytesOf(std::string(static_cast<size_t>(length), '\x05'))); });
    CHECK(TextOf(writer.Bytes()).starts_with(FromHex(header).View()));
    CHECK(writer.Bytes().size() == static_cast<size_t>(length + FromHex(header).Length()));
  }
  DerWriter numbers;
  for (int32_t value : {0, 127, 128, -1, -129}) numbers.AppendInt32(value);
  for (const char* magnitude : {"00007F", "000080", "FF"}) numbers.AppendUnsignedInteger(FromHex(magnitude));
  CHECK(TextOf(numbers.Bytes()) ==
        FromHex("020100 02017F 02020080 0201FF 0202FF7F 02017F 02020080 020200FF").View());

  for (auto& [length, header] : {std::pair{100, "3064"}, {200, "308200C8"}, {70000, "3083011170"}}) {
    String wrapped;
    REQUIRE(wrapped.SetLength(length) == 0);
    REQUIRE(DerWrapElement(wrapped, DerTag::kSequence) == 0);
    CHECK(wrapped.View().starts_with(FromHex(header).View()));
  }
}

TEST_CASE("a writer hands out nothing after a failure") {
  DerWriter writer;
  writer.Sequence([&] { writer.AppendUnsignedInteger({}); });
  String out("old");
  CHECK(writer.AppendTo(out) == PkiError::kEncodingFailed);
  CHECK(out == "old");
}

TEST_CASE("identifiers and names of algorithms lead to each other") {
  CHECK(OidToName("1.2.840.113549.1.1.2") == "RSA_MD2"sv);
  CHECK(OidToName("1.2.840.113549.1.7.5") == "RSA_digestedData"sv);
  CHECK(OidToName("9.9.9") == "9.9.9"sv);
  CHECK(OidToAlgorithmName("2.16.840.1.101.3.4.3.2") == "dsa-with-sha256"sv);
  CHECK(OidToAlgorithmName("1.2.840.10045.2.1") == "1.2.840.10045.2.1"sv);
  CHECK(AlgorithmNameToOid("SHA-256") == "2.16.840.1.101.3.4.2.1"sv);
  CHECK(AlgorithmNameToOid("3DESCBC") == "1.3.14.3.2.7"sv);
}
