#include "netlib/auth/channel_binding.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn {

namespace {

// The one in the certificate's signature. MD5 and SHA-1 are too weak, and some signatures have none of their own.
int HashOfSignature(ByteView certificate, int* hash) {
  constexpr std::string_view kRsaPss = "1.2.840.113549.1.1.10";
  ByteView algorithm, parameters;
  String oid;
  if (int error = pki::DerGetElementValue(pki::Asn1Element(certificate).Contents(), 1, &algorithm))
    return error;
  if (int error = pki::DerGetElementOid(algorithm, 0, oid)) return error;
  // RFC 4055, 3.1: the parameters begin with the hash's identifier, unless that is SHA-1.
  if (oid == kRsaPss && pki::DerGetElementValue(algorithm, 1, &parameters) == 0) {
    uint8_t tag = 0;
    ByteView given, identifier;
    if (pki::DerGetElementValue(parameters, 0, &given, &tag) == 0 && tag == pki::DerTag::Explicit(0) &&
        pki::DerGetElementValue(given, 0, &identifier) == 0)
      (void)pki::DerGetElementOid(identifier, 0, oid);
  }
  const int named = crypto::HashAlgorithmIdFromName(pubkey::OidToHashName(oid.Data()));
  const bool is_weak = named < 0 || named == crypto::AlgorithmId::kMd5 || named == crypto::AlgorithmId::kSha1;
  *hash = is_weak ? int{crypto::AlgorithmId::kSha256} : named;
  return 0;
}

}  // namespace

int TlsServerEndPointBinding(ByteView certificate, std::string* binding) {
  int hash = 0;
  String digest;
  if (int error = HashOfSignature(certificate, &hash)) return error;
  if (int error = crypto::HashBufferById(hash, certificate, digest)) return error;
  *binding = "tls-server-end-point:" + std::string(digest.View());
  return 0;
}

}  // namespace tarn
