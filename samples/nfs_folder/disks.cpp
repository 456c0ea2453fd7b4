#include "disks.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "../shared/mounts.h"

namespace {

uint64_t DeviceOf(int file) {
  struct stat status = {};
  return fstat(file, &status) == 0 ? status.st_dev : 0;
}

// Devices get other numbers when the machine starts anew; few file systems have none but these.
uint64_t IdOf(int file) {
  struct statfs system = {};
  uint64_t id = 0;
  if (fstatfs(file, &system) == 0) std::memcpy(&id, &system.f_fsid, sizeof id);
  return id != 0 ? id : DeviceOf(file);
}

// A program or another machine answers for the others, which may take for ever. They aren't copies.
bool IsLocal(const Mount& mount) {
  constexpr std::string_view kWithoutDevice[] = {"autofs", "btrfs", "overlay", "tmpfs", "zfs"};
  if (major(mount.tree.device) != 0) return mount.type != "fuseblk";
  return std::ranges::find(kWithoutDevice, mount.type) != std::end(kWithoutDevice);
}

bool IsNumberedBySystem(std::string_view type) {
  return type == "exfat" || type == "msdos" || type == "vfat";
}

// By then the system has given the numbers that it made up to others.
uint64_t ThisStartOfTheSystem() {
  std::string id;
  std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), id);
  return HashOf(id);
}

}  // namespace

uint64_t HashOf(const std::string& text) {
  uint64_t hash = 14695981039346656037u;
  for (char c : text) hash = (hash ^ static_cast<uint8_t>(c)) * 1099511628211u;
  return hash;
}

Disks::Disks(int root)
    : root_(root),
      own_(IdOf(root)),
      mounts_(open("/proc/self/mountinfo", O_RDONLY | O_CLOEXEC)),
      watches_(inotify_init1(IN_CLOEXEC | IN_NONBLOCK)) {
  FindMounted();
}

void Disks::Look() {
  others_.clear();
  pollfd mounts = {mounts_.Get(), POLLPRI, 0};
  if (poll(&mounts, 1, 0) > 0) FindMounted();
}

void Disks::FindMounted() {
  const std::map<uint64_t, Disk> before = std::exchange(mounted_, {});
  mounted_[DeviceOf(root_)] = {"", own_, own_};
  std::set<uint64_t> taken = {own_};
  // By device, which is an order that stays after a restart. Overlays come last, which show what others have, and as they were
  // mounted: they get any device that is free.
  std::map<std::pair<bool, uint64_t>, Disk*> added;
  const std::string root = PathOf(root_);
  std::vector<Mount> mounts = ReadMounts();
  types_.clear();
  for (const Mount& mount : mounts) types_[mount.tree.device] = mount.type;
  std::erase_if(mounts, [&](const Mount& mount) {
    return root.empty() || mount.point == root || !mount.point.starts_with(root);
  });
  std::vector<std::string> remotes;
  for (const Mount& mount : mounts)
    if (!IsLocal(mount)) remotes.push_back(mount.point);
  for (const Mount& mount : mounts) {
    const std::string place = mount.point.substr(root.size(), mount.point.size() - root.size() - 1);
    const bool may_wait = std::ranges::any_of(  // also for a local one that is reached through a remote
        remotes, [&](const std::string& remote) { return mount.point.starts_with(remote); });
    const Descriptor file(may_wait ? -1 : openat(root_, place.c_str(), O_PATH | O_CLOEXEC));
    const uint64_t device = file.IsOpen() ? DeviceOf(file.Get()) : mount.tree.device;  // btrfs has others
    const auto [own, is_new] = mounted_.try_emplace(device);
    if (!is_new) continue;
    Disk& disk = own->second;
    disk.place = place;
    if (!file.IsOpen()) continue;
    disk.id = IdOf(file.Get());
    // One keeps its number while it is mounted, also when its original goes.
    const auto known = before.find(device);
    if (known != before.end() && known->second.id == disk.id && known->second.place == disk.place)
      taken.insert(disk.number = known->second.number);
    else if (mount.type == "overlay")
      added[{true, added.size()}] = &disk;
    else
      added[{false, device}] = &disk;
  }
  for (const auto& [order, disk] : added) {
    disk->number = taken.contains(disk->id) ? disk->id ^ HashOf(disk->place) : disk->id;
    taken.insert(disk->number);
  }
}

uint64_t Disks::NumberOf(int folder, const char* name, uint64_t device) {
  const auto known = mounted_.find(device);
  uint64_t& number = known != mounted_.end() ? known->second.number : others_[device];
  if (number == 0) {
    const Descriptor file(*name ? openat(folder, name, O_PATH | O_NOFOLLOW | O_CLOEXEC) : dup(folder));
    number = IdOf(file.Get());
  }
  constexpr uint64_t kSpread = 0x9E3779B97F4A7C15;  // over all bits, as inodes have the lower ones
  static const uint64_t kThisStart = ThisStartOfTheSystem();
  return (number ^ own_) * kSpread ^ (IsNumberedBySystem(TypeOf(device)) ? kThisStart : 0);
}

std::string_view Disks::TypeOf(uint64_t device) const {
  const auto known = types_.find(device);
  return known != types_.end() ? std::string_view(known->second) : "";
}

void Disks::CheckBirthTime(int folder, const char* name, struct statx* status) const {
  constexpr std::string_view kWithGenerations[] = {"ext2", "ext3", "ext4", "xfs"};
  const std::string_view type = TypeOf(makedev(status->stx_dev_major, status->stx_dev_minor));
  // exFAT takes each rename into a folder for its birth.
  if (type == "exfat" && S_ISDIR(status->stx_mode)) status->stx_mask &= ~STATX_BTIME;
  const bool has_generation = std::ranges::find(kWithGenerations, type) != std::end(kWithGenerations);
  if ((status->stx_mask & STATX_BTIME) != 0 || !has_generation) return;
  // Old and small ones have no room for the time. The handle holds the generation.
  struct {
    file_handle head;
    char bytes[MAX_HANDLE_SZ];
  } handle = {};
  handle.head.handle_bytes = sizeof handle.bytes;
  int mount = 0;
  if (name_to_handle_at(folder, name, &handle.head, &mount, AT_EMPTY_PATH) != 0) return;
  // Some time in the first days of 1970, before any file's last change.
  constexpr uint32_t kMillis = 1000, kNanoseconds = 1'000'000;
  const auto sum = static_cast<uint32_t>(HashOf({handle.bytes, handle.head.handle_bytes})) | 1;
  status->stx_btime.tv_sec = sum / kMillis;
  status->stx_btime.tv_nsec = sum % kMillis * kNanoseconds;
  status->stx_mask |= STATX_BTIME;
}

void Disks::Keep(int folder, const char* name, uint64_t device) {
  constexpr size_t kMost = 1000;
  const std::string_view type = TypeOf(device);
  if (!IsNumberedBySystem(type) && !type.starts_with("fuse")) return;  // some programs do as the system
  const std::string path = "/proc/self/fd/" + std::to_string(folder) + "/" + name;
  const int watch =
      inotify_add_watch(watches_.Get(), path.c_str(), IN_DELETE_SELF | IN_DONT_FOLLOW | IN_ONLYDIR);
  if (watch < 0 || !kept_.insert(watch).second || kept_.size() < kMost) return;
  for (const int old : kept_before_)
    if (!kept_.contains(old)) inotify_rm_watch(watches_.Get(), old);
  kept_before_ = std::exchange(kept_, {});
}
