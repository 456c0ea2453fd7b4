/*
 * Checks the plain records behind the keys: numbers as big-endian bytes, the lengths that key
 * parts are fitted to, the tables of curves and hashes, and the copying of algorithm identifiers.
 * Most tests run a table of inputs with the results worked out beforehand, and no signature is
 * made here.
 */
#include <doctest/doctest.h>

#include "netlib/base/errors.h"
#include "netlib/pubkey/records/algorithm_identifier.h"
#include "netlib/pubkey/records/dsa_key_data.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/records/object_ids.h"
#include "netlib/pubkey/records/rsa_key_data.h"

using namespace tarn;
using namespace tarn::pubkey;
using std::string_view;
using namespace std::string_view_literals;

TEST_CASE("a number keeps its value whatever length it is brought to") {
  // ToBytes takes the length as a minimum and FitToLength as exact. Both drop or add zeros in
  // front: 00 00 AB becomes 00 AB at 2 and 00 00 00 AB at 4. But 01 02 03 doesn't fit in 2, so
  // ToBytes gives all three bytes, while FitToLength returns an error and leaves its string alone.
  struct {
    string_view bytes;
    int length;
    string_view at_least, exactly;
    int error;
  } cases[] = {
      {"\0\0\xAB"sv, 2, "\0\xAB"sv, "\0\xAB"sv, 0},
      {"\0\0\xAB"sv, 4, "\0\0\0\xAB"sv, "\0\0\0\xAB"sv, 0},
      {"\x01\x02\x03"sv, 2, "\x01\x02\x03"sv, "\x01\x02\x03"sv, Error::kIndexOutOfBounds},
      {"\0\0"sv, 0, ""sv, ""sv, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.length);
    String out, member(c.bytes);
    REQUIRE(BigNumber::ToBytes(BytesOf(c.bytes), c.length, out) == 0);
    CHECK(out == c.at_least);
    CHECK(BigNumber::FitToLength(c.length, member) == c.error);
    CHECK(member == c.exactly);
  }
  // No bytes means no number, so the output keeps what it had instead of becoming four zeros.
  String kept("old");
  REQUIRE(BigNumber::ToBytes({}, 4, kept) == 0);
  CHECK(kept == "old");
}

TEST_CASE("a DSA key's numbers get the lengths that its prime demands") {
  // Lengths are in bytes. A zero too many in front is taken off, 129 to 128, and a q of 20 bytes
  // beside a p of 256 is widened to 28.
  struct {
    int p, q, fitted_p, fitted_q;
  } cases[] = {
      {128, 20, 128, 20}, {129, 21, 128, 20}, {256, 32, 256, 32}, {256, 20, 256, 28}, {384, 32, 384, 32}};
  for (auto& c : cases) {
    CAPTURE(c.p);
    DsaKeyData key;
    REQUIRE(key.p.SetLength(c.p) == 0);
    REQUIRE(key.q.SetLength(c.q) == 0);
    // Makes both numbers nonzero by their last byte, which fitting must keep.
    key.p.Bytes()[c.p - 1] = key.q.Bytes()[c.q - 1] = 7;
    REQUIRE(key.AllocateParts() == 0);
    CHECK(key.p.Length() == c.fitted_p);
    CHECK(key.q.Length() == c.fitted_q);
    // A public number that is absent stays absent rather than turning into zeros.
    CHECK(key.y.IsEmpty());
  }
}

TEST_CASE("primes of unequal length are refused, not cut") {
  RsaKeyData key;
  REQUIRE(key.n.SetLength(129) == 0);
  // The top bit of the second byte makes this a modulus of 128 bytes, so each prime may have 64.
  // The p below has 72 with a nonzero first byte, and cutting it would change its value.
  key.n.Bytes()[1] = 0x80;
  REQUIRE(key.p.SetLength(72) == 0);
  key.p.Bytes()[0] = 1;
  CHECK(key.ModulusBytes() == 128);
  CHECK(key.AllocateParts() == Error::kIndexOutOfBounds);
}

TEST_CASE("curves and hashes are found by name and identifier") {
  CHECK(EcCurveIdFromName("NISTP384") == EcCurveId::kSecp384r1);
  CHECK(EcCurveIdFromName("ED25519") == EcCurveId::kEd25519);
  CHECK(EcCurveIdFromName("prime256v1") == EcCurveId::kNone);
  CHECK(EcCurveName(25) == ""sv);
  // Going there and back for each curve also fails if two of them share a name or an identifier.
  for (int id = 0; id < EcCurveId::kCount; ++id) {
    CHECK(EcCurveIdFromOid(EcCurveOid(id)) == id);
    CHECK(EcCurveIdFromName(EcCurveName(id)) == id);
  }
  // 320 bits is no hash size, so the curve gets the next larger one, SHA-384.
  CHECK(EcSignatureOidForCurve(EcCurveId::kBrainpoolP320t1) == "1.2.840.10045.4.3.3"sv);

  // Hash identifiers and signature identifiers both lead to a hash name, and an unknown identifier
  // comes back as its own name. A known hash may still have no id or index, as SHA1 shows.
  struct {
    const char* oid;
    string_view name;
    int id, index;
  } hashes[] = {
      {"1.2.840.113549.1.1.12", "SHA384", 30, 7},
      {"1.3.14.3.2.26", "SHA1", -1, kNoHashIndex},
      {"2.16.840.1.101.3.4.3.2", "SHA256", -1, kNoHashIndex},
      {"9.9.9", "9.9.9", -1, kNoHashIndex},
  };
  for (auto& hash : hashes) {
    CAPTURE(hash.oid);
    CHECK(OidToHashName(hash.oid) == hash.name);
    CHECK(HashOidToAlgorithmId(hash.oid) == hash.id);
    CHECK(HashOidToIndex(hash.oid) == hash.index);
  }
}

TEST_CASE("an algorithm's PSS parameters are copied, not shared") {
  AlgorithmIdentifier original("1.2.840.113549.1.1.10");
  original.pss_params = std::make_unique<PssParameters>();
  AlgorithmIdentifier copy;
  copy = original;
  // Changed after the assignment: a shared record would show 32 in the copy, while its own keeps
  // the default 20.
  original.pss_params->salt_length = 32;
  CHECK(copy.pss_params->salt_length == 20);
}
