/*
 * Translates between curve ids, names, object identifiers and hash numbers by means of constant
 * tables. Curve ids index their table directly, and the way back is a linear search. The hash
 * functions all search through FindHash, and HashOidToAlgorithmId builds on HashOidToIndex.
 * Unknown input is no error but gives a fallback value, which callers have to check for.
 */
#include "netlib/pubkey/records/object_ids.h"

#include <string_view>

#include "netlib/base/text/text_helpers.h"

namespace tarn::pubkey {

namespace {

// These identifiers also stand in kHashes, so the signature identifier of a curve leads to its
// hash: secp384r1 gives 1.2.840.10045.4.3.3, and OidToHashName turns that into SHA384.
constexpr char kEcdsaSha256[] = "1.2.840.10045.4.3.2";
constexpr char kEcdsaSha384[] = "1.2.840.10045.4.3.3";
constexpr char kEcdsaSha512[] = "1.2.840.10045.4.3.4";

struct Curve {
  const char* name;
  const char* oid;
  const char* signature_oid;
};

// The position of a row is its curve id, so a new curve needs its row at the same place as in
// EcCurveId; secp256k1 is row 10. Where there is an ECDSA identifier, the hash follows the size of
// the curve: SHA-256 up to 256 bits, SHA-384 for 320 and 384, SHA-512 above.
constexpr Curve kCurves[EcCurveId::kCount] = {
    // by id
    {"secp256r1", "1.2.840.10045.3.1.7", kEcdsaSha256},
    {"secp384r1", "1.3.132.0.34", kEcdsaSha384},
    {"secp521r1", "1.3.132.0.35", kEcdsaSha512},
    {"ed25519", "1.3.101.112", ""},
    {"ed448", "1.3.101.113", ""},
    {"x25519", "1.3.101.110", ""},
    {"x448", "1.3.101.111", ""},
    {"secp160k1", "1.3.132.0.9", kEcdsaSha256},
    {"secp192k1", "1.3.132.0.31", kEcdsaSha256},
    {"secp224k1", "1.3.132.0.32", kEcdsaSha256},
    {"secp256k1", "1.3.132.0.10", kEcdsaSha256},
    {"brainpoolp160r1", "1.3.36.3.3.2.8.1.1.1", kEcdsaSha256},
    {"brainpoolp192r1", "1.3.36.3.3.2.8.1.1.3", kEcdsaSha256},
    {"brainpoolp224r1", "1.3.36.3.3.2.8.1.1.5", kEcdsaSha256},
    {"brainpoolp256r1", "1.3.36.3.3.2.8.1.1.7", kEcdsaSha256},
    {"brainpoolp320r1", "1.3.36.3.3.2.8.1.1.9", kEcdsaSha384},
    {"brainpoolp384r1", "1.3.36.3.3.2.8.1.1.11", kEcdsaSha384},
    {"brainpoolp512r1", "1.3.36.3.3.2.8.1.1.13", kEcdsaSha512},
    {"brainpoolp160t1", "1.3.36.3.3.2.8.1.1.2", kEcdsaSha256},
    {"brainpoolp192t1", "1.3.36.3.3.2.8.1.1.4", kEcdsaSha256},
    {"brainpoolp224t1", "1.3.36.3.3.2.8.1.1.6", kEcdsaSha256},
    {"brainpoolp256t1", "1.3.36.3.3.2.8.1.1.8", kEcdsaSha256},
    {"brainpoolp320t1", "1.3.36.3.3.2.8.1.1.10", kEcdsaSha384},
    {"brainpoolp384t1", "1.3.36.3.3.2.8.1.1.12", kEcdsaSha384},
    {"brainpoolp512t1", "1.3.36.3.3.2.8.1.1.14", kEcdsaSha512},
};

struct CurveAlias {
  const char* name;
  int id;
};
// Accepted as input only: nistp256 gives id 0, and EcCurveName turns that into secp256r1.
constexpr CurveAlias kAliases[] = {
    {"nistp256", EcCurveId::kSecp256r1},
    {"nistp384", EcCurveId::kSecp384r1},
    {"nistp521", EcCurveId::kSecp521r1},
};

// The range check also catches kNone, which is -1, so the result of a failed search can be passed
// on without reading outside the table.
const char* CurveText(int curve_id, const char* Curve::*text) {
  return curve_id >= 0 && curve_id < EcCurveId::kCount ? kCurves[curve_id].*text : "";
}

// One identifier of a hash, or of a signature made with it. Several rows can share a name and an
// index.
struct Hash {
  const char* oid;
  const char* name;
  int index;  // kNoHashIndex: only the name is known by this identifier
};

// Algorithm ids are this number plus the index: SHA256 has index 2 and so id 25.
constexpr int kFirstHashAlgorithmId = 23;

// A known name doesn't imply an index: 1.3.14.3.2.29 and 1.3.14.3.2.26 both give SHA1, but only
// the first has an index. Code that needs the number must check for kNoHashIndex even after
// finding a name.
constexpr Hash kHashes[] = {
    {"1.3.14.3.2.29", "SHA1", 0},
    {"1.2.840.113549.1.1.5", "SHA1", 0},
    {"1.2.840.10045.4.1", "SHA1", 0},
    {"1.3.14.3.2.26", "SHA1", kNoHashIndex},
    {"1.2.840.10040.4.3", "SHA1", kNoHashIndex},
    {"1.2.840.113549.1.1.2", "MD2", 10},
    {"1.2.840.113549.1.1.3", "MD4", 9},
    {"1.2.840.113549.1.1.4", "MD5", 1},
    {"1.2.840.113549.2.5", "MD5", kNoHashIndex},
    {"1.2.840.113549.1.1.11", "SHA256", 2},
    {"1.2.840.10045.4.3.2", "SHA256", 2},
    {"2.16.840.1.101.3.4.2.1", "SHA256", 2},
    {"2.16.840.1.101.3.4.3.2", "SHA256", kNoHashIndex},  // with DSA
    {"1.2.840.113549.1.1.12", "SHA384", 7},
    {"1.2.840.10045.4.3.3", "SHA384", 7},
    {"2.16.840.1.101.3.4.2.2", "SHA384", 7},
    {"1.2.840.113549.1.1.13", "SHA512", 4},
    {"1.2.840.10045.4.3.4", "SHA512", 4},
    {"2.16.840.1.101.3.4.2.3", "SHA512", 4},
    {"1.2.840.113549.1.1.14", "SHA224", 3},
    {"1.2.840.10045.4.3.1", "SHA224", 3},
    {"2.16.840.1.101.3.4.2.4", "SHA224", 3},
    {"2.16.840.1.101.3.4.3.1", "SHA224", kNoHashIndex},  // with DSA
};

// Compares the text and not the pointers. The row found is static, so the pointer to it stays
// valid.
const Hash* FindHash(std::string_view oid) {
  for (const Hash& hash : kHashes)
    if (hash.oid == oid) return &hash;
  return nullptr;
}

}  // namespace

const char* EcCurveName(int curve_id) {
  return CurveText(curve_id, &Curve::name);
}

const char* EcCurveOid(int curve_id) {
  return CurveText(curve_id, &Curve::oid);
}

const char* EcSignatureOidForCurve(int curve_id) {
  return CurveText(curve_id, &Curve::signature_oid);
}

int EcCurveIdFromName(const char* name) {
  for (int id = 0; id < EcCurveId::kCount; ++id)
    if (EqualsIgnoreCase(kCurves[id].name, name)) return id;
  // The aliases come second and, like the names in the table, match in any case.
  for (const CurveAlias& alias : kAliases)
    if (EqualsIgnoreCase(alias.name, name)) return alias.id;
  return EcCurveId::kNone;
}

// The identifier must match exactly and must not be null, since a string_view is made from it.
int EcCurveIdFromOid(const char* oid) {
  for (int id = 0; id < EcCurveId::kCount; ++id)
    if (std::string_view(kCurves[id].oid) == oid) return id;
  return EcCurveId::kNone;
}

const char* OidToHashName(const char* oid) {
  const Hash* hash = FindHash(oid);
  // For an unknown identifier the caller gets its own pointer back, which lives only as long as
  // the argument; the names from the table are static.
  return hash != nullptr ? hash->name : oid;
}

int HashOidToIndex(const char* oid) {
  const Hash* hash = FindHash(oid);
  return hash != nullptr ? hash->index : kNoHashIndex;
}

int HashOidToAlgorithmId(const char* oid) {
  const int index = HashOidToIndex(oid);
  // Without this test kNoHashIndex would be added to the first id and pass for an algorithm. An
  // unknown identifier and one known by name only both give -1.
  return index == kNoHashIndex ? -1 : kFirstHashAlgorithmId + index;
}

}  // namespace tarn::pubkey
