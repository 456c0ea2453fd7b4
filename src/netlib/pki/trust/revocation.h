// Whether an issuer has taken a certificate back: by its lists (CRL) or by asking its responder (OCSP).
//
// A soft check lets a certificate pass when no usable answer comes, a hard one doesn't. A revoked certificate, and an
// answer that somebody else signed in the issuer's name, fail both.
#pragma once

#include <functional>
#include <string>

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

enum class RevocationMode { kSoft, kHard };

// Fetches what a certificate names: a GET, or with a body a POST; the content type may be null. 0 and the answer, or an
// error. `netlib/http` defines it, so a program without it doesn't link, and no check is without its download.
[[nodiscard]] int DownloadForRevocation(const char* url, const char* content_type, ByteView body,
                                        ByteString& answer);

struct RevocationMeans {
  // As DownloadForRevocation.
  std::function<int(const char* url, const char* content_type, ByteView body, ByteString& answer)> fetch;
  std::string time;                             // now, in fourteen digits
  std::string time_and_grace, time_less_grace;  // five minutes later and earlier: clocks differ
};
// With the machine's clock and network. A minute later every server counts as away: a peer's certificates can name
// thousands of slow ones.
[[nodiscard]] int SystemRevocationMeans(RevocationMeans& means);

// Other addresses are never asked.
bool IsHttpUrl(std::string_view url);

// Whether an answer of these dates counts; without a second date it has no end.
bool IsCurrent(const RevocationMeans& means, std::string_view this_update, std::string_view next_update);

// 0 when the certificate may pass, else kBadData, and why as `message`. The issuer is the next certificate of the
// checked path, null when there is none.
[[nodiscard]] int CrlCheck(const X509Certificate& certificate, const X509Certificate* issuer,
                           const RevocationMeans& means, RevocationMode mode, std::string& message);
// The first certificate of a path in the given mode, the others softly. Each is issued by the next one.
[[nodiscard]] int CrlCheckChain(std::span<const X509Certificate* const> path, const RevocationMeans& means,
                                RevocationMode mode, std::string& message);

// 0, kCheckFailed for an answer that refuses the certificate, kBadData for a missing one; an answer that can't be read
// fails the soft check too, with the readers' code. Without an issuer it is fetched from where the certificate says.
[[nodiscard]] int OcspCheck(const X509Certificate& certificate, const X509Certificate* issuer,
                            const RevocationMeans& means, RevocationMode mode, std::string& message);

struct RevocationFlag {
  enum : uint32_t { kCrlSoft = 0x1, kCrlHard = 0x2, kOcspSoft = 0x4, kOcspHard = 0x8 };
};
// Makes the checks that the flags ask for of a path that begins with the certificate itself, OCSP first. The codes are
// theirs.
[[nodiscard]] int CheckRevocation(std::span<const X509Certificate* const> path, uint32_t flags,
                                  std::string& message);

}  // namespace tarn::pki
