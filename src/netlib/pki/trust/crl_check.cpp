#include "netlib/asn1/der_reader.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/trust/crl.h"
#include "netlib/pki/trust/revocation.h"
#include "netlib/pki/x509/name_values.h"

namespace tarn::pki {

namespace {

std::vector<std::string> HttpPoints(const X509Certificate& certificate) {
  const String text = CrlDistributionPointsText(certificate);
  std::vector<std::string> points;
  for (std::string_view rest = text.View(); !rest.empty();) {
    const size_t end = std::min(rest.find(", "), rest.size());
    if (IsHttpUrl(rest.substr(0, end))) points.emplace_back(rest.substr(0, end));
    rest.remove_prefix(std::min(end + 2, rest.size()));
  }
  return points;
}

enum class Answer { kGood, kNone, kForged, kRevoked };

bool MaySignCrls(const X509Certificate& issuer) {
  return issuer.GetExtension(ExtensionOid::kKeyUsage).empty() ||
         (KeyUsageRead(issuer) & KeyUsage::kCrlSigning) != 0;
}

Answer Ask(const char* url, const X509Certificate& certificate, const X509Certificate* issuer,
           const RevocationMeans& means, String& date) {
  String body, der;
  CrlRecord crl;
  ByteView serial;
  if (means.fetch(url, nullptr, {}, body) != 0) return Answer::kNone;
  if (PemDecryptKey(body, "X509 CRL", {}, false, der) != 0 || CrlParse(der, crl) != 0) return Answer::kNone;
  const std::string name = ComparableName(crl.issuer);
  if (issuer == nullptr || name.empty() || name != ComparableName(issuer->tbs.subject_der) ||
      !MaySignCrls(*issuer))
    return Answer::kNone;
  if (SignatureVerify(issuer->PublicKey(), crl.signature, crl.tbs, crl.signature_algorithm) != 0)
    return Answer::kForged;
  bool is_revoked = false;
  if (DerGetElementValue(certificate.tbs.serial_der, 0, &serial) != 0) return Answer::kNone;
  const int error = FindRevocation(crl, serial, &is_revoked, date);
  if (is_revoked) return Answer::kRevoked;  // however old the list
  const bool is_answer = error == 0 && CoversCertificate(crl, certificate) &&
                         IsCurrent(means, crl.this_update.View(), crl.next_update.View());
  return is_answer ? Answer::kGood : Answer::kNone;
}

}  // namespace

int CrlCheck(const X509Certificate& certificate, const X509Certificate* issuer, const RevocationMeans& means,
             RevocationMode mode, std::string& message) {
  const bool is_hard = mode == RevocationMode::kHard;
  const std::vector<std::string> points = HttpPoints(certificate);
  if (points.empty() && is_hard) {
    message = "CRL check failed: CRL is not supported by the certificate.";
    return PkiError::kBadData;
  }
  for (const std::string& url : points) {
    String date;
    switch (Ask(url.c_str(), certificate, issuer, means, date)) {
      case Answer::kGood:
        continue;
      case Answer::kNone:
        if (!is_hard) return 0;
        message = "Failed to get a valid response from the CRL server: " + url;
        return PkiError::kBadData;
      case Answer::kForged:
        message = "Server CRL cert check failed: CRL signature doesn't match CA calculated.";
        return PkiError::kBadData;
      case Answer::kRevoked:
        message = "The certificate was revoked. The revocation date is: " + std::string(date.View());
        return PkiError::kBadData;
    }
  }
  return 0;
}

int CrlCheckChain(std::span<const X509Certificate* const> path, const RevocationMeans& means,
                  RevocationMode mode, std::string& message) {
  for (size_t i = 0; i < path.size(); ++i) {
    const X509Certificate* issuer = i + 1 < path.size() ? path[i + 1] : nullptr;
    if (i > 0 && issuer == nullptr) break;  // what is trusted isn't asked about
    if (int error = CrlCheck(*path[i], issuer, means, i == 0 ? mode : RevocationMode::kSoft, message))
      return error;
  }
  return 0;
}

}  // namespace tarn::pki
