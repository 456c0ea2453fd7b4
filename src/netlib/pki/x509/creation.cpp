#include "netlib/pki/x509/creation.h"

#include "netlib/asn1/object_id.h"
#include "netlib/base/text/hex.h"
#include "netlib/crypto/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pki/x509/name_text.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/operations.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pki {

namespace {

constexpr int32_t kVersion3 = 2;

void WriteSerial(std::string_view hex, DerWriter& writer) {
  String number;
  const std::string digits = (hex.size() % 2 != 0 ? "0" : "") + std::string(hex);
  writer.Fail(BytesAppendFromHex(number, digits.c_str()));
  writer.AppendUnsignedInteger(number);
}

void WriteDay(uint32_t day, DerWriter& writer) {
  String time;
  writer.Fail(TimeTextInSeconds(day * kSecondsPerDay, time));
  X509TimeWrite(time.View(), writer);
}

void WriteTbs(const CertificateFields& fields, const AlgorithmIdentifier& algorithm, DerWriter& writer) {
  writer.Sequence([&] {
    writer.Constructed(DerTag::Explicit(0), [&] { writer.AppendInt32(kVersion3); });
    WriteSerial(fields.serial, writer);
    AlgorithmIdentifierWrite(algorithm, AbsentParameters::kNull, writer);
    DnTextToDer(fields.issuer.empty() ? fields.subject : fields.issuer, writer);
    writer.Sequence([&] {
      WriteDay(fields.start_day, writer);
      WriteDay(fields.end_day, writer);
    });
    DnTextToDer(fields.subject, writer);
    SubjectPublicKeyInfoWrite(*fields.subject_key, writer);
    if (fields.extensions.empty()) return;
    writer.Constructed(DerTag::Explicit(3), [&] {
      writer.Sequence([&] {
        for (const X509Extension& extension : fields.extensions) X509ExtensionWrite(extension, writer);
      });
    });
  });
}

// What is signed, how, and the signature: certificates and requests alike.
int WriteSigned(const DerWriter& contents, const KeyContainer& key, const AlgorithmIdentifier& algorithm,
                AbsentParameters absent, DerWriter& writer) {
  String signature;
  if (int error = contents.Error()) return error;
  // A hash without an identifier of its own for signatures: nobody could tell what this is.
  if (!IsOidText(algorithm.algorithm.View())) return crypto::CryptoError::kUnavailable;
  const char* hash_name = pubkey::OidToHashName(algorithm.algorithm.Data());
  if (int error = pubkey::SignDataWithKey(contents.Bytes(), hash_name, key, signature)) return error;
  writer.Sequence([&] {
    writer.AppendEncoded(contents.Bytes());
    AlgorithmIdentifierWrite(algorithm, absent, writer);
    writer.AppendBitString(signature);
  });
  return writer.Error();
}

}  // namespace

int CertificateCreate(const CertificateFields& fields, X509Certificate& certificate) {
  const KeyContainer* key = fields.issuer.empty() ? fields.subject_key : fields.issuer_key;
  if (key == nullptr || key->kind == KeyContainer::kNoKey) return PkiError::kNotFound;
  const AlgorithmIdentifier algorithm(SignatureOidForKey(*key, fields.hash_name));
  DerWriter tbs, der;
  WriteTbs(fields, algorithm, tbs);
  if (int error = WriteSigned(tbs, *key, algorithm, AbsentParameters::kNull, der)) return error;
  return X509CertificateParse(der.Bytes(), certificate);
}

int CreateSelfSignedCertForKey(const KeyContainer& key, X509Certificate& certificate) {
  constexpr char kName[] = "CN=pem_cert";
  constexpr int kThrowAwayBits = 1024;
  CertificateFields fields = {
      .subject_key = &key, .subject = kName, .serial = "01", .end_day = 365, .hash_name = "SHA1"};
  KeyContainer signer;
  if (!key.HasPrivateKey()) {
    if (int error = pubkey::CreateKeyByAlgorithmName("RSA", kThrowAwayBits, signer)) return error;
    fields.issuer = kName;
    fields.issuer_key = &signer;
  }
  return CertificateCreate(fields, certificate);
}

int CertificateRequestCreate(const KeyContainer& key, std::string_view subject, const char* hash_name,
                             std::span<const RequestAttribute> attributes, ByteString& request) {
  DerWriter info, der;
  info.Sequence([&] {
    info.AppendInt32(0);
    DnTextToDer(subject, info);
    SubjectPublicKeyInfoWrite(key, info);
    info.Constructed(DerTag::Explicit(0), [&] {
      for (const RequestAttribute& attribute : attributes)
        info.Sequence([&] {
          info.AppendOid(attribute.oid);
          info.Constructed(DerTag::kSet, [&] { info.AppendEncoded(attribute.value); });
        });
    });
  });
  const AlgorithmIdentifier algorithm(SignatureOidForKey(key, hash_name));
  if (int error = WriteSigned(info, key, algorithm, AbsentParameters::kLeftOut, der)) return error;
  return der.AssignTo(request);
}

}  // namespace tarn::pki
