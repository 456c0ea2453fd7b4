#include "backend.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <chrono>
#include <thread>

namespace {

int VersionOf(const Descriptor& file, Version* version) {
  struct stat status;
  if (fstat(file.Get(), &status) != 0) return errno;
  *version = {status.st_size, status.st_mtim.tv_sec * int64_t{1'000'000'000} + status.st_mtim.tv_nsec};
  return S_ISREG(status.st_mode) ? 0 : EISDIR;
}

}  // namespace

void Backend::Behave(Answers answers, int delay) {
  answers_ = answers;
  delay_ = delay;
}

int Backend::Begin() const {
  std::this_thread::sleep_for(std::chrono::milliseconds(delay_));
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
  const Descriptor file = folder_.Open("/" + name, O_PATH);
  if (file.IsOpen()) return VersionOf(file, version);
  if (errno != ENOENT) return errno;
  *version = {};
  return 0;
}

int Backend::Read(const std::string& name, int64_t position, char* buffer, int64_t count, int64_t* read) {
  if (int error = Begin()) return error;
  const Descriptor file = folder_.Open("/" + name, O_RDONLY);
  if (!file.IsOpen()) return errno;
  for (*read = 0, count = Cut(count); *read < count;) {
    const ssize_t piece =
        pread(file.Get(), buffer + *read, static_cast<size_t>(count - *read), position + *read);
    if (piece < 0) return errno;
    if (piece == 0) break;
    *read += piece;
  }
  return 0;
}

int Backend::Write(const std::string& name, int64_t file_size, int64_t position, const char* bytes,
                   int64_t count, int64_t* written, Version* version) {
  if (int error = Begin()) return error;
  const Descriptor file = folder_.MakeFile("/" + name, 0666);
  if (!file.IsOpen() || ftruncate(file.Get(), file_size) != 0) return errno;
  for (*written = 0, count = Cut(count); *written < count;) {
    const ssize_t piece =
        pwrite(file.Get(), bytes + *written, static_cast<size_t>(count - *written), position + *written);
    if (piece < 0) return errno;
    *written += piece;
  }
  return fdatasync(file.Get()) != 0 ? errno : VersionOf(file, version);
}

int Backend::Remove(const std::string& name) {
  if (int error = Begin()) return error;
  const Place place = folder_.Find("/" + name);
  if (!place.folder.IsOpen()) return errno;
  return unlinkat(place.folder.Get(), place.name.c_str(), 0) == 0 || errno == ENOENT ? 0 : errno;
}
