/*
 * Answers for files below a folder after a set delay and, when told so, with errors or half the
 * bytes. Look, Read and Write start with Begin, and Remove gets there through Look, while
 * Complete, Replace and DeleteLeftovers skip it. A new version comes in pieces through Write, gets
 * its status in Complete and then its place in Replace.
 */
#include "backend.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <chrono>
#include <ctime>
#include <set>
#include <thread>

void Backend::Behave(Answers answers, int delay) {
  answers_ = answers;
  delay_ = delay;
}

int Backend::Begin() const {
  std::this_thread::sleep_for(std::chrono::milliseconds(delay_));
  // kInPart takes the default branch: it succeeds here and takes effect in Cut.
  switch (answers_) {
    case Answers::kWithErrors:
      return EIO;
    case Answers::kNever:
      return ENETDOWN;
    default:
      return 0;
  }
}

int Backend::Look(const std::string& name, Version* version) {
  if (int error = Begin()) return error;
  struct stat status;
  // A missing file is no error: it gives a default Version, which callers tell by its negative
  // size.
  if (folder_.GetStatusNow("/" + name, &status) != 0) return errno == ENOENT ? *version = {}, 0 : errno;
  *version = VersionOf(status);
  return S_ISREG(status.st_mode) ? 0 : EISDIR;
}

int Backend::Read(const std::string& name, int64_t position, char* buffer, int64_t count, int64_t* read,
                  Version* version) {
  if (int error = Begin()) return error;
  const Descriptor file = folder_.Open("/" + name, O_RDONLY);
  if (!file.IsOpen()) return errno;
  // pread may return less than asked, hence the loop. Under kInPart a request for 1000 bytes stops
  // at 500.
  for (*read = 0, count = Cut(count); *read < count;) {
    const ssize_t piece =
        pread(file.Get(), buffer + *read, static_cast<size_t>(count - *read), position + *read);
    if (piece < 0) return errno;
    if (piece == 0) break;
    *read += piece;
  }
  // Asks the open descriptor, since the name may belong to another file by now.
  struct stat status;
  if (fstat(file.Get(), &status) != 0) return errno;
  *version = VersionOf(status);
  return 0;
}

int Backend::Write(const std::string& name, int64_t position, const char* bytes, int64_t count,
                   int64_t* written) {
  if (int error = Begin()) return error;
  const int64_t taken = Cut(count);
  const int error = whole_files_.Send("/" + name, position, bytes, taken);
  *written = error == 0 ? taken : 0;
  return error;
}

int Backend::Complete(const std::string& name, KnownVersions* known) {
  struct stat status = {};
  // With no earlier file to take the status from, the mode is 0644.
  if (folder_.GetStatus("/" + name, &status) != 0) status.st_mode = 0644;
  clock_gettime(CLOCK_REALTIME, &status.st_mtim);
  status.st_atim = status.st_mtim;
  return whole_files_.Complete("/" + name, status, known);
}

int Backend::Replace(const std::string& name, const KnownVersions& known) {
  return whole_files_.Replace("/" + name, known);
}

void Backend::DeleteLeftovers(const std::vector<std::string>& names) const {
  std::set<std::string> folders;
  // "a/b" gives "/a/". Without a slash, npos + 1 is 0 and the folder is "/". The set visits each
  // folder once.
  for (const std::string& name : names) folders.insert("/" + name.substr(0, name.rfind('/') + 1));
  for (const std::string& folder : folders) whole_files_.DeleteLeftovers(folder);
}

int Backend::Remove(const std::string& name, const KnownVersions& known) {
  Version now;
  if (int error = Look(name, &now)) return error;
  if (!known.Has(now)) return EBUSY;
  const int result =
      folder_.Find("/" + name).With([](int folder, const char* file) { return unlinkat(folder, file, 0); });
  // A file that vanished after Look counts as removed.
  return result == 0 || errno == ENOENT ? 0 : errno;
}
