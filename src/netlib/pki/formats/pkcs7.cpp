#include "netlib/pki/formats/pkcs7.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/crypto/algorithm.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/x509/name_reader.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/operations.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

constexpr char kContentType[] = "1.2.840.113549.1.9.3", kMessageDigest[] = "1.2.840.113549.1.9.4",
               kSigningTime[] = "1.2.840.113549.1.9.5";
constexpr char kRsaesOaep[] = "1.2.840.113549.1.1.7", kTripleDesCbc[] = "1.2.840.113549.3.7";

int ReadAttributeValue(std::string_view type, ByteView element, String& value) {
  if (type == kContentType) return DerGetElementOid(element, 0, value);
  if (type == kMessageDigest) return DerGetElementValue(element, 0, value);
  if (type != kSigningTime) return value.Assign(element);
  uint8_t tag = 0;
  ByteView time;
  if (int error = DerGetElementValue(element, 0, &time, &tag)) return error;
  return X509TimeRead(time, tag, value);
}

int ReadAttributes(const Asn1Element& set, std::vector<Pkcs7Attribute>& attributes) {
  Asn1Element list(set.Der());
  if (int error = list.ParseChildren()) return error;
  for (const Asn1Element& element : list.Children()) {
    Pkcs7Attribute& attribute = attributes.emplace_back();
    if (int error = DerGetElementOid(element.Contents(), 0, attribute.type)) return error;
    Asn1Element fields(element.Der());
    if (int error = fields.ParseChildren()) return error;
    Asn1Element values = fields.Child(1);
    if (int error = values.ParseChildren()) return error;
    for (const Asn1Element& value : values.Children())
      if (int error = ReadAttributeValue(attribute.type.View(), value.Der(), attribute.values.emplace_back()))
        return error;
  }
  return 0;
}

// IssuerAndSerialNumber
int ReadIssuerAndSerial(const Asn1Element& element, String& issuer, String& serial) {
  Asn1Element sequence(element.Der());
  if (int error = sequence.ParseChildren()) return error;
  if (int error = X509NameToText(sequence.Child(0).Der(), issuer)) return error;
  return DerGetElementUnsigned(sequence.Child(1).Der(), 0, serial);
}

int ReadSignerInfo(const Asn1Element& element, Pkcs7SignerInfo& info) {
  constexpr int kFewestFields = 5, kVersionWithKeyId = 3;
  Asn1Element fields(element.Der());
  if (int error = fields.ParseChildren()) return error;
  if (fields.ChildCount() < kFewestFields) return PkiError::kMalformed;
  if (int error = DerGetElement(fields.Child(0).Der(), 0, &info.version)) return error;
  const Asn1Element identifier = fields.Child(1);
  const bool has_key_id = info.version == kVersionWithKeyId && identifier.Tag() == DerTag::Implicit(0);
  if (int error = has_key_id ? info.subject_key_identifier.Assign(identifier.Contents())
                             : ReadIssuerAndSerial(identifier, info.issuer, info.serial))
    return error;
  if (int error = AlgorithmIdentifierParse(fields.Child(2).Der(), info.digest_algorithm)) return error;
  int next = 3;
  if (fields.Child(next).Tag() == DerTag::Explicit(0)) {
    const Asn1Element signed_attributes = fields.Child(next++);
    if (int error = info.authenticated_attributes_der.Assign(signed_attributes.Der())) return error;
    if (int error = ReadAttributes(signed_attributes, info.authenticated_attributes)) return error;
  }
  if (int error = AlgorithmIdentifierParse(fields.Child(next++).Der(), info.digest_encryption_algorithm))
    return error;
  if (int error = DerGetElementValue(fields.Child(next++).Der(), 0, info.encrypted_digest)) return error;
  if (fields.Child(next).Tag() != DerTag::Explicit(1)) return 0;
  return ReadAttributes(fields.Child(next), info.unauthenticated_attributes);
}

// RFC 4055, 4.1
int ReadOaepParameters(ByteView parameters, Pkcs7RecipientInfo& info) {
  Asn1Element fields(parameters);
  if (int error = fields.ParseChildren()) return error;
  for (const Asn1Element& field : fields.Children()) {
    AlgorithmIdentifier algorithm;
    if (int error = AlgorithmIdentifierParse(field.Contents(), algorithm)) return error;
    int error = 0;
    if (field.Tag() == DerTag::Explicit(0)) info.oaep_hash = algorithm;
    if (field.Tag() == DerTag::Explicit(1))
      error = AlgorithmIdentifierParse(algorithm.parameters, info.mgf1_hash);
    if (field.Tag() == DerTag::Explicit(2))
      error = DerGetElementValue(algorithm.parameters, 0, info.oaep_label);
    if (error != 0) return error;
  }
  return 0;
}

