/*
 * Lets the platform build the chain and judge it by policy, then parses the same certificates with
 * the library's own parser and adds further checks: excluded authorities, forgeable signatures,
 * and whether the issuers may name the host. These can turn an accepting status into a refusal,
 * not the other way round. The verdict is filled along the way, so a refused peer can still leave
 * its chain and names there. Revocation comes last, as it may need the network, and is left out
 * for a chain that was already refused.
 */
#include "netlib/pki/trust/platform_validation.h"

#include <algorithm>

#include "netlib/asn1/pem.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/trust/host_name.h"
#include "platform/errors.h"
#include "platform/text/text.h"

namespace tarn::pki {

namespace {

using platform::CertError;

constexpr int kNoChain = 274, kNoVerdict = 275, kHostIsNoText = 285;

struct PolicyText {
  int code;
  const char* text;
};
// The codes are unsigned 32-bit values with the top bit set, hence the casts: as int they are
// negative, like the status they are compared with.
constexpr PolicyText kPolicyTexts[] = {
    {static_cast<int>(0x80092010), "The certificate or signature has been revoked."},
    {static_cast<int>(0x80092013),
     "Since the revocation server was offline, the called function was not able to complete the revocation "
     "check."},
    {CertError::kBadSignature, "The signature of the certificate cannot be verified."},
    {CertError::kMayNotIssue, "The certificate's basic constraints are invalid or missing."},
    {CertError::kExpired, "A required certificate is not within its validity period."},
    {static_cast<int>(0x800B0102), "The validity periods of the certification chain do not nest correctly."},
    {static_cast<int>(0x800B0103),
     "A certificate that can only be used as an end-entity is being used as a CA or visa versa."},
    {static_cast<int>(0x800B0106), "A certificate is being used for a non permitted purpose."},
    {CertError::kUntrustedRoot,
     "A certification chain processed correctly but terminated in a root certificate not trusted by the "
     "trust "
     "provider."},
    {CertError::kBadChain, "A chain of certificates was not correctly created."},
    {static_cast<int>(0x800B010C), "A certificate in the chain has been explicitly revoked by its issuer."},
    {static_cast<int>(0x800B010D),
     "The root certificate is a testing certificate and policy settings disallow test certificates."},
    {static_cast<int>(0x800B010E),
     "The revocation process could not continue. The certificates could not be checked."},
    {CertError::kWrongHost, "The certificate's CN name does not match the passed value."},
    {CertError::kWrongUsage, "The certificate is not valid for the requested usage."},
};

// Returns an error of writing the text, not the code it is given. 0x80092010 becomes "[0x80092010]
// The certificate or signature has been revoked."; a code without a row keeps its number and gets
// the fallback text.
int SetStatusText(int code, ByteString& text) {
  if (code == 0) return text.AssignSz("OK");
  const auto row = std::ranges::find(kPolicyTexts, code, &PolicyText::code);
  return text.Format("[0x%x] %s", code, row != std::end(kPolicyTexts) ? row->text : "(unknown status code)");
}

// Fails the check with one text for the socket and the verdict.
int Fail(ComponentBase& socket, int code, const char* format, PlatformVerdict& verdict) {
  // The platform's error is read before anything else is called that might replace it.
  if (int error = verdict.status.Format(format, platform::GetLastError())) return error;
  return socket.SetError(code, verdict.status.Data());
}

// The check's own code goes to the socket and the caller gets kBadData, whatever the code was. The
// message takes the place of the status text written before.
int CheckPeerRevocation(ComponentBase& socket, CertificatePath path, uint32_t flags,
                        PlatformVerdict& verdict) {
  std::string message;
  const int error = CheckRevocation(path, flags, message);
  if (error == 0) return 0;
  socket.SetLastErrorCode(error);
  if (int failure = verdict.status.Assign(std::string_view(message))) return failure;
  return PkiError::kBadData;
}

}  // namespace

int CertValidateServerCertificate(ComponentBase& socket, const PlatformPeer& peer, PlatformVerdict& verdict) {
  platform::CertChain chain;
  // The two platform calls return 0 for failure, the reverse of the library's functions.
  if (Crypt32().GetChain(peer.certificate, &chain) == 0)
    return Fail(socket, kNoChain, "can't get certificate chain (error %d).", verdict);

  // The converted name is not used again; the conversion only proves that the name is valid UTF-8.
  // It is made under kAnyHost too, so a broken name is refused even where no host is compared.
  String host;
  if (peer.server_name != nullptr &&
      host.AssignUtf16FromCodePage(peer.server_name, platform::CodePage::kUtf8) != 0) {
    if (int error = verdict.status.AssignSz("Server name does not match server certificate.")) return error;
    return kHostIsNoText;
  }
  const bool compares_host = (peer.security_flags & PeerValidationEngine::kAnyHost) == 0;
  const platform::CertPolicy policy = {
      .flags = peer.security_flags,
      .peer = peer.is_client ? platform::CertPolicy::kClientPeer : platform::CertPolicy::kServerPeer,
      .host = compares_host ? peer.server_name : nullptr};
  // The call's result says whether there is a verdict at all, the status what it is. Both must be
  // looked at.
  int status = 0;
  if (Crypt32().VerifyPolicy(&chain, &policy, &status) == 0)
    return Fail(socket, kNoVerdict, "Can't verify certificate chain (error %d).", verdict);

  std::vector<X509Certificate> certificates;
  for (const std::vector<uint8_t>& der : chain.certificates) {
    String block;
    // The PEM is added before the parse, so the verdict's chain also shows the certificate that
    // couldn't be read.
    if (int error = PemEncode(der, PemLabel::kCertificate, block)) return error;
    if (!verdict.chain.IsEmpty())
      if (int error = verdict.chain.Append("\r\n")) return error;
    if (int error = verdict.chain.Append(block.View())) return error;
    if (X509CertificateParse(der, certificates.emplace_back()) == 0) continue;
    // A certificate that the library can't parse refuses the peer, even if the platform's status
    // was 0: the checks below need its fields.
    if (int error = SetStatusText(CertError::kBadChain, verdict.status)) return error;
    return CertError::kBadChain;
  }
  verdict.subject = certificates[0].tbs.subject_text;
  verdict.issuer = certificates[0].tbs.issuer_text;
  // Pointers are taken only now that the vector is complete; while it grew, emplace_back could
  // have moved its elements.
  std::vector<const X509Certificate*> path;
  for (const X509Certificate& certificate : certificates) path.push_back(&certificate);
  const bool is_excluded = std::ranges::any_of(
      path, [&](const X509Certificate* c) { return IsExcluded(*c, peer.excluded_ca_certificates); });
  // The secure channel compares the host once more, so a wrong one is no fault of the chain.
  if ((status == 0 || status == CertError::kWrongHost) && is_excluded) status = CertError::kUntrustedRoot;
  // Runs only while the status is 0, so that the code of an earlier refusal is the one reported.
  if (status == 0 && HasForgeableSignature(path)) status = CertError::kBadSignature;
  if (status == 0 && policy.host != nullptr && !IssuersMayNameHost(path, policy.host))
    status = CertError::kBadChain;
  if (int error = SetStatusText(status, verdict.status)) return error;
  // A wrong host doesn't spare the peer this check. If both fail, the result is kBadData instead
  // of kWrongHost.
  if ((status == 0 || status == CertError::kWrongHost) && peer.revocation_flags != 0)
    if (int error = CheckPeerRevocation(socket, path, peer.revocation_flags, verdict)) return error;
  return status;
}

}  // namespace tarn::pki
