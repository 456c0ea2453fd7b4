/*
 * Signs, verifies, encrypts and completes RSA keys by handing key blobs and padding descriptions
 * to the platform's NCrypt functions. key_ is the handle that does the work, data_ the copy of the
 * numbers that GetKeyData hands out and that gives the modulus size. Sign and Verify share
 * PrepareSignature and FlagFor, so both describe the padding alike; Encrypt and Decrypt share
 * Crypt. A key must come from the constructor, ImportKey or SetKeySize before these operations can
 * run.
 */
#include "netlib/pubkey/cng/cng_rsa.h"

#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/pubkey/cng/rsa_key_blob.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/rsa/rsa_padding.h"

namespace tarn::pubkey {

namespace {

using crypto::Cng;
using platform::NCryptFlag;
using platform::NCryptPadding;

// Without the platform's name for its hash a signature gets no DigestInfo, which only these two are meant to
// lack.
bool SignsBareDigest(const char* hash_name) {
  return EqualsIgnoreCase(hash_name, "RAW") || EqualsIgnoreCase(hash_name, "MD5SHA1");
}

int PrepareSignature(const char* hash_name, const RsaSignaturePadding& padding, size_t digest_length,
                     NCryptPadding& info) {
  info.hash = crypto::CngHashName(hash_name);
  if (info.hash == nullptr && !SignsBareDigest(hash_name)) return PubkeyError::kRsaUnknownHash;
  // A negative salt length stands for one as long as the digest: -1 with a 32 byte digest gives
  // 32, while 20 stays 20. The field is filled for both paddings but matters only for PSS.
  info.salt_length = static_cast<uint32_t>(padding.salt_length < 0 ? digest_length : padding.salt_length);
  return 0;
}

// NCryptEncrypt and NCryptDecrypt have one shape.
template <typename Function>
int Crypt(const Function& function, const NcryptHandle& key, ByteView data,
          const RsaEncryptionPadding& padding, ByteString& out) {
  if (!key) return PubkeyError::kNoKeyHandle;
  NCryptPadding info;
  info.hash = crypto::CngHashName(padding.hash_name);
  info.label = padding.label.data();
  info.label_length = static_cast<uint32_t>(padding.label.size());
  // PKCS #1 v1.5 encryption has no options, so only OAEP passes a description. The pointer and the
  // flag must change together.
  const NCryptPadding* used = padding.oaep ? &info : nullptr;
  const uint32_t flags = padding.oaep ? NCryptFlag::kOaep : NCryptFlag::kPkcs1;
  const auto length = static_cast<uint32_t>(data.size());
  uint32_t result = 0;
  if (int error = function(key.Get(), data.data(), length, used, nullptr, 0, &result, flags)) return error;
  String made;
  if (int error = made.SetLength(static_cast<int>(result))) return error;
  if (int error = function(key.Get(), data.data(), length, used, made.Bytes(), result, &result, flags))
    return error;
  // For decryption the first call's length is only an upper bound, and the second sets result to
  // the true one. A 2048 bit key may ask for 256 bytes and then yield 48; out gets just those 48.
  return out.Assign(static_cast<int>(result), made.Data());
}

uint32_t FlagFor(const RsaSignaturePadding& padding) {
  return padding.pss ? NCryptFlag::kPss : NCryptFlag::kPkcs1;
}

}  // namespace

// AllocateParts works on the copy in data_, so the caller's key isn't altered. The old handle is
// closed first: after a failure no key is held, and later operations return kNoKeyHandle.
int CngRsa::ImportKey(const RsaKeyData& key) {
  data_ = key;
  key_.Close();
  if (int error = data_.AllocateParts()) return error;
  const CngKeyBlob blob = RsaKeyToCngBlob(data_);
  return key_.ImportKey(blob.type, blob.bytes);
}

// bits counts only while no key is held. Otherwise the present key is exported again, so getting a
// new one takes a Reset first.
int CngRsa::SetKeySize(int bits, RsaKeyData& key) {
  if (!key_)
    if (int error = key_.CreateKey(u"RSA", bits)) return error;
  return ExportFullKey(key);
}

int CngRsa::ExportFullKey(RsaKeyData& key) const {
  String blob;
  if (int error = key_.ExportKey(u"RSAFULLPRIVATEBLOB", blob)) return error;
  return RsaKeyFromCngBlob(blob, key);
}

int CngRsa::Verify(ByteView digest, ByteView signature, const char* hash_name,
                   const RsaSignaturePadding& padding, bool* valid) {
  *valid = false;
  if (!key_) return PubkeyError::kNoKeyHandle;
  NCryptPadding info;
  if (int error = PrepareSignature(hash_name, padding, digest.size(), info)) return error;
  const int status = Cng().ncrypt.VerifySignature(key_.Get(), &info, digest.data(),
                                                  static_cast<uint32_t>(digest.size()), signature.data(),
                                                  static_cast<uint32_t>(signature.size()), FlagFor(padding));
  *valid = status == 0;
  // A mismatch gives 0 with *valid false; another nonzero status means that the platform couldn't
  // do the check.
  return status == platform::CryptoStatus::kNCryptBadSignature ? 0 : status;
}

int CngRsa::Sign(ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
                 ByteString& signature) {
  if (!key_) return PubkeyError::kNoKeyHandle;
  NCryptPadding info;
  if (int error = PrepareSignature(hash_name, padding, digest.size(), info)) return error;
  const auto length = static_cast<uint32_t>(digest.size());
  const uint32_t flags = FlagFor(padding);
  uint32_t result = 0;
  const auto& sign = Cng().ncrypt.SignHash;
  // Asks for the size only; nothing is signed until the call with a buffer.
  if (int error = sign(key_.Get(), &info, digest.data(), length, nullptr, 0, &result, flags)) return error;
  String made;
  if (int error = made.SetLength(static_cast<int>(result))) return error;
  if (int error = sign(key_.Get(), &info, digest.data(), length, made.Bytes(), result, &result, flags))
    return error;
  return made.CopyTo(signature);
}

int CngRsa::Encrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) {
  return Crypt(Cng().ncrypt.Encrypt, key_, data, padding, out);
}

