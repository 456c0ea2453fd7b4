/*
 * Sets up the clock and download that the CRL and OCSP checks share, and runs those checks as the
 * flags ask. One RevocationMeans serves a whole run of CheckRevocation, so all its downloads draw
 * on the same minute.
 */
#include "netlib/pki/trust/revocation.h"

#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/x509/times.h"
#include "platform/clock/times.h"
#include "platform/sockets/sockets.h"

namespace tarn::pki {

int SystemRevocationMeans(RevocationMeans& means) {
  constexpr int64_t kGraceSeconds = 5 * 60;
  constexpr uint64_t kMilliseconds = 60'000;
  String now, later, earlier;
  if (int error = TimeTextInSeconds(0, now)) return error;
  if (int error = TimeTextInSeconds(kGraceSeconds, later)) return error;
  if (int error = TimeTextInSeconds(-kGraceSeconds, earlier)) return error;
  // Looked at before a download starts; one already running isn't cut short by it. Ticks don't
  // jump when the clock is set.
  const uint64_t deadline = platform::GetTickCount64() + kMilliseconds;
  const auto fetch = [deadline](const char* url, const char* content_type, ByteView body,
                                ByteString& answer) {
    return platform::GetTickCount64() < deadline ? DownloadForRevocation(url, content_type, body, answer)
                                                 : int{platform::SocketError::kTimedOut};
  };
  means = {fetch, std::string(now.View()), std::string(later.View()), std::string(earlier.View())};
  return 0;
}

bool IsHttpUrl(std::string_view url) {
  return EqualsIgnoreCase(url.substr(0, 7), "http://") || EqualsIgnoreCase(url.substr(0, 8), "https://");
}

// Comparing as text works because the dates are fourteen digits, the year first. At 12:00:00 an
// answer may be dated up to 12:05:00 and may have ended at 11:55:00.
bool IsCurrent(const RevocationMeans& means, std::string_view this_update, std::string_view next_update) {
  return this_update <= means.time_and_grace && (next_update.empty() || next_update >= means.time_less_grace);
}

// The path must not be empty. A hard bit wins over its soft one. With 0x9, OCSP is hard and asks
// about the first certificate only, then the lists are checked softly; a passed OCSP check doesn't
// replace them.
int CheckRevocation(std::span<const X509Certificate* const> path, uint32_t flags, std::string& message) {
  const auto mode = [&](uint32_t hard) {
    return flags & hard ? RevocationMode::kHard : RevocationMode::kSoft;
  };
  RevocationMeans means;
  if (int error = SystemRevocationMeans(means)) return error;
  const X509Certificate* issuer = path.size() > 1 ? path[1] : nullptr;
  if (flags & (RevocationFlag::kOcspSoft | RevocationFlag::kOcspHard))
    if (int error = OcspCheck(*path[0], issuer, means, mode(RevocationFlag::kOcspHard), message))
      return error;
  if (flags & (RevocationFlag::kCrlSoft | RevocationFlag::kCrlHard))
    return CrlCheckChain(path, means, mode(RevocationFlag::kCrlHard), message);
  return 0;
}

}  // namespace tarn::pki
