#include "drvsuplib/install/files.h"

#include <utility>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/pending.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/machines.h"
#include "platform/errors.h"
#include "platform/files/copy.h"
#include "platform/files/file_version.h"
#include "platform/files/files.h"
#include "platform/system/pending_renames.h"

namespace tarn {

using platform::FileAttribute;
using platform::SystemError;

namespace {

bool LogBoth(const char* from, const char* to, const std::u16string& source, const std::u16string& target) {
  DsLogCallFailure(from, kLastError, DsLogFormat("%S", source.c_str()));
  DsLogCallFailure(to, kLastError, DsLogFormat("%S", target.c_str()));
  return false;
}

bool Copy(const std::u16string& source, const std::u16string& target) {
  return platform::CopyFile(source.c_str(), target.c_str()) == 0 ||
         LogBoth("CopyFile (from)", "CopyFile (to)", source, target);
}

bool Move(const std::u16string& source, const std::u16string& target, unsigned options) {
  return platform::MoveFileEx(source.c_str(), target.empty() ? nullptr : target.c_str(), options) == 0;
}

bool Replace(const std::u16string& source, const std::u16string& target) {
  return Move(source, target, MoveOption::kReplaceExisting);
}

// The restart moves `source` onto `target`, or deletes it without one.
bool Schedule(const std::u16string& source, const std::u16string& target) {
  unsigned options = MoveOption::kDelayUntilRestart;
  if (!target.empty()) options |= MoveOption::kReplaceExisting;
  if (Move(source, target, options)) return true;
  DsLogError(platform::GetLastError());
  return false;
}

void DeleteQuietly(const std::u16string& path) {
  const int error = platform::GetLastError();
  (void)!platform::DeleteFile(path.c_str());
  platform::SetLastError(error);
}

// A file's new contents, beside the place that they are for. Nothing there is touched before they are complete: a full
// disk or an unreadable source costs nobody his driver. Deleted again unless it was moved.
class StagedCopy {
 public:
  StagedCopy(const std::u16string& source, const std::u16string& target)
      : path_(DsMakeUniqueFileName(target)) {
    if (path_.empty()) return;
    if (!Copy(source, path_))
      path_.clear();
    else if (!Flush())
      Discard();
  }
  ~StagedCopy() {
    if (!path_.empty()) Discard();
  }
  StagedCopy(const StagedCopy&) = delete;
  StagedCopy& operator=(const StagedCopy&) = delete;

  explicit operator bool() const { return !path_.empty(); }
  bool MoveTo(const std::u16string& target) {
    if (!Replace(path_, target)) return false;
    path_.clear();
    return true;
  }
  bool MoveAtRestart(const std::u16string& target) {
    if (!Schedule(path_, target)) return false;
    path_.clear();
    return true;
  }

 private:
  // A power cut must not leave a file in the old one's place whose contents were still on their way.
  bool Flush() const {
    platform::File file;
    return platform::CreateFile(path_.c_str(), {}, &file) == 0 && platform::FlushFileBuffers(file) == 0;
  }
  void Discard() {
    DeleteQuietly(path_);
    path_.clear();
  }

