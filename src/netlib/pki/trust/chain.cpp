#include "netlib/pki/trust/chain.h"

#include <algorithm>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/holder/crypt32_functions.h"
#include "netlib/pki/trust/ca_files.h"
#include "netlib/pki/x509/times.h"

namespace tarn::pki {

namespace {

void DropExcluded(std::vector<PathCertificatePtr>& certificates, std::string_view digests) {
  std::erase_if(certificates,
                [&](const PathCertificatePtr& c) { return IsExcluded(c->certificate, digests); });
}

PlatformPath AskPlatform(const X509Certificate& certificate, std::string_view excluded) {
  const PlatformCertificate context(
      Crypt32().CreateContext(certificate.der.Bytes(), static_cast<uint32_t>(certificate.der.Length())));
  platform::CertChain chain;
  // Dates are judged with the rest of the path.
  constexpr uint32_t kJudgedHere = platform::CertTrustStatus::kNotInTime;
  if (!context || Crypt32().GetChain(context.Get(), &chain) == 0 || (chain.status & ~kJudgedHere) != 0)
    return {};
  std::vector<PathCertificatePtr> rest;
  for (size_t i = 1; i < chain.certificates.size(); ++i) {
    X509Certificate issuer;
    if (X509CertificateParse(chain.certificates[i], issuer) != 0 || IsExcluded(issuer, excluded)) return {};
    rest.push_back(PathCertificate::Of(std::move(issuer)));
  }
  return rest;
}

}  // namespace

bool IsExcluded(const X509Certificate& certificate, std::string_view digests) {
  if (digests.empty()) return false;
  const String digest = CertHashByName(certificate, "SHA256");
  while (!digests.empty()) {
    const size_t end = std::min(digests.find(','), digests.size());
    if (EqualsIgnoreCase(TrimSpaces(digests.substr(0, end)), digest.View())) return true;
    digests.remove_prefix(std::min(end + 1, digests.size()));
  }
  return false;
}

int WinCertBuildChain(const CertRefList& list, const ChainSources& sources, uint32_t flags, TrustPath& path,
                      ByteString& error_text) {
  const X509Certificate* own = list.CurrentCertificate();
  if (own == nullptr) {
    if (int error = error_text.AssignSz("A certificate must be specified prior to this operation."))
      return error;
    return PkiError::kNotFound;
  }
  std::vector<PathCertificatePtr> candidates, trusted;
  for (const X509Certificate* certificate : list.Certificates())
    if (certificate != own) candidates.push_back(PathCertificate::Of(*certificate));
  for (ByteView der : sources.sent) {
    X509Certificate certificate;  // one that can't be read can't have issued
    if (X509CertificateParse(der, certificate) == 0)
      candidates.push_back(PathCertificate::Of(std::move(certificate)));
  }
  if (int error = LoadCaFiles(sources.trusted_files, UnreadableFiles::kFail, trusted, error_text))
    return error;
  if (int error = LoadCaFiles(sources.further_files, UnreadableFiles::kPassedOver, trusted, error_text))
    return error;
  if (!sources.excluded.empty()) {
    DropExcluded(candidates, sources.excluded);
    DropExcluded(trusted, sources.excluded);
  }

  String now;
  if (int error = TimeTextInSeconds(0, now)) return error;
  const PathOptions options = {
      .time = std::string(now.View()),
      .ignores_dates = (flags & ChainFlag::kIgnoreDates) != 0,
      .accepts_self_issued = (flags & ChainFlag::kAcceptSelfIssued) != 0,
      .ask_platform = [&](const X509Certificate& c) { return AskPlatform(c, sources.excluded); },
      // An own chain is sent as it was configured.
      .asks_behind_issuers = !sources.sent.empty()};
  path = PathSearch(PathCertificate::Of(*own), candidates, trusted, options).Run();
  if (IsExcluded(*own, sources.excluded)) path.status |= PathStatus::kUntrusted;
  return 0;
}

}  // namespace tarn::pki
