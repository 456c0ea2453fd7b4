// The chain of a certificate up to a trusted one: to judge a peer by it, or to send the own one.
#pragma once

#include "netlib/pki/formats/cert_ref_list.h"
#include "netlib/pki/trust/path_search.h"

namespace tarn::pki {

struct ChainFlag {
  enum : uint32_t { kIgnoreDates = 0x1, kAcceptSelfIssued = 0x10 };
};

// Whether a certificate is one of those that are never trusted, by SHA-256 digests with "," between them.
bool IsExcluded(const X509Certificate& certificate, std::string_view digests);

struct ChainSources {
  std::vector<ByteView> sent = {};  // certificates that came along, each as DER, from whomever
  // Trusted certificates: files or texts with ";" between them. The first list has to be readable.
  std::string_view trusted_files = {}, further_files = {};
  std::string_view excluded = {};  // digests of certificates that are no part of any chain
};

// Of the list's current certificate; its other certificates are candidates too, and where none issued, the platform is
// asked. The path's status says whether it is trusted: the result is that of reading the sources, kNotFound without a
// certificate.
[[nodiscard]] int WinCertBuildChain(const CertRefList& list, const ChainSources& sources, uint32_t flags,
                                    TrustPath& path, ByteString& error_text);

}  // namespace tarn::pki
