/*
 * Signs, verifies and agrees on secrets with elliptic curve keys through the platform's NCrypt
 * functions. A key is held twice: key_ is the handle that the platform works with, data_ the
 * numbers that the input checks and the choice of curve rely on. ImportKey and GenerateKey set
 * both, and Verify and the two derivations count on them belonging together. Both derivations take
 * the same path: check the input, let Agree make a secret handle, collect the parameters, and have
 * the platform derive the bytes.
 */
#include "netlib/pubkey/cng/cng_ecc.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "netlib/crypto/cng/entry_points.h"
#include "netlib/pubkey/cng/ecc_key_blob.h"
#include "netlib/pubkey/ec/ecdh.h"
#include "netlib/pubkey/ec/ecdsa_signature.h"
#include "netlib/pubkey/errors.h"

namespace tarn::pubkey {

namespace {

using crypto::Cng;
using platform::KdfBuffer;

constexpr char16_t kPublicBlob[] = u"ECCPUBLICBLOB", kPrivateBlob[] = u"ECCPRIVATEBLOB";
// GenerateKey checks its range against this array's size, so the order here must follow the ids.
constexpr const char16_t* kAlgorithms[] = {u"ECDSA_P256", u"ECDSA_P384", u"ECDSA_P521"};  // by curve id

// The blob's layout and the type name both follow from HasPrivateKey and must agree, as the
// platform reads the blob by that type.
int Import(const EcKeyData& key, NcryptHandle& handle) {
  String blob;
  if (int error = EcKeyToCngBlob(key, key.HasPrivateKey(), false, blob)) return error;
  return handle.ImportKey(key.HasPrivateKey() ? kPrivateBlob : kPublicBlob, blob);
}

struct Derivation {
  const char16_t* function;
  std::u16string_view hash;  // empty: the function's own
};

Derivation DerivationOf(int kdf) {
  switch (kdf) {
    case EcdhKdf::kSha256:
      return {u"HASH", u"SHA256"};
    case EcdhKdf::kSha384:
      return {u"HASH", u"SHA384"};
    case EcdhKdf::kSha512:
      return {u"HASH", u"SHA512"};
    case EcdhKdf::kMd2:
      return {u"HASH", u"MD2"};
    case EcdhKdf::kMd4:
      return {u"HASH", u"MD4"};
    case EcdhKdf::kMd5:
      return {u"HASH", u"MD5"};
    case EcdhKdf::kHmacSha1:
      return {u"HMAC", u"SHA1"};
    case EcdhKdf::kHmacSha256:
      return {u"HMAC", u"SHA256"};
    case EcdhKdf::kHmacSha384:
      return {u"HMAC", u"SHA384"};
    case EcdhKdf::kHmacSha512:
      return {u"HMAC", u"SHA512"};
    case EcdhKdf::kHmacMd5:
      return {u"HMAC", u"MD5"};
    case EcdhKdf::kTlsPrf:
      return {u"TLS_PRF", {}};
    case EcdhKdf::kRaw:
      return {u"TRUNCATE", {}};
  }
  // Every value without a case above gets SHA-1, so a new EcdhKdf constant needs its own case to
  // be told apart.
  return {u"HASH", u"SHA1"};
}

// Keeps pointers into the caller's bytes, not copies, so whatever was passed to Add must live
// until Derive has returned. Empty input makes no entry, which lets callers add optional fields
// without checking them.
class Parameters {
 public:
  void Add(KdfBuffer::Type type, ByteView bytes) {
    if (!bytes.empty()) buffers_.push_back({static_cast<uint32_t>(bytes.size()), type, bytes.data()});
  }

  int Derive(const NcryptHandle& secret, const char16_t* function, ByteString& out) const {
    const platform::KdfBufferList list = {0, static_cast<uint32_t>(buffers_.size()), buffers_.data()};
    uint32_t length = 0;
    // The null buffer makes this call yield just the length that out needs; the second call writes
    // the bytes.
    if (int error = Cng().ncrypt.DeriveKey(secret.Get(), function, &list, nullptr, 0, &length)) return error;
    if (int error = out.SetLength(static_cast<int>(length))) return error;
    return Cng().ncrypt.DeriveKey(secret.Get(), function, &list, out.Bytes(), length, &length);
  }

