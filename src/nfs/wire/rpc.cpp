#include "nfs/wire/rpc.h"

namespace tarn::nfs {

namespace {

constexpr size_t kMarkSize = 4;

RpcAuth ReadAuth(XdrReader& in) {
  uint32_t flavor = in.UInt32();
  return {flavor, in.Opaque()};
}

}  // namespace

void RpcCall::Read(XdrReader& in) {
  xid = in.UInt32();
  type = in.UInt32();
  if (type != kCall) {
    outcome.reply = in.UInt32();
    verifier = ReadAuth(in);
    outcome.accept = in.UInt32();
    return;
  }
  rpc_version = in.UInt32();
  if (rpc_version != kRpcVersion) return;
  program = in.UInt32();
  program_version = in.UInt32();
  procedure = in.UInt32();
  credential = ReadAuth(in);
  verifier = ReadAuth(in);
}

void StartReply(XdrWriter& out, const RpcCall& call, const RpcOutcome& outcome) {
  constexpr uint32_t kReply = 1, kNfsVersion = 4;
  out.Truncate(0);
  for (uint32_t value : {0u, call.xid, kReply, outcome.reply}) out.PutUInt32(value);
  if (outcome.reply == RpcOutcome::kAccepted) {
    out.PutUInt32(call.verifier.flavor);
    out.PutOpaque(call.verifier.body);
    out.PutUInt32(outcome.accept);
    if (outcome.accept == RpcOutcome::kProgramMismatch)
      for (uint32_t version : {kNfsVersion, kNfsVersion}) out.PutUInt32(version);
    return;
  }
  out.PutUInt32(outcome.reject);
  if (outcome.reject == RpcOutcome::kRpcMismatch)
    for (uint32_t version : {0u, RpcCall::kRpcVersion}) out.PutUInt32(version);
  else
    out.PutUInt32(RpcOutcome::kBadCredential);
}

void FinishReply(XdrWriter& out) {
  constexpr uint32_t kOnlyFragment = 0x80000000;
  out.SetUInt32(0, kOnlyFragment | static_cast<uint32_t>(out.size() - kMarkSize));
}

}  // namespace tarn::nfs
