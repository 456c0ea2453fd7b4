/*
 * Checks the lookups between hash names, TLS signature numbers and CryptoAPI numbers, and the DER
 * bytes put before a digest in an RSA signature.
 */
#include "netlib/crypto/hash_names.h"

#include <doctest/doctest.h>

#include "hex_of.h"
#include "netlib/crypto/errors.h"

using namespace tarn;
using namespace tarn::crypto;

TEST_CASE("what stands before a digest in a signature") {
  // The DER prefixes end with the digest's length, and their second byte counts all that follows
  // it: for SHA-256 that is 17 more prefix bytes and 32 of digest, 49 or 0x31.
  struct {
    const char* name;
    const char* prefix;
  } cases[] = {
      {nullptr, "3021300906052b0e03021a05000414"},
      {"sha256", "3031300d060960864801650304020105000420"},
      {"SHA384", "3041300d060960864801650304020205000430"},
      {"SHA512", "3051300d060960864801650304020305000440"},
      {"SHA224", "302d300d06096086480165030402040500041c"},
      {"MD5", "3020300c06082a864886f70d020505000410"},
      {"RIPEMD-160", "3021300906052b2403020105000414"},
      {"MD5SHA1", "24"},
  };
  for (auto& c : cases) {
    String out;
    REQUIRE(HashDigestInfoPrefix(c.name, out) == 0);
    CHECK(HexOf(out) == c.prefix);
  }
  String out("x");
  CHECK(HashDigestInfoPrefix("SHA3-256", out) == CryptoError::kUnknownHashName);
  CHECK(out == "x");
  // Success with nothing to write still empties the output, while the unknown name above left it
  // alone.
  CHECK(HashDigestInfoPrefix("RAW", out) == 0);
  CHECK(out.IsEmpty());
}

TEST_CASE("hashes of TLS signatures and the numbers of CryptoAPI") {
  CHECK(std::string(HashIdToName(0x0805)) == "SHA384");
  // An empty name and nullptr are different answers, so a caller must test for null before making
  // a string.
  CHECK(std::string(HashIdToName(0x0807)).empty());
  CHECK(HashIdToName(0x0402) == nullptr);
  CHECK(std::string(HashNameForSignatureHash(0x0401)) == "SHA256");
  CHECK(std::string(HashNameForSignatureHash(0x0701)).empty());
  uint32_t id = 7;
  CHECK_FALSE(CapiAlgIdFromName("CALG_AES_512", &id));
  CHECK(id == 7);
  CHECK(CapiAlgIdFromName("calg_aes_256", &id));
  CHECK(id == 0x6610);
}
