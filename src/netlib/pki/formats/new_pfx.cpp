/*
 * Makes a key, then a certificate for it, and packs both as PKCS #12; each step needs the one
 * before.
 */
#include "netlib/pki/formats/new_pfx.h"

#include "netlib/base/text/text_helpers.h"
#include "netlib/pubkey/keys.h"

namespace tarn::pki {

int CreateKeyAndCertificatePfx(CertificateFields fields, const char* algorithm, int key_bits,
                               std::string_view password, const Pkcs12Ciphers& ciphers, ByteString& out) {
  // Indexed by the kind of the issuer's key, so the order must follow KeyContainer::Kind.
  constexpr const char* kAlgorithmOfKind[] = {"RSA", "RSA", "DSA", "ECDSA_P256", "Ed25519"};
  KeyContainer key;
  X509Certificate certificate;
  const bool has_issuer = !fields.issuer.empty() && fields.issuer_key != nullptr;
  if (IsNullOrEmpty(algorithm)) algorithm = has_issuer ? kAlgorithmOfKind[fields.issuer_key->kind] : "RSA";
  if (int error = pubkey::CreateKeyByAlgorithmName(algorithm, key_bits, key)) return error;
  // The fields came by value, so this pointer to a local doesn't reach the caller.
  fields.subject_key = &key;
  if (int error = CertificateCreate(fields, certificate)) return error;
  return Pkcs12Build(certificate, key, password, ciphers, out);
}

}  // namespace tarn::pki
