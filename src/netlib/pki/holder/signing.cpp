#include "netlib/pki/holder/signing.h"

#include "netlib/base/errors.h"
#include "netlib/crypto/hash_names.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/operations.h"

namespace tarn::pki {

namespace {

using crypto::CryptoAlgorithm;
using pubkey::RsaSignaturePadding;
using pubkey::SignatureForm;

int Select(const KeyContainer& key, CryptoAlgorithm& algorithm) {
  switch (key.kind) {
    case KeyContainer::kRsa:
      return algorithm.SelectRsa(key.rsa);
    case KeyContainer::kDsa:
      return algorithm.SelectDsa(key.dsa);
    case KeyContainer::kEllipticCurve:
      return algorithm.SelectEcc(key.ec);
    case KeyContainer::kEdwards:
      return algorithm.SelectEcc(key.edwards);
    default:
      return pubkey::PubkeyError::kNoSigningKey;
  }
}

RsaSignaturePadding PaddingOf(bool is_pss) {
  return is_pss ? RsaSignaturePadding::Pss() : RsaSignaturePadding();
}

// Of TLS 1.3; the RSA schemes from 0x0804 on are PSS.
bool IsPssScheme(int scheme) {
  return scheme == 0x0804 || scheme == 0x0805 || scheme == 0x0806;
}

}  // namespace

int SignWithCertificateKey(CertificateOwnerBase& owner, ByteView digest, const char* hash_name, bool is_pss,
                           ByteString& signature) {
  CryptoAlgorithm algorithm;
  const KeyContainer* key = owner.list.CurrentKey();
  if (key == nullptr) return pubkey::PubkeyError::kNoSigningKey;
  if (!key->HasPrivateKey())
    return key->kind == KeyContainer::kRsa ? pubkey::PubkeyError::kRsaNoPrivateKey
                                           : pubkey::PubkeyError::kEcNoPrivateKey;
  if (int error = Select(*key, algorithm)) return error;
  switch (key->kind) {
    case KeyContainer::kRsa:
      return pubkey::RsaSign(algorithm, digest, hash_name, PaddingOf(is_pss), signature);
    case KeyContainer::kDsa:
      return pubkey::DsaSign(algorithm, digest, SignatureForm::kDer, signature);
    case KeyContainer::kEllipticCurve:
      return pubkey::EcdsaSign(algorithm, digest, SignatureForm::kDer, signature);
    default:
      return pubkey::EdDsaSign(algorithm, digest, false, {}, signature);
  }
}

int VerifyWithCertificateKey(const CertRef& item, ByteView digest, ByteView signature, const char* hash_name,
                             bool is_pss) {
  CryptoAlgorithm algorithm;
  const KeyContainer* key = item.GetKey();
  if (key == nullptr) return pubkey::PubkeyError::kNoSigningKey;
  if (int error = Select(*key, algorithm)) return error;
  bool valid = false;
  int error = 0;
  switch (key->kind) {
    case KeyContainer::kRsa:
      error = pubkey::RsaVerify(algorithm, digest, signature, hash_name, PaddingOf(is_pss), &valid);
      break;
    case KeyContainer::kDsa:
      error = pubkey::DsaVerify(algorithm, digest, signature, &valid);
      break;
    case KeyContainer::kEllipticCurve:
      error = pubkey::EcdsaVerify(algorithm, digest, signature, &valid);
      break;
    default:
      error = pubkey::EdDsaVerify(algorithm, digest, signature, false, {}, &valid);
  }
  return error != 0 ? error : !valid;
}

int TlsSignWithPrfHash(CertificateOwnerBase& owner, const TlsSignatureKind& kind, ByteView data,
                       ByteString& signature) {
  constexpr int kTls13 = 0x0304;
  if (kind.version == kTls13)
    return SignWithCertificateKey(owner, data, crypto::HashIdToName(static_cast<uint16_t>(kind.scheme)),
                                  IsPssScheme(kind.scheme), signature);
  const char* hash_name = kind.prf_selector == 2 ? "SHA384" : kind.prf_selector == 1 ? "SHA256" : "MD5SHA1";
  return SignWithCertificateKey(owner, data, hash_name, false, signature);
}

}  // namespace tarn::pki
