/*
 * Answers the volume core's requests with FUSE-style operations. Most requests on a file run
 * through OnFile, which converts the path, turns streams away and translates the result into a
 * system error. A create or open puts the address of a FuseFile into the file's context, later
 * requests find it there, and the close that brings its open count to 0 frees it. A folder's
 * listing lives in the enumeration's context in the same way, from the first request for an entry
 * until the enumeration is closed.
 */
#include "ctlclass/fuse/fuse_tarn_core.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "ctlclass/fuse/fuse_conversions.h"
#include "ctlclass/fuse/fuse_listing.h"
#include "ctlclass/fuse/fuse_paths.h"
#include "platform/errors.h"
#include "platform/system/process.h"

namespace tarn {

using platform::SystemError;

namespace {

// The address that FireCreateFile or FireOpenFile stored; a context of 0 gives null.
FuseFile* FuseFileOf(const TarnEventFile& file) {
  return reinterpret_cast<FuseFile*>(static_cast<intptr_t>(file.file_context));
}
FuseListing* ListingOf(int64_t context) {
  return reinterpret_cast<FuseListing*>(static_cast<intptr_t>(context));
}

// Runs an operation on a file. There are no named streams: `for_stream` is what a request on one gets.
int OnFile(const char16_t* name, int for_stream, FunctionRef<int(const std::u16string& path)> run) {
  // A path that can't be converted ends here, before the application is asked.
  std::u16string path, stream;
  if (int error = SplitPathAndStream(name, &path, &stream)) return error;
  // `run` gives a FUSE result, which is translated; `for_stream` is a system error already. Where
  // it is 0, as for closing and deleting, a request on a stream counts as done without an event.
  return stream.empty() ? SystemErrorFromFuse(run(path)) : for_stream;
}

// Set-user-ID (04000) and set-group-ID (02000).
constexpr uint32_t kSetUserOrGroup = 06000;

bool IsOwn(const platform::FileOwner& owner) {
  return owner.user == platform::GetCurrentUserId() && owner.group == platform::GetCurrentGroupId();
}

// Until it belongs to another user, his program would run with the application's rights.
uint32_t FirstBitsOf(const platform::FileOwner& owner) {
  // 04755 for another user's file begins as 0755; GiveTo adds the rest once the owner has changed.
  return IsOwn(owner) ? owner.mode : owner.mode & ~kSetUserOrGroup;
}

// Writes as much as fits, and a terminator.
void CopyText(std::u16string_view from, TarnEventText* to) {
  // The terminator comes after up to `capacity` characters, so the buffer must have room for one
  // more than that.
  if (to->buffer == nullptr || to->capacity < 1) return;
  to->length = static_cast<int32_t>(std::min<size_t>(from.size(), to->capacity));
  std::copy_n(from.data(), to->length, to->buffer);
  to->buffer[to->length] = 0;
}

}  // namespace

// TarnEvents is the first base and therefore exists when TarnCore gets the reference to it.
// operations_ is set after both, so no event may be raised while the bases are being constructed.
FuseTarnCore::FuseTarnCore(FuseOperations& operations)
    : TarnCore(static_cast<TarnEvents&>(*this)), operations_(operations) {
  TarnSettings& settings = Settings();
  settings.use_file_ids = settings.use_object_ids = false;
  settings.fire_set_file_size_on_write = false;
  settings.fast_rename_move = true;
  settings.use_file_security = true;
  settings.use_named_streams = true;  // there are none, but a colon means one
}

int FuseTarnCore::SetAllInMainThread(bool on) {
  // Turning it off succeeds because nothing has to change for that.
  return on ? SystemError::kInvalidParameter : 0;
}

std::u16string FuseTarnCore::VolumeLabel() const {
  // The label may be changed while a request reads it, so the copy is made under the lock.
  std::lock_guard lock(label_mutex_);
  return volume_label_;
}

void FuseTarnCore::ChangeVolumeLabel(std::u16string label) {
  std::lock_guard lock(label_mutex_);
  volume_label_ = std::move(label);
}

// The volume

void FuseTarnCore::FireMount(int32_t* result_code) {
  *result_code = operations_.Init();
}

void FuseTarnCore::FireUnmount(int32_t*) {
  operations_.Destroy();
}

void FuseTarnCore::FireGetVolumeSize(int64_t* total_sectors, int64_t* available_sectors,
                                     int32_t* result_code) {
  FuseVolumeSize size;
  *result_code = SystemErrorFromFuse(operations_.StatFS(&size));
  // On failure both sizes stay as the caller passed them.
  if (*result_code != 0) return;
  const auto sectors = [&](int64_t blocks) {
    // 1000 blocks of 4096 bytes are 4,096,000 bytes, or 8000 sectors of 512. The division rounds
    // down, so a partial sector isn't counted.
    uint64_t bytes = static_cast<uint64_t>(blocks) * static_cast<uint64_t>(size.block_size);
    return static_cast<int64_t>(bytes / static_cast<uint64_t>(Settings().sector_size));
  };
  *total_sectors = sectors(size.total_blocks);
  *available_sectors = sectors(size.free_blocks);
}

void FuseTarnCore::FireGetVolumeId(int32_t*, int32_t* result_code) {
  // Asked for its result alone: the request fails when StatFS does, and the id is left as it came.
  FuseVolumeSize size;
  *result_code = SystemErrorFromFuse(operations_.StatFS(&size));
}

void FuseTarnCore::FireGetVolumeLabel(TarnEventText* label, int32_t*) {
  CopyText(VolumeLabel(), label);
}

// The label is changed through ChangeVolumeLabel, not by requests on the volume.
void FuseTarnCore::FireSetVolumeLabel(const char16_t*, int32_t* result_code) {
  *result_code = SystemError::kNotSupported;
}

void FuseTarnCore::FireFlushFile(const TarnEventFile& file, int32_t* result_code) {
  // ConvertPathPart refuses an empty name, so the volume is flushed under the path of its root.
  const char16_t* name = *file.name ? file.name : u"\\";  // the whole volume
  *result_code = OnFile(name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    return operations_.FSync(path, FuseFileOf(file));
  });
}

