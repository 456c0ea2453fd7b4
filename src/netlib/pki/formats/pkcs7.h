// PKCS #7 (RFC 2315), as far as certificates travel in it: bundles of them, messages with signatures, whose pieces are
// kept for whoever checks them, and messages encrypted for the holder of an RSA key.
//
//   Pkcs7SignedData bundle;
//   if (int error = Pkcs7SignedDataFromDer(bytes, bundle)) return error;
//   for (const X509Certificate& certificate : bundle.certificates) …
#pragma once

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

struct Pkcs7Attribute {
  String type;
  // A content type as dotted text, a digest's bytes, a signing time in fourteen digits; of all others the DER.
  std::vector<String> values;
};

struct Pkcs7SignerInfo {
  int32_t version = 0;
  String issuer, serial;          // or instead of them
  String subject_key_identifier;  // with version 3
  AlgorithmIdentifier digest_algorithm;
  std::vector<Pkcs7Attribute> authenticated_attributes;
  String authenticated_attributes_der;  // the whole [0] element: what is signed once its tag is that of a SET
  AlgorithmIdentifier digest_encryption_algorithm;
  String encrypted_digest;
  std::vector<Pkcs7Attribute> unauthenticated_attributes;
};

struct Pkcs7SignedData {
  int32_t version = 0;
  std::vector<AlgorithmIdentifier> digest_algorithms;
  String content_type, content;
  std::vector<X509Certificate> certificates;
  std::vector<Pkcs7SignerInfo> signer_infos;

  // Puts the certificates into the order of their chain, the one that issued none of the others first.
  void OrderChain();
};

struct Pkcs7RecipientInfo {
  int32_t version = 0;
  String issuer, serial;          // with version 0
  String subject_key_identifier;  // with version 2
  AlgorithmIdentifier key_encryption_algorithm;
  String encrypted_key;
  AlgorithmIdentifier oaep_hash{"1.3.14.3.2.26"}, mgf1_hash{"1.3.14.3.2.26"};  // SHA-1
  String oaep_label;
};

struct Pkcs7EnvelopedData {
  int32_t version = 0;
  std::vector<Pkcs7RecipientInfo> recipients;
  String content_type;
  String content_encryption_algorithm, algorithm_parameter;  // identifier, initialisation vector
  String encrypted_content;
};

// What encloses every PKCS #7 content.
struct Pkcs7ContentInfo {
  static constexpr char kData[] = "1.2.840.113549.1.7.1";
  static constexpr char kSignedData[] = "1.2.840.113549.1.7.2";
  static constexpr char kEnvelopedData[] = "1.2.840.113549.1.7.3";
  static constexpr char kEncryptedData[] = "1.2.840.113549.1.7.6";

  String type;
  ByteView content;  // the element, in the bytes that were parsed; empty when there is none
};
[[nodiscard]] int Pkcs7ContentInfoParse(ByteView der, Pkcs7ContentInfo& info);

[[nodiscard]] int Pkcs7SignedDataParse(ByteView der, Pkcs7SignedData& data);
// A whole document. kBadElement unless it is signed data with at least one certificate.
[[nodiscard]] int Pkcs7SignedDataFromDer(ByteView der, Pkcs7SignedData& data);

[[nodiscard]] int Pkcs7EnvelopedDataParse(ByteView der, Pkcs7EnvelopedData& data);
// The contents of a whole document, for its first recipient. kUnsupported unless they are encrypted with Triple DES.
[[nodiscard]] int Pkcs7EnvelopedDataDecrypt(const pubkey::RsaKeyData& key, ByteView der, ByteString& out);

// A document that holds certificates and nothing else.
[[nodiscard]] int BuildP7b(std::span<const X509Certificate> certificates, ByteString& out);

// A string that may have come in pieces.
[[nodiscard]] int JoinOctetString(ByteView element, ByteString& out);

}  // namespace tarn::pki
