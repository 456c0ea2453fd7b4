// What an operation answers (nfsstat4 of RFC 7530, 13). Others than these come from the application as they are.
#pragma once

#include <cstdint>

namespace tarn::nfs {

struct Status {
  enum : uint32_t {
    kOk = 0,
    kNoEntry = 2,
    kInputOutput = 5,
    kExists = 17,
    kOtherFileSystem = 18,
    kNotDirectory = 20,
    kIsDirectory = 21,
    kInvalid = 22,
    kNameTooLong = 63,
    kStale = 70,
    kBadHandle = 10001,
    kNotSupported = 10004,
    kTooSmall = 10005,
    kServerFault = 10006,
    kBadType = 10007,
    kDelay = 10008,
    kSame = 10009,
    kDenied = 10010,
    kLocked = 10012,
    kGrace = 10013,
    kShareDenied = 10015,
    kResource = 10018,
    kMinorVersionMismatch = 10021,
    kStaleClientId = 10022,
    kStaleStateId = 10023,
    kBadStateId = 10025,
    kNotSame = 10027,
    kSymbolicLink = 10029,
    kNothingSaved = 10030,
    kAttributeNotSupported = 10032,
    kNoGrace = 10033,
    kBadXdr = 10036,
    kLocksHeld = 10037,
    kBadCharacter = 10040,
    kBadName = 10041,
  };
};

}  // namespace tarn::nfs
