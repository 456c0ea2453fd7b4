#include "netlib/base/component/storage_error_texts.h"

#include <climits>
#include <iterator>

#include "platform/errors.h"

namespace tarn {

namespace {

// Code -1 first. -34 and -36 are not in use.
constexpr const char* kVaultTexts[] = {
    "Invalid vault file",
    "Invalid page size",
    "Vault file corrupted",
    "Too many transactions active",
    "An item with the specified name already exists",
    "One or more transactions are still active",
    "The specified file tag already exists",
    "File not found",
    "Path not found",
    "Sharing violation",
    "Cannot seek beyond EOF",
    "No more files",
    "Invalid file name",
    "This operation cannot be performed while a vault is open",
    "A vault must be opened before this operation can be performed",
    "Invalid password",
    "This operation cannot be performed; the vault is open in read-only mode",
    "Can't use custom encryption; no custom encryption event handlers provided",
    "Out of memory",
    "Symbolic link destination file not found",
    "File is not a symbolic link",
    "The specified buffer is too small to hold the requested value",
    "Decompression failed (possibly due to corruption)",
    "Invalid parameter",
    "The vault is full (and cannot be automatically resized)",
    "Operation interrupted by user",
    "File tag not found",
    "Directory not empty",
    "File closed unexpectedly; handle no longer valid",
    "Invalid file or stream handle",
    "Access denied",
    "Can't use custom compression; no custom compression event handlers provided",
    "Not implemented in this version of Tarn Storage",
    "",
    "Tarn Vault driver is not installed",
    "",
    "The specified vault cannot be opened, it was created using a newer version of Tarn Storage",
    "File is not a directory",
    "Invalid tag data type",
    "The specified vault storage file does not exist",
    "The specified vault storage file already exists",
    "One or more callback mode event handlers have not been implemented or returned an error",
    "External library could not be initialized or used",
};

constexpr int kFirstCacheCode = 0x48000001;
constexpr const char* kCacheTexts[] = {
    "The requested operation cannot be performed while the cache is open",
    "The cache must be open before attempting to perform the requested operation",
    "The requested operation cannot be performed because a required property has not been set",
    "An invalid value has been passed for the method parameter specified in the error message",
    "The cache cannot read data from or write data to external storage because an event handler has reported "
    "an error",
    "The cache cannot read data from or write data to external storage because an event handler has reported "
    "a file error.",
    "The requested operation is not valid in current context",
    "An operation involving the cache storage file has failed",
    "The specified cache encryption key is incorrect",
    "The cache has failed to delete all blocks from the cache storage file",
    "The requested operation cannot be completed because the specified file is not open",
    "The requested operation cannot be completed because the specified path is not found",
    "The requested operation cannot be completed because the specified file is not found",
    "The requested operation cannot be completed because the specified file already exists",
    "The requested operation cannot be completed because the specified file is in invalid state",
    "An operation of reading or writing the data from/to the cache has failed",
    "The requested operation cannot be completed because the external storage is offline",
    "The specified combination of external storage capabilities is not supported by the cache",
    "The requested operation cannot be completed because it was cancelled",
    "The cache vault is corrupted. CheckAndRepair method should be used to attempt to fix the vault.",
    "The cache vault has been corrupted beyond repair and has been re-created. This is not strictly an error "
    "but a non-planned outcome.",
};

constexpr int kLocationIsFile = 0x08000004;
constexpr int kFirstInternalCacheCode = 0x49000001;
constexpr int kLastInternalCacheCode = 0x4900000B;

}  // namespace

std::string FormatSystemErrorText(int code) {
  if (code == 0 || code == INT_MIN) return {};
  return platform::ErrorMessage(code < 0 ? -code : code);
}

std::string VaultErrorText(int code) {
  if (code < 0 && code >= -static_cast<int>(std::size(kVaultTexts))) return kVaultTexts[-code - 1];
  return code > 0 ? FormatSystemErrorText(code) : std::string();
}

std::string TarnCacheErrorText(int code) {
  int row = code - kFirstCacheCode;
  if (code >= kFirstCacheCode && row < static_cast<int>(std::size(kCacheTexts))) return kCacheTexts[row];
  if (code >= kFirstInternalCacheCode && code <= kLastInternalCacheCode)
    return "An internal error has occurred";
  if (code == kLocationIsFile) return "The cache's location is a file, not a folder";
  return code > 0 ? FormatSystemErrorText(code) : std::string();
}

}  // namespace tarn
