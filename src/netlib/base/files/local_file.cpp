#include "netlib/base/files/local_file.h"

#include <algorithm>
#include <climits>

#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/base/errors.h"
#include "netlib/base/files/wide_name.h"
#include "platform/clock/times.h"
#include "platform/files/names.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

using platform::Disposition;
using platform::FileAccess;
using platform::FileOptions;
using platform::FileShare;
using platform::SeekFrom;

constexpr FileOptions kExistingForWrite{.access = FileAccess::kReadWrite};
constexpr FileOptions kForAdding{
    .access = FileAccess::kReadWrite, .disposition = Disposition::kOpenAlways, .appends = true};
constexpr FileOptions kNew{
    .access = FileAccess::kWrite, .share = FileShare::kNone, .disposition = Disposition::kCreateNew};
constexpr FileOptions kEmptied{
    .access = FileAccess::kWrite, .share = FileShare::kNone, .disposition = Disposition::kCreateAlways};

}  // namespace

int LocalFile::OpenWith(const char16_t* name, const FileOptions& options, int64_t start, int open_error) {
  if (platform::CreateFile(name, options, &file_) != 0)
    return start == 0 ? open_error : static_cast<int>(FileError::kSeekFailed);
  if (start == 0 || Seek(start, SeekFrom::kBegin) >= 0) return FileError::kNone;
  Close();
  return FileError::kSeekFailed;
}

int LocalFile::OpenRead(const char16_t* name, int64_t start) {
  return OpenWith(name, {}, start, FileError::kOpenFailed);
}

int LocalFile::OpenReadNarrow(const char* name, int64_t start, int code_page) {
  return WithWideName(name, code_page, [&](const char16_t* wide) { return OpenRead(wide, start); });
}

int LocalFile::Open(const char16_t* name, int64_t start, bool create) {
  return OpenWith(name, create && start == 0 ? kEmptied : kExistingForWrite, start, FileError::kCreateFailed);
}

int LocalFile::OpenEx(const char* name, int64_t start, int code_page, bool create) {
  return WithWideName(name, code_page, [&](const char16_t* wide) { return Open(wide, start, create); });
}

int LocalFile::OpenForWrite(const char* name) {
  return WithWideName(name, platform::CodePage::kSystem,
                      [&](const char16_t* wide) { return OpenForWriteW(wide); });
}

int LocalFile::OpenForWriteW(const char16_t* name) {
  if (int error = OpenWith(name, kForAdding, 0, FileError::kCreateFailed)) return error;
  if (Seek(0, SeekFrom::kEnd) >= 0) return FileError::kNone;
  Close();
  return FileError::kSeekFailed;
}

int LocalFile::CreateNew(const char* name) {
  return WithWideName(name, platform::CodePage::kSystem,
                      [&](const char16_t* wide) { return CreateNewW(wide); });
}

int LocalFile::CreateNewW(const char16_t* name) {
  return OpenWith(name, kNew, 0, FileError::kCreateFailed);
}

int LocalFile::Create(const char* name, unsigned attributes) {
  return WithWideName(name, platform::CodePage::kSystem,
                      [&](const char16_t* wide) { return CreateW(wide, attributes); });
}

int LocalFile::CreateW(const char16_t* name, unsigned attributes) {
  FileOptions options = kEmptied;
  options.read_only_attribute = attributes & platform::FileAttribute::kReadOnly;
  return OpenWith(name, options, 0, FileError::kCreateFailed);
}

int LocalFile::Close() {
  return !IsOpen() || platform::CloseHandle(&file_) == 0 ? FileError::kNone : FileError::kWriteFailed;
}

int LocalFile::Read(void* buffer, int count) {
  for (int done = 0, read = 0; done < count; done += read) {
    if (int error = ReadSome(static_cast<char*>(buffer) + done, count - done, &read)) return error;
    if (read > 0) continue;
    Close();
    return FileError::kTooShort;
  }
  return IsOpen() ? FileError::kNone : FileError::kNotOpen;
}

int LocalFile::ReadSome(void* buffer, int count, int* read) {
  if (!IsOpen()) return FileError::kNotOpen;
  size_t result = 0;
  if (platform::ReadFile(file_, buffer, static_cast<size_t>(std::max(count, 0)), &result) != 0) {
    Close();
    return FileError::kReadFailed;
  }
  *read = static_cast<int>(result);
  return FileError::kNone;
}

int LocalFile::Write(const void* bytes, int count) {
  if (!IsOpen()) return FileError::kNotOpen;
  if (platform::WriteFile(file_, bytes, static_cast<size_t>(std::max(count, 0))) == 0)
    return FileError::kNone;
  Close();
  return FileError::kWriteFailed;
}

int64_t LocalFile::SeekCurrent(int64_t distance) {
  return Seek(distance, SeekFrom::kCurrent);
}

int64_t LocalFile::Seek(int64_t distance, SeekFrom from) {
  int64_t position = 0;
  return platform::SetFilePointer(file_, distance, from, &position) == 0 ? position : -1;
}

int64_t LocalFile::Length() const {
  uint64_t size = 0;
  return platform::GetFileSize(file_, &size) == 0 ? static_cast<int64_t>(size) : -1;
}

int LocalFile::SetLength(int64_t length) {
  return platform::SetEndOfFile(file_, static_cast<uint64_t>(length)) == 0 ? FileError::kNone
                                                                           : FileError::kWriteFailed;
}

void LocalFile::SetTimesLocal(int64_t local_millis) {
  platform::FileTime time = 0;
  if (platform::LocalFileTimeToFileTime(platform::FileTimeFromUnixMillis(local_millis), &time) == 0)
    (void)platform::SetFileTime(file_, {.creation = time, .last_access = time, .last_write = time});
}

int ReadWholeFile(const char* name, ByteString& out) {
  String wide;
  if (Utf8NameToUtf16(name, wide)) return ReadWholeFileW(wide.Utf16(), out);
  return WithWideName(name, platform::CodePage::kSystem,
                      [&](const char16_t* wide_name) { return ReadWholeFileW(wide_name, out); });
}

int ReadWholeFileW(const char16_t* name, ByteString& out) {
  LocalFile file;
  if (int error = file.OpenRead(name, 0)) return error;
  int64_t length = file.Length();
  if (length < 0) return FileError::kReadFailed;
  if (length > INT_MAX) return Error::kOutOfMemory;
  if (int error = out.Assign(static_cast<int>(length), nullptr)) return error;
  return file.Read(out.Data(), out.Length());
}

}  // namespace tarn
