/*
 * Runs the TLS 1.3 key schedule, a chain in which HKDF-Extract mixes in new key material and
 * labelled expansions branch off the secrets for each purpose. TlsDeriveHandshakeSecrets has to
 * come first on a connection, because it leaves the master secret in the state, from which the
 * application, exporter and resumption secrets are then derived. Record keys, Finished contents
 * and key updates start from the traffic secrets so made. Each step returns 0 or the first error,
 * and an error may leave earlier outputs already written.
 */
#include "netlib/tls/keys/key_schedule.h"

#include "netlib/base/errors.h"
#include "netlib/crypto/kdf/key_expansion.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pubkey/ec/ecdh.h"
#include "netlib/tls/keys/prf.h"

namespace tarn::tls {

namespace {

// Where a secret takes the place of a message or a key that there isn't.
int Zeros(int length, ByteString& out) {
  out.Clear();
  return out.AppendRepeated(length, 0);
}

// Steps without messages of their own still take a transcript hash as context, and it is this hash
// of empty input, not an empty context.
int HashOfNothing(int hmac_id, ByteString& out) {
  return crypto::HashBufferByName({}, crypto::HmacAlgorithmHashName(hmac_id), out);
}

// The key is as long as the digest. Binders and Finished messages share this step and differ in
// the secret they start from.
int FinishedKey(int hmac_id, ByteView secret, ByteString& out) {
  return HkdfExpandLabel(hmac_id, secret, "finished", {}, crypto::GetHashSize(hmac_id), out);
}

// Without a pre-shared key a digest's length of zeros stands in, so the chain has the same shape
// either way. The salt is zeros in both cases.
int EarlySecret(int hmac_id, ByteView pre_shared_key, ByteString& out) {
  TlsSecret zeros;
  if (int error = Zeros(crypto::GetHashSize(hmac_id), zeros)) return error;
  return HkdfExtract(hmac_id, zeros, pre_shared_key.empty() ? ByteView(zeros) : pre_shared_key, out);
}

}  // namespace

// Extraction is a single HMAC in which the salt is the key and the key material the message, so
// the two must not change places.
int HkdfExtract(int hmac_id, ByteView salt, ByteView key_material, ByteString& out) {
  return crypto::HmacBufferById(hmac_id, salt, key_material, out);
}

int HkdfExpandLabel(int hmac_id, ByteView secret, std::string_view label, ByteView context, int length,
                    ByteString& out) {
  constexpr std::string_view kPrefix = "tls13 ";
  // The info starts with the output length in two bytes, high byte first, then the length of the
  // prefixed label. For "key" with 16 bytes of output and no context it is 00 10 09, "tls13 key",
  // 00. Prefix and label together, and the context, may have at most 255 bytes each, as their
  // lengths are cut to one byte.
  const uint8_t lengths[] = {static_cast<uint8_t>(length >> 8), static_cast<uint8_t>(length),
                             static_cast<uint8_t>(kPrefix.size() + label.size())};
  String info;
  int error = info.Assign(ByteView(lengths));
  if (error == 0) error = info.Append(kPrefix);
  if (error == 0) error = info.Append(label);
  // An empty context still gets its length byte of zero.
  if (error == 0) error = info.AppendRepeated(1, static_cast<char>(context.size()));
  if (error == 0) error = info.AppendBytes(context);
  return error != 0 ? error : crypto::HkdfExpand(hmac_id, secret, info, length, out);
}

int DeriveSecret(int hmac_id, ByteView secret, std::string_view label, ByteView transcript_hash,
                 ByteString& out) {
  return HkdfExpandLabel(hmac_id, secret, label, transcript_hash, crypto::GetHashSize(hmac_id), out);
}

int TlsResumptionKey(int hmac_id, ByteView resumption_secret, ByteView ticket_nonce, ByteString& out) {
  return HkdfExpandLabel(hmac_id, resumption_secret, "resumption", ticket_nonce, crypto::GetHashSize(hmac_id),
                         out);
}

int TlsPskBinder(int hmac_id, ByteView pre_shared_key, ByteView transcript_hash, ByteString& out) {
  String nothing;
  TlsSecret early, binder_key, finished_key;
  if (int error = HashOfNothing(hmac_id, nothing)) return error;
  if (int error = EarlySecret(hmac_id, pre_shared_key, early)) return error;
  // This label belongs to pre-shared keys that come from tickets. The standard has another for
  // keys agreed on elsewhere, so that one kind can't pass for the other.
  if (int error = DeriveSecret(hmac_id, early, "res binder", nothing, binder_key)) return error;
  if (int error = FinishedKey(hmac_id, binder_key, finished_key)) return error;
  return crypto::HmacBufferById(hmac_id, finished_key, transcript_hash, out);
}

int TlsDeriveHandshakeSecrets(TlsConnectionState& state, ByteView pre_shared_key, ByteView shared_secret,
                              ByteView transcript) {
  const int hmac_id = state.suite->hmac_id;
  String nothing, hellos;
  TlsSecret zeros, early, derived, handshake;
  if (int error = HashOfNothing(hmac_id, nothing)) return error;
  if (int error = TlsHashWithPrfHash(state, transcript, hellos)) return error;
  if (int error = Zeros(state.suite->HashLength(), zeros)) return error;
  if (int error = EarlySecret(hmac_id, pre_shared_key, early)) return error;
  if (int error = DeriveSecret(hmac_id, early, "derived", nothing, derived)) return error;
  if (int error = HkdfExtract(hmac_id, derived, shared_secret, handshake)) return error;
  // Both traffic secrets come from the same secret and the same hash of the hellos. The label
  // alone sets the directions apart.
  if (int error = DeriveSecret(hmac_id, handshake, "c hs traffic", hellos, state.handshake_traffic.client))
    return error;
  if (int error = DeriveSecret(hmac_id, handshake, "s hs traffic", hellos, state.handshake_traffic.server))
    return error;
  // The name is reused: its first value went into the handshake secret and isn't needed any more.
  if (int error = DeriveSecret(hmac_id, handshake, "derived", nothing, derived)) return error;
  // No further key exchange feeds the last extraction, so zeros are its key material.
  return HkdfExtract(hmac_id, derived, zeros, state.master_secret);
}

int TlsDeriveApplicationSecrets(TlsConnectionState& state, ByteView transcript) {
  const int hmac_id = state.suite->hmac_id;
  // A view and not a copy, which holds because the calls below write to other fields of the state.
  const ByteView master = state.master_secret;
  String hash;
  if (int error = TlsHashWithPrfHash(state, transcript, hash)) return error;
  if (int error = DeriveSecret(hmac_id, master, "c ap traffic", hash, state.application_traffic.client))
    return error;
  if (int error = DeriveSecret(hmac_id, master, "s ap traffic", hash, state.application_traffic.server))
    return error;
  return DeriveSecret(hmac_id, master, "exp master", hash, state.exporter_secret);
}

int TlsDeriveResumptionSecret(TlsConnectionState& state, ByteView transcript) {
  String hash;
  if (int error = TlsHashWithPrfHash(state, transcript, hash)) return error;
  return DeriveSecret(state.suite->hmac_id, state.master_secret, "res master", hash, state.resumption_secret);
}

int TlsTrafficKeys(const TlsCipherSuite& suite, ByteView traffic_secret, TlsRecordKeys* keys) {
  if (int error = HkdfExpandLabel(suite.hmac_id, traffic_secret, "key", {}, suite.key_length, keys->key))
    return error;
  return HkdfExpandLabel(suite.hmac_id, traffic_secret, "iv", {}, suite.IvLength(), keys->fixed_iv);
}

// Moves one direction to its next secret. The new one is built apart, as the old one is the input,
// and swapped in only on success, so an error leaves the current secret usable. Record keys don't
// follow by themselves: TlsTrafficKeys has to be called with the new secret.
int TlsNextTrafficSecret(const TlsCipherSuite& suite, TlsSecret& traffic_secret) {
  TlsSecret next;
  if (int error = DeriveSecret(suite.hmac_id, traffic_secret, "traffic upd", {}, next)) return error;
  std::swap(traffic_secret, next);
  return 0;
}

int Tls13VerifyData(const TlsCipherSuite& suite, ByteView traffic_secret, ByteView transcript_hash,
                    ByteString& out) {
  TlsSecret key;
  // The traffic secret isn't the HMAC key itself. A separate key is expanded from it first.
  if (int error = FinishedKey(suite.hmac_id, traffic_secret, key)) return error;
  return crypto::HmacBufferById(suite.hmac_id, key, transcript_hash, out);
}

}  // namespace tarn::tls
