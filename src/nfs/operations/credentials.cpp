#include "nfs/operations/credentials.h"

#include "nfs/wire/args.h"

namespace tarn::nfs {

namespace {

enum Flavor : uint32_t { kNone = 0, kSys = 1 };

struct AuthSysParams {
  uint32_t stamp = 0;
  std::string machine;
  uint32_t uid = 0;
  uint32_t gid = 0;
  std::vector<uint32_t> gids;
  auto Fields() { return std::tie(stamp, machine, uid, gid, gids); }
};

std::string Decimal(uint32_t id) {
  return std::to_string(static_cast<int32_t>(id));
}

}  // namespace

RpcOutcome CheckCredentials(const RpcCall& call, const std::string& only_uid, NfsCredentials* credentials) {
  constexpr RpcOutcome kRefused = {RpcOutcome::kDenied, RpcOutcome::kSuccess, RpcOutcome::kAuthError};
  constexpr uint32_t kPing = 0;
  if (call.credential.flavor == kNone)
    return only_uid.empty() || call.procedure == kPing ? RpcOutcome{} : kRefused;
  if (call.credential.flavor != kSys) return kRefused;
  AuthSysParams params;
  XdrReader in(call.credential.body.padded);
  Read(in, params);
  credentials->uid = params.uid;
  credentials->gid = params.gid;
  credentials->gids.clear();
  for (uint32_t gid : params.gids) {
    if (!credentials->gids.empty()) credentials->gids += ',';
    credentials->gids += Decimal(gid);
  }
  return only_uid.empty() || Decimal(params.uid) == only_uid ? RpcOutcome{} : kRefused;
}

uint64_t MakeClientId(const XdrOpaque& client, const Verifier& verifier, uint64_t run) {
  uint32_t hash = 0;
  const auto add = [&](const auto& bytes) {
    for (const auto byte : bytes) hash = hash * 31 + static_cast<uint32_t>(static_cast<signed char>(byte));
  };
  add(client.padded);
  add(verifier);
  return run | static_cast<uint64_t>(hash) << 32;
}

}  // namespace tarn::nfs