// Open files

void FuseTarnCore::FireCreateFile(TarnEventFile* file, Open* open, int32_t* result_code) {
  // Held here until everything has succeeded, so that the early returns free it and leave the
  // file's context alone.
  auto made = std::make_unique<FuseFile>();
  made->is_directory = open->attributes & FileAttribute::kDirectory;
  made->open_flags = FuseFlagsFromAccess(open->desired_access) | FuseFlagsFromHints(open->attributes) |
                     FuseOpenFlag::kCreate | (made->is_directory ? 0 : FuseOpenFlag::kFile);
  const int32_t type = made->is_directory ? FuseMode::kDirectory : FuseMode::kFile;
  // A given owner brings the permissions along; without one they are derived from the attributes.
  const int32_t mode = open->owner ? static_cast<int32_t>(FirstBitsOf(*open->owner)) | type
                                   : FuseModeForCreation(open->attributes);
  *result_code = OnFile(file->name, SystemError::kInvalidParameter, [&](const std::u16string& path) {
    return made->is_directory ? operations_.MkDir(path, mode) : operations_.Create(path, mode, made.get());
  });
  if (*result_code != 0) return;
  // The file has to exist before it can be given away, so this is a second step that can fail
  // after a successful creation.
  if (open->owner) *result_code = GiveTo(file->name, *open->owner);
  if (*result_code != 0) {
    // Takes the creation back: a folder is removed, a file released before it is unlinked. The
    // results of this are dropped, and the caller gets the error from GiveTo.
    OnFile(file->name, 0, [&](const std::u16string& path) {
      if (made->is_directory) return operations_.RmDir(path);
      (void)operations_.Release(path, *made);
      return operations_.Unlink(path);
    });
    return;
  }
  // Tells FireSetFileSecurity that the owner has been dealt with.
  made->has_owner = open->owner.has_value();
  made->open_count = 1;
  // From here on the context owns the FuseFile, and FireCloseFile frees it. Folders get one too,
  // though they have no handle.
  file->file_context = reinterpret_cast<intptr_t>(made.release());
}

// What the application makes belongs to its own user. Where it never gives anything away, that remains so; but whoever makes a file
// just when it fails couldn't open that any more.
int FuseTarnCore::GiveTo(const char16_t* name, const platform::FileOwner& owner) {
  constexpr int kFailures[] = {-5, -12, -28, -110, -122};  // EIO, ENOMEM, ENOSPC, ETIMEDOUT, EDQUOT
  // No Chmod is needed here, because FirstBitsOf kept all bits for the creation.
  if (IsOwn(owner)) return 0;
  return OnFile(name, 0, [&](const std::u16string& path) {
    int error = operations_.Chown(path, static_cast<int32_t>(owner.user), static_cast<int32_t>(owner.group));
    // These bits were held back at the creation, and a change of owner may clear them, so they
    // come after Chown. A mode of 0644 needs no second event.
    if (error == 0 && (owner.mode & kSetUserOrGroup))
      error = operations_.Chmod(path, static_cast<int32_t>(owner.mode));
    // Just the listed failures count. With another one, such as -1 (EPERM) or -38 (ENOSYS), the
    // file stays the application's and the creation succeeds.
    return std::ranges::find(kFailures, error) != std::end(kFailures) ? error : 0;
  });
}

