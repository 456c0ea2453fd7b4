// Who sends a call (AUTH_SYS and AUTH_NONE of RFC 5531), and whether the server serves them.
#pragma once

#include <cstdint>
#include <string>

#include "nfs/wire/args.h"
#include "nfs/wire/rpc.h"

namespace tarn::nfs {

struct NfsCredentials {
  uint32_t uid = 0;
  uint32_t gid = 0;
  std::string gids;  // "10,20"
};

// Keeps what the call says of its sender, for a caller that says something. With an `only_uid` nobody else is served.
RpcOutcome CheckCredentials(const RpcCall& call, const std::string& only_uid, NfsCredentials* credentials);

// The same for the same client, as long as the server listens. Another one after it has started anew: if that was another machine,
// the first would go on by its old one as if it were that client.
uint64_t MakeClientId(const XdrOpaque& client, const Verifier& verifier, uint64_t run);

}  // namespace tarn::nfs
