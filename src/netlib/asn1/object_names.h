// What object identifiers are called. Identifiers are dotted text; those of curves and of the hashes inside signatures
// stand in netlib/pubkey/records/object_ids.h.
//
// An identifier or a name that isn't known is returned as it was given, a null one as an empty text.
#pragma once

namespace tarn::pki {

const char* OidToName(const char* oid);            // "RSA_SHA256RSA"
const char* OidToAlgorithmName(const char* oid);   // also "sha256" and "AES_128"
const char* AlgorithmNameToOid(const char* name);  // "SHA-256", "aescbc256", in any case

}  // namespace tarn::pki
