#include "platform/files/scattered.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "platform/errors.h"

namespace tarn::platform {

int ReadFileScatter(const File& file, uint64_t offset, std::span<const std::span<uint8_t>> buffers) {
  std::vector<iovec> places;
  while (!buffers.empty()) {
    places.clear();
    size_t count = 0;
    for (const std::span<uint8_t>& buffer : buffers.first(std::min<size_t>(buffers.size(), IOV_MAX))) {
      places.push_back({buffer.data(), buffer.size()});
      count += buffer.size();
    }
    const ssize_t read =
        preadv(file.Descriptor(), places.data(), static_cast<int>(places.size()), static_cast<off_t>(offset));
    if (read != static_cast<ssize_t>(count)) return SystemError::kEndOfFile;
    offset += count;
    buffers = buffers.subspan(places.size());
  }
  return 0;
}

void FetchFile(const File& file, uint64_t offset, uint64_t count) {
  constexpr uint64_t kAtOnce = 64 << 10;  // else the first byte would come no sooner than the last
  for (const uint64_t end = offset + count; offset < end; offset += kAtOnce)
    (void)posix_fadvise(file.Descriptor(), static_cast<off_t>(offset),
                        static_cast<off_t>(std::min(kAtOnce, end - offset)), POSIX_FADV_WILLNEED);
}

int ReserveFile(const File& file, uint64_t offset, uint64_t count) {
  while (fallocate(file.Descriptor(), 0, static_cast<off_t>(offset), static_cast<off_t>(count)) != 0) {
    if (errno == EOPNOTSUPP || errno == ENOSYS) return 0;
    if (errno != EINTR) return ErrorFromErrno(errno);
  }
  return 0;
}

int LengthenFile(const File& file, uint64_t size) {
  while (ftruncate(file.Descriptor(), static_cast<off_t>(size)) != 0)
    if (errno != EINTR) return ErrorFromErrno(errno);
  return 0;
}

bool PunchFile(const File& file, uint64_t offset, uint64_t count) {
  return fallocate(file.Descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(offset),
                   static_cast<off_t>(count)) == 0;
}

}  // namespace tarn::platform
