/*
 * Reads into many buffers at once and manages a file's room on the disk: reading ahead, reserving,
 * lengthening and punching holes. The functions work on the file's descriptor and share no state
 * here. After a full-disk error, ReserveFile asks HasRoomOnXfs and PunchFile looks for data, each
 * to see whether the range already is as wanted; if so, the call succeeds all the same.
 */
#include "platform/files/scattered.h"

#include <fcntl.h>
#include <limits.h>
#include <linux/fiemap.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/uio.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

// XFS wants some spare room for each reservation, even where the file has all of it: then a full disk fails for nothing.
bool HasRoomOnXfs(const File& file, uint64_t offset, uint64_t count) {
  struct statfs system;
  if (fstatfs(file.Descriptor(), &system) != 0 || system.f_type != XFS_SUPER_MAGIC) return false;
  for (const uint64_t end = offset + count; offset < end;) {
    // fiemap ends in an array without a size, so room for one extent is added by hand.
    alignas(fiemap) char answer[sizeof(fiemap) + sizeof(fiemap_extent)] = {};
    auto* const map = reinterpret_cast<fiemap*>(answer);
    map->fm_start = offset;
    map->fm_length = end - offset;
    map->fm_extent_count = 1;
    if (ioctl(file.Descriptor(), FS_IOC_FIEMAP, map) != 0 || map->fm_mapped_extents == 0) return false;
    const fiemap_extent& extent = map->fm_extents[0];
    // An extent that starts later leaves a hole at the offset. A shared one is copied on writing,
    // which takes new room.
    if (extent.fe_logical > offset || (extent.fe_flags & FIEMAP_EXTENT_SHARED) != 0) return false;
    // The extent may have begun earlier: one of 4096 bytes at 8192 takes an offset of 9000 on to
    // 12288.
    offset = extent.fe_logical + extent.fe_length;
  }
  return true;
}

}  // namespace

int ReadFileScatter(const File& file, uint64_t offset, std::span<const std::span<uint8_t>> buffers) {
  std::vector<iovec> places;
  while (!buffers.empty()) {
    places.clear();
    size_t count = 0;
    // preadv takes at most IOV_MAX buffers: with 1024, 2500 of them go as 1024, 1024 and 452.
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

int ReserveFile(const File& file, uint64_t offset, uint64_t count, Reserve how) {
  const int mode = how == Reserve::kWithoutLength ? FALLOC_FL_KEEP_SIZE : 0;
  while (fallocate(file.Descriptor(), mode, static_cast<off_t>(offset), static_cast<off_t>(count)) != 0) {
    // Where the file system can't reserve, the answer is 0 with no room set aside.
    if (errno == EOPNOTSUPP || errno == ENOSYS) return 0;
    if (errno == EINTR) continue;
    const int error = ErrorFromErrno(errno);
    return error == SystemError::kDiskFull && HasRoomOnXfs(file, offset, count) ? 0 : error;
  }
  return 0;
}

int LengthenFile(const File& file, uint64_t size) {
  // A size below the present one would cut the file. A signal only means another try.
  while (ftruncate(file.Descriptor(), static_cast<off_t>(size)) != 0)
    if (errno != EINTR) return ErrorFromErrno(errno);
  return 0;
}

bool PunchFile(const File& file, uint64_t offset, uint64_t count) {
  const off_t start = static_cast<off_t>(offset), length = static_cast<off_t>(count);
  if (fallocate(file.Descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, start, length) == 0)
    return true;
  if (errno != ENOSPC) return false;
  // XFS wants some room for it, even where there is a hole already.
  const off_t data = lseek(file.Descriptor(), start, SEEK_DATA);
  // ENXIO means that no data follows up to the file's end. Otherwise the first data must lie
  // behind the range: for 4096 bytes at 4096, data at 8192 gives true and data at 6000 false.
  return data < 0 ? errno == ENXIO : data >= start + length;
}

}  // namespace tarn::platform
