#include "remote.h"

#include <dirent.h>
#include <fcntl.h>

#include <cerrno>
#include <chrono>
#include <memory>
#include <thread>

namespace {

constexpr char kOffline[] = ".offline";

int ErrorOf(int result) {
  return result < 0 ? errno : 0;
}
int UnlessMissing(int result) {
  return result < 0 && errno != ENOENT ? errno : 0;
}

}  // namespace

int ListFolder(const Beneath& files, const std::string& folder, std::vector<FolderEntry>* entries) {
  Descriptor opened = files.Open(folder, O_RDONLY | O_DIRECTORY);
  if (!opened.IsOpen()) return errno;
  const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(opened.Release()), &closedir);
  if (list == nullptr) return errno;
  while (const dirent* found = readdir(list.get())) {
    FolderEntry entry{found->d_name, {}};
    if (entry.name == "." || entry.name == "..") continue;
    if (fstatat(dirfd(list.get()), found->d_name, &entry.status, AT_SYMLINK_NOFOLLOW) != 0) continue;
    if (S_ISREG(entry.status.st_mode) || S_ISDIR(entry.status.st_mode)) entries->push_back(std::move(entry));
  }
  return 0;
}

bool Remote::IsThere() const {
  return files_.IsOpen() && faccessat(files_.Root(), kOffline, F_OK, 0) != 0;
}

int Remote::Ask() const {
  std::this_thread::sleep_for(std::chrono::milliseconds(round_trip_));
  return IsThere() ? 0 : ENETDOWN;
}

int Remote::List(const std::string& folder, std::vector<FolderEntry>* entries) const {
  const int error = Ask();
  return error != 0 ? error : ListFolder(files_, folder, entries);
}

int Remote::Read(const std::string& path, int64_t position, char* buffer, int64_t count,
                 int64_t* read) const {
  if (int error = Ask()) return error;
  const Descriptor file = files_.Open(path, O_RDONLY);
  if (!file.IsOpen()) return errno;
  for (*read = 0; *read < count;) {
    const ssize_t piece =
        pread(file.Get(), buffer + *read, static_cast<size_t>(count - *read), position + *read);
    if (piece < 0) return errno;
    if (piece == 0) break;
    *read += piece;
  }
  return 0;
}

int Remote::Write(const std::string& path, int64_t size, int64_t position, const char* bytes,
                  int64_t count) const {
  if (int error = Ask()) return error;
  constexpr mode_t kPrivate = 0600;  // until SetAttributes
  const Descriptor file = files_.MakeFile(path, kPrivate);
  if (!file.IsOpen() || ftruncate(file.Get(), size) != 0) return errno;
  for (int64_t done = 0; done < count;) {
    const ssize_t piece =
        pwrite(file.Get(), bytes + done, static_cast<size_t>(count - done), position + done);
    if (piece < 0) return errno;
    done += piece;
  }
  return ErrorOf(fdatasync(file.Get()));
}

int Remote::SetAttributes(const std::string& path, const struct stat& status) const {
  const Descriptor file = files_.Open(path, O_RDONLY | O_NONBLOCK);
  const timespec times[] = {status.st_atim, status.st_mtim};
  if (!file.IsOpen() || fchmod(file.Get(), status.st_mode & ALLPERMS) != 0) return errno;
  return ErrorOf(futimens(file.Get(), times));
}

bool Remote::Has(const std::string& path) const {
  struct stat status;
  return Ask() == 0 && files_.GetStatus(path, &status) == 0;
}

int Remote::MakeFolder(const std::string& path) const {
  if (int error = Ask()) return error;
  return files_.MakeFolder(path) == 0 || errno == EEXIST ? 0 : errno;
}

int Remote::Remove(const std::string& path) const {
  if (int error = Ask()) return error;
  return UnlessMissing(files_.Find(path).With([](int folder, const char* name) {
    const int result = unlinkat(folder, name, 0);
    return result != 0 && errno == EISDIR ? unlinkat(folder, name, AT_REMOVEDIR) : result;
  }));
}

int Remote::Rename(const std::string& from, const std::string& to) const {
  if (int error = Ask()) return error;
  int result = files_.Rename(from, to);
  if (result < 0 && errno == ENOENT) {  // perhaps it goes to a new folder
    files_.MakeFoldersTo(to);
    result = files_.Rename(from, to);
  }
  return UnlessMissing(result);
}
