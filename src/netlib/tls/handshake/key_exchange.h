// The ephemeral keys of a handshake, in groups that TLS has numbers for and in groups that a server makes up.
//
//   pubkey::DhKey share;
//   if (int error = TlsMakeKeyShare(TlsGroup::kX25519, share)) return error;
//   … TlsPublicValue(share, bytes) to the peer …
//   if (!TlsSetPeerPublic(share, answer)) …
//   if (int error = TlsSharedSecret(share, TlsLeadingZeros::kKept, secret)) …     // a public value that must not be used
#pragma once

#include "netlib/pubkey/dh/dh_key.h"

namespace tarn::tls {

// A new key pair in a named group. The peer's public value is then expected in the same one.
[[nodiscard]] int TlsMakeKeyShare(int group, pubkey::DhKey& share);

// False for what is no public value of the group, or not in the one form that TLS has. What must not be used shows when
// the secret is computed.
[[nodiscard]] bool TlsSetPeerPublic(pubkey::DhKey& key, ByteView value);

// The own public value as key shares and key exchange messages carry it.
[[nodiscard]] int TlsPublicValue(const pubkey::DhKey& key, ByteString& out);

// Up to TLS 1.2 a Diffie–Hellman secret loses its leading zeros (RFC 5246, 8.1.2), in TLS 1.3 it keeps them.
enum class TlsLeadingZeros { kDropped, kKept };
[[nodiscard]] int TlsSharedSecret(pubkey::DhKey& key, TlsLeadingZeros zeros, ByteString& out);

}  // namespace tarn::tls
