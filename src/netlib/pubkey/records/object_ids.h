// The object identifiers of curves and of the hashes inside signatures, as dotted text
// ("1.2.840.10045.4.3.2"). No argument may be null.
#pragma once

#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pubkey {

// Empty for an id that has none.
const char* EcCurveName(int curve_id);
const char* EcCurveOid(int curve_id);
const char* EcSignatureOidForCurve(int curve_id);

// EcCurveId::kNone for an unknown text. Names in any case; "nistp256", "nistp384" and "nistp521" count too.
int EcCurveIdFromName(const char* name);
int EcCurveIdFromOid(const char* oid);

// The hash that a signature's or a hash's identifier names; an unknown one gives the text itself, -1 and
// kNoHashIndex.
constexpr int kNoHashIndex = 18;
const char* OidToHashName(const char* oid);
int HashOidToAlgorithmId(const char* oid);
int HashOidToIndex(const char* oid);

}  // namespace tarn::pubkey
