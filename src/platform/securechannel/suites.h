// libssl's cipher suites and versions in the numbers of the platform.
#pragma once

#include <openssl/ssl.h>

#include <span>

#include "platform/securechannel/secure_channel.h"

namespace tarn::platform {

// The bit of a version as SSL_version tells it; 0 for an unknown one.
uint32_t ProtocolBit(int version, bool is_server);

// libssl's options that switch off what isn't among the protocols. A client's versions have no gap, or it would offer only
// those below.
uint64_t OptionsWithout(uint32_t protocols, bool is_server);

struct SuiteAlgorithms {
  uint32_t cipher = 0, hash = 0, exchange = 0, signature = 0;  // 0: none, or one without a number
};
SuiteAlgorithms AlgorithmsOf(const SSL_CIPHER* suite);

// Leaves a context the suites that it has by the machine's rules, without anonymous ones and what the options don't allow.
// False when nothing is left.
bool LimitSuites(SSL_CTX* context, const SecureChannelOptions& options);

}  // namespace tarn::platform
