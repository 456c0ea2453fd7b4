// Algorithm identifiers in DER (RFC 5280, 4.1.1.2), and which one a signature has.
#pragma once

#include "netlib/asn1/der_writer.h"
#include "netlib/pubkey/records/algorithm_identifier.h"
#include "netlib/pubkey/records/key_container.h"

namespace tarn::pki {

using pubkey::AlgorithmIdentifier;
using pubkey::KeyContainer;

// The target becomes what one element says. RSASSA-PSS gets its parameters read; absent ones are the defaults.
[[nodiscard]] int AlgorithmIdentifierParse(ByteView der, AlgorithmIdentifier& algorithm);

// Absent parameters are NULL, or left out.
enum class AbsentParameters { kNull, kLeftOut };
void AlgorithmIdentifierWrite(const AlgorithmIdentifier& algorithm, AbsentParameters absent,
                              DerWriter& writer);

// Whether a key made a signature by an algorithm of its own kind, and the signature is written in the one form that it has
// in certificates: 0, Error::kRefused, or why it couldn't be checked.
[[nodiscard]] int SignatureVerify(const KeyContainer& key, ByteView signature, ByteView data,
                                  const AlgorithmIdentifier& algorithm);

// "RSA", "DSA", "IdEcPublicKey", "EdDSA" or "Unknown".
const char* KeyAlgorithmName(const AlgorithmIdentifier& algorithm);

// The identifier of the signatures that a key makes. The hash counts for RSA alone; where its name isn't known, it is
// itself the result.
const char* SignatureOidForKey(const KeyContainer& key, const char* hash_name);

}  // namespace tarn::pki
