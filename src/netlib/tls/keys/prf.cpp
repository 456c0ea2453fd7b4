/*
 * Derives the secrets and record keys of the versions before TLS 1.3. TlsPrf is the centre: it
 * picks the function by the state's version and suite, and the master secret, the key block and
 * the export keys are made with it. TlsComputeMasterSecret must run before TlsDeriveKeyBlock,
 * which reads the master secret from the state and cuts one long output into the keys of both
 * sides.
 */
#include "netlib/tls/keys/prf.h"

#include "netlib/base/bytes/byte_text.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/kdf/key_expansion.h"
#include "netlib/crypto/one_shot.h"

namespace tarn::tls {

namespace {

using crypto::AlgorithmId;

constexpr int kMasterSecret = 48;

int Join(ByteString& out, std::initializer_list<ByteView> parts) {
  out.Clear();
  for (ByteView part : parts)
    if (int error = out.AppendBytes(part)) return error;
  return 0;
}

// The parts are hashed as if they were one string, so their order is part of the result.
int HashOf(int hash_id, std::initializer_list<ByteView> parts, ByteString& out) {
  crypto::CryptoAlgorithm hash;
  if (int error = hash.SelectHash(hash_id)) return error;
  return crypto::HashParts(hash, parts, out);
}

// RFC 6101, 6.1: rounds that begin with A, BB, CCC and so on.
int Ssl3KeyDerive(ByteView secret, ByteView seed, int length, ByteString& out) {
  TlsSecret all, inner, digest;
  // Each round adds the 16 bytes of an MD5 digest. A master secret of 48 bytes takes three rounds,
  // and 104 bytes take seven, of which the last 8 of 112 are dropped below.
  for (char letter = 'A'; all.Length() < length; ++letter) {
    const std::string letters(static_cast<size_t>(letter - 'A' + 1), letter);
    if (int error = HashOf(AlgorithmId::kSha1, {BytesOf(letters), secret, seed}, inner)) return error;
    if (int error = HashOf(AlgorithmId::kMd5, {secret, inner}, digest)) return error;
    if (int error = all.AppendBytes(digest)) return error;
  }
  return out.Assign(length, all.Data());
}

// Takes the next `length` bytes of a block into a key.
int Take(ByteView& block, int length, ByteString& key) {
  // The block must still hold `length` bytes. The view then moves past them, so that calls in a
  // row read neighbouring fields.
  const auto count = static_cast<size_t>(length);
  if (int error = key.Assign(block.first(count))) return error;
  block = block.subspan(count);
  return 0;
}

// Export suites stretch their short keys and take IVs from elsewhere (RFC 2246, 6.3.1).
int StretchExportKeys(const TlsConnectionState& state, TlsRecordKeys* client, TlsRecordKeys* server) {
  const TlsCipherSuite& suite = *state.suite;
  const int key_length = suite.IsStream() ? 16 : 8;
  String seed;
  TlsSecret key, ivs;
  if (int error = Join(seed, {state.client_random, state.server_random})) return error;
  // The short key is the secret here, so the result goes to a separate string and is swapped in
  // afterwards. The seed has the client's random first, the reverse of the key block's.
  if (int error = TlsPrf(state, client->key, "client write key", seed, key_length, key)) return error;
  std::swap(client->key, key);
  if (int error = TlsPrf(state, server->key, "server write key", seed, key_length, key)) return error;
  std::swap(server->key, key);
  // These IVs have no secret and follow from the randoms. They replace the ones cut from the key
  // block.
  if (int error = TlsPrf(state, {}, "IV block", seed, 2 * suite.IvLength(), ivs)) return error;
  ByteView rest = ivs;
  if (int error = Take(rest, suite.IvLength(), client->iv)) return error;
  return Take(rest, suite.IvLength(), server->iv);
}

}  // namespace

int TlsPrf(const TlsConnectionState& state, ByteView secret, std::string_view label, ByteView seed,
           int length, ByteString& out) {
  // The label is dropped in this branch, so under SSL 3.0 only secret, seed and length tell two
  // outputs apart.
  if (state.version <= TlsVersion::kSsl30) return Ssl3KeyDerive(secret, seed, length, out);
  String labelled;
  if (int error = Join(labelled, {BytesOf(label), seed})) return error;
  if (state.Prf() == TlsPrfKind::kMd5Sha1) return crypto::Tls10Prf(secret, labelled, length, out);
  crypto::HmacContext hmac;
  const int hmac_id =
      state.Prf() == TlsPrfKind::kSha384 ? AlgorithmId::kHmacSha384 : AlgorithmId::kHmacSha256;
  if (int error = hmac.Init(crypto::HmacLocalIndex(hmac_id), secret)) return error;
  return crypto::HmacPHash(hmac, labelled, length, out);
}

int TlsHashWithPrfHash(const TlsConnectionState& state, ByteView data, ByteString& out) {
  // The value of Prf() is the index, so the entries must stay in the order of TlsPrfKind.
  constexpr int kHashes[] = {AlgorithmId::kMd5Sha1, AlgorithmId::kSha256, AlgorithmId::kSha384};
  return crypto::HashBufferById(kHashes[state.Prf()], data, out);
}

int Ssl3HandshakeMac(std::string_view sender, ByteView master_secret, ByteView messages, ByteString& out) {
  constexpr struct {
    int hash_id;
    size_t padding;
  } kHashes[] = {{AlgorithmId::kMd5, 48}, {AlgorithmId::kSha1, 40}};
  String mac, inner, digest;
  // MD5 gives 16 bytes and SHA-1 adds 20, 36 in all. Each is a nested hash: the inner one ends
  // with the master secret and the first pad, the outer one begins with the master secret and the
  // second.
  for (const auto& row : kHashes) {
    const std::string pad1(row.padding, 0x36), pad2(row.padding, 0x5C);
    if (int error = HashOf(row.hash_id, {messages, BytesOf(sender), master_secret, BytesOf(pad1)}, inner))
      return error;
    if (int error = HashOf(row.hash_id, {master_secret, BytesOf(pad2), inner}, digest)) return error;
    if (int error = mac.AppendBytes(digest)) return error;
  }
  return out.Assign(ByteView(mac));
}

int TlsComputeMasterSecret(TlsConnectionState& state, ByteView pre_master_secret, ByteView transcript) {
  String seed;
  const char* label = "master secret";
  // The extended form puts the hash of the handshake where the randoms would be, which binds the
  // secret to these very messages. Otherwise the transcript isn't read.
  if (state.has_extended_master_secret && state.version > TlsVersion::kSsl30) {
    label = "extended master secret";
    if (int error = TlsHashWithPrfHash(state, transcript, seed)) return error;
  } else if (int error = Join(seed, {state.client_random, state.server_random})) {
    return error;
  }
  return TlsPrf(state, pre_master_secret, label, seed, kMasterSecret, state.master_secret);
}

int TlsDeriveKeyBlock(const TlsConnectionState& state, TlsRecordKeys* client, TlsRecordKeys* server) {
  constexpr int kFixedIv = 4;
  const TlsCipherSuite& suite = *state.suite;
  const int mac_length = suite.IsAead() ? 0 : suite.HashLength();
  const int iv_length = suite.IsAead() ? kFixedIv : suite.IvLength();
  String seed;
  TlsSecret block;
  // The server's random comes first here, unlike in the master secret's seed. Both ends need the
  // same order, or their keys differ.
  if (int error = Join(seed, {state.server_random, state.client_random})) return error;
  if (int error = TlsPrf(state, state.master_secret, "key expansion", seed,
                         2 * (mac_length + suite.key_length + iv_length), block))
    return error;

  // The block is laid out by kind and then by side. With a 20-byte MAC key, a 16-byte key and a
  // 16-byte IV it has 104 bytes: MAC keys at 0 and 20, keys at 40 and 56, IVs at 72 and 88, the
  // client's first each time. An AEAD suite has no MAC keys, and its IVs are 4 bytes that go to
  // fixed_iv.
  ByteView rest = block;
  TlsRecordKeys* const sides[] = {client, server};
  for (TlsRecordKeys* keys : sides)
    if (int error = Take(rest, mac_length, keys->mac_key)) return error;
  for (TlsRecordKeys* keys : sides)
    if (int error = Take(rest, suite.key_length, keys->key)) return error;
  for (TlsRecordKeys* keys : sides)
    if (int error = Take(rest, iv_length, suite.IsAead() ? keys->fixed_iv : keys->iv)) return error;
  // This has to be last, since stretching starts from the short keys just taken.
  return suite.IsExport() ? StretchExportKeys(state, client, server) : 0;
}

}  // namespace tarn::tls
