/*
 * Translates between FUSE-style values and the platform's: results to system errors, access and
 * attributes to open flags and modes, and a file's stat to the volume's information record. The
 * functions keep no state and can be called in any order. Translation loses detail, so a value
 * taken there and back need not be the same.
 */
#include "ctlclass/fuse/fuse_conversions.h"

#include <algorithm>

#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

struct ResultRow {
  int result;
  int error;
};
// Several results share an error, such as -20 and -21, so the table cannot be read backwards.
constexpr ResultRow kResults[] = {
    {-1, SystemError::kPrivilegeNotHeld},
    {-2, SystemError::kFileNotFound},
    {-6, SystemError::kInvalidDrive},
    {-12, SystemError::kOutOfMemory},
    {-13, SystemError::kAccessDenied},
    {-16, SystemError::kBusy},
    {-17, SystemError::kAlreadyExists},
    {-19, SystemError::kInvalidDrive},
    {-20, SystemError::kInvalidParameter},
    {-21, SystemError::kInvalidParameter},
    {-29, SystemError::kSeek},
    {-30, SystemError::kWriteProtected},
    {-79, SystemError::kInvalidImage},
};

constexpr int32_t kPermissions = FuseMode::kReadable | FuseMode::kWritable;

constexpr bool HasAll(int32_t value, int32_t bits) {
  return (value & bits) == bits;
}

}  // namespace

int SystemErrorFromFuse(int result) {
  for (const ResultRow& row : kResults)
    if (row.result == result) return row.error;
  // 0 has no row and stays 0, so success needs no case of its own.
  return result;
}

int32_t FuseFlagsFromAccess(int32_t desired_access) {
  constexpr int32_t kRead = 0x120089, kWrite = 0x120116;
  // The two masks share the bits 0x120000, so a test for any common bit would take plain reading,
  // 0x120089, for writing. All bits are required: 0x12019F gives read and write, 0x120116 write
  // only, and anything less 0.
  if (HasAll(desired_access, kRead | kWrite)) return FuseOpenFlag::kReadWrite;
  return HasAll(desired_access, kWrite) ? FuseOpenFlag::kWriteOnly : 0;
}

int32_t FuseFlagsFromHints(int32_t attributes) {
  constexpr int32_t kTemporary = 0x100, kRandomAccess = 0x10000000, kSequentialScan = 0x08000000;
  return (attributes & kTemporary ? FuseOpenFlag::kTemporary : 0) |
         (attributes & kRandomAccess ? FuseOpenFlag::kRandomAccess : 0) |
         (attributes & kSequentialScan ? FuseOpenFlag::kSequentialScan : 0);
}

int32_t FuseModeForCreation(int32_t attributes) {
  return FuseMode::kReadable | (attributes & FileAttribute::kReadOnly ? 0 : FuseMode::kWritable) |
         (attributes & FileAttribute::kDirectory ? FuseMode::kDirectory : FuseMode::kFile);
}

uint32_t AttributesFromFuseMode(int32_t mode) {
  uint32_t attributes = 0;
  if (mode & FuseMode::kDirectory) attributes |= FileAttribute::kDirectory;
  // Read-only needs the readable bits set and the writable ones clear. A mode with neither is not
  // marked.
  if ((mode & kPermissions) == FuseMode::kReadable) attributes |= FileAttribute::kReadOnly;
  // kNormal stands only for the lack of other attributes and is not combined with them.
  return attributes ? attributes : uint32_t{FileAttribute::kNormal};
}

void InformationFromFuse(const FuseStat& stat, TarnEvents::Information* information) {
  information->exists = 1;
  // Applications tell one more time, of the creation or of the last change.
  const int64_t change_time = std::max(stat.change_time, stat.modification_time);
  // The change time also serves as the first of the four. With a change at 100 and a modification
  // at 250, the first is 100 and the last 250.
  information->times = {stat.change_time, stat.access_time, stat.modification_time, change_time};
  information->size = information->allocation_size = stat.size;
  information->file_id = stat.inode;
  information->attributes = AttributesFromFuseMode(stat.mode);
  // The stat's link count is not passed on.
  information->hard_link_count = 1;
  // FuseMode's own mask, not the kPermissions of this file, which covers only reading and writing.
  information->owner = {static_cast<uint32_t>(stat.mode & FuseMode::kPermissions),
                        static_cast<uint32_t>(stat.user), static_cast<uint32_t>(stat.group)};
}

}  // namespace tarn
