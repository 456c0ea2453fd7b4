#include "platform/errors.h"

#include <cerrno>
#include <utility>

#include "platform/error_words.h"

namespace tarn::platform {

namespace {

thread_local int last_error = SystemError::kNone;

struct Words {
  int code = SystemError::kNone;
  std::string text;
};
thread_local Words last_words;

struct ErrnoRow {
  int error_number;
  int code;
};

constexpr ErrnoRow kErrnoRows[] = {
    {ENOENT, SystemError::kFileNotFound},
    {ENOTDIR, SystemError::kPathNotFound},
    {EMFILE, SystemError::kTooManyOpenFiles},
    {ENFILE, SystemError::kTooManyOpenFiles},
    {EACCES, SystemError::kAccessDenied},
    {EPERM, SystemError::kAccessDenied},
    {EISDIR, SystemError::kAccessDenied},
    {EBADF, SystemError::kInvalidHandle},
    {ENOMEM, SystemError::kNotEnoughMemory},
    {EXDEV, SystemError::kNotSameDevice},
    {EROFS, SystemError::kWriteProtected},
    {ETXTBSY, SystemError::kSharingViolation},
    {ENOTSUP, SystemError::kNotSupported},
    {ENOSYS, SystemError::kCallNotImplemented},
    {EINVAL, SystemError::kInvalidParameter},
    {EPIPE, SystemError::kBrokenPipe},
    {ENOSPC, SystemError::kDiskFull},
    {EDQUOT, SystemError::kDiskFull},
    {ERANGE, SystemError::kMoreData},
    {ENOTEMPTY, SystemError::kDirectoryNotEmpty},
    {EBUSY, SystemError::kBusy},
    {EEXIST, SystemError::kAlreadyExists},
    {ENAMETOOLONG, SystemError::kNameTooLong},
    {EFBIG, SystemError::kFileTooLarge},
    {ETIMEDOUT, SystemError::kWaitTimeout},
    {EINTR, SystemError::kOperationAborted},
    {ECANCELED, SystemError::kOperationAborted},
    {EILSEQ, SystemError::kNoUnicodeTranslation},
    {EIO, SystemError::kIoDevice},
    {EMLINK, SystemError::kTooManyLinks},
    {ELOOP, SystemError::kCannotResolveName},
    {ENODATA, SystemError::kNotFound},
    {ENOLCK, SystemError::kNotSupported},
};

struct MessageRow {
  int code;
  const char* text;
};

constexpr MessageRow kMessages[] = {
    {SystemError::kNone, "The operation succeeded."},
    {SystemError::kInvalidFunction, "This function does not exist."},
    {SystemError::kFileNotFound, "The file was not found."},
    {SystemError::kPathNotFound, "The folder of this path was not found."},
    {SystemError::kTooManyOpenFiles, "Too many files are open."},
    {SystemError::kAccessDenied, "Access was denied."},
    {SystemError::kInvalidHandle, "The handle is not valid."},
    {SystemError::kNotEnoughMemory, "There is not enough memory."},
    {SystemError::kBadFormat, "The format is not valid."},
    {SystemError::kInvalidData, "The data is damaged."},
    {SystemError::kOutOfMemory, "There is not enough memory for this."},
    {SystemError::kInvalidDrive, "The drive was not found."},
    {SystemError::kNotSameDevice, "The two names are on different devices."},
    {SystemError::kNoMoreFiles, "There are no more files."},
    {SystemError::kWriteProtected, "The medium is write-protected."},
    {SystemError::kNotReady, "The device is not ready."},
    {SystemError::kSeek, "The device has no such place."},
    {SystemError::kSharingViolation, "The file is in use by another program."},
    {SystemError::kLockViolation, "A part of the file is locked by another program."},
    {SystemError::kEndOfFile, "The end of the file was reached."},
    {SystemError::kNotSupported, "The request is not supported."},
    {SystemError::kFileExists, "The file exists already."},
    {SystemError::kInvalidParameter, "A parameter is not valid."},
    {SystemError::kBrokenPipe, "The other end was closed."},
    {SystemError::kDiskFull, "The disk is full."},
    {SystemError::kCallNotImplemented, "This function is not available on this system."},
    {SystemError::kInsufficientBuffer, "The buffer is too small."},
    {SystemError::kInvalidName, "The name is not valid."},
    {SystemError::kModuleNotFound, "The module was not found."},
    {SystemError::kProcedureNotFound, "The function was not found in the module."},
    {SystemError::kDirectoryNotEmpty, "The folder is not empty."},
    {SystemError::kBadPathName, "The path is not valid."},
    {SystemError::kBusy, "The resource is in use."},
    {SystemError::kAlreadyExists, "The name exists already."},
    {SystemError::kBadImage, "The module was not made for this system."},
    {SystemError::kNameTooLong, "The name is too long."},
    {SystemError::kFileTooLarge, "The file is too large."},
    {SystemError::kMoreData, "There is more data than fits."},
    {SystemError::kWaitTimeout, "The time for waiting is over."},
    {SystemError::kNoMoreItems, "There are no more items."},
    {SystemError::kDirectoryNameInvalid, "This name is not that of a folder."},
    {SystemError::kOperationAborted, "The operation was cancelled."},
    {SystemError::kIoPending, "The operation is under way."},
    {SystemError::kFileInvalid, "The file is gone: its volume was changed from outside."},
    {SystemError::kNoUnicodeTranslation, "The text holds a character that does not exist in its encoding."},
    {SystemError::kInvalidImage, "The file's contents are damaged."},
    {SystemError::kIoDevice, "The device reported an error."},
    {SystemError::kTooManyLinks, "The file has too many links."},
    {SystemError::kNotFound, "The element was not found."},
    {SystemError::kActiveConnections, "The connection is in use."},
    {SystemError::kPrivilegeNotHeld, "The right for this is missing."},
    {SystemError::kInternalError, "An internal error occurred."},
    {SystemError::kUnsupportedType, "Data of this type is not supported."},
    {SystemError::kNoSystemResources, "The system has no resources left for this."},
    {SystemError::kCannotResolveName, "The name leads in a circle."},
    {SystemError::kBadCommand, "The device does not know this command, or not now."},
    {SystemError::kNoSuchDevice, "The device is gone."},
    {SystemError::kTimeout, "The answer did not come in time."},
    // Of the road to the driver: drvsuplib/errors.h names these.
    {340, "The installed driver is too old."},
    {588, "The driver is not installed."},
    {1292, "A time-out is 0 or at least 3000 ms."},
    {static_cast<int>(0x80090006), "The cabinet was changed, or was not signed by its maker."},
    {5023, "The object is not in the state for this."},
    // Of logins: platform/security/packages.h names these.
    {static_cast<int>(0x80090301), "The login's handle is not valid."},
    {static_cast<int>(0x80090302), "The security package does not support this."},
    {static_cast<int>(0x80090303), "The server to log in to is not known."},
    {static_cast<int>(0x80090304), "The security package failed."},
    {static_cast<int>(0x80090305), "There is no such security package."},
    {static_cast<int>(0x80090308), "The other side's token is not valid."},
    {static_cast<int>(0x8009030C), "The user name or the password is wrong."},
    {static_cast<int>(0x8009030E), "There are no credentials to log in with."},
    {static_cast<int>(0x80090311), "No server answers that could check the login."},
    {static_cast<int>(0x80090324), "The clocks of this machine and the server differ too much."},
};

}  // namespace

int GetLastError() {
  return last_error;
}

void SetLastError(int code) {
  last_error = code;
}

int FailWith(int code) {
  last_error = code;
  return code;
}

int FailWithWords(int code, std::string words) {
  last_words = {code, std::move(words)};
  return FailWith(code);
}

int ErrorFromErrno(int error_number) {
  if (error_number == 0) return SystemError::kNone;
  for (const ErrnoRow& row : kErrnoRows)
    if (row.error_number == error_number) return row.code;
  return SystemError::kInternalError;
}

std::string ErrorMessage(int code) {
  std::string text;
  for (const MessageRow& row : kMessages)
    if (row.code == code) text = row.text;
  Words words = std::exchange(last_words, {});
  return words.code == code && !words.text.empty() ? text + " " + words.text : text;
}

}  // namespace tarn::platform
