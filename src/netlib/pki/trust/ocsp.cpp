#include "netlib/pki/trust/ocsp.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/asn1/object_names.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/keys/key_decoding.h"
#include "netlib/pki/trust/path_rules.h"
#include "netlib/pki/x509/name_values.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/operations.h"

namespace tarn::pki {

namespace {

constexpr char kNonce[] = "1.3.6.1.5.5.7.48.1.2", kBasicResponse[] = "1.3.6.1.5.5.7.48.1.1";

int HashKeyBits(const X509Certificate& certificate, const char* hash_name, String& digest) {
  ByteView bits;
  if (int error = SubjectPublicKeyInfoParse(certificate.tbs.public_key_der, &bits)) return error;
  return crypto::HashBufferByName(bits, hash_name, digest);
}

const char* StatusText(int status) {
  switch (status) {
    case 1:
      return "Illegal confirmation request";
    case 2:
      return "Internal error in issuer";
    case 3:
      return "Try again later";
    case 5:
      return "Must sign the request";
    case 6:
      return "Request unauthorized";
    default:
      return nullptr;
  }
}

int ReadTime(const Asn1Element& element, String& text) {
  return X509TimeRead(element.Contents(), element.Tag(), text);
}

bool IsSameName(ByteView a, ByteView b) {
  const std::string name = ComparableName(a);
  return !name.empty() && name == ComparableName(b);
}

// ResponderID: a name, or the hash of a key.
bool IsResponder(const X509Certificate& certificate, const Asn1Element& id) {
  if (id.Tag() == DerTag::Explicit(1)) return IsSameName(certificate.tbs.subject_der, id.Contents());
  String digest;
  ByteView expected;
  return DerGetElementValue(id.Contents(), 0, &expected) == 0 &&
         HashKeyBits(certificate, "SHA1", digest) == 0 && digest.View() == TextOf(expected);
}

// RFC 6960, 4.2.2.2
bool IsDelegated(const X509Certificate& responder, const X509Certificate& issuer, std::string_view time) {
  const X509Certificate* const path[] = {&responder, &issuer};
  return NamesPurpose(responder, ExtendedKeyUsage::kOcspSigning) &&
         IsSameName(responder.tbs.issuer_der, issuer.tbs.subject_der) &&
         CertificateSignatureVerify(responder, issuer) == 0 && IsWithinDates({path, 1}, time);
}

}  // namespace

int OcspRequest::Add(const X509Certificate& certificate, const X509Certificate& issuer,
                     const char* hash_name) {
  String name_hash, key_hash;
  if (int error = crypto::HashBufferByName(issuer.tbs.subject_der, hash_name, name_hash)) return error;
  if (int error = HashKeyBits(issuer, hash_name, key_hash)) return error;
  DerWriter writer;
  writer.Sequence([&] {
    AlgorithmIdentifierWrite(AlgorithmIdentifier(AlgorithmNameToOid(hash_name)), AbsentParameters::kNull,
                             writer);
    writer.AppendTlv(name_hash);
    writer.AppendTlv(key_hash);
    writer.AppendEncoded(certificate.tbs.serial_der);
  });
  String id;
  if (int error = writer.AssignTo(id)) return error;
  certificate_ids.push_back(std::move(id));
  return 0;
}

int OcspRequest::SetNonce(ByteView nonce) {
  X509Extension extension;
  extension.oid = String(kNonce);
  DerWriter writer;
  writer.Constructed(DerTag::kOctetString, [&] { writer.AppendTlv(nonce); });
  if (int error = writer.AssignTo(extension.value)) return error;
  ExtensionListSet(extensions, extension);
  return 0;
}

int OcspRequest::Build(ByteString& der) const {
  DerWriter tbs, writer;
  tbs.Sequence([&] {
    if (!requestor_name.IsEmpty())
      tbs.Constructed(DerTag::Explicit(1), [&] { GeneralNameWrite(requestor_name.View(), tbs); });
    tbs.Sequence([&] {
      for (const String& id : certificate_ids) tbs.Sequence([&] { tbs.AppendEncoded(id); });
    });
    if (extensions.empty()) return;
    tbs.Constructed(DerTag::Explicit(2), [&] {
      tbs.Sequence([&] {
        for (const X509Extension& extension : extensions) X509ExtensionWrite(extension, tbs);
      });
    });
  });
  if (tbs.Error() != 0) return tbs.Error();
  String signature;
  const bool is_signed = signing_key != nullptr && signer != nullptr;
  if (is_signed)
    if (int error = pubkey::SignDataWithKey(tbs.Bytes(), "SHA1", *signing_key, signature)) return error;
  writer.Sequence([&] {
    writer.AppendEncoded(tbs.Bytes());
    if (!is_signed) return;
    writer.Constructed(DerTag::Explicit(0), [&] {
      writer.Sequence([&] {
        AlgorithmIdentifierWrite(AlgorithmIdentifier(SignatureOidForKey(*signing_key, "SHA1")),
                                 AbsentParameters::kNull, writer);
        writer.AppendBitString(signature);
        writer.Constructed(DerTag::Explicit(0),
                           [&] { writer.Sequence([&] { writer.AppendEncoded(signer->der); }); });
      });
    });
  });
  return writer.AssignTo(der);
}

int OcspResponse::Fail(std::string text) {
  error_text = std::move(text);
  return PkiError::kCheckFailed;
}

int OcspResponse::Parse(ByteView der, const OcspRequest& request, const X509Certificate& issuer,
                        std::string_view time) {
  Asn1Element fields(der);
  int32_t status = 0;
  if (int error = fields.ParseChildren()) return error;
  if (int error = DerGetElement(fields.Child(0).Der(), 0, &status)) return error;
  if (status != 0) {
    const char* text = StatusText(status);
    return Fail(text != nullptr ? text : "Unknown response status: " + std::to_string(status));
  }
  if (fields.ChildCount() != 2) return Fail("ResponseTypes field is missed");
  Asn1Element bytes(fields.Child(1).Contents());
  String type;
  ByteView basic;
  if (int error = bytes.ParseChildren()) return error;
  if (int error = DerGetElementOid(bytes.Child(0).Der(), 0, type)) return error;
  if (!(type == kBasicResponse)) return Fail("Unknown ResponseType: " + std::string(type.View()));
  if (int error = DerGetElementValue(bytes.Child(1).Der(), 0, &basic)) return error;
  if (int error = ReadBasic(basic, request, issuer, time)) return error;
  const bool matches =
      std::ranges::equal(responses, request.certificate_ids, {}, &OcspSingleResponse::certificate_id);
  return matches ? 0 : Fail("Invalid response");
}

int OcspResponse::ReadBasic(ByteView der, const OcspRequest& request, const X509Certificate& issuer,
                            std::string_view time) {
  Asn1Element fields(der);
  if (int error = fields.ParseChildren()) return error;
  const ByteView data = fields.Child(0).Der();
  if (int error = ReadData(data, request)) return error;

  Asn1Element data_fields(data);
  if (int error = data_fields.ParseChildren()) return error;
  const Asn1Element id = data_fields.Child(data_fields.Child(0).Tag() == DerTag::Explicit(0) ? 1 : 0);
  const X509Certificate* signer = &issuer;
  X509Certificate responder;
  Asn1Element certificates(fields.Child(3).Contents());
  if (fields.ChildCount() > 3)
    if (int error = certificates.ParseChildren()) return error;
  for (const Asn1Element& element : certificates.Children()) {
    responder = X509Certificate();
    if (int error = X509CertificateParse(element.Der(), responder)) return error;
    if (!IsResponder(responder, id)) continue;
    // In its own name the issuer signs with the key that is known, whatever came with the answer.
    if (IsSameName(responder.tbs.subject_der, issuer.tbs.subject_der)) break;
    if (!IsDelegated(responder, issuer, time))
      return Fail("Untrusted certificate is used to sign the response");
    signer = &responder;
    break;
  }

  AlgorithmIdentifier algorithm;
  ByteView signature;
  if (int error = AlgorithmIdentifierParse(fields.Child(1).Der(), algorithm)) return error;
  if (int error = DerGetElementBitString(fields.Child(2).Der(), 0, &signature)) return error;
  const bool fits = SignatureVerify(signer->PublicKey(), signature, data, algorithm) == 0;
  return fits ? 0 : Fail("Invalid signature value");
}

int OcspResponse::ReadData(ByteView der, const OcspRequest& request) {
  Asn1Element fields(der);
  if (int error = fields.ParseChildren()) return error;
  int next = fields.Child(0).Tag() == DerTag::Explicit(0) ? 1 : 0;
  const uint8_t id_tag = fields.Child(next++).Tag();
  if (id_tag != DerTag::Explicit(1) && id_tag != DerTag::Explicit(2)) return Fail("Unknown ResponderID");
  if (int error = ReadTime(fields.Child(next++), produced_at)) return error;
  Asn1Element singles = fields.Child(next++);
  if (int error = singles.ParseChildren()) return error;
  for (const Asn1Element& single : singles.Children())
    if (int error = ReadSingle(single.Der(), responses.emplace_back())) return error;
  if (next < fields.ChildCount())
    if (int error = ExtensionListParse(fields.Child(next).Contents(), extensions)) return error;
  const ByteView nonce = ExtensionListFindValue(request.extensions, kNonce);
  const bool is_answered =
      nonce.empty() || TextOf(nonce) == TextOf(ExtensionListFindValue(extensions, kNonce));
  return is_answered ? 0 : Fail("Invalid Nonce response");
}

int OcspResponse::ReadSingle(ByteView der, OcspSingleResponse& single) {
  Asn1Element fields(der);
  if (int error = fields.ParseChildren()) return error;
  if (int error = single.certificate_id.Assign(fields.Child(0).Der())) return error;
  Asn1Element status = fields.Child(1);
  if (status.Tag() == DerTag::Implicit(0)) {
    single.status = OcspSingleResponse::kGood;
  } else if (status.Tag() == DerTag::Explicit(1)) {
    single.status = OcspSingleResponse::kRevoked;
    if (int error = status.ParseChildren()) return error;
    if (int error = ReadTime(status.Child(0), single.revocation_time)) return error;
    if (status.ChildCount() > 1)
      if (int error = DerGetElement(status.Child(1).Contents(), 0, &single.revocation_reason)) return error;
  } else if (status.Tag() != DerTag::Implicit(2)) {
    return Fail("Unknown CertStatus");
  }
  if (int error = ReadTime(fields.Child(2), single.this_update)) return error;
  for (int i = 3; i < fields.ChildCount(); ++i) {
    const Asn1Element field = fields.Child(i);
    int error = 0;
    if (field.Tag() == DerTag::Explicit(0))
      error = ReadTime(Asn1Element(field.Contents()), single.next_update);
    if (field.Tag() == DerTag::Explicit(1)) error = ExtensionListParse(field.Contents(), single.extensions);
    if (error != 0) return error;
  }
  return 0;
}

}  // namespace tarn::pki