int ReadRecipientInfo(const Asn1Element& element, Pkcs7RecipientInfo& info) {
  constexpr int kFields = 4, kVersionWithKeyId = 2;
  Asn1Element fields(element.Der());
  if (int error = fields.ParseChildren()) return error;
  if (fields.ChildCount() < kFields) return PkiError::kMalformed;
  if (int error = DerGetElement(fields.Child(0).Der(), 0, &info.version)) return error;
  if (info.version == 0)
    if (int error = ReadIssuerAndSerial(fields.Child(1), info.issuer, info.serial)) return error;
  if (info.version == kVersionWithKeyId)
    if (int error = info.subject_key_identifier.Assign(fields.Child(1).Contents())) return error;
  if (int error = AlgorithmIdentifierParse(fields.Child(2).Der(), info.key_encryption_algorithm))
    return error;
  if (info.key_encryption_algorithm.algorithm == kRsaesOaep &&
      !info.key_encryption_algorithm.parameters.IsEmpty())
    if (int error = ReadOaepParameters(info.key_encryption_algorithm.parameters, info)) return error;
  return DerGetElementValue(fields.Child(3).Der(), 0, info.encrypted_key);
}

// Lists of revoked certificates may stand where certificates do; they are passed over.
int ReadCertificates(const Asn1Element& set, bool may_be_others, std::vector<X509Certificate>& certificates) {
  Asn1Element list(set.Der());
  if (int error = list.ParseChildren()) return error;
  for (const Asn1Element& element : list.Children()) {
    if (element.Tag() != DerTag::kSequence) continue;
    X509Certificate certificate;
    const int error = X509CertificateParse(element.Der(), certificate);
    if (error == 0)
      certificates.push_back(std::move(certificate));
    else if (!may_be_others)
      return error;
  }
  return 0;
}

}  // namespace

int JoinOctetString(ByteView der, ByteString& out) {
  Asn1Element element(der);
  if (!element.IsConstructed()) return DerGetElementValue(der, 0, out);
  if (int error = element.ParseChildren()) return error;
  String joined;
  for (const Asn1Element& piece : element.Children()) {
    if (piece.Tag() != DerTag::kOctetString) return PkiError::kBadElement;
    if (int error = joined.AppendBytes(piece.Contents())) return error;
  }
  return joined.CopyTo(out);
}

int Pkcs7ContentInfoParse(ByteView der, Pkcs7ContentInfo& info) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (sequence.ChildCount() < 2) return PkiError::kMalformed;
  if (int error = DerGetElementOid(sequence.Child(0).Der(), 0, info.type)) return error;
  Asn1Element wrapper = sequence.Child(1);
  if (int error = wrapper.ParseChildren()) return error;
  info.content = wrapper.Child(0).Der();
  return 0;
}

int Pkcs7SignedDataParse(ByteView der, Pkcs7SignedData& data) {
  constexpr int kFewestFields = 5;
  Asn1Element fields(der);
  if (int error = fields.ParseChildren()) return error;
  if (fields.ChildCount() < kFewestFields) return PkiError::kMalformed;
  if (int error = DerGetElement(fields.Child(0).Der(), 0, &data.version)) return error;
  Asn1Element algorithms = fields.Child(1);
  if (int error = algorithms.ParseChildren()) return error;
  for (const Asn1Element& algorithm : algorithms.Children())
    if (int error = AlgorithmIdentifierParse(algorithm.Der(), data.digest_algorithms.emplace_back()))
      return error;

  Asn1Element content = fields.Child(2);
  if (int error = content.ParseChildren()) return error;
  if (int error = DerGetElementOid(content.Child(0).Der(), 0, data.content_type)) return error;
  if (content.ChildCount() > 1) {
    Asn1Element wrapper = content.Child(1);
    if (int error = wrapper.ParseChildren()) return error;
    const Asn1Element inner = wrapper.Child(0);
    const bool is_in_pieces = inner.Tag() == (DerTag::kOctetString | DerTag::kConstructed);
    if (int error =
            is_in_pieces ? JoinOctetString(inner.Der(), data.content) : data.content.Assign(inner.Contents()))
      return error;
  }

  int next = 3;
  if (fields.Child(next).Tag() == DerTag::Explicit(0))
    if (int error = ReadCertificates(fields.Child(next++), false, data.certificates)) return error;
  if (fields.Child(next).Tag() == DerTag::Explicit(1)) {
    std::vector<X509Certificate> others;
    if (int error = ReadCertificates(fields.Child(next++), true, others)) return error;
    std::ranges::move(others, std::back_inserter(data.certificates));
  }
  Asn1Element signers = fields.Child(next);
  if (int error = signers.ParseChildren()) return error;
  for (const Asn1Element& signer : signers.Children())
    if (int error = ReadSignerInfo(signer, data.signer_infos.emplace_back())) return error;
  return 0;
}

int Pkcs7SignedDataFromDer(ByteView der, Pkcs7SignedData& data) {
  Pkcs7ContentInfo info;
  if (int error = Pkcs7ContentInfoParse(der, info)) return error;
  if (!(info.type == Pkcs7ContentInfo::kSignedData)) return PkiError::kBadElement;
  if (int error = Pkcs7SignedDataParse(info.content, data)) return error;
  return data.certificates.empty() ? int{PkiError::kBadElement} : 0;
}

