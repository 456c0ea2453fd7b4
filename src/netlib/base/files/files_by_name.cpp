#include "netlib/base/files/files_by_name.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "netlib/base/files/local_file.h"
#include "netlib/base/files/path_text.h"
#include "netlib/base/files/wide_name.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"
#include "platform/system/accounts.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

using platform::FileAttribute;
using platform::FileAttributeData;
using platform::SystemError;

int QueryAttributes(const char* name, int code_page, FileAttributeData* data) {
  return WithWideName(name, code_page,
                      [&](const char16_t* wide) { return platform::GetFileAttributesEx(wide, data); });
}

int OpenForAttributes(const char* name, int code_page, platform::File* file) {
  constexpr platform::FileOptions kOptions{.access = platform::FileAccess::kAttributes, .folders_too = true};
  return WithWideName(name, code_page,
                      [&](const char16_t* wide) { return platform::CreateFile(wide, kOptions, file); });
}

constexpr int kTimesFailed = 1;

}  // namespace

bool PathExists(const char* name, int code_page) {
  FileAttributeData data;
  switch (QueryAttributes(name, code_page, &data)) {
    case SystemError::kFileNotFound:
    case SystemError::kPathNotFound:
    case SystemError::kInvalidDrive:
    case SystemError::kNotReady:
    case SystemError::kInvalidName:
    case Error::kConversionFailed:
      return false;
    default:
      return true;
  }
}

bool IsDirectoryByName(const char* name, int code_page) {
  FileAttributeData data;
  return QueryAttributes(name, code_page, &data) == 0 && (data.attributes & FileAttribute::kDirectory) != 0;
}

unsigned GetFileDosAttributes(const char* name, int code_page) {
  constexpr unsigned kReported = FileAttribute::kReadOnly | FileAttribute::kHidden | FileAttribute::kSystem |
                                 FileAttribute::kDirectory | FileAttribute::kArchive;
  FileAttributeData data;
  if (QueryAttributes(name, code_page, &data) != 0) return 0;
  if (data.attributes & FileAttribute::kDevice) data.attributes |= FileAttribute::kDirectory;
  return data.attributes & kReported;
}

std::optional<platform::FileId> GetFileIdByName(const char* name, int code_page) {
  platform::FileId id;
  int error =
      WithWideName(name, code_page, [&](const char16_t* wide) { return platform::GetFileId(wide, &id); });
  return error ? std::nullopt : std::optional(id);
}

void ClearReadOnlyByName(const char* name, int code_page) {
  (void)WithWideName(name, code_page,
                     [](const char16_t* wide) { return platform::SetFileAttributes(wide, 0); });
}

int DeleteFileByName(const char* name, int code_page) {
  platform::SetLastError(SystemError::kNone);
  return WithWideName(name, code_page, platform::DeleteFile);
}

int RemoveDirectoryByName(const char* name, int code_page) {
  return WithWideName(name, code_page, platform::RemoveDirectory);
}

int MoveFileByName(const char* from, const char* to, int code_page) {
  return WithWideName(from, code_page, [&](const char16_t* wide_from) {
    return WithWideName(to, code_page,
                        [&](const char16_t* wide_to) { return platform::MoveFile(wide_from, wide_to); });
  });
}

int CreateFileOfSize(const char* name, int64_t size, int code_page) {
  constexpr platform::FileOptions kNewFile{.access = platform::FileAccess::kWrite,
                                           .share = platform::FileShare::kNone,
                                           .disposition = platform::Disposition::kCreateNew};
  return WithWideName(name, code_page, [&](const char16_t* wide) {
    platform::File file;
    if (platform::CreateFile(wide, kNewFile, &file) != 0) return static_cast<int>(FileError::kCreateFailed);
    return platform::SetEndOfFile(file, static_cast<uint64_t>(std::max<int64_t>(size, 0)));
  });
}

int64_t GetFileSizeByName(const char* name, int code_page) {
  LocalFile file;
  return file.OpenReadNarrow(name, 0, code_page) == 0 ? file.Length() : 0;
}

int64_t GetFileModifiedTimeLocal(const char* name, int code_page) {
  FileAttributeData data;
  platform::FileTime local = 0;
  if (QueryAttributes(name, code_page, &data) != 0) return 0;
  if (platform::FileTimeToLocalFileTime(data.times.last_write, &local) != 0) return 0;
  return platform::UnixMillisFromFileTime(local);
}

int GetFileTimesUtc(const char* name, int64_t* write, int64_t* access, int64_t* creation, int code_page) {
  platform::File file;
  platform::FileTimes times;
  if (OpenForAttributes(name, code_page, &file) != 0) return FileError::kOpenFailed;
  if (platform::GetFileTime(file, &times) != 0) return kTimesFailed;
  *write = platform::UnixMillisFromFileTime(times.last_write);
  *access = platform::UnixMillisFromFileTime(times.last_access);
  *creation = platform::UnixMillisFromFileTime(times.creation);
  return 0;
}

int SetFileTimesUtc(const char* name, int64_t write, int64_t access, int64_t creation, int code_page) {
  if (write <= 0 && access <= 0 && creation <= 0) return 0;
  auto given = [](int64_t millis) { return millis > 0 ? platform::FileTimeFromUnixMillis(millis) : 0; };
  platform::File file;
  if (OpenForAttributes(name, code_page, &file) != 0) return FileError::kOpenFailed;
  platform::FileTimes times{
      .creation = given(creation), .last_access = given(access), .last_write = given(write)};
  return platform::SetFileTime(file, times) == 0 ? 0 : kTimesFailed;
}

int SetFileTimesLocal(const char* name, int64_t local_millis, int code_page) {
  platform::File file;
  platform::FileTime time = 0;
  if (OpenForAttributes(name, code_page, &file) != 0) return FileError::kOpenFailed;
  if (platform::LocalFileTimeToFileTime(platform::FileTimeFromUnixMillis(local_millis), &time) == 0)
    (void)platform::SetFileTime(file, {.creation = time, .last_access = time, .last_write = time});
  return 0;
}

int GetFileOwnerAndGroup(const char* name, int code_page, ByteString& owner, ByteString& group) {
  platform::Account owner_account, group_account;
  int error = WithWideName(name, code_page, [&](const char16_t* wide) {
    return platform::GetFileAccounts(wide, &owner_account, &group_account);
  });
  if (error) return Error::kRefused;
  if (owner.Assign(owner_account.domain + "\\" + owner_account.name) != 0) return Error::kRefused;
  return group.Assign(group_account.domain + "\\" + group_account.name) == 0 ? 0 : Error::kRefused;
}

int GetFullPathNameOf(const char* name, ByteString& out, int code_page) {
  if (IsNullOrEmpty(name)) return out.AssignSz(name);
  return WithWideName(name, code_page, [&](const char16_t* wide) {
    std::u16string full;
    if (platform::GetFullPathName(wide, &full) != 0) return out.AssignSz(name);
    if (int error = out.AssignMultiByteFromUtf16(full.c_str(), code_page)) return error;
    if (int error = out.Assign(out.Length() - 1, nullptr)) return error;  // the terminator
    return IsDirectoryByName(out.Data(), code_page) ? Path::AddTrailingSeparator(out.Data(), out) : 0;
  });
}

}  // namespace tarn
