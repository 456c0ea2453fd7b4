#include "netlib/tls/settings.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"
#include "netlib/tls/protocol.h"

namespace tarn::tls {

bool TlsIsVersionEnabled(uint32_t protocols, int version) {
  constexpr uint32_t kMasks[] = {TlsProtocolMask::kSsl30, TlsProtocolMask::kTls10, TlsProtocolMask::kTls11,
                                 TlsProtocolMask::kTls12, TlsProtocolMask::kTls13};
  if (version < TlsVersion::kSsl30 || version > TlsVersion::kTls13) return false;
  const uint32_t mask = kMasks[version - TlsVersion::kSsl30];
  return (protocols & mask) == mask;
}

void TlsSettings::SetEnabledCipherSuites(std::string_view text) {
  enabled_cipher_suites = text.empty() ? "*" : text;
  std::ranges::transform(enabled_cipher_suites, enabled_cipher_suites.begin(),
                         [](char c) { return ToUpperAscii(c); });
}

}  // namespace tarn::tls
