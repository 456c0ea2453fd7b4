#include "nfs/operations/operations.h"

namespace tarn::nfs {

namespace {

template <auto Handler>
struct Runner;
template <class Args, uint32_t (*Handler)(Nfs4CompoundContext&, const Args&)>
struct Runner<Handler> {
  static uint32_t Run(Nfs4CompoundContext& context, XdrReader& in) {
    Args args;
    Read(in, args);
    return in.HasFailed() ? uint32_t{Status::kBadXdr} : Handler(context, args);
  }
};

constexpr uint32_t kFirst = 3;
constexpr bool kOnce = true;

constexpr Operation kOperations[] = {
    {"onAccess", &Runner<&onAccess>::Run},
    {"onClose", &Runner<&onClose>::Run, kOnce},
    {"onCommit", &Runner<&onCommit>::Run},
    {"onCreate", &Runner<&onCreate>::Run, kOnce},
    {},  // DELEGPURGE
    {"onDelegReturn", &Runner<&onDelegReturn>::Run},
    {"onGetAttr", &Runner<&onGetAttr>::Run},
    {"onGetFH", &Runner<&onGetFH>::Run},
    {"onLink", &Runner<&onLink>::Run, kOnce},
    {"onLock", &Runner<&onLock>::Run, kOnce},
    {"onLockT", &Runner<&onLockT>::Run},
    {"onLockU", &Runner<&onLockU>::Run, kOnce},
    {"onLookUp", &Runner<&onLookUp>::Run},
    {},  // LOOKUPP
    {"onNVerify", &Runner<&onNVerify>::Run},
    {"onOpen", &Runner<&onOpen>::Run, kOnce},
    {},  // OPENATTR
    {},  // OPEN_CONFIRM
    {"onOpenDowngrade", &Runner<&onOpenDowngrade>::Run, kOnce},
    {"onPutFH", &Runner<&onPutFH>::Run},
    {},  // PUTPUBFH
    {"onPutRootFH", &Runner<&onPutRootFH>::Run},
    {"onRead", &Runner<&onRead>::Run},
    {"onReaddir", &Runner<&onReaddir>::Run},
    {"onReadLink", &Runner<&onReadLink>::Run},
    {"onRemove", &Runner<&onRemove>::Run, kOnce},
    {"onRename", &Runner<&onRename>::Run, kOnce},
    {"onRenew", &Runner<&onRenew>::Run},
    {"onRestoreFH", &Runner<&onRestoreFH>::Run},
    {"onSaveFH", &Runner<&onSaveFH>::Run},
    {"onSecInfo", &Runner<&onSecInfo>::Run},
    {"onSetAttr", &Runner<&onSetAttr>::Run, kOnce},
    {"onSetClientID", &Runner<&onSetClientID>::Run},
    {"onSetClientIDConfirm", &Runner<&onSetClientIDConfirm>::Run},
    {"onVerify", &Runner<&onVerify>::Run},
    {"onWrite", &Runner<&onWrite>::Run},
    {"onReleaseLockOwner", &Runner<&onReleaseLockOwner>::Run},
};

constexpr const char* kNames[] = {
    "ACCESS",
    "CLOSE",
    "COMMIT",
    "CREATE",
    "DELEGPURGE",
    "DELEGRETURN",
    "GETATTR",
    "GETFH",
    "LINK",
    "LOCK",
    "LOCKT",
    "LOCKU",
    "LOOKUP",
    "LOOKUPP",
    "NVERIFY",
    "OPEN",
    "OPENATTR",
    "OPEN_CONFIRM",
    "OPEN_DOWNGRADE",
    "PUTFH",
    "PUTPUBFH",
    "PUTROOTFH",
    "READ",
    "READDIR",
    "READLINK",
    "REMOVE",
    "RENAME",
    "RENEW",
    "RESTOREFH",
    "SAVEFH",
    "SECINFO",
    "SETATTR",
    "SETCLIENTID",
    "SETCLIENTID_CONFIRM",
    "VERIFY",
    "WRITE",
    "RELEASE_LOCKOWNER",
    // Of later versions, which nobody serves
    "BACKCHANNEL_CTL",
    "BIND_CONN_TO_SESSION",
    "EXCHANGE_ID",
    "CREATE_SESSION",
    "DESTROY_SESSION",
    "FREE_STATEID",
    "GET_DIR_DELEGATION",
    "GETDEVICEINFO",
    "GETDEVICELIST",
    "LAYOUTCOMMIT",
    "LAYOUTGET",
    "LAYOUTRETURN",
    "SECINFO_NO_NAME",
    "SEQUENCE",
    "SET_SSV",
    "TEST_STATEID",
    "WANT_DELEGATION",
    "DESTROY_CLIENTID",
    "RECLAIM_COMPLETE",
};

}  // namespace

const Operation& FindOperation(uint32_t number) {
  static constexpr Operation kNone = {};
  bool is_known = number >= kFirst && number - kFirst < std::size(kOperations);
  return is_known ? kOperations[number - kFirst] : kNone;
}

std::string NfsOpName(uint32_t number) {
  constexpr uint32_t kIllegal = 10044;
  if (number == kIllegal) return "OP_ILLEGAL";
  if (number >= kFirst && number - kFirst < std::size(kNames))
    return std::string("OP_") + kNames[number - kFirst];
  return "unknown opcode: " + std::to_string(number);
}

}  // namespace tarn::nfs
