/*
 * Searches depth first for a way from one certificate to a trusted one. Extend puts verified
 * issuers onto path_ and takes them off again, and hands each end it reaches to Finish, which
 * keeps the best path so far and stops the search at the first without a fault. Signature checks
 * and answers of the platform are remembered by the address of the entry, so the entries have to
 * stay alive during the search. GoOnBehindTrusted runs last and only lengthens what is sent, not
 * what was checked.
 */
#include "netlib/pki/trust/path_search.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/pki/x509/name_values.h"

namespace tarn::pki {

namespace {

constexpr size_t kLongestPath = 16, kMostChecks = 64, kMostQuestions = 16;
constexpr int kMostSteps = 1024;

// Around what was signed stand the algorithm again and the signature, and nothing that anybody could change: it would be
// verified by another algorithm, or escape a list of digests.
bool IsSealed(const X509Certificate& certificate) {
  Asn1Element fields(certificate.tbs_der);
  if (fields.ParseChildren() != 0) return false;
  // The algorithm is the third field where a version stands in front of the serial number, and the
  // second where the version is left out.
  const Asn1Element algorithm = fields.Child(fields.Child(0).Tag() == DerTag::Explicit(0) ? 2 : 1);
  DerWriter writer;
  writer.Sequence([&] {
    writer.AppendEncoded(certificate.tbs_der);
    writer.AppendEncoded(algorithm.Der());
    writer.AppendBitString(certificate.signature);
  });
  // The certificate is put together again from its signed part and has to come out byte for byte
  // the same. Any difference in the outer algorithm or any extra field shows here.
  return std::ranges::equal(writer.Bytes(), ByteView(certificate.der));
}

std::vector<const X509Certificate*> Plain(std::span<const PathCertificatePtr> path) {
  std::vector<const X509Certificate*> certificates;
  for (const PathCertificatePtr& entry : path) certificates.push_back(&entry->certificate);
  return certificates;
}

}  // namespace

PathCertificatePtr PathCertificate::Of(X509Certificate certificate) {
  auto entry = std::make_shared<PathCertificate>();
  // Both names have to be taken before the certificate is moved away.
  entry->subject = ComparableName(certificate.tbs.subject_der);
  entry->issuer = ComparableName(certificate.tbs.issuer_der);
  entry->certificate = std::move(certificate);
  return entry;
}

std::vector<const X509Certificate*> TrustPath::Checked() const {
  // Plain pointers into the shared entries, valid only as long as this path or another owner keeps
  // them.
  return Plain(std::span(certificates).first(checked));
}

PathSearch::PathSearch(PathCertificatePtr certificate, const std::vector<PathCertificatePtr>& candidates,
                       const std::vector<PathCertificatePtr>& trusted, const PathOptions& options)
    : candidates_(candidates),
      trusted_(trusted),
      options_(options),
      path_{std::move(certificate)},
      steps_left_(kMostSteps) {}

TrustPath PathSearch::Run() {
  Extend();
  if (best_is_trusted_) GoOnBehindTrusted(best_);
  return std::move(best_);
}

bool PathSearch::IsTrusted(const PathCertificate& certificate) const {
  return std::ranges::any_of(trusted_, [&](const PathCertificatePtr& trusted) {
    return trusted->certificate.der == certificate.certificate.der;
  });
}

bool PathSearch::IsInPath(const PathCertificate& certificate) const {
  return std::ranges::any_of(path_, [&](const PathCertificatePtr& entry) {
    return entry.get() == &certificate || entry->certificate.der == certificate.certificate.der;
  });
}

bool PathSearch::Issued(const PathCertificate& issuer, const PathCertificate& certificate) {
  if (issuer.subject.empty() || issuer.subject != certificate.issuer) return false;
  // Found by address, so the same certificate in two entries is checked twice. Once the limit is
  // reached, new pairs count as not fitting, while known ones still get their answer.
  for (const Check& check : checks_)
    if (check.issuer == &issuer && check.certificate == &certificate) return check.fits;
  if (checks_.size() >= kMostChecks) return false;
  // The seal comes first because it is cheap and a certificate without it can't be accepted
  // anyway.
  const bool fits = IsSealed(certificate.certificate) &&
                    CertificateSignatureVerify(certificate.certificate, issuer.certificate) == 0;
  checks_.push_back({&issuer, &certificate, fits});
  return fits;
}

bool PathSearch::Extend() {
  // A copy and not a reference, since path_ grows in the recursion and may move its elements.
  const PathCertificatePtr last = path_.back();
  if (IsTrusted(*last)) return Finish(true);
  bool has_issuer = false;
  for (const auto* list : {&trusted_, &candidates_}) {
    for (const PathCertificatePtr& issuer : *list) {
      // Cheap tests stand before the signature check, so that only issuers with the right name use
      // up checks. IsInPath keeps certificates that issued each other from going round in circles.
      if (path_.size() >= kLongestPath || issuer->subject != last->issuer || IsInPath(*issuer)) continue;
      // A step is counted only for an issuer whose signature fits.
      if (!Issued(*issuer, *last) || --steps_left_ < 0) continue;
      has_issuer = true;
      path_.push_back(issuer);
      const bool is_done = Extend();
      path_.pop_back();
      if (is_done) return true;
    }
  }
  if ((!has_issuer || options_.asks_behind_issuers) && GoOnAtPlatform()) return true;
  // Only a dead end is recorded as a path of its own. With an issuer above, the longer paths have
  // already been through Finish.
  return !has_issuer && Finish(options_.accepts_self_issued && last->certificate.IsSelfIssued());
}

PlatformPath PathSearch::AskPlatform(const PathCertificate& certificate) {
  const auto known = std::ranges::find(answers_, &certificate, &Answer::certificate);
  if (known != answers_.end()) return known->rest;
  if (!options_.ask_platform || answers_.size() >= kMostQuestions) return {};
  const bool is_sealed = IsSealed(certificate.certificate);
  // A certificate that isn't sealed gets an empty answer without a question, but takes one of the
  // places all the same.
  answers_.push_back(
      {&certificate, is_sealed ? options_.ask_platform(certificate.certificate) : PlatformPath()});
  return answers_.back().rest;
}

bool PathSearch::GoOnAtPlatform() {
  const PlatformPath rest = AskPlatform(*path_.back());
  if (!rest) return false;
  const size_t length = path_.size();
  // The platform vouches for the end of its part, so this counts as trusted; rules and dates are
  // still tested over the whole path. Afterwards path_ is cut back, as Extend expects it
  // unchanged.
  path_.insert(path_.end(), rest->begin(), rest->end());
  const bool is_done = Finish(true);
  path_.resize(length);
  return is_done;
}

bool PathSearch::Finish(bool is_trusted) {
  const std::vector<const X509Certificate*> certificates = Plain(path_);
  uint32_t status = 0;
  if (!is_trusted || !ObeysPathRules(certificates)) status |= PathStatus::kUntrusted;
  if (!options_.ignores_dates && !IsWithinDates(certificates, options_.time))
    status |= PathStatus::kNotInTime;
  // The first path is kept until a better one comes. One with status 0x20 gives way to a trusted
  // one that is out of date, with 0x1; a second trusted one with a fault no longer replaces that.
  const bool is_better = best_.certificates.empty() || status == 0 || (is_trusted && !best_is_trusted_);
  if (is_better) {
    best_ = {path_, path_.size(), status};
    best_is_trusted_ = is_trusted;
  }
  return status == 0;
}

void PathSearch::GoOnBehindTrusted(TrustPath& path) {
  path_ = path.certificates;
  while (path_.size() < kLongestPath && !path_.back()->certificate.IsSelfIssued()) {
    // Refers to the entry itself and not to its place in path_, so it survives the push_back
    // below.
    const PathCertificate& last = *path_.back();
    const auto issuer = std::ranges::find_if(candidates_, [&](const PathCertificatePtr& candidate) {
      return !IsInPath(*candidate) && Issued(*candidate, last);
    });
    // Also reached when the signature checks are used up. The path then just ends earlier, and its
    // status stays as it was.
    if (issuer == candidates_.end()) break;
    path_.push_back(*issuer);
  }
  // The member checked is left alone, so Checked still ends at the trusted certificate.
  path.certificates = path_;
}

}  // namespace tarn::pki
