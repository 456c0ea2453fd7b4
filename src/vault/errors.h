// What the container engine answers: 0, one of these, or an error of the platform as it came.
// tarn::VaultErrorText gives the text of each.
#pragma once

namespace tarn::vault {

struct VaultError {
  enum : int {
    kNone = 0,
    kNotAVault = -1,
    kBadPageSize = -2,
    kCorrupted = -3,
    kTooManyTransactions = -4,
    kNameExists = -5,
    kTransactionsActive = -6,
    kTagExists = -7,
    kFileNotFound = -8,
    kPathNotFound = -9,
    kSharingViolation = -10,
    kSeekBeyondEnd = -11,
    kNoMoreFiles = -12,
    kInvalidName = -13,
    kVaultOpen = -14,
    kVaultNotOpen = -15,
    kInvalidPassword = -16,
    kReadOnly = -17,
    kNoEncryptionHandlers = -18,
    kOutOfMemory = -19,
    kLinkTargetNotFound = -20,
    kNotALink = -21,
    kBufferTooSmall = -22,
    kDecompressionFailed = -23,
    kInvalidParameter = -24,
    kVaultFull = -25,
    kInterrupted = -26,
    kTagNotFound = -27,
    kDirectoryNotEmpty = -28,
    kFileClosed = -29,
    kInvalidFileHandle = -30,
    kAccessDenied = -31,
    kNoCompressionHandlers = -32,
    kNotImplemented = -33,
    kDriverNotInstalled = -35,
    kNewerFormat = -37,
    kNotADirectory = -38,
    kBadTagType = -39,
    kVaultMissing = -40,
    kVaultExists = -41,
    kCallbackFailed = -42,
    kLibraryFailed = -43,
    kPagesMoved = -202,     // what was remembered of a file has to be read again; nobody outside hears of it
    kFileAwaited = -201,    // a file has to be made before the tree is looked at; nobody outside hears of it
    kPageNotLocked = -200,  // a page is changed by a transaction that did not lock it: a fault in the caller
  };
};

}  // namespace tarn::vault