void FuseTarnCore::FireGetFileSecurity(TarnEventFile* file, int32_t, void* buffer, int32_t size,
                                       int32_t* length, int32_t* result_code) {
  FuseStat stat;
  *result_code = OnFile(file->name, SystemError::kUnsupportedType,
                        [&](const std::u16string& path) { return operations_.GetAttr(path, &stat); });
  if (*result_code != 0) return;
  Information information;
  InformationFromFuse(stat, &information);
  const platform::OwnerDescriptor descriptor = platform::MakeSecurityDescriptor(*information.owner);
  *length = static_cast<int32_t>(descriptor.size());
  // `length` is set either way, so a caller whose buffer is too small learns the size it needs;
  // nothing is copied in part.
  if (*length <= size) std::copy(descriptor.begin(), descriptor.end(), static_cast<uint8_t*>(buffer));
}

void FuseTarnCore::FireSetFileSecurity(TarnEventFile* file, int32_t parts, const void* descriptor,
                                       int32_t length, int32_t* result_code) {
  enum : int32_t { kOwnerOrGroup = 3, kDacl = 4 };
  // The first call after a creation with an owner would repeat what FireCreateFile did. The
  // exchange clears the mark, so the next call does reach the application.
  if (FuseFile* made = FuseFileOf(*file); made != nullptr && std::exchange(made->has_owner, false)) return;
  platform::FileOwner owner;
  *result_code =
      platform::ReadFileOwner({static_cast<const uint8_t*>(descriptor), static_cast<size_t>(length)}, &owner);
  if (*result_code != 0) return;
  *result_code = OnFile(file->name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    int error = 0;  // the owner first: a change of it may take permissions away
    if (parts & kOwnerOrGroup)
      error = operations_.Chown(path, static_cast<int32_t>(owner.user), static_cast<int32_t>(owner.group));
    // Skipped when Chown failed, so the permissions don't change without the owner.
    if (error == 0 && (parts & kDacl)) error = operations_.Chmod(path, static_cast<int32_t>(owner.mode));
    return error;
  });
}

void FuseTarnCore::FireOpenFile(TarnEventFile* file, Open* open, int32_t* result_code) {
  std::unique_ptr<FuseFile> made;
  // A file that is open already shares its FuseFile, and just the count grows; otherwise a new one
  // is made and kept only if the open succeeds.
  FuseFile* opened = FuseFileOf(*file);
  if (opened == nullptr) {
    made = std::make_unique<FuseFile>();
    opened = made.get();
    opened->is_directory = open->attributes & FileAttribute::kDirectory;
  }
  opened->open_flags |= FuseFlagsFromAccess(open->desired_access);
  *result_code = OnFile(file->name, SystemError::kInvalidParameter, [&](const std::u16string& path) {
    // Folders are counted but raise no Open, just as closing them raises no Flush or Release.
    if (opened->is_directory) return 0;
    opened->open_flags |= FuseOpenFlag::kFile;
    // Raised for a shared FuseFile as well, which pairs with the Release that each close of a file
    // raises.
    return operations_.Open(path, opened);
  });
  if (*result_code != 0) return;
  ++opened->open_count;
  if (made) file->file_context = reinterpret_cast<intptr_t>(made.release());
}

void FuseTarnCore::FireOpenForMore(TarnEventFile* file, Open* open, int32_t* result_code) {
  FuseFile* const before = FuseFileOf(*file);
  if (before == nullptr || before->is_directory) return;
  // Works on a copy, so that a failed Open leaves the present handle usable. The copy carries
  // open_count along, and the swap below doesn't change the count.
  FuseFile opened = *before;
  // The handler is to give a new handle, not find the old one in place.
  opened.handle = 0;
  opened.open_flags |= FuseFlagsFromAccess(open->desired_access);
  *result_code = OnFile(file->name, SystemError::kInvalidParameter, [&](const std::u16string& path) {
    // The old handle is released after the new one is open, so the file doesn't become closed in
    // between.
    if (int error = operations_.Open(path, &opened)) return error;
    (void)operations_.Release(path, std::exchange(*before, opened));
    return 0;
  });
}

