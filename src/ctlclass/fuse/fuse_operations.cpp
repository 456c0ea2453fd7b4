/*
 * Turns calls for file system operations into events and what their handlers leave behind into one
 * result. Raise clears the component's event error, gives the handler a result that starts at 0
 * and takes that result or, if it is still 0, the event error. Finish then makes a failure the
 * component's last error. Read and Write go through Transfer instead, because their positive
 * results are byte counts, while Destroy has no result at all.
 */
#include "ctlclass/fuse/fuse_operations.h"

#include <algorithm>

#include "platform/errors.h"
#include "platform/system/process.h"

namespace tarn {

namespace {

// No file gives handle 0, which is also what a FuseFile has before a handler sets one.
int64_t HandleOf(const FuseFile* file) {
  return file ? file->handle : 0;
}

}  // namespace

// The sign tells two kinds of failure apart. A negative errno such as -2 is looked up as errno 2
// for its message, but goes to SetError still negative; a positive code goes to
// SetErrorFromSystem. 0 leaves the last error as it was.
int FuseOperations::Finish(int result) {
  if (result < 0) {
    int error = platform::ErrorFromErrno(-result);
    return component_.SetError(result, platform::ErrorMessage(error).c_str());
  }
  return result == 0 ? 0 : component_.SetErrorFromSystem(result);
}

int FuseOperations::Raise(FunctionRef<void(int32_t*)> fire) {
  // The event error is read after the handler returns, so one left from an earlier event would
  // count as this one's failure.
  component_.ClearEventError();
  int32_t result = 0;
  fire(&result);
  // A result that the handler set itself goes before the event error.
  return Finish(result ? result : component_.EventErrorCode());
}

// For events whose result is also the number of bytes.
int FuseOperations::Transfer(FunctionRef<void(int32_t*)> fire, int64_t* moved) {
  component_.ClearEventError();
  int32_t result = 0;
  fire(&result);
  // A result of 4096 means 4096 bytes here and not error 4096, so a positive code can only arrive
  // as the event error. On failure `moved` is not written.
  if (result < 0) return Finish(result);
  if (int error = component_.EventErrorCode()) return Finish(error);
  *moved = result;
  return 0;
}

int FuseOperations::Init() {
  return Raise([&](int32_t* result) { events_.FireInit(result); });
}
void FuseOperations::Destroy() {
  events_.FireDestroy();
}
int FuseOperations::StatFS(FuseVolumeSize* size) {
  constexpr int64_t kUsualBlock = 512;
  int error = Raise([&](int32_t* result) { events_.FireStatFS(u"/", size, result); });
  // Filled in after the event, so a handler may give block counts alone: 1000 blocks then mean
  // 512,000 bytes.
  if (size->block_size == 0) size->block_size = kUsualBlock;
  return error;
}

int FuseOperations::Access(const std::u16string& path, int32_t mask) {
  return Raise([&](int32_t* result) { events_.FireAccess(path.c_str(), mask, result); });
}
int FuseOperations::Chmod(const std::u16string& path, int32_t mode) {
  return Raise([&](int32_t* result) { events_.FireChmod(path.c_str(), mode, result); });
}
int FuseOperations::Chown(const std::u16string& path, int32_t user, int32_t group) {
  return Raise([&](int32_t* result) { events_.FireChown(path.c_str(), user, group, result); });
}
int FuseOperations::GetAttr(const std::u16string& path, FuseStat* stat) {
  // The root starts out as a folder, so that a handler which leaves the mode alone still describes
  // it rightly.
  const int32_t preset = path == u"/" ? int32_t{FuseMode::kDirectory} : 0;
  *stat = {};
  stat->mode = preset;
  stat->user = static_cast<int32_t>(platform::GetCurrentUserId());
  stat->group = static_cast<int32_t>(platform::GetCurrentGroupId());
  int error = Raise([&](int32_t* result) { events_.FireGetAttr(path.c_str(), stat, result); });
  // An unchanged mode counts as no answer and gets 0755: the root ends as 0x4000 | 0755, another
  // path as plain 0755 without a type.
  if (stat->mode == preset) stat->mode |= FuseMode::kUsual;
  return error;
}
int FuseOperations::MkDir(const std::u16string& path, int32_t mode) {
  return Raise([&](int32_t* result) { events_.FireMkDir(path.c_str(), mode, result); });
}
int FuseOperations::ReadDir(const std::u16string& path, int64_t filler_info) {
  return Raise([&](int32_t* result) { events_.FireReadDir(path.c_str(), filler_info, result); });
}
int FuseOperations::Rename(const std::u16string& old_path, const std::u16string& new_path, bool replaces) {
  constexpr int32_t kNoFlags = 0, kNoReplace = 1;
  constexpr int kUnknownFlags = -22;  // an errno
  const auto rename = [&](int32_t flags) {
    return Raise(
        [&](int32_t* result) { events_.FireRename(old_path.c_str(), new_path.c_str(), flags, result); });
  };
  // A replacing rename skips the first event and goes out once, with flags 0. Otherwise kNoReplace
  // is tried first, and -22 alone leads to a second event without flags; another error, such as
  // -17 (EEXIST), is returned as it is.
  const int error = replaces ? kUnknownFlags : rename(kNoReplace);
  return error == kUnknownFlags ? rename(kNoFlags) : error;
}
int FuseOperations::RmDir(const std::u16string& path) {
  return Raise([&](int32_t* result) { events_.FireRmDir(path.c_str(), result); });
}
int FuseOperations::Unlink(const std::u16string& path) {
  return Raise([&](int32_t* result) { events_.FireUnlink(path.c_str(), result); });
}
int FuseOperations::UTime(const std::u16string& path, int64_t access_time, int64_t modification_time) {
  return Raise(
      [&](int32_t* result) { events_.FireUTime(path.c_str(), access_time, modification_time, result); });
}

int FuseOperations::Create(const std::u16string& path, int32_t mode, FuseFile* file) {
  return Raise([&](int32_t* result) { events_.FireCreate(path.c_str(), mode, file, result); });
}
int FuseOperations::Open(const std::u16string& path, FuseFile* file) {
  return Raise([&](int32_t* result) { events_.FireOpen(path.c_str(), file, result); });
}
int FuseOperations::Flush(const std::u16string& path, const FuseFile& file) {
  return Raise([&](int32_t* result) { events_.FireFlush(path.c_str(), file.handle, result); });
}
int FuseOperations::Release(const std::u16string& path, const FuseFile& file) {
  return Raise([&](int32_t* result) { events_.FireRelease(path.c_str(), file, result); });
}
int FuseOperations::FSync(const std::u16string& path, const FuseFile* file) {
  constexpr int32_t kDataAndMetadata = 0;
  return Raise(
      [&](int32_t* result) { events_.FireFSync(path.c_str(), HandleOf(file), kDataAndMetadata, result); });
}

int FuseOperations::Read(const std::u16string& path, const FuseFile* file, void* buffer, int64_t size,
                         int64_t offset, int64_t* read) {
  size = std::min<int64_t>(size, INT32_MAX);  // the result is an int
  return Transfer(
      [&](int32_t* result) { events_.FireRead(path.c_str(), HandleOf(file), buffer, size, offset, result); },
      read);
}
int FuseOperations::Write(const std::u16string& path, const FuseFile* file, const void* buffer, int64_t size,
                          int64_t offset, int64_t* written) {
  // Of 3,221,225,472 bytes the handler is offered the first 2,147,483,647; the caller has to go on
  // from `written`.
  size = std::min<int64_t>(size, INT32_MAX);
  return Transfer(
      [&](int32_t* result) { events_.FireWrite(path.c_str(), HandleOf(file), buffer, size, offset, result); },
      written);
}

int FuseOperations::Truncate(const std::u16string& path, const FuseFile* file, int64_t size) {
  // Stands in for the missing open file, so that the handler gets a handle from an Open of its
  // own.
  FuseFile opened;
  if (file == nullptr)
    if (int error = Open(path, &opened)) return error;
  int error = Raise([&](int32_t* result) {
    events_.FireTruncate(path.c_str(), HandleOf(file ? file : &opened), size, result);
  });
  // Follows a failed truncation too, since the Open succeeded; the truncation's result is the one
  // returned.
  if (file == nullptr) (void)Release(path, opened);
  return error;
}
int FuseOperations::FAllocate(const std::u16string& path, const FuseFile* file, int64_t size) {
  // As in Linux's fallocate, 1 reserves space without changing the file's length, which is
  // Truncate's business.
  constexpr int32_t kKeepSize = 1;
  constexpr int64_t kFromTheStart = 0;
  return Raise([&](int32_t* result) {
    events_.FireFAllocate(path.c_str(), HandleOf(file), kKeepSize, kFromTheStart, size, result);
  });
}
int FuseOperations::Lock(const std::u16string& path, const FuseFile* file, const FuseLock& lock) {
  return Raise([&](int32_t* result) { events_.FireLock(path.c_str(), HandleOf(file), lock, result); });
}

}  // namespace tarn