int CngRsa::Decrypt(ByteView data, const RsaEncryptionPadding& padding, ByteString& out) {
  return Crypt(Cng().ncrypt.Decrypt, key_, data, padding, out);
}

// The platform is told to leave the padding alone, so a malformed one doesn't show in the return
// value; TakeTlsSecret gets the whole block to judge. The buffer's size comes from data_ instead
// of a first call: 256 bytes for a 2048 bit modulus.
int CngRsa::DecryptTlsSecret(ByteView data, int version, TlsSecretBytes secret) {
  if (!key_) return PubkeyError::kNoKeyHandle;
  String block;
  const auto length = static_cast<uint32_t>(data.size());
  auto result = static_cast<uint32_t>(data_.ModulusBytes());
  if (int error = block.SetLength(static_cast<int>(result))) return error;
  if (int error = Cng().ncrypt.Decrypt(key_.Get(), data.data(), length, nullptr, block.Bytes(), result,
                                       &result, NCryptFlag::kNoPadding))
    return error;
  TakeTlsSecret(ByteView(block).first(result), version, secret);
  return 0;
}

// data_ keeps its numbers; only the handle goes.
int CngRsa::Reset() {
  key_.Close();
  return 0;
}

// Has the platform compute d, dp, dq and q_inverse from e, n and the primes. A key that lacks one
// of those four inputs, or already has all the results, is left alone and gives 0.
int CngRsa::CompleteKey(RsaKeyData& key) {
  const bool has_base = !key.e.IsEmpty() && !key.n.IsEmpty() && !key.p.IsEmpty() && !key.q.IsEmpty();
  const bool is_complete =
      !key.d.IsEmpty() && !key.dp.IsEmpty() && !key.dq.IsEmpty() && !key.q_inverse.IsEmpty();
  if (!has_base || is_complete) return 0;
  // The object itself is the workspace: ImportKey replaces key_ and data_, and the handle is
  // closed on success and failure alike. AllowExport must come between import and export, as the
  // platform refuses to hand out a private key without that policy.
  int error = ImportKey(key);
  if (error == 0) error = key_.AllowExport(platform::NCryptExportPolicy::kAllowAll);
  if (error == 0) error = ExportFullKey(key);
  key_.Close();
  return error;
}

}  // namespace tarn::pubkey
