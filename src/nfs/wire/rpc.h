// The head of a remote procedure call and of its reply (RFC 5531, 9).
#pragma once

#include <cstdint>

#include "nfs/wire/xdr.h"

namespace tarn::nfs {

struct RpcAuth {
  uint32_t flavor = 0;
  XdrOpaque body;
};

struct RpcOutcome {
  enum ReplyStatus : uint32_t { kAccepted = 0, kDenied = 1 };
  enum AcceptStatus : uint32_t {
    kSuccess = 0,
    kProgramMismatch = 2,
    kProcedureUnavailable = 3,
    kGarbageArguments = 4
  };
  enum RejectStatus : uint32_t { kRpcMismatch = 0, kAuthError = 1 };
  static constexpr uint32_t kBadCredential = 1;

  uint32_t reply = kAccepted;
  uint32_t accept = kSuccess;
  uint32_t reject = kRpcMismatch;
};

struct RpcCall {
  static constexpr uint32_t kCall = 0, kRpcVersion = 2;

  uint32_t xid = 0;
  uint32_t type = kCall;
  uint32_t rpc_version = kRpcVersion;
  uint32_t program = 0;  // served whatever it is
  uint32_t program_version = 0;
  uint32_t procedure = 0;
  RpcAuth credential;
  RpcAuth verifier;
  RpcOutcome outcome;  // of a message that is a reply itself

  // The reader then stands at the arguments, or behind a version of the protocol that nobody here speaks.
  void Read(XdrReader& in);
};

// Begins a reply; the results of an accepted call follow. The record's mark comes with FinishReply.
void StartReply(XdrWriter& out, const RpcCall& call, const RpcOutcome& outcome);
void FinishReply(XdrWriter& out);

}  // namespace tarn::nfs
