/*
 * Checks the small pieces that Kerberos and NTLM are built from: n-fold, addition with a returning
 * carry, 32-bit numbers in either byte order, and DES answers to a challenge. The NTLM case chains
 * them as a client would, from password to hash to response.
 */
#include "netlib/crypto/kerberos_ntlm.h"

#include <doctest/doctest.h>

#include "fips_mode.h"
#include "hex_of.h"
#include "netlib/base/errors.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/one_shot.h"

using namespace tarn;
using namespace tarn::crypto;

TEST_CASE("n-fold gives the vectors of RFC 3961") {
  struct {
    int bits;
    const char* input;
    const char* folded;
  } cases[] = {
      {64, "012345", "be072631276b1955"},
      {56, "password", "78a07b6caf85fa"},
      {64, "Rough Consensus, and Running Code", "bb6ed30870b7f0e0"},
      {168, "password", "59429585e66c284b061919421d2cd1ba90a53a4477"},
      {192, "MASSACHVSETTS INSTITVTE OF TECHNOLOGY", "db3b0d8f0b061e603282b308a50841229ad798fab9540c1b"},
      {168, "Q", "518a54a215a8452a518a54a215a8452a518a54a215"},
      {128, "kerberos", "6b65726265726f737b9b5b2b93132b93"},
  };
  for (auto& c : cases) {
    CAPTURE(c.input);
    String folded;
    REQUIRE(KerberosNFold(c.bits, BytesOf(c.input), folded) == 0);
    CHECK(HexOf(folded) == c.folded);
  }
  String folded;
  // An empty input has no length to repeat up to a common multiple, so it is refused.
  CHECK(KerberosNFold(64, {}, folded) == Error::kBadRange);
}

TEST_CASE("a carry comes back in at the end") {
  uint8_t sum[] = {0xFF, 0xFF};
  const uint8_t one[] = {0, 1};
  // 0xFFFF + 1 is 0x10000, and the 1 that falls out at the top is added at the bottom.
  OnesComplementAdd(sum, one);
  CHECK(HexOf(sum) == "0001");
}

TEST_CASE("numbers in both orders, and short ones") {
  String out;
  REQUIRE(WriteUInt32BigEndian(0x01020304, true, out) == 0);
  CHECK(HexOf(out) == "01020304");
  CHECK(ReadUInt32BigEndian(out) == 0x01020304);
  // Missing bytes count as zeros at the low end, so 01 02 reads as 0x01020000.
  CHECK(ReadUInt32BigEndian(ByteView(out).first(2)) == 0x01020000);
  REQUIRE(WriteUInt32BigEndian(0x01020304, false, out) == 0);
  CHECK(HexOf(out) == "04030201");
}

TEST_CASE("the answers to an NTLM challenge in the example of MS-NLMP") {
  String ntlm_hash, lm_hash, response;
  REQUIRE(HashBufferByName(BytesOf({"P\0a\0s\0s\0w\0o\0r\0d\0", 16}), "MD4", ntlm_hash) == 0);
  // The LM hash takes the password in capitals, filled with zeros to 14 bytes and cut into two DES
  // keys. Each call appends 8 bytes, so lm_hash ends up with 16.
  for (const char* half : {"PASSWOR", "D\0\0\0\0\0\0"})
    REQUIRE(DesEcbEncrypt7ByteKey(BytesOf({half, 7}), BytesOf("KGS!@#$%"), lm_hash) == 0);
  const uint8_t challenge[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF};
  REQUIRE(NtlmDesResponse(ntlm_hash, challenge, response) == 0);
  CHECK(HexOf(response) == "67c43011f30298a2ad35ece64f16331c44bdbed927841f94");
  response.Clear();
  REQUIRE(NtlmDesResponse(lm_hash, challenge, response) == 0);
  CHECK(HexOf(response) == "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13");

  FipsMode fips;
  CHECK(NtlmDesResponse(ntlm_hash, challenge, response) == CryptoError::kRefusedInFips);
  // The refused call neither cleared the 24 bytes of the answer before nor added to them.
  CHECK(response.Length() == 24);
}
