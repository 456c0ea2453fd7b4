// The two hellos as they come, taken apart. Contents lie in the message.
#pragma once

#include "netlib/tls/base/wire.h"

namespace tarn::tls {

constexpr int kTlsRandomLength = 32;
constexpr int kTlsMaxSessionId = 32;

// Both Parse functions answer 0, or the alert that a damaged hello calls for.

struct ClientHelloInfo {
  int version = 0;  // the field of that name; what later versions say stands in an extension
  ByteView random, session_id;
  std::vector<uint16_t> suites;
  ByteView compressions;
  TlsExtensionList extensions;

  [[nodiscard]] int Parse(ByteView body);
  const TlsExtension* Find(int type) const { return FindExtension(extensions, type); }
};

struct ServerHelloInfo {
  int version = 0;
  ByteView random, session_id;
  int suite = 0;
  int compression = 0;
  TlsExtensionList extensions;

  [[nodiscard]] int Parse(ByteView body);
  const TlsExtension* Find(int type) const { return FindExtension(extensions, type); }
};

// The random by which a ServerHello asks for another ClientHello (RFC 8446, 4.1.3).
extern const uint8_t kTlsRetryRandom[kTlsRandomLength];
bool IsTlsRetryRequest(ByteView server_hello_body);

}  // namespace tarn::tls
