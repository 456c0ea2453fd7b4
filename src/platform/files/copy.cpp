/*
 * Copies a file by streaming its contents through a buffer into a newly made file, then adds the
 * right to run and sets the times; also deletes folder trees and makes folders for one user. An
 * error number that comes back is also the thread's last error. Writing steps pass through
 * CountFileChange, so a test can stop a copy between two parts.
 */
#include "platform/files/copy.h"

#include <sys/stat.h>

#include <cerrno>
#include <filesystem>
#include <vector>

#include "platform/errors.h"
#include "platform/files/faults.h"
#include "platform/files/files.h"
#include "platform/files/names.h"
#include "platform/files/paths.h"

namespace tarn::platform {

namespace {

int CopyContents(const File& from, const File& to) {
  std::vector<char> part(1 << 16);
  for (;;) {
    size_t read = 0;
    if (int error = ReadFile(from, part.data(), part.size(), &read)) return error;
    if (read == 0) return 0;
    if (int error = CountFileChange()) return error;
    if (int error = WriteFile(to, part.data(), read)) return error;
  }
}

// For everybody who may read the copy.
bool CopyRightToRun(const File& from, const File& to) {
  constexpr int kReadToRun = 2;  // bits between a right to read and the same one's to run
  struct stat source, copy;
  if (fstat(from.Descriptor(), &source) != 0 || fstat(to.Descriptor(), &copy) != 0) return false;
  if (!(source.st_mode & S_IXUSR)) return true;
  // A copy made as 0640 has the readers 0440; shifted by two bits they give 0110, and the mode
  // becomes 0750.
  const mode_t readers = copy.st_mode & (S_IRUSR | S_IRGRP | S_IROTH);
  return fchmod(to.Descriptor(), (copy.st_mode & 0777) | readers >> kReadToRun) == 0;
}

int FillCopy(const File& from, File* to) {
  if (int error = CopyContents(from, *to)) return error;
  FileTimes times;
  if (int error = GetFileTime(from, &times)) return error;
  if (!CopyRightToRun(from, *to)) return FailWith(ErrorFromErrno(errno));
  // Has to follow the writes, each of which would move the copy's last write time again.
  if (int error = SetFileTime(*to, times)) return error;
  return CloseHandle(to);
}

}  // namespace

int CopyFile(const char16_t* from, const char16_t* to) {
  File source, copy;
  if (int error = CreateFile(from, {}, &source)) return error;
  const FileOptions new_file = {.access = FileAccess::kWrite, .disposition = Disposition::kCreateNew};
  // A failure here returns before the clean-up below, so a file that already had this name isn't
  // deleted.
  if (int error = CreateFile(to, new_file, &copy)) return error;
  const int error = FillCopy(source, &copy);
  if (error == 0) return 0;
  // FillCopy may have failed in CloseHandle itself, which leaves the copy closed.
  if (copy.IsOpen()) CloseHandle(&copy);
  (void)!DeleteFile(to);
  // Closing and deleting may have set another last error; the first one is what counts.
  return FailWith(error);
}

int DeleteTree(const char16_t* folder) {
  std::string path;
  if (int error = HostPath(folder, &path)) return error;
  std::error_code error;
  const uintmax_t deleted = std::filesystem::remove_all(path, error);
  if (error) return FailWith(ErrorFromErrno(error.value()));
  // remove_all takes a missing path for success and reports 0 deleted, so only the count tells.
  return deleted != 0 ? 0 : FailWithErrno(ENOENT, path);
}

int CreatePrivateDirectory(const char16_t* name) {
  std::string path;
  if (int error = CountFileChange()) return error;
  if (int error = HostPath(name, &path)) return error;
  return mkdir(path.c_str(), S_IRWXU) == 0 ? 0 : FailWithErrno(errno, path);
}

}  // namespace tarn::platform
