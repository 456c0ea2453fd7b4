// The keys of SSL 3.0 and TLS 1.0 to 1.2 (RFC 5246, 5, 6.3 and 8.1; RFC 6101, 6.1 and 6.2). Outputs are replaced; the codes
// are those of the digests: with UseFIPSCompliantAPI versions below TLS 1.2 have no keys.
#pragma once

#include <string_view>

#include "netlib/tls/keys/connection_state.h"

namespace tarn::tls {

// The pseudo-random function of the state's version and suite. SSL 3.0 has no labels.
[[nodiscard]] int TlsPrf(const TlsConnectionState& state, ByteView secret, std::string_view label,
                         ByteView seed, int length, ByteString& out);

// Hashes with what belongs to the function; up to TLS 1.1 with MD5 and SHA-1, 36 bytes.
[[nodiscard]] int TlsHashWithPrfHash(const TlsConnectionState& state, ByteView data, ByteString& out);

// What SSL 3.0 has in a Finished ("CLNT" or "SRVR") and in a CertificateVerify (no sender).
[[nodiscard]] int Ssl3HandshakeMac(std::string_view sender, ByteView master_secret, ByteView messages,
                                   ByteString& out);

// The state's master secret from the key exchange's. The transcript counts for the extended one (RFC 7627).
[[nodiscard]] int TlsComputeMasterSecret(TlsConnectionState& state, ByteView pre_master_secret,
                                         ByteView transcript);

// The keys of each side's records, from the master secret and the randoms.
[[nodiscard]] int TlsDeriveKeyBlock(const TlsConnectionState& state, TlsRecordKeys* client,
                                    TlsRecordKeys* server);

}  // namespace tarn::tls