void Pkcs7SignedData::OrderChain() {
  std::unordered_map<std::string_view, std::vector<size_t>> by_issuer;  // the first one last
  for (size_t i = certificates.size(); i-- > 0;)
    by_issuer[certificates[i].tbs.issuer_text.View()].push_back(i);
  std::vector<bool> seen(certificates.size());
  std::vector<size_t> order, path;
  for (size_t first = 0; first < certificates.size(); ++first) {
    // Down to one that issued no other, and up again with all that were passed.
    if (!seen[first]) path.push_back(first);
    while (!path.empty()) {
      seen[path.back()] = true;
      std::vector<size_t>& issued = by_issuer[certificates[path.back()].tbs.subject_text.View()];
      while (!issued.empty() && seen[issued.back()]) issued.pop_back();
      if (!issued.empty()) {
        path.push_back(issued.back());
      } else {
        order.push_back(path.back());
        path.pop_back();
      }
    }
  }
  std::vector<X509Certificate> ordered;
  for (size_t i : order) ordered.push_back(std::move(certificates[i]));
  certificates = std::move(ordered);
}

int Pkcs7EnvelopedDataParse(ByteView der, Pkcs7EnvelopedData& data) {
  constexpr int kFields = 3;
  Asn1Element fields(der);
  if (int error = fields.ParseChildren()) return error;
  if (fields.ChildCount() != kFields) return PkiError::kMalformed;
  if (int error = DerGetElement(fields.Child(0).Der(), 0, &data.version)) return error;
  Asn1Element recipients = fields.Child(1), content = fields.Child(2);
  if (int error = recipients.ParseChildren()) return error;
  for (const Asn1Element& recipient : recipients.Children())
    if (int error = ReadRecipientInfo(recipient, data.recipients.emplace_back())) return error;

  AlgorithmIdentifier algorithm;
  if (int error = content.ParseChildren()) return error;
  if (int error = DerGetElementOid(content.Child(0).Der(), 0, data.content_type)) return error;
  if (int error = AlgorithmIdentifierParse(content.Child(1).Der(), algorithm)) return error;
  data.content_encryption_algorithm = algorithm.algorithm;
  if (!algorithm.parameters.IsEmpty())
    if (int error = DerGetElementValue(algorithm.parameters, 0, data.algorithm_parameter)) return error;
  return content.ChildCount() > 2 ? JoinOctetString(content.Child(2).Der(), data.encrypted_content) : 0;
}

int Pkcs7EnvelopedDataDecrypt(const pubkey::RsaKeyData& key, ByteView der, ByteString& out) {
  Pkcs7ContentInfo info;
  Pkcs7EnvelopedData data;
  if (int error = Pkcs7ContentInfoParse(der, info)) return error;
  if (!(info.type == Pkcs7ContentInfo::kEnvelopedData)) return PkiError::kBadElement;
  if (int error = Pkcs7EnvelopedDataParse(info.content, data)) return error;
  if (data.recipients.empty()) return PkiError::kMalformed;
  if (!(data.content_encryption_algorithm == kTripleDesCbc)) return PkiError::kUnsupported;

  const Pkcs7RecipientInfo& recipient = data.recipients[0];
  crypto::CryptoAlgorithm rsa, cipher;
  String content_key, plain;
  content_key.MakeSecure();
  const pubkey::RsaEncryptionPadding padding = {
      .oaep = recipient.key_encryption_algorithm.algorithm == kRsaesOaep,
      .label = recipient.oaep_label,
      .hash_name = pubkey::OidToHashName(recipient.oaep_hash.algorithm.Data()),
      .mgf1_hash_name = pubkey::OidToHashName(recipient.mgf1_hash.algorithm.Data())};
  if (int error = rsa.SelectRsa(key)) return error;
  if (int error = pubkey::RsaDecryptOaep(rsa, recipient.encrypted_key, padding, content_key)) return error;
  if (int error =
          cipher.SelectCipher(crypto::AlgorithmId::kTripleDes, {.key = content_key,
                                                                .iv = data.algorithm_parameter,
                                                                .decrypt = true,
                                                                .mode = crypto::CipherMode::kCbc,
                                                                .padding = crypto::CipherPadding::kPkcs7}))
    return error;
  if (int error = cipher.GetCipher()->Decrypt(data.encrypted_content, true, plain, nullptr)) return error;
  return plain.CopyTo(out);
}

int BuildP7b(std::span<const X509Certificate> certificates, ByteString& out) {
  DerWriter writer;
  writer.Sequence([&] {
    writer.AppendOid(Pkcs7ContentInfo::kSignedData);
    writer.Constructed(DerTag::Explicit(0), [&] {
      writer.Sequence([&] {
        writer.AppendInt32(1);
        writer.AppendTlv({}, DerTag::kSet);
        writer.Sequence([&] { writer.AppendOid(Pkcs7ContentInfo::kData); });
        if (!certificates.empty())
          writer.Constructed(DerTag::Explicit(0), [&] {
            for (const X509Certificate& certificate : certificates) writer.AppendEncoded(certificate.der);
          });
        writer.AppendTlv({}, DerTag::kSet);
      });
    });
  });
  return writer.AssignTo(out);
}

}  // namespace tarn::pki
