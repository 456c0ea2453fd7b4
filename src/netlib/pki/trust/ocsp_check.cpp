/*
 * Asks the OCSP responder that a certificate names whether the certificate still holds. Run takes
 * the addresses out of the certificate, downloads the issuer if the caller has none, and hands
 * over to Ask, which builds the request, sends it and judges the answer. What speaks against the
 * certificate goes through Fail, which sets the caller's message; what couldn't be had goes
 * through Missing, which is an error in hard mode alone.
 */
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/formats/pkcs7.h"
#include "netlib/pki/trust/ocsp.h"
#include "netlib/pki/trust/revocation.h"

namespace tarn::pki {

namespace {

constexpr char kResponder[] = "1.3.6.1.5.5.7.48.1", kIssuers[] = "1.3.6.1.5.5.7.48.2";

// A certificate or a bundle of them, as DER or PEM.
bool ReadIssuers(const String& body, std::vector<X509Certificate>& issuers) {
  String der;
  if (PemDecryptKey(body, PemLabel::kCertificate, {}, false, der) != 0) return false;
  X509Certificate certificate;
  Pkcs7SignedData bundle;
  // A single certificate is tried first and a PKCS #7 bundle after it. A bundle that parses but
  // brings no certificates leaves the list empty, and so counts as unreadable too.
  if (X509CertificateParse(der, certificate) == 0)
    issuers.push_back(std::move(certificate));
  else if (Pkcs7SignedDataFromDer(der, bundle) == 0)
    issuers = std::move(bundle.certificates);
  return !issuers.empty();
}

// Keeps references to the means and the message, so both have to outlive it.
class Check {
 public:
  Check(const RevocationMeans& means, RevocationMode mode, std::string& message)
      : means_(means), mode_(mode), message_(message) {}

  int Run(const X509Certificate& certificate, const X509Certificate* issuer) {
    std::vector<AccessDescription> access;
    String responder, issuers;
    if (int error = AuthorityInfoAccessRead(certificate, access)) return error;
    for (const AccessDescription& entry : access) {
      // The first HTTP address of each method wins; later ones are not tried if it fails.
      if (!responder.IsEmpty() && !issuers.IsEmpty()) break;
      if (entry.method == kResponder && IsHttpUrl(entry.location.View())) responder = entry.location;
      if (entry.method == kIssuers && IsHttpUrl(entry.location.View())) issuers = entry.location;
    }
    if (responder.IsEmpty()) return Missing("OCSP check failed: OCSP is not supported by the certificate.");

    std::vector<X509Certificate> fetched;
    // An issuer from the caller makes the download unnecessary. If there is neither an issuer nor
    // an address for one, the search ends in the error below, in soft mode too.
    if (issuer == nullptr && !issuers.IsEmpty()) {
      String body;
      if (means_.fetch(issuers.Data(), nullptr, {}, body) != 0)
        return Missing("Failed to get the Issuer from the url: " + std::string(issuers.View()));
      if (!ReadIssuers(body, fetched))
        return Fail(PkiError::kBadData, "Failed to decode the Issuer certificate");
      // The issuer is the one whose key verifies the signature; a bundle may hold others. The
      // pointer leads into fetched, which has to stay alive and unchanged until Ask returns.
      for (const X509Certificate& candidate : fetched)
        if (CertificateSignatureVerify(certificate, candidate) == 0) issuer = &candidate;
    }
    if (issuer == nullptr)
      return Fail(PkiError::kCheckFailed, "Failed to find the Issuer of the certificate: " +
                                              std::string(certificate.tbs.subject_text.View()));
    return Ask(responder, certificate, *issuer);
  }

 private:
  int Fail(int code, std::string text) {
    message_ = std::move(text);
    return code;
  }
  // In any mode but kHard this returns 0 and leaves the message as it was, so the caller can't
  // tell a skipped check from a good answer.
  int Missing(std::string text) {
    return mode_ == RevocationMode::kHard ? Fail(PkiError::kBadData, std::move(text)) : 0;
  }

  int Ask(const String& url, const X509Certificate& certificate, const X509Certificate& issuer) {
    const std::string no_answer =
        "Failed to get a valid response from the OCSP server: " + std::string(url.View());
    OcspRequest request;
    OcspResponse response;
    String question, answer;
    if (int error = request.Add(certificate, issuer)) return error;
    if (int error = request.Build(question)) return error;
    if (means_.fetch(url.Data(), "application/ocsp-request", question, answer) != 0)
      return Missing(no_answer);
    // An answer that came but doesn't hold is an error in both modes, unlike one that never came.
    if (int error = response.Parse(answer, request, issuer, means_.time))
      return Fail(error, response.error_text);
    // One certificate was asked about, so exactly one answer may come back.
    if (response.responses.size() != 1)
      return Fail(PkiError::kCheckFailed, "OCSP response doesn't match request");
    const OcspSingleResponse& single = response.responses[0];
    if (single.status == OcspSingleResponse::kRevoked)
      return Fail(PkiError::kCheckFailed,
                  "Certificate is revoked, RevocationTime: " + std::string(single.revocation_time.View()) +
                      ", RevokeReason: " + std::to_string(single.revocation_reason));
    if (single.status == OcspSingleResponse::kUnknown)
      return Fail(PkiError::kCheckFailed, "Unknown certificate");
    // A good answer from before the revocation would work for ever.
    return IsCurrent(means_, single.this_update.View(), single.next_update.View()) ? 0 : Missing(no_answer);
  }

  const RevocationMeans& means_;
  RevocationMode mode_;
  std::string& message_;
};

}  // namespace

int OcspCheck(const X509Certificate& certificate, const X509Certificate* issuer, const RevocationMeans& means,
              RevocationMode mode, std::string& message) {
  return Check(means, mode, message).Run(certificate, issuer);
}

}  // namespace tarn::pki
