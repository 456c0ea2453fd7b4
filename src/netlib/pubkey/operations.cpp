/*
 * Signs, verifies, encrypts and decrypts with a key that a CryptoAlgorithm holds, and puts the
 * FIPS checks and the signature encoding around the algorithm object. That object works with raw
 * signatures, r then s; DSA and ECDSA signatures are turned into DER after signing on request and
 * decoded from DER before verifying. The functions that take a CryptoAlgorithm need the matching
 * algorithm selected beforehand. SignDataWithKey and VerifyDataSignature do this themselves: they
 * pick the algorithm by the key's kind, hash the data unless the key is an Edwards one, and go
 * through the same functions.
 */
#include "netlib/pubkey/operations.h"

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pubkey/dsa/signature_form.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/number_bytes.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pubkey {

namespace {

using crypto::CryptoAlgorithm;
using crypto::CryptoError;

bool IsFipsMode() {
  return ProcessSettings::use_fips_compliant_api;
}

int Refuse(CryptoAlgorithm& holder, const char* text) {
  return holder.SetError(CryptoError::kRefusedInFips, text);
}

// `format` takes one %d. If formatting fails, that error is returned and the holder is not told of
// the refusal.
int RefuseSize(CryptoAlgorithm& holder, const char* format, int bits) {
  String text;
  if (int error = text.Format(format, bits)) return error;
  return Refuse(holder, text.Data());
}

// The names count without OAEP too.
int CheckHashes(CryptoAlgorithm& holder, const RsaEncryptionPadding& padding, const char* refused_oaep,
                const char* refused_mgf1) {
  if (!IsFipsMode()) return 0;
  if (!crypto::IsFipsHashName(padding.hash_name)) return Refuse(holder, refused_oaep);
  if (!crypto::IsFipsHashName(padding.mgf1_hash_name)) return Refuse(holder, refused_mgf1);
  return 0;
}

// The conversion reads and writes the same string. Any form but kDer leaves r and s as the
// algorithm object wrote them.
int ToForm(SignatureForm form, ByteString& signature) {
  return form == SignatureForm::kDer ? DsaRawSignatureToDer(signature, signature) : 0;
}

// A holder on the platform is refused even outside FIPS mode, with the same text.
int CheckEdDsa(CryptoAlgorithm& holder) {
  if (!IsFipsMode() && !holder.IsOnPlatform()) return 0;
  return holder.SetError(PubkeyError::kEcUnsupported,
                         "EdDSA error: EdDSA is not supported in FIPS compliant mode.");
}

// Expects an RSA, DSA or elliptic curve key: whatever is not one of the first two is taken for the
// third, so the caller sorts out empty and Edwards keys first. The holder is local, so a refusal's
// text ends with it and only the code gets out.
int SignDigest(ByteView digest, const char* hash_name, const KeyContainer& key, ByteString& signature) {
  CryptoAlgorithm holder;
  if (key.kind == KeyContainer::kRsa) {
    if (int error = holder.SelectRsa(key.rsa)) return error;
    // The empty padding means PKCS #1 v1.5, so this path makes no PSS signatures, although
    // VerifyDigest accepts them.
    return RsaSign(holder, digest, hash_name, {}, signature);
  }
  if (key.kind == KeyContainer::kDsa) {
    if (int error = holder.SelectDsa(key.dsa)) return error;
    return DsaSign(holder, digest, SignatureForm::kDer, signature);
  }
  if (int error = holder.SelectEcc(key.ec)) return error;
  return EcdsaSign(holder, digest, SignatureForm::kDer, signature);
}

int VerifyDigest(const KeyContainer& key, ByteView digest, ByteView signature, const char* hash_name,
                 const AlgorithmIdentifier& algorithm, bool* valid) {
  CryptoAlgorithm holder;
  if (key.kind == KeyContainer::kRsa) {
    if (int error = holder.SelectRsa(key.rsa)) return error;
    // The presence of PSS parameters alone decides the padding, and the salt length is the one
    // they state.
    const PssParameters* pss = algorithm.pss_params.get();
    const RsaSignaturePadding padding =
        pss != nullptr ? RsaSignaturePadding::Pss(pss->salt_length) : RsaSignaturePadding();
    return RsaVerify(holder, digest, signature, hash_name, padding, valid);
  }
  if (key.kind == KeyContainer::kDsa) {
    if (int error = holder.SelectDsa(key.dsa)) return error;
    return DsaVerify(holder, digest, signature, valid);
  }
  if (int error = holder.SelectEcc(key.ec)) return error;
  return EcdsaVerify(holder, digest, signature, valid);
}

const char* HashOf(const KeyContainer& key, const AlgorithmIdentifier& algorithm) {
  const PssParameters* pss = algorithm.pss_params.get();
  // With PSS the hash stands in the parameters; otherwise it follows from the signature
  // algorithm's own identifier.
  const char* name = OidToHashName((pss != nullptr ? pss->hash_algorithm : algorithm).algorithm.Data());
  const bool is_unnamed = crypto::HashAlgorithmIdFromName(name) < 0;
  // Only DSA falls back to SHA1 when the identifier leads to no known hash. For other keys the
  // name goes on as it is, and hashing by that name has to deal with it.
  return key.kind == KeyContainer::kDsa && is_unnamed ? "SHA1" : name;
}

}  // namespace

int RsaSign(CryptoAlgorithm& rsa, ByteView digest, const char* hash_name, const RsaSignaturePadding& padding,
            ByteString& signature) {
  if (IsFipsMode()) {
    // The size counts in whole bytes: a modulus of 256 bytes gives 2048 and passes, one of 255
    // gives 2040 and is refused.
    const int bits = rsa.GetRsa()->GetKeyData().ModulusBytes() * 8;
    if (bits < 2048)
      return RefuseSize(
          rsa,
          "Could not generate signature: FIPS mode requires that the RSA modulus size for signature "
          "generation must be 2048 bits or more, but the size is only %d bits.",
          bits);
    if (!crypto::IsFipsHashName(hash_name))
      return Refuse(
          rsa,
          "Could not generate signature with RSA: The signature hash algorithm is not supported in FIPS "
          "mode.");
  }
  return rsa.GetRsa()->Sign(digest, hash_name, padding, signature);
}

// `valid` is cleared before the first check, so a refusal cannot leave an old true behind. Unlike
// signing, verifying sets no minimum for the modulus here; FIPS mode restricts just the hash.
int RsaVerify(CryptoAlgorithm& rsa, ByteView digest, ByteView signature, const char* hash_name,
              const RsaSignaturePadding& padding, bool* valid) {
  *valid = false;
  if (IsFipsMode() && !crypto::IsFipsHashName(hash_name))
    return Refuse(
        rsa,
        "Could not verify signature with RSA: The signature hash algorithm is not supported in FIPS mode.");
  return rsa.GetRsa()->Verify(digest, signature, hash_name, padding, valid);
}

// The padding is passed on as given: with `oaep` false this encrypts with PKCS #1 v1.5, and FIPS
// mode still checks both hash names.
int RsaEncryptOaep(CryptoAlgorithm& rsa, ByteView data, const RsaEncryptionPadding& padding,
                   ByteString& out) {
  if (int error = CheckHashes(
          rsa, padding,
          "Could not encrypt with RSA: The OAEP RSA hash algorithm is not supported in FIPS mode.",
          "Could not encrypt with RSA: The OAEP MGF1 hash algorithm is not supported in FIPS mode."))
    return error;
  return rsa.GetRsa()->Encrypt(data, padding, out);
}

// Mirrors RsaEncryptOaep: the hash names are checked before any decryption, and `padding` must be
// the one used to encrypt.
int RsaDecryptOaep(CryptoAlgorithm& rsa, ByteView data, const RsaEncryptionPadding& padding,
                   ByteString& out) {
  if (int error = CheckHashes(
          rsa, padding,
          "Could not decrypt with RSA: The OAEP RSA hash algorithm is not supported in FIPS mode.",
          "Could not decrypt with RSA: The OAEP MGF1 hash algorithm is not supported in FIPS mode."))
    return error;
  return rsa.GetRsa()->Decrypt(data, padding, out);
}

int DsaKeyBits(CryptoAlgorithm& dsa) {
  return dsa.GetDsa()->GetKeyData().KeyBits();
}

int DsaSign(CryptoAlgorithm& dsa, ByteView digest, SignatureForm form, ByteString& signature) {
  const int bits = DsaKeyBits(dsa);
  // Exactly these two sizes pass, whereas RsaSign has a lower limit only: 4096 bits are refused
  // here.
  if (IsFipsMode() && bits != 2048 && bits != 3072)
    return RefuseSize(dsa,
                      "DSA error: Could not generate signature: FIPS mode requires that the DSA key size for "
                      "signature generation must be 2048 or 3072 bits, but the size is %d bits.",
                      bits);
  if (int error = dsa.GetDsa()->Sign(digest, signature)) return error;
  return ToForm(form, signature);
}

// Takes DER only, so a signature that DsaSign left raw does not fit in here. One that cannot be
// decoded is an error, not just an invalid signature.
int DsaVerify(CryptoAlgorithm& dsa, ByteView digest, ByteView signature, bool* valid) {
  *valid = false;
  String raw;
  // Rounds the bits of q up to bytes: 160 bits give 20, 161 would give 21. The decoder needs this
  // width for r and s.
  const int order_length = (BytesBitLength(dsa.GetDsa()->GetKeyData().q) + 7) / 8;
  if (int error = DerDecodeDsaSignature(signature, order_length, raw)) return error;
  return dsa.GetDsa()->Verify(digest, raw, valid);
}

// Has no FIPS check of its own, in contrast to RsaSign and DsaSign.
int EcdsaSign(CryptoAlgorithm& ecc, ByteView digest, SignatureForm form, ByteString& signature) {
  if (int error = ecc.GetEcc()->Sign(digest, signature)) return error;
  return ToForm(form, signature);
}

int EcdsaVerify(CryptoAlgorithm& ecc, ByteView digest, ByteView signature, bool* valid) {
  *valid = false;
  String raw;
  // The length belongs to the curve's order and comes from the curve alone, for P-521 it is 66
  // bytes. A negative one means that there is no size for this curve, and nothing is decoded.
  const int length = EcCurveOrderSize(ecc.GetEcc()->GetKeyData().curve_id);
  if (length < 0) return CryptoError::kUnavailable;
  if (int error = DerDecodeDsaSignature(signature, length, raw)) return error;
  return ecc.GetEcc()->Verify(digest, raw, valid);
}

// No signature form here: DER is not used for EdDSA, and the bytes stay as the algorithm object
// makes them.
int EdDsaSign(CryptoAlgorithm& ecc, ByteView message, bool prehashed, ByteView context,
              ByteString& signature) {
  if (int error = CheckEdDsa(ecc)) return error;
  return ecc.GetEcc()->EdDsaSign(message, prehashed, context, signature);
}

int EdDsaVerify(CryptoAlgorithm& ecc, ByteView message, ByteView signature, bool prehashed, ByteView context,
                bool* valid) {
  *valid = false;
  // Comes after `valid` is cleared, so a refused call reports false as well as the error.
  if (int error = CheckEdDsa(ecc)) return error;
  return ecc.GetEcc()->EdDsaVerify(message, signature, prehashed, context, valid);
}

int SignDataWithKey(ByteView data, const char* hash_name, const KeyContainer& key, ByteString& signature) {
  if (key.kind == KeyContainer::kNoKey) return PubkeyError::kNoSigningKey;
  // EdDSA hashes internally, so the data itself is signed and `hash_name` is ignored.
  if (key.kind == KeyContainer::kEdwards) {
    CryptoAlgorithm holder;
    if (int error = holder.SelectEcc(key.edwards)) return error;
    return EdDsaSign(holder, data, false, {}, signature);
  }
  String digest;
  if (int error = crypto::HashBufferByName(data, hash_name, digest)) return error;
  // The hash name goes along with the digest because a PKCS #1 v1.5 signature also encodes which
  // hash was used.
  return SignDigest(digest, hash_name, key, signature);
}

// Returns 0 only for a signature that fits. kRefused stands for one that does not and for a
// missing key; errors on the way, such as an unknown hash, come back as their own codes.
int VerifyDataSignature(const KeyContainer& key, ByteView signature, ByteView data,
                        const AlgorithmIdentifier& algorithm) {
  if (key.kind == KeyContainer::kNoKey) return Error::kRefused;
  bool valid = false;
  if (key.kind == KeyContainer::kEdwards) {
    CryptoAlgorithm holder;
    if (int error = holder.SelectEcc(key.edwards)) return error;
    if (int error = EdDsaVerify(holder, data, signature, false, {}, &valid)) return error;
  } else {
    String digest;
    // The same name serves for hashing and for the check of the padding, so the two cannot
    // disagree.
    const char* hash_name = HashOf(key, algorithm);
    if (int error = crypto::HashBufferByName(data, hash_name, digest)) return error;
    if (int error = VerifyDigest(key, digest, signature, hash_name, algorithm, &valid)) return error;
  }
  return valid ? 0 : int{Error::kRefused};
}

}  // namespace tarn::pubkey
