#include "platform/files/scattered.h"

#include <limits.h>
#include <sys/uio.h>

#include <algorithm>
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

}  // namespace tarn::platform
