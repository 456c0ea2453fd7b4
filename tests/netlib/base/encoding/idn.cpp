/*
 * Turns host names into their ASCII form label by label, and checks the Punycode step by itself
 * against published vectors.
 */
#include "netlib/base/encoding/idn.h"

#include <doctest/doctest.h>

#include "netlib/base/errors.h"

using namespace tarn;

TEST_CASE("host names get their ASCII form") {
  struct {
    const char *name, *ascii;
  } cases[] = {
      {"example.com", "example.com"},
      {"b\xC3\xBC"
       "cher.example",
       "xn--bcher-kva.example"},
      {"b\xC3\xBC"
       "cher\xE3\x80\x82jp\xEF\xBC\x8E",
       "xn--bcher-kva.jp."},
      {"B\xC3\x9C"
       "CHER.Example",
       "xn--bcher-kva.Example"},
      {"\xE2\x84\xAA.example", "k.example"},    // the sign of Kelvin
      {"\xC4\xB0.example", "xn--bfa.example"},  // a letter whose lower case would be two
      {"\xE4\xB8\x80", "xn--4gq"},
      {"\xF0\x9F\x98\x80.la", "xn--e28h.la"},
      {"", ""},
  };
  // The ideographic and the full-width full stop separate labels like a dot. A label that needs
  // encoding is lower-cased first, but a plain ASCII one keeps its capitals. If the mapping leaves
  // only ASCII, as with the Kelvin sign, no prefix is added.
  for (auto& c : cases) {
    CAPTURE(c.name);
    String out;
    CHECK(IdnToAscii(out, c.name) == 0);
    CHECK(out == c.ascii);
  }
  String out;
  CHECK(IdnToAscii(out,
                   "b\xFC"
                   "cher") == Error::kConversionFailed);
}

TEST_CASE("the vectors of RFC 3492, 7.1") {
  struct {
    std::u16string_view label;
    const char* encoded;
  } cases[] = {
      {u"\u0644\u064A\u0647\u0645\u0627\u0628\u062A\u0643\u0644\u0645\u0648\u0634\u0639\u0631\u0628\u064A"
       u"\u061F",
       "egbpdaj6bu4bxfgehfvwxn"},
      {u"\u4ED6\u4EEC\u4E3A\u4EC0\u4E48\u4E0D\u8BF4\u4E2D\u6587", "ihqwcrb4cv8a8dqg056pqjye"},
      {u"Pro\u010Dprost\u011Bnemluv\u00ED\u010Desky", "Proprostnemluvesky-uyb24dma41a"},
      {u"3\u5E74B\u7D44\u91D1\u516B\u5148\u751F", "3B-ww4c5e180e575a65lsy2b"},
      {u"\u305D\u306E\u30B9\u30D4\u30FC\u30C9\u3067", "d9juau41awczczp"},
      {u"-> $1.00 <-", "-> $1.00 <--"},
  };
  for (auto& c : cases) {
    CAPTURE(c.encoded);
    String out;
    // This step adds no "xn--" and keeps capitals. The ASCII characters come first, then a hyphen,
    // so a label with nothing else just gains a hyphen at its end.
    CHECK(PunycodeEncodeLabel(out, c.label) == 0);
    CHECK(out == c.encoded);
  }
}
