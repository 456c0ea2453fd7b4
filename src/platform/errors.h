// The platform's error numbers, each thread's last one, and their texts. Everything that fails below
// the library's own code reports one of these; errno never leaves src/platform.
#pragma once

#include <string>

namespace tarn::platform {

struct SystemError {
  enum : int {
    kNone = 0,
    kInvalidFunction = 1,
    kFileNotFound = 2,
    kPathNotFound = 3,
    kTooManyOpenFiles = 4,
    kAccessDenied = 5,
    kInvalidHandle = 6,
    kNotEnoughMemory = 8,
    kBadFormat = 11,
    kInvalidData = 13,
    kOutOfMemory = 14,
    kInvalidDrive = 15,
    kNotSameDevice = 17,
    kNoMoreFiles = 18,
    kWriteProtected = 19,
    kNotReady = 21,
    kBadCommand = 22,
    kSeek = 25,
    kSharingViolation = 32,
    kLockViolation = 33,
    kEndOfFile = 38,
    kNotSupported = 50,
    kFileExists = 80,
    kInvalidParameter = 87,
    kBrokenPipe = 109,
    kDiskFull = 112,
    kCallNotImplemented = 120,
    kInsufficientBuffer = 122,
    kInvalidName = 123,
    kModuleNotFound = 126,
    kProcedureNotFound = 127,
    kDirectoryNotEmpty = 145,
    kBadPathName = 161,
    kBusy = 170,
    kAlreadyExists = 183,
    kBadImage = 193,  // a module that this system can't load
    kNameTooLong = 206,
    kFileTooLarge = 223,
    kMoreData = 234,
    kWaitTimeout = 258,
    kNoMoreItems = 259,
    kDirectoryNameInvalid = 267,
    kNoSuchDevice = 433,
    kOperationAborted = 995,
    kIoPending = 997,
    kFileInvalid = 1006,
    kNoUnicodeTranslation = 1113,
    kInvalidImage = 1114,
    kIoDevice = 1117,
    kNotFound = 1168,
    kActiveConnections = 1230,
    kPrivilegeNotHeld = 1314,
    kNoSystemResources = 1450,
    kInternalError = 1359,
    kTimeout = 1460,
    kUnsupportedType = 1630,
    kTooManyLinks = 1142,
    kCannotResolveName = 1921,
    kPastTheLast = static_cast<int>(0xC000008C),  // how the storage bus ends a list
  };
};

// The calling thread's last error; a successful call may leave it as it was.
int GetLastError();
void SetLastError(int code);

// Makes a failure the thread's last error and hands it back: return FailWith(SystemError::kInvalidName);
int FailWith(int code);

// The number that the platform gives for a failed system call's errno.
int ErrorFromErrno(int error_number);

// The English text of an error, without a line end; empty for a code without a text.
std::string ErrorMessage(int code);

}  // namespace tarn::platform