 private:
  std::vector<KdfBuffer> buffers_;
};

}  // namespace

// data_ changes before the platform has accepted the key. The old handle is closed first, so after
// a failed import Verify and Sign report a missing key rather than work with the previous one.
int CngEcc::ImportKey(const EcKeyData& key) {
  data_ = key;
  key_.Close();
  return Import(data_, key_);
}

int CngEcc::GenerateKey(int curve_id, EcKeyData& key) {
  if (curve_id < 0 || curve_id >= static_cast<int>(std::size(kAlgorithms)))
    return PubkeyError::kEcUnsupported;
  String blob;
  // Zero bits, because the algorithm's name already fixes the size. CreateKey swaps the new key in
  // only on success, so a failure here keeps the old one.
  if (int error = key_.CreateKey(kAlgorithms[curve_id], 0)) return error;
  if (int error = key_.ExportKey(kPrivateBlob, blob)) return error;
  if (int error = EcKeyFromCngBlob(blob, data_)) return error;
  key = data_;
  return 0;
}

int CngEcc::Verify(ByteView digest, ByteView signature, bool* valid) {
  *valid = false;
  if (digest.empty()) return PubkeyError::kEcNoDigest;
  if (signature.empty()) return PubkeyError::kEcNoSignature;
  if (!data_.HasPublicKey() || !key_) return PubkeyError::kEcNoPublicKey;
  String raw;
  if (EcdsaDerToRawSignature(signature, data_.curve_id, raw) != 0)
    return 0;  // a number is too long for the curve
  // An empty raw means that nothing was converted, and the signature goes to the platform as it
  // came. NCrypt expects r and s side by side at full field width, which makes 64 bytes for P-256.
  const ByteView checked = raw.IsEmpty() ? signature : ByteView(raw);
  const int status =
      Cng().ncrypt.VerifySignature(key_.Get(), nullptr, digest.data(), static_cast<uint32_t>(digest.size()),
                                   checked.data(), static_cast<uint32_t>(checked.size()), 0);
  *valid = status == 0;
  // A signature that doesn't match is an answer, not an error: the caller gets 0 with *valid
  // false. Other statuses say that the check itself couldn't be made.
  return status == platform::CryptoStatus::kNCryptBadSignature ? 0 : status;
}

int CngEcc::Sign(ByteView digest, ByteString& signature) {
  if (!key_) return PubkeyError::kEcNoPrivateKey;
  const auto length = static_cast<uint32_t>(digest.size());
  uint32_t result = 0;
  const auto& sign = Cng().ncrypt.SignHash;
  // Without a buffer the platform only reports the signature's size; the second call signs. The
  // caller's signature is written last, so it keeps its content when either call fails.
  if (int error = sign(key_.Get(), nullptr, digest.data(), length, nullptr, 0, &result, 0)) return error;
  String made;
  if (int error = made.SetLength(static_cast<int>(result))) return error;
  if (int error = sign(key_.Get(), nullptr, digest.data(), length, made.Bytes(), result, &result, 0))
    return error;
  return made.CopyTo(signature);
}

int CngEcc::EdDsaVerify(ByteView, ByteView, bool, ByteView, bool*) {
  return PubkeyError::kEcUnsupported;
}

int CngEcc::EdDsaSign(ByteView, bool, ByteView, ByteString&) {
  return PubkeyError::kEcUnsupported;
}

// The peer's key is copied without its private part, which makes Import choose the public blob
// even if the caller passed a full key. The peer's handle is closed on return; only secret
// outlives the call.
int CngEcc::Agree(const EcKeyData& peer, NcryptHandle& secret) const {
  EcKeyData public_key;
  public_key.Assign(peer, false);
  NcryptHandle peer_key;
  if (int error = Import(public_key, peer_key)) return error;
  return Cng().ncrypt.SecretAgreement(key_.Get(), peer_key.Get(), secret.Receive());
}

// prepend and append have two uses: for the hash and HMAC functions they go before and after the
// secret, for the TLS PRF they are its label and seed. kRaw takes no parameters, and its bytes are
// turned round at the end: 01 02 03 from the platform becomes 03 02 01 in out.
int CngEcc::DeriveSharedSecret(const EcKeyData& peer, int kdf, const EcdhKdfInput& input, ByteString& out) {
  if (int error = CheckEcdhInput(data_, peer, kdf, input)) return error;
  NcryptHandle secret;
  if (int error = Agree(peer, secret)) return error;
  const Derivation derivation = DerivationOf(kdf);
  const bool is_tls = kdf == EcdhKdf::kTlsPrf, is_raw = kdf == EcdhKdf::kRaw;
  Parameters parameters;
  if (!is_raw) {
    // Sizes count bytes, so the 6 characters of SHA256 go in as 12. For the TLS PRF the name is
    // empty and Add drops it.
    parameters.Add(KdfBuffer::kHashAlgorithm, {reinterpret_cast<const uint8_t*>(derivation.hash.data()),
                                               derivation.hash.size() * sizeof(char16_t)});
    parameters.Add(KdfBuffer::kHmacKey, input.hmac_key);
    parameters.Add(is_tls ? KdfBuffer::kTlsPrfLabel : KdfBuffer::kSecretPrepend, input.prepend);
    parameters.Add(is_tls ? KdfBuffer::kTlsPrfSeed : KdfBuffer::kSecretAppend, input.append);
  }
  if (int error = parameters.Derive(secret, derivation.function, out)) return error;
  if (is_raw) std::reverse(out.Bytes(), out.Bytes() + out.Length());  // the platform begins at the other end
  return 0;
}

int CngEcc::DeriveSharedSecretKdf(const EcKeyData& peer, const char*, const ConcatKdfInput& input,
                                  ByteString& out) {
  if (int error = CheckEcdhInput(data_, peer, input)) return error;
  NcryptHandle secret;
  if (int error = Agree(peer, secret)) return error;
  // The buffer types tell the platform which field is which. No hash is among them, hence its
  // default.
  Parameters parameters;
  parameters.Add(KdfBuffer::kAlgorithmId, input.algorithm_id);
  parameters.Add(KdfBuffer::kPartyUInfo, input.party_u_info);
  parameters.Add(KdfBuffer::kPartyVInfo, input.party_v_info);
  parameters.Add(KdfBuffer::kSuppPubInfo, input.supp_pub_info);
  parameters.Add(KdfBuffer::kSuppPrivInfo, input.supp_priv_info);
  return parameters.Derive(secret, u"SP800_56A_CONCAT", out);
}

// Works with a handle and data of its own, so the object's key stays as it is. EcKeyToCngBlob
// writes a missing point as zeros, from which the platform computes the real one. Only x and y are
// copied back, after every step has succeeded.
int CngEcc::ComputePublicKey(EcKeyData& key) {
  if (!key.HasPrivateKey() || key.HasPublicKey()) return 0;
  NcryptHandle handle;
  String blob;
  EcKeyData completed;
  if (int error = Import(key, handle)) return error;
  if (int error = handle.ExportKey(kPublicBlob, blob)) return error;
  if (int error = EcKeyFromCngBlob(blob, completed)) return error;
  key.x = completed.x;
  key.y = completed.y;
  return 0;
}

}  // namespace tarn::pubkey
