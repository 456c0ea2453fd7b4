// What the secure channel's connections say of themselves: the lines of SSLStatus, and what was negotiated.
#pragma once

#include <string>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/tls/engine.h"
#include "platform/securechannel/secure_channel.h"

namespace tarn::tls {

constexpr char kNoSecurityLibraryText[] = "The security library could not be loaded";

std::string HexText(int code);  // "0x80090326"

std::string LogEnabledVersions(uint32_t protocols);  // "Enabling TLS versions: TLS1.2 TLS1.1 "

// The suites of a record that is a ClientHello; empty for another.
std::string LogClientHelloSuites(ByteView record);

// The first ServerHello of a record, read for the logs. False when there is none.
struct ServerHelloSummary {
  std::string version, suite;  // "TLS1.2", "TLS_AES_128_GCM_SHA256 (0x1301)"
  size_t record_length = 0;
};
bool SummarizeServerHello(ByteView record, ServerHelloSummary* summary);

// The line of the negotiated parameters, which it also writes into `negotiated`.
std::string LogPlatformParameters(const platform::ConnectionInfo& info, TlsNegotiated* negotiated);

}  // namespace tarn::tls
