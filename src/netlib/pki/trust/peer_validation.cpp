/*
 * Decides whether the certificate of a TLS peer is accepted. Validation checks the chain, then
 * revocation, then the host name, and each step runs only while status_ is 0, so the first fault
 * is the one reported. These faults go to the application, which may accept the certificate in
 * spite of them. A signature algorithm outside the configured list is different: it ends the
 * validation before the application is asked.
 */
#include "netlib/pki/trust/peer_validation.h"

#include <algorithm>

#include "netlib/asn1/object_names.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_pem.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/trust/host_name.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/records/object_ids.h"
#include "platform/certstore/crypt32.h"

namespace tarn::pki {

namespace {

using platform::CertError;

// One spelling of a signature algorithm with the hash and key type that the engine's list knows it
// by.
struct SignatureName {
  std::string_view name;  // in capitals
  const char* hash;
  const char* signature;
};
// Several spellings lead to the same pair. The search compares with a name turned into capitals,
// so an entry with small letters would never be found.
constexpr SignatureName kSignatures[] = {
    {"SHA1RSA", "sha1", "rsa"},
    {"RSA_SHA1", "sha1", "rsa"},
    {"RSA_SHA1RSA", "sha1", "rsa"},
    {"RSA_MD5", "md5", "rsa"},
    {"RSA_MD5RSA", "md5", "rsa"},
    {"RSA-SHA224", "sha224", "rsa"},
    {"RSA_SHA224RSA", "sha224", "rsa"},
    {"RSA-SHA256", "sha256", "rsa"},
    {"RSA_SHA256RSA", "sha256", "rsa"},
    {"RSA-SHA384", "sha384", "rsa"},
    {"RSA_SHA384RSA", "sha384", "rsa"},
    {"RSA-SHA512", "sha512", "rsa"},
    {"RSA_SHA512RSA", "sha512", "rsa"},
    {"DATA_STRUCTURE", "sha1", "dsa"},
    {"DSA-SHA1", "sha1", "dsa"},
    {"DSA-WITH-SHA256", "sha256", "dsa"},
    {"ECDSA_SHA1", "sha1", "ecdsa"},
    {"ECDSA_SHA224", "sha224", "ecdsa"},
    {"ECDSA-WITH-SHA224", "sha224", "ecdsa"},
    {"ECDSA_SHA256", "sha256", "ecdsa"},
    {"ECDSA-WITH-SHA256", "sha256", "ecdsa"},
    {"ECDSA_SHA384", "sha384", "ecdsa"},
    {"ECDSA-WITH-SHA384", "sha384", "ecdsa"},
    {"ECDSA_SHA512", "sha512", "ecdsa"},
    {"ECDSA-WITH-SHA512", "sha512", "ecdsa"},
};

// Serves for one run: path_, status_ and text_ are filled by the checks and read by those that
// follow. CertChainValidate has to make sure that there is a current certificate, since the
// constructor dereferences it.
class Validation {
 public:
  Validation(PeerValidationEngine& engine, CertificateOwnerBase& peer, const std::vector<ByteView>& chain)
      : engine_(engine),
        settings_(engine.GetSettings()),
        peer_(peer),
        chain_(chain),
        certificate_(*peer.list.CurrentCertificate()) {}

  bool Run(uint32_t revocation_flags) {
    // A certificate that the settings name skips everything else, the event to the application
    // included.
    if (IsAcceptedAlready()) return true;
    CheckChain();
    // Nobody is sent to addresses that a certificate names which nobody trusts.
    if (status_ == 0 && revocation_flags != 0) CheckPeerRevocation(revocation_flags);
    // Only a client knows which name it wanted to reach. The test comes after the chain because it
    // reads path_, which is complete only when status_ is 0.
    if (settings_.is_client && status_ == 0 &&
        (settings_.security_flags & PeerValidationEngine::kAnyHost) == 0 &&
        !PathMatchesHostName(path_.Checked(), settings_.server_name))
      Fail(PkiError::kCheckFailed, "Server name does not match server certificate");
    // The signature has to be tested first, so that the application can't accept an algorithm that
    // the settings exclude.
    return HasAllowedSignature() && AskApplication();
  }

