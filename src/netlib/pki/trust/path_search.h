// Finds the way from a certificate up to a trusted one, through certificates that anybody may have sent.
//
//   PathSearch search(certificate, candidates, trusted, options);
//   TrustPath path = search.Run();
//   if (path.status == 0) …
//
// Depth first, trusted issuers before others, at most 16 certificates in a path, 64 signature checks and 16 questions
// to the platform. A path counts when its signatures, names and dates are right and it obeys the path's rules; the first
// one without a fault is the result, else the first one that reached a trusted certificate, else the first one at all.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "netlib/pki/trust/path_rules.h"

namespace tarn::pki {

// A certificate with its names ready to be compared; shared, since files of them are kept.
struct PathCertificate {
  X509Certificate certificate;
  std::string subject, issuer;

  static std::shared_ptr<const PathCertificate> Of(X509Certificate certificate);
};
using PathCertificatePtr = std::shared_ptr<const PathCertificate>;

struct PathStatus {
  enum : uint32_t {
    kNotInTime = 0x1,
    kUntrusted = 0x20,  // no trusted certificate was reached, or something else is wrong
  };
};

struct TrustPath {
  std::vector<PathCertificatePtr> certificates;  // also those behind the trusted one, as a server sends them
  size_t checked = 0;                            // up to and including the trusted one
  uint32_t status = PathStatus::kUntrusted;

  std::vector<const X509Certificate*> Checked() const;
};

// The certificates between one and a certificate that the platform trusts, with that; nothing when it doesn't trust it.
using PlatformPath = std::optional<std::vector<PathCertificatePtr>>;

struct PathOptions {
  std::string time;  // fourteen digits
  bool ignores_dates = false;
  bool accepts_self_issued = false;  // any certificate that issued itself is trusted
  // Asked where no issuer is known.
  std::function<PlatformPath(const X509Certificate&)> ask_platform;
  // Also where the known ones lead nowhere: peers send roots signed by older ones, which the platform may have forgotten.
  bool asks_behind_issuers = false;
};

class PathSearch {
 public:
  PathSearch(PathCertificatePtr certificate, const std::vector<PathCertificatePtr>& candidates,
             const std::vector<PathCertificatePtr>& trusted, const PathOptions& options);
  TrustPath Run();

 private:
  bool IsTrusted(const PathCertificate& certificate) const;
  bool Issued(const PathCertificate& issuer, const PathCertificate& certificate);
  bool IsInPath(const PathCertificate& certificate) const;
  bool Extend();  // true once a path without a fault was found; the same for the next two
  bool GoOnAtPlatform();
  PlatformPath AskPlatform(const PathCertificate& certificate);  // nothing either after too many questions
  bool Finish(bool is_trusted);
  void GoOnBehindTrusted(TrustPath& path);

  const std::vector<PathCertificatePtr>& candidates_;
  const std::vector<PathCertificatePtr>& trusted_;
  const PathOptions& options_;
  std::vector<PathCertificatePtr> path_;
  TrustPath best_;
  bool best_is_trusted_ = false;
  int steps_left_;  // certificates that issued each other make more paths than anybody could try
  struct Check {
    const PathCertificate *issuer, *certificate;
    bool fits;
  };
  std::vector<Check> checks_;  // every signature is checked once
  struct Answer {
    const PathCertificate* certificate;
    PlatformPath rest;
  };
  std::vector<Answer> answers_;  // likewise every question to the platform
};

}  // namespace tarn::pki