void FuseTarnCore::FireCloseFile(TarnEventFile* file, int32_t, int32_t* result_code) {
  FuseFile* closed = FuseFileOf(*file);
  if (closed == nullptr) return;
  // With two opens the first close takes the count from 2 to 1 and `last` stays empty. The second
  // reaches 0, and `last` frees the FuseFile on return, when Flush and Release are done with it.
  std::unique_ptr<FuseFile> last(--closed->open_count == 0 ? closed
                                                           : nullptr);  // gone even if a handler throws
  // Cleared before the events, so the context can't keep the address of a freed FuseFile.
  if (last) file->file_context = 0;
  if (!closed->is_directory)
    *result_code = OnFile(file->name, 0, [&](const std::u16string& path) {
      // A failed Flush doesn't keep the file from being released, but its error is the one
      // reported.
      int error = operations_.Flush(path, *closed);
      int release_error = operations_.Release(path, *closed);
      return error ? error : release_error;
    });
}

void FuseTarnCore::FireReadFile(TarnEventFile* file, int64_t position, void* buffer, int64_t bytes_to_read,
                                int64_t* bytes_read, int32_t* result_code) {
  *result_code = OnFile(file->name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    // One event per request: a short read isn't continued here but shows in `bytes_read`.
    return operations_.Read(path, FuseFileOf(*file), buffer, bytes_to_read, position, bytes_read);
  });
}

void FuseTarnCore::FireWriteFile(TarnEventFile* file, int64_t position, const void* data,
                                 int64_t bytes_to_write, int64_t* bytes_written, int32_t* result_code) {
  *result_code = OnFile(file->name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    return operations_.Write(path, FuseFileOf(*file), data, bytes_to_write, position, bytes_written);
  });
}

void FuseTarnCore::FireSetAllocationSize(TarnEventFile* file, int64_t size, int32_t* result_code) {
  *result_code = OnFile(file->name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    // An overwrite begins with 0, which fallocate refuses; the truncation follows.
    return size == 0 ? 0 : operations_.FAllocate(path, FuseFileOf(*file), size);
  });
}

void FuseTarnCore::FireSetFileSize(TarnEventFile* file, int64_t size, int32_t* result_code) {
  *result_code = OnFile(file->name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    // Without a FuseFile, Truncate opens and releases the file itself.
    return operations_.Truncate(path, FuseFileOf(*file), size);
  });
}

void FuseTarnCore::FireSetFileAttributes(TarnEventFile* file, const Times& times, int64_t attributes, int32_t,
                                         int32_t* result_code) {
  *result_code = OnFile(file->name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    int error = operations_.UTime(path, times.last_access, times.last_write);
    // Attributes of 0 mean that only the times change.
    if (error != 0 || attributes == 0) return error;
    FuseStat stat;  // attributes know one bit; the others stay
    if (int failure = operations_.GetAttr(path, &stat)) return failure;
    constexpr int32_t kAllWrite = 0222;
    const bool is_read_only = attributes & FileAttribute::kReadOnly;
    // Read-only takes the write bit from everybody, 0666 to 0444, while its absence gives it back
    // to the owner alone, 0444 to 0644.
    const int32_t mode = is_read_only ? stat.mode & ~kAllWrite : stat.mode | FuseMode::kWritable;
    // A file at 0644 that isn't to be read-only needs no event.
    return mode == stat.mode ? 0 : operations_.Chmod(path, mode);
  });
}

int FuseTarnCore::LockRange(const TarnEventFile& file, int32_t type, int32_t command, const Lock& lock) {
  // Locking and unlocking are one operation, told apart by the type: an exclusive lock that must
  // not wait goes out as type 1 with command 6.
  return OnFile(file.name, SystemError::kUnsupportedType, [&](const std::u16string& path) {
    return operations_.Lock(path, FuseFileOf(file), {type, command, lock.offset, lock.length});
  });
}

void FuseTarnCore::FireLockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) {
  *result_code = LockRange(*file, lock.is_exclusive ? FuseLock::kExclusive : FuseLock::kShared,
                           lock.fails_immediately ? FuseLock::kTryOnce : FuseLock::kWait, lock);
}

void FuseTarnCore::FireUnlockFile(TarnEventFile* file, const Lock& lock, int32_t* result_code) {
  *result_code = LockRange(*file, FuseLock::kUnlock, FuseLock::kWait, lock);
}

void FuseTarnCore::FireFsctl(const TarnEventFile&, Control*, int32_t* result_code) {
  *result_code = SystemError::kInvalidFunction;
}

