// The operations of a COMPOUND by their numbers (RFC 7530, 16). Each returns its status and, for success, has appended
// its results to the context's reply.
#pragma once

#include "nfs/operations/compound.h"
#include "nfs/wire/args.h"

namespace tarn::nfs {

// Names
uint32_t onCreate(Nfs4CompoundContext& context, const CreateArgs& args);
uint32_t onGetFH(Nfs4CompoundContext& context, const NoArgs&);
uint32_t onLink(Nfs4CompoundContext& context, const NameArgs& args);
uint32_t onLookUp(Nfs4CompoundContext& context, const NameArgs& args);
uint32_t onPutFH(Nfs4CompoundContext& context, const NameArgs& args);
uint32_t onPutRootFH(Nfs4CompoundContext& context, const NoArgs&);
uint32_t onReadLink(Nfs4CompoundContext& context, const NoArgs&);
uint32_t onRemove(Nfs4CompoundContext& context, const NameArgs& args);
uint32_t onRename(Nfs4CompoundContext& context, const RenameArgs& args);
uint32_t onRestoreFH(Nfs4CompoundContext& context, const NoArgs&);
uint32_t onSaveFH(Nfs4CompoundContext& context, const NoArgs&);
uint32_t onSecInfo(Nfs4CompoundContext& context, const NameArgs&);

// Attributes and directories
uint32_t onAccess(Nfs4CompoundContext& context, const AccessArgs& args);
uint32_t onGetAttr(Nfs4CompoundContext& context, const GetAttrArgs& args);
uint32_t onNVerify(Nfs4CompoundContext& context, const VerifyArgs& args);
uint32_t onReaddir(Nfs4CompoundContext& context, const ReadDirArgs& args);
uint32_t onSetAttr(Nfs4CompoundContext& context, const SetAttrArgs& args);
uint32_t onVerify(Nfs4CompoundContext& context, const VerifyArgs& args);

// Open files
uint32_t onClose(Nfs4CompoundContext& context, const CloseArgs& args);
uint32_t onCommit(Nfs4CompoundContext& context, const CommitArgs& args);
uint32_t onDelegReturn(Nfs4CompoundContext& context, const DelegReturnArgs&);
uint32_t onOpen(Nfs4CompoundContext& context, const OpenArgs& args);
uint32_t onOpenDowngrade(Nfs4CompoundContext& context, const OpenDowngradeArgs& args);
uint32_t onRead(Nfs4CompoundContext& context, const ReadArgs& args);
uint32_t onWrite(Nfs4CompoundContext& context, const WriteArgs& args);

// Clients and locks
uint32_t onLock(Nfs4CompoundContext& context, const LockArgs& args);
uint32_t onLockT(Nfs4CompoundContext& context, const LockTArgs& args);
uint32_t onLockU(Nfs4CompoundContext& context, const LockUArgs& args);
uint32_t onReleaseLockOwner(Nfs4CompoundContext& context, const ReleaseLockOwnerArgs&);
uint32_t onRenew(Nfs4CompoundContext& context, const ClientIdArgs& args);
uint32_t onSetClientID(Nfs4CompoundContext& context, const SetClientIdArgs& args);
uint32_t onSetClientIDConfirm(Nfs4CompoundContext& context, const SetClientIdConfirmArgs& args);

struct Operation {
  enum : uint32_t {
    kGetFh = 10,
    kLock = 12,
    kLookup = 15,
    kOpen = 18,
    kPutFh = 22,
    kSetAttr = 34,
    kSetClientIdConfirm = 36,
    kWrite = 38
  };

  const char* handler = nullptr;  // null: nobody serves it, and its arguments are unknown
  uint32_t (*run)(Nfs4CompoundContext& context, XdrReader& in) = nullptr;
  // Done twice, it may fail, or change what others did in between. A WRITE is long, and others who write there at the same time
  // must agree on an order anyway.
  bool is_done_once = false;
};

const Operation& FindOperation(uint32_t number);

// For the log: "OP_READ", or "unknown opcode: 99".
std::string NfsOpName(uint32_t number);

}  // namespace tarn::nfs