 private:
  void Fail(int status, std::string text) {
    status_ = status;
    text_ = std::move(text);
  }

  bool IsAcceptedAlready() const {
    if (!settings_.is_client || settings_.accepted_certificate.empty()) return false;
    String der;
    // The whole encoding is compared, so a renewed certificate with the same key or name doesn't
    // count as accepted.
    return PemDecryptKey(BytesOf(settings_.accepted_certificate), PemLabel::kCertificate, {}, false, der) ==
               0 &&
           der == certificate_.der;
  }

  void CheckChain() {
    String now, error_text;
    // The own certificate is tested for its dates before the chain is built, so that an expired
    // one gets its own code and not that of an untrusted root. If the clock can't be read, the
    // same code is reported.
    const X509Certificate* const own[] = {&certificate_};
    const bool checks_dates = (settings_.security_flags & ChainFlag::kIgnoreDates) == 0;
    if (TimeTextInSeconds(0, now) != 0 || (checks_dates && !IsWithinDates(own, now.View())))
      return Fail(CertError::kExpired, "A required certificate is not within its validity period.");
    const ChainSources sources = {.sent = chain_,
                                  .trusted_files = settings_.server_ca_certificates,
                                  .further_files = settings_.ca_certificates,
                                  .excluded = settings_.excluded_ca_certificates};
    // Any fault in the path ends here with one code, for example an issuer that is out of its
    // dates.
    if (WinCertBuildChain(peer_.list, sources, settings_.security_flags, path_, error_text) != 0 ||
        path_.status != 0)
      return Fail(
          CertError::kUntrustedRoot,
          "A certification chain processed correctly but terminated in a root certificate not trusted by the "
          "trust provider.");
    // A client checks its server and a server its client, so the purpose is that of the other
    // side.
    const char* purpose = settings_.is_client ? ExtendedKeyUsage::kServer : ExtendedKeyUsage::kClient;
    if (!AllowsPurpose(path_.Checked(), purpose))
      return Fail(CertError::kWrongUsage, "The certificate is not valid for the requested usage.");
    // The list of signatures counts for one certificate and one version, which the peer chooses.
    const bool takes_any = !settings_.signature_algorithms.empty() && engine_.AllowsSignature("md5", "rsa");
    // Weak digests pass only if the settings have a list and that list names MD5 with RSA. With an
    // empty list they are refused, although HasAllowedSignature would let everything through then.
    if (!takes_any && HasForgeableSignature(path_.Checked()))
      Fail(CertError::kBadSignature, "The signature of the certificate cannot be verified.");
  }

  void CheckPeerRevocation(uint32_t flags) {
    std::string message;
    std::vector<const X509Certificate*> path = path_.Checked();
    // Only its issuer can say whether a certificate still holds that is trusted by itself.
    if (path.size() == 1 && path_.certificates.size() > 1)
      path.push_back(&path_.certificates[1]->certificate);
    // Whatever the check returns becomes the status, so the application sees the code of the
    // revocation check itself.
    if (int error = CheckRevocation(path, flags, message)) Fail(error, std::move(message));
  }

