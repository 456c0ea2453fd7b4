// The secrets and keys of TLS 1.3 (RFC 8446, 7). Outputs are replaced. Digests are named by the suite's HMAC.
#pragma once

#include <string_view>

#include "netlib/tls/keys/connection_state.h"

namespace tarn::tls {

[[nodiscard]] int HkdfExtract(int hmac_id, ByteView salt, ByteView key_material, ByteString& out);
[[nodiscard]] int HkdfExpandLabel(int hmac_id, ByteView secret, std::string_view label, ByteView context,
                                  int length, ByteString& out);
[[nodiscard]] int DeriveSecret(int hmac_id, ByteView secret, std::string_view label, ByteView transcript_hash,
                               ByteString& out);

// The pre-shared key that a ticket stands for.
[[nodiscard]] int TlsResumptionKey(int hmac_id, ByteView resumption_secret, ByteView ticket_nonce,
                                   ByteString& out);

// What proves that a client knows its pre-shared key. The hash is of all messages up to the binders.
[[nodiscard]] int TlsPskBinder(int hmac_id, ByteView pre_shared_key, ByteView transcript_hash,
                               ByteString& out);

// After the ServerHello: the handshake's traffic secrets and the master secret, from the key exchange and the pre-shared
// key, which is empty without one.
[[nodiscard]] int TlsDeriveHandshakeSecrets(TlsConnectionState& state, ByteView pre_shared_key,
                                            ByteView shared_secret, ByteView transcript);
// After the server's Finished: the application's traffic secrets and the exporter's.
[[nodiscard]] int TlsDeriveApplicationSecrets(TlsConnectionState& state, ByteView transcript);
// After the client's Finished.
[[nodiscard]] int TlsDeriveResumptionSecret(TlsConnectionState& state, ByteView transcript);

[[nodiscard]] int TlsTrafficKeys(const TlsCipherSuite& suite, ByteView traffic_secret, TlsRecordKeys* keys);
[[nodiscard]] int TlsNextTrafficSecret(const TlsCipherSuite& suite, TlsSecret& traffic_secret);

// The contents of a Finished (RFC 8446, 4.4.4); the secret is the sender's of the handshake.
[[nodiscard]] int Tls13VerifyData(const TlsCipherSuite& suite, ByteView traffic_secret,
                                  ByteView transcript_hash, ByteString& out);

}  // namespace tarn::tls
