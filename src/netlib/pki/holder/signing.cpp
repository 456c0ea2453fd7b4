#include "netlib/pki/holder/signing.h"

#include "netlib/pubkey/cng/ncrypt_handle.h"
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

// The private part of the certificate's key, which stays in a store of the platform's.
int SelectStored(const CertificateOwnerBase& owner, const KeyContainer& key, CryptoAlgorithm& algorithm) {
  const bool is_rsa = key.kind == KeyContainer::kRsa;
  const int no_key = is_rsa ? pubkey::PubkeyError::kRsaNoPrivateKey : pubkey::PubkeyError::kEcNoPrivateKey;
  if (!is_rsa && key.kind != KeyContainer::kEllipticCurve) return no_key;  // no store has others
  const platform::CryptoHandle certificate = owner.platform_form.Certificate();
  pubkey::NcryptHandle handle;
  if (certificate == 0 || Crypt32().AcquirePrivateKey(certificate, handle.Receive()) == 0) return no_key;
  if (is_rsa)
    algorithm.SelectStoredRsa(std::move(handle), key.rsa);
  else
    algorithm.SelectStoredEcc(std::move(handle), key.ec);
  return 0;
}

}  // namespace

int SignWithCertificateKey(CertificateOwnerBase& owner, ByteView digest, const char* hash_name, bool is_pss,
                           ByteString& signature) {
  CryptoAlgorithm algorithm;
  const KeyContainer* key = owner.list.CurrentKey();
  if (key == nullptr) return pubkey::PubkeyError::kNoSigningKey;
  if (int error = key->HasPrivateKey() ? Select(*key, algorithm) : SelectStored(owner, *key, algorithm))
    return error;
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

}  // namespace tarn::pki