void FuseTarnCore::FireIoctl(const char16_t*, Control*, int32_t* result_code) {
  *result_code = SystemError::kInvalidFunction;
}

void FuseTarnCore::FireZeroizeFileRange(TarnEventFile*, int64_t, int64_t, int32_t* result_code) {
  *result_code = SystemError::kInvalidFunction;
}

// Names

void FuseTarnCore::FireGetFileInfo(const char16_t* name, int32_t, Information* information,
                                   int32_t* result_code) {
  FuseStat stat;
  int error = OnFile(name, SystemError::kFileNotFound,
                     [&](const std::u16string& path) { return operations_.GetAttr(path, &stat); });
  // Cleared first, so that a failure can't leave an older answer standing. A missing file is no
  // failure: the result is 0 and `exists` says the rest, for a stream's name too.
  information->exists = 0;
  if (error == 0) InformationFromFuse(stat, information);
  *result_code = error == SystemError::kFileNotFound ? 0 : error;
}

void FuseTarnCore::FireDeleteFile(TarnEventFile* file, int32_t* result_code) {
  *result_code = OnFile(file->name, 0, [&](const std::u16string& path) {
    // Folders and files are removed by different operations, so the application is asked what the
    // path is.
    FuseStat stat;
    if (int error = operations_.GetAttr(path, &stat)) return error;
    return stat.mode & FuseMode::kDirectory ? operations_.RmDir(path) : operations_.Unlink(path);
  });
}

void FuseTarnCore::FireRenameOrMoveFile(TarnEventFile* file, const char16_t* new_name, bool replaces,
                                        int32_t* result_code) {
  std::u16string old_path, new_path;
  // Whole paths are converted without splitting off a stream, so a colon in either name gives
  // kInvalidName before the application is asked.
  int error = ConvertPathPart({}, file->name, &old_path);
  if (error == 0) error = ConvertPathPart({}, new_name, &new_path);
  *result_code = error ? error : SystemErrorFromFuse(operations_.Rename(old_path, new_path, replaces));
}

void FuseTarnCore::FireCanFileBeDeleted(TarnEventFile* file, int32_t* can_be_deleted, int32_t* result_code) {
  // The W_OK of POSIX access. A refusal shows both in the result and in `can_be_deleted`.
  constexpr int32_t kWritable = 2;
  *result_code = OnFile(file->name, SystemError::kUnsupportedType,
                        [&](const std::u16string& path) { return operations_.Access(path, kWritable); });
  *can_be_deleted = *result_code == 0;
}

void FuseTarnCore::FireIsDirectoryEmpty(TarnEventFile* directory, int32_t* is_empty, int32_t* result_code) {
  // A folder that can't be read counts as not empty, without an error.
  std::u16string path;
  *result_code = ConvertPathPart({}, directory->name, &path);
  *is_empty = *result_code == 0 && IsEmptyFolder(operations_, path);
}

void FuseTarnCore::FireEnumerateDirectory(TarnEventFile* directory, Enumeration* enumeration,
                                          Information* found, int32_t* result_code) {
  // Stays 0 when the entries run out; together with a result of 0 that marks the end.
  found->exists = 0;
  FuseListing* listing = ListingOf(enumeration->context);
  // The first request and a restart read the whole folder; the others take the next entry from
  // what was read.
  if (listing == nullptr || enumeration->restart) {
    std::u16string path, path_of_mask;
    *result_code = ConvertPathPart({}, directory->name, &path);
    // Done for its error alone: an empty mask or one with a colon is refused before the
    // application is asked.
    if (*result_code == 0) *result_code = ConvertPathPart(directory->name, enumeration->mask, &path_of_mask);
    if (*result_code != 0) return;
    auto made = std::make_unique<FuseListing>(operations_, std::move(path), enumeration->mask);
    *result_code = made->Read();
    if (*result_code != 0) return;
    // The old listing goes only after the new one has been read, so a failed restart leaves the
    // context pointing to a live one. On the first request it is null, and nothing is deleted.
    delete listing;
    listing = made.release();
    enumeration->context = reinterpret_cast<intptr_t>(listing);
  }
  const FuseDirEntry* entry = listing->Next();
  if (entry == nullptr) return;
  CopyText(entry->name, &found->name);
  InformationFromFuse(entry->stat, found);
}

void FuseTarnCore::FireCloseDirectoryEnumeration(TarnEventFile*, int64_t enumeration_context, int32_t*) {
  // The context is still 0 if no listing was ever read, and deleting null does nothing.
  delete ListingOf(enumeration_context);
}

}  // namespace tarn
