// Key material of any length from a shared secret or a seed, on the library's own digests.
//
// The output is replaced, only Mgf1Mask appends; on failure it stays as it was. A hash that is not known is
// kUnknownAlgorithm.
#pragma once

#include "netlib/base/text/string.h"
#include "netlib/crypto/mac/hmac_context.h"

namespace tarn::crypto {

// The concatenation KDF of SP 800-56A: digests of counter, secret and info. Digests stay whole: there are as many as
// fit into `length`, at least one.
[[nodiscard]] int HashConcatKdf(ByteView secret, const char* hash_name, int length, ByteView info,
                                ByteString& out);

// The KDF of ANSI X9.63: digests of secret, counter and info, cut to `length`. The counter begins with 0 or 1.
[[nodiscard]] int HashCounterKdf(ByteView secret, ByteView info, int hash_id, int length,
                                 uint32_t first_counter, ByteString& out);

// RSA's mask (RFC 8017, B.2.1). kNoMaskInput without a seed and for a negative length.
[[nodiscard]] int Mgf1Mask(ByteView seed, const char* hash_name, int length, ByteString& out);

// RFC 5869, 2.3. kUnavailable above 255 digests. It follows UseFIPSCompliantAPI.
[[nodiscard]] int HkdfExpand(int hmac_id, ByteView key, ByteView info, int length, ByteString& out);

// The function that TLS builds its pseudo-random ones on (RFC 5246, 5). The HMAC holds the secret.
[[nodiscard]] int HmacPHash(HmacContext& hmac, ByteView seed, int length, ByteString& out);

// The pseudo-random function of TLS 1.0 and 1.1 (RFC 2246, 5). The seed begins with the label.
[[nodiscard]] int Tls10Prf(ByteView secret, ByteView seed, int length, ByteString& out);

}  // namespace tarn::crypto