  // The list is that of TLS 1.2; later versions have none for certificates.
  bool HasAllowedSignature() {
    constexpr int kTls12 = 0x0303;
    if (settings_.signature_algorithms.empty() || settings_.version != kTls12) return true;
    std::string name(TrimSpaces(OidToName(certificate_.tbs.signature.algorithm.Data())));
    if (name.empty()) return true;
    std::string upper = name;
    // Spellings differ in their capitals: ecdsa-with-SHA256 becomes ECDSA-WITH-SHA256 and gives
    // sha256 with ecdsa.
    std::ranges::transform(upper, upper.begin(), [](char c) { return ToUpperAscii(c); });
    const auto row = std::ranges::find(kSignatures, upper, &SignatureName::name);
    const SignatureName* signature = row != std::end(kSignatures) ? row : nullptr;
    // Declared outside the condition because signature may point to it until the list has been
    // asked. With PSS parameters it replaces the row of the table, since the algorithm's name
    // doesn't tell the hash.
    SignatureName by_pss{"", "", "rsa"};  // whose hash stands in its parameters
    if (const pubkey::PssParameters* pss = certificate_.tbs.signature.pss_params.get()) {
      by_pss.hash = pubkey::OidToHashName(pss->hash_algorithm.algorithm.Data());
      signature = &by_pss;
    }
    std::string text;
    if (signature == nullptr)
      text = "Unrecognized server certificate signature algorithm (" + upper + ").";
    else if (!engine_.AllowsSignature(signature->hash, signature->signature))
      text = "Unsupported certificate signature algorithm (" + upper +
             "). Supported signature algorithms: " + std::string(settings_.signature_algorithms);
    if (text.empty()) return true;
    (void)engine_.FireSslStatus(text.c_str());
    (void)engine_.ReportError(PkiError::kCheckFailed, text.c_str());
    return false;
  }

  // Joins the certificates that the peer sent as PEM blocks, in the order of the chain. One that
  // can't be encoded is left out and the rest still reach the application.
  std::string ChainText() const {
    std::string text;
    for (ByteView der : chain_) {
      String block;
      if (PemEncode(der, PemLabel::kCertificate, block) != 0) continue;
      if (!text.empty()) text += "\r\n";
      text += block.View();
    }
    return text;
  }

  bool AskApplication() {
    // Level and description of the alert as TLS numbers them: fatal, and certificate_unknown.
    constexpr int kFatal = 2, kCertificateUnknown = 46;
    const std::string peer = settings_.is_client ? "Server" : "Client";
    // A fault is announced as status and error before the application is asked. If one of these
    // events returns something other than 0, the validation ends without that question.
    if (status_ != 0) {
      String code;
      // The status is shown in hexadecimal, filled with blanks to at least four places: 0x12 would
      // come out as two blanks and 12.
      if (code.Format("%4x", status_) != 0) return false;
      const std::string text =
          "Error verifying " + peer + " certificate: " + std::string(code.View()) + " " + text_;
      if (engine_.FireSslStatus(text.c_str()) != 0 ||
          engine_.FireError(PkiError::kBadData, text.c_str()) != 0)
        return false;
    }
    // The application may change this value in the event, and what it holds afterwards decides. A
    // status of 0 alone isn't enough: the value starts as false for a server, and for a client
    // that doesn't accept by default.
    bool accept = settings_.is_client && settings_.accepts_by_default;
    if (engine_.FirePeerAuthentication(ChainText().c_str(), peer_, status_, text_.c_str(), &accept) != 0)
      return false;
    if (accept) return true;
    // The alert goes out before the events, so the peer is told whatever they return.
    engine_.SendAlert(kFatal, kCertificateUnknown);
    (void)engine_.FireSslStatus((peer + " certificate verification failed. Aborting connection...").c_str());
    (void)engine_.FireError(PkiError::kBadData,
                            (peer + " certificate verification failed. Connection aborted.").c_str());
    return false;
  }

  PeerValidationEngine& engine_;
  // Taken once when the object is made, so it is not read anew between the steps.
  const PeerValidationEngine::Settings settings_;
  CertificateOwnerBase& peer_;
  const std::vector<ByteView>& chain_;
  const X509Certificate& certificate_;
  // Filled by CheckChain. Revocation and host name read it only while status_ is 0, which means
  // that the chain was built and found good.
  TrustPath path_;
  int status_ = 0;
  // What the application gets as text when no check has failed.
  std::string text_ = "OK";
};

}  // namespace

bool CertChainValidate(PeerValidationEngine& engine, CertificateOwnerBase& peer,
                       const std::vector<ByteView>& chain, uint32_t revocation_flags) {
  // Without a certificate there is nothing to ask about, so the peer is refused without an event
  // or an alert.
  if (peer.list.CurrentCertificate() == nullptr) return false;
  return Validation(engine, peer, chain).Run(revocation_flags);
}

}  // namespace tarn::pki
