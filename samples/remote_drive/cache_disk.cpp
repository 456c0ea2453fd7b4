#include "cache_disk.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>

#include "../shared/beneath.h"

namespace {

constexpr int64_t kMiB = 1 << 20;
constexpr char kReserve[] = "/reserve";
constexpr int64_t kReserveSize = 4 * kMiB;

int64_t RoomBeside(const std::string& file) {
  struct statvfs disk;
  const bool is_known = statvfs(file.substr(0, file.rfind('/')).c_str(), &disk) == 0;
  return is_known ? static_cast<int64_t>(disk.f_bavail * disk.f_frsize) : 0;
}

int64_t SizeOnDisk(const std::string& file) {
  constexpr int64_t kStatUnit = 512;
  struct stat status;
  return stat(file.c_str(), &status) == 0 ? status.st_blocks * kStatUnit : 0;
}

}  // namespace

// Half of the disk's room, with what the container has of it already. The other half is for names, for other programs, and for what
// arrives until the cache has made room.
int64_t CacheDisk::SizeLimit() const {
  const std::string container = place_ + "/" + kContainer;
  return std::clamp<int64_t>((SizeOnDisk(container) + RoomBeside(container)) / 2 / kMiB, 1, INT32_MAX);
}

bool CacheDisk::HasRoomFor(int64_t size) const {
  constexpr int64_t kPartForNotes = 64, kForNotes = kReserveSize / 2;  // the container's own
  const std::string container = place_ + "/" + kContainer;
  return size + size / kPartForNotes + std::min(size, kForNotes) <=
         SizeOnDisk(container) + SizeOnDisk(place_ + kReserve) + RoomBeside(container);
}

void CacheDisk::KeepReserve() const {
  const std::string reserve = place_ + kReserve;
  if (RoomBeside(reserve) < 4 * kReserveSize) return;
  const Descriptor file(open(reserve.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (file.IsOpen() && posix_fallocate(file.Get(), 0, kReserveSize) != 0) unlink(reserve.c_str());
}

bool CacheDisk::IsFull() const {
  return RoomBeside(place_ + kReserve) < kReserveSize;
}

bool CacheDisk::GiveUpReserve() const {
  return unlink((place_ + kReserve).c_str()) == 0;
}
