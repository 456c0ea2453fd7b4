#include "netlib/asn1/pem.h"

#include <doctest/doctest.h>

#include "netlib/base/errors.h"

using namespace tarn;
using namespace tarn::pki;

TEST_CASE("blocks are found among other text, with their headers") {
  const char* text =
      "before\r\n"
      "-----BEGIN A-----\r\nProc-Type: 4,ENCRYPTED\r\nDEK-Info: X,\\\r\n 0A\r\n\r\nQUJD\r\nREVG\r\n-----END "
      "A-----\r\n"
      "between\n"
      "---- BEGIN SSH2 PUBLIC KEY ----\nComment: c\nQUI=\n---- END SSH2 PUBLIC KEY ----\nafter";
  std::vector<PemBlock> blocks;
  REQUIRE(PemParse(text, blocks) == 0);
  REQUIRE(blocks.size() == 2);
  CHECK(blocks[0].label == "A");
  CHECK(blocks[0].body == "ABCDEF");
  const std::vector<PemHeader> headers = PemHeadersParse(blocks[0].headers);
  REQUIRE(headers.size() == 2);
  CHECK(headers[0].value == "4,ENCRYPTED");
  CHECK(headers[1].value == "X,0A");
  CHECK(blocks[1].label == "SSH2 PUBLIC KEY");
  CHECK(blocks[1].headers == "Comment: c");
  CHECK(blocks[1].body == "AB");
}

TEST_CASE("a damaged block is named, and the ones before it stay") {
  const std::string good = "-----BEGIN A-----\nQUJD\n-----END A-----\n";
  struct {
    const char* text;
    const char* fault;
  } cases[] = {
      {"------BEGIN A------\nQUJD\n------END A------", "Invalid begin: ------BEGIN A------"},
      {"-----BEGIN A-----\n!\n-----END A-----", "Invalid PEM line: A"},
      {"-----BEGIN A-----\nQUJ\n-----END A-----", "Failed to Base64 decode body: A"},
      {"-----BEGIN A-----\nQUJD\n-----END a-----", "Invalid end: A"},
      {"-----BEGIN A-----\nQUJD\nQU=D\n-----END A-----", "Invalid end: A"},
      {"-----BEGIN A-----\nQUJD\n", ""},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    std::vector<PemBlock> blocks;
    std::string fault;
    CHECK(PemParse(c.text, blocks, &fault) == Error::kRefused);
    CHECK(fault == c.fault);
    CHECK(PemParse(good + c.text, blocks) == 0);
    CHECK(blocks.size() == 1);
  }
}

TEST_CASE("blocks are written in lines of the asked width") {
  String text;
  REQUIRE(PemEncode(BytesOf(std::string(49, 'x')), "L", text) == 0);
  CHECK(text.EndsWith("eHh4\r\neA==\r\n-----END L-----\r\n"));
  REQUIRE(PemArmorEncode(BytesOf("ABCDEFGHI"), "K", {.dashes = 4, .line_length = 8, .headers = "Comment: c"},
                         text) == 0);
  CHECK(text == "---- BEGIN K ----\r\nComment: c\r\n\r\nQUJDREVG\r\nR0hJ\r\n---- END K ----\r\n");
  REQUIRE(PemArmorEncode({}, "K", {}, text) == 0);
  CHECK(text.IsEmpty());
}