  std::u16string path_;
};

bool DeleteNowOrAtRestart(const std::u16string& path, bool* restart) {
  if (!DsCancelPendingOperations(path)) return false;
  unsigned attributes = 0;
  const int error = platform::GetFileAttributes(path.c_str(), &attributes);
  if (error == SystemError::kFileNotFound || error == SystemError::kPathNotFound) return true;
  if (error == 0 && attributes & FileAttribute::kReadOnly)
    (void)!platform::SetFileAttributes(path.c_str(), attributes & ~FileAttribute::kReadOnly);
  if (platform::DeleteFile(path.c_str()) == 0) return true;
  *restart = true;
  return Schedule(path, {});
}

}  // namespace

bool DsCopyFile(const std::u16string& source, const std::u16string& target, bool fail_if_exists) {
  FsRedirectionOff off;
  if (fail_if_exists) return Copy(source, target);
  StagedCopy copy(source, target);
  return copy && (copy.MoveTo(target) || LogBoth("CopyFile (from)", "CopyFile (to)", source, target));
}

bool DsMoveFileEx(const std::u16string& source, const std::u16string& target, unsigned options) {
  FsRedirectionOff off;
  if (Move(source, target, options)) return true;
  if (platform::GetLastError() != SystemError::kNotSameDevice)
    return LogBoth("MoveFileEx (from)", "MoveFileEx (to)", source, target);
  const std::u16string copy = DsMakeUniqueFileName(target);
  if (copy.empty() || !Copy(source, copy)) return false;
  if (!Move(copy, target, options)) {
    DeleteQuietly(copy);
    return LogBoth("MoveFileEx (from)", "MoveFileEx (to)", source, target);
  }
  (void)!platform::DeleteFile(source.c_str());
  platform::SetLastError(SystemError::kNotSameDevice);
  return true;
}

std::u16string DsMakeUniqueFileName(const std::u16string& path) {
  constexpr int kMostNames = 1000;
  for (int n = 0; n < kMostNames; ++n) {
    const std::string number = std::to_string(n);
    const std::u16string name = path + u"_" + std::u16string(number.begin(), number.end());
    unsigned attributes = 0;
    const int error = platform::GetFileAttributes(name.c_str(), &attributes);
    if (error == SystemError::kFileNotFound) return name;
    if (error == SystemError::kPathNotFound) return {};
  }
  platform::SetLastError(SystemError::kNoMoreFiles);
  return {};
}

bool DsReplaceFileInUse(const std::u16string& source, const std::u16string& target, bool* restart) {
  FsRedirectionOff off;
  StagedCopy copy(source, target);
  if (!copy) return false;
  const std::u16string aside = target + u".tmp";
  PendingReplacement older;
  const bool has_older = DsFindPendingReplacement(target, &older) && !older.source.empty();
  if (copy.MoveTo(target)) {
    (void)!DsRemovePendingMoveOperations(target);
    if (has_older) DeleteQuietly(older.source);
    return true;
  }
  *restart = true;
  if (Replace(target, aside)) {
    if (copy.MoveTo(target)) {
      (void)!DsRemovePendingMoveOperations(target);
      (void)!DsRemovePendingMoveOperations(aside);
      (void)!Schedule(aside, {});
      return true;
    }
    (void)!Replace(aside, target);
  }
  if (!copy.MoveTo(aside)) {
    DsLogError(platform::GetLastError());
    return false;
  }
  // What was to happen to either file would undo this.
  (void)!DsRemovePendingMoveOperations(target);
  (void)!DsRemovePendingMoveOperations(aside);
  return Schedule(aside, target);
}

bool DsReplaceOrDeleteFile(const std::u16string& source, const std::u16string& target, bool* restart) {
  FsRedirectionOff off;
  if (target.empty()) return DeleteNowOrAtRestart(source, restart);
  StagedCopy copy(source, target);
  if (!copy || !DsCancelPendingOperations(target)) return false;
  if (copy.MoveTo(target)) return true;
  *restart = true;
  return copy.MoveAtRestart(target);
}

bool DsGetFileVersion(const std::u16string& path, uint64_t* version) {
  FsRedirectionOff off;
  if (platform::GetFileVersion(path.c_str(), version) == 0) return true;
  DsLogCallFailure("GetFileVersionInfo", kLastError, DsLogFormat("%S", path.c_str()));
  return false;
}

bool DsCompareFileVersions(const std::u16string& first, const std::u16string& second, int* result) {
  uint64_t versions[2];
  if (!DsGetFileVersion(first, &versions[0]) || !DsGetFileVersion(second, &versions[1])) return false;
  *result = versions[0] == versions[1] ? 0 : versions[0] > versions[1] ? 1 : -1;
  return true;
}

static bool IsNewerFile(const std::u16string& installed, const std::u16string& file, bool overwrite_same) {
  int result = 1;
  if (!DsFileExists(installed) || !DsCompareFileVersions(file, installed, &result)) return true;
  return result > 0 || (result == 0 && overwrite_same);
}

bool DsIsReplacementFor(const std::u16string& installed, const std::u16string& file, bool overwrite_same) {
  PendingReplacement pending;
  if (!DsFindPendingReplacement(installed, &pending) || !pending.is_pending)
    return IsNewerFile(installed, file, overwrite_same);
  return pending.source.empty() || IsNewerFile(pending.source, file, overwrite_same);
}

static bool HasAttributes(const std::u16string& path, bool wants_directory) {
  FsRedirectionOff off;
  unsigned attributes = 0;
  if (platform::GetFileAttributes(path.c_str(), &attributes) != 0) return false;
  if (((attributes & FileAttribute::kDirectory) != 0) != wants_directory) return false;
  platform::SetLastError(0);
  return true;
}

bool DsFileExists(const std::u16string& path) {
  return HasAttributes(path, false);
}

bool DsDirectoryExistsEx(const std::u16string& path) {
  return HasAttributes(path, true);
}

std::u16string_view DsGetFilePart(std::u16string_view path) {
  return path.substr(path.find_last_of(u"\\/") + 1);
}

}  // namespace tarn
