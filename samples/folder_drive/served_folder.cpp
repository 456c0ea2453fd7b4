#include "served_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <functional>
#include <memory>
#include <string_view>

#include "../shared/access_list.h"
#include "../shared/hidden_names.h"
#include "../shared/paths.h"

namespace {

constexpr int64_t kTicksPerSecond = 10'000'000, kNanosecondsPerTick = 100;
constexpr int64_t kUnixEpoch = 116'444'736'000'000'000;  // in file times

int Result(int64_t returned) {
  return returned < 0 ? -errno : static_cast<int>(returned);
}

int64_t FileTime(const timespec& time) {
  return kUnixEpoch + time.tv_sec * kTicksPerSecond + time.tv_nsec / kNanosecondsPerTick;
}
timespec SystemTime(int64_t file_time) {
  if (file_time == 0) return {0, UTIME_OMIT};
  int64_t seconds = file_time / kTicksPerSecond - kUnixEpoch / kTicksPerSecond;
  return {seconds, file_time % kTicksPerSecond * kNanosecondsPerTick};
}

// The library takes 0 for a file that is not open.
int64_t HandleOf(int descriptor) {
  return int64_t{descriptor} + 1;
}
bool IsShown(const struct stat& status) {
  return S_ISREG(status.st_mode) || S_ISDIR(status.st_mode);
}

// These disks give a deleted file's number to the next one: programs would have that for the old one. The handle by which the system
// would find it again tells them apart. In an overlay a file gets another handle when it is changed for the first time.
int64_t IdOf(int file, const struct stat& status) {
  constexpr decltype(statfs::f_type) kReuseNumbers[] = {EXT4_SUPER_MAGIC, XFS_SUPER_MAGIC, F2FS_SUPER_MAGIC,
                                                        OVERLAYFS_SUPER_MAGIC};
  constexpr int kOnlyToCompare = 0x200;  // an overlay gives only such handles, and older systems only others
  struct {
    file_handle head;
    char bytes[MAX_HANDLE_SZ];
  } handle = {};
  struct statfs disk;
  const bool reuses = fstatfs(file, &disk) == 0 &&
                      (S_ISDIR(status.st_mode) || disk.f_type != OVERLAYFS_SUPER_MAGIC) &&
                      std::ranges::find(kReuseNumbers, disk.f_type) != std::end(kReuseNumbers);
  for (const int flags : {kOnlyToCompare, 0}) {
    handle.head.handle_bytes = sizeof handle.bytes;
    int mount = 0;
    if (reuses && name_to_handle_at(file, "", &handle.head, &mount, AT_EMPTY_PATH | flags) == 0)
      return static_cast<int64_t>(std::hash<std::string_view>()({handle.bytes, handle.head.handle_bytes}));
  }
  return static_cast<int64_t>(status.st_ino);
}

mode_t PermissionsOf(int64_t mode) {
  return static_cast<mode_t>(mode) & ALLPERMS;
}

int Unlink(const Place& place) {
  return Result(place.With([](int folder, const char* name) { return unlinkat(folder, name, 0); }));
}

int Allocate(int64_t handle, int64_t mode, int64_t offset, int64_t length) {
  int result = Result(fallocate(ServedFolder::DescriptorOf(handle), static_cast<int>(mode), offset, length));
  return result == -EOPNOTSUPP ? 0 : result;  // only a wish
}

}  // namespace

int ServedFolder::DescriptorOf(int64_t handle) {
  return static_cast<int>(handle - 1);
}

void ServedFolder::Handle(int32_t event_id, Event event) {
  if (event_id == FUSE_Event_Destroy || event_id == FUSE_Event_Error) return;
  event.Answer(Answer(event_id, event));
}

int ServedFolder::Answer(int32_t event_id, Event& event) {
  if (event_id == FUSE_Event_Init) return 0;
  if (event_id == FUSE_Event_StatFS) return StatFS(event);
  const std::string path = event.Text(0);
  if (!hidden_.empty() && path == hidden_) return event_id == FUSE_Event_GetAttr ? -ENOENT : -EEXIST;
  auto at_place = [&](auto call) { return Result(FindIn(path).With(call)); };
  auto on_file = [&](auto call) {
    const Descriptor file = OpenMeant(path, O_PATH);
    return file.IsOpen() ? Result(call(file.Get())) : -errno;
  };
  switch (event_id) {
    case FUSE_Event_Access:  // before a deletion, which needs the right to change the folder, not the file
      return at_place([](int folder, const char*) { return faccessat(folder, ".", W_OK, 0); });
    case FUSE_Event_Chmod:
      return Chmod(path, PermissionsOf(event.Int(FUSE_Chmod_Mode)));
    case FUSE_Event_Chown:
      return on_file([&](int file) {
        return fchownat(file, "", static_cast<uid_t>(event.Int(FUSE_Chown_Uid)),
                        static_cast<gid_t>(event.Int(FUSE_Chown_Gid)), AT_EMPTY_PATH);
      });
    case FUSE_Event_Create:
      return Create(path, PermissionsOf(event.Int(FUSE_Create_Mode)), &event.Int64(FUSE_Create_FileHandle));
    case FUSE_Event_FAllocate:
      return Allocate(event.Int64(FUSE_FAllocate_FileHandle), event.Int(FUSE_FAllocate_Mode),
                      event.Int64(FUSE_FAllocate_Offset), event.Int64(FUSE_FAllocate_Length));
    case FUSE_Event_Flush:  // some file systems tell only now that a write failed
      return Result(close(dup(DescriptorOf(event.Int64(FUSE_Flush_FileHandle)))));
    case FUSE_Event_FSync:
      return Sync(path, event.Int64(FUSE_FSync_FileHandle));
    case FUSE_Event_GetAttr: {
      const int error = GetAttr(path, event);
      NoteTold(path, error == 0 ? event.Int64(FUSE_GetAttr_Ino) : ToldFiles::kNothing);
      return error;
    }
    case FUSE_Event_MkDir:
      return at_place([&](int folder, const char* name) {
        return mkdirat(folder, name, PermissionsOf(event.Int(FUSE_MkDir_Mode)));
      });
    case FUSE_Event_Open:
      return Open(path, static_cast<int>(event.Int(FUSE_Open_Flags) & O_ACCMODE), 0,
                  &event.Int64(FUSE_Open_FileHandle));
    case FUSE_Event_Read:
      return Result(pread(DescriptorOf(event.Int64(FUSE_Read_FileHandle)), event.Buffer(FUSE_Read_Buffer),
                          event.Int64(FUSE_Read_Size), event.Int64(FUSE_Read_Offset)));
    case FUSE_Event_ReadDir:
      return ReadDir(path, event.Int64(FUSE_ReadDir_FillerInfo));
    case FUSE_Event_Release:
      return Close(event.Int64(FUSE_Release_FileHandle));
    case FUSE_Event_Rename:
      return Rename(path, event.Text(FUSE_Rename_NewPath),
                    static_cast<unsigned>(event.Int(FUSE_Rename_Flags)));
    case FUSE_Event_RmDir: {
      const int result =
          at_place([](int folder, const char* name) { return unlinkat(folder, name, AT_REMOVEDIR); });
      if (result == 0) told_.Forget(path);  // the next one of that name is the system's, too
      return result;
    }
    case FUSE_Event_Truncate:
      return Result(
          ftruncate(DescriptorOf(event.Int64(FUSE_Truncate_FileHandle)), event.Int64(FUSE_Truncate_Size)));
    case FUSE_Event_Unlink:
      return Unlink(FindIn(path));
    case FUSE_Event_UTime: {
      const timespec times[] = {SystemTime(event.Int64(FUSE_UTime_ATime)),
                                SystemTime(event.Int64(FUSE_UTime_MTime))};
      return on_file([&](int file) { return utimensat(file, "", times, AT_EMPTY_PATH); });
    }
    case FUSE_Event_Write:
      return Result(pwrite(DescriptorOf(event.Int64(FUSE_Write_FileHandle)), event.Buffer(FUSE_Write_Buffer),
                           event.Int64(FUSE_Write_Size), event.Int64(FUSE_Write_Offset)));
    default:
      return -ENOSYS;
  }
}

void ServedFolder::NoteTold(const std::string& path, int64_t id) {
  if (expects_renames_) told_.Note(path, CallingThread(), id);
}

bool ServedFolder::IsMeant(const std::string& path, int file) const {
  struct stat status;
  if (!expects_renames_) return true;
  if (fstat(file, &status) == 0 && told_.MayBe(path, CallingThread(), IdOf(file, status))) return true;
  errno = ESTALE;
  return false;
}

// All folders on the way: what was told of the last one may have been looked up in a wrong one.
Place ServedFolder::FindIn(const std::string& path) const {
  Place place = files_.Find(path);
  if (!expects_renames_ || !place.folder.IsOpen()) return place;
  Descriptor above;
  int opened = place.folder.Get();
  for (const std::string& folder : FoldersAbove(path)) {
    if (!IsMeant(folder, opened)) return {Descriptor(), ""};
    above = Descriptor(openat(opened, "..", O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!above.IsOpen()) return {Descriptor(), ""};
    opened = above.Get();
  }
  return place;
}

Descriptor ServedFolder::OpenMeant(const std::string& path, int flags) const {
  Descriptor file = OpenAt(FindIn(path), flags);
  return !file.IsOpen() || IsMeant(path, file.Get()) ? std::move(file) : Descriptor();
}

int ServedFolder::Open(const std::string& path, int flags, mode_t mode, int64_t* handle) {
  const Place place = FindIn(path);
  // What was a file a moment ago may be a folder by now, or a pipe, for which one would wait.
  Descriptor file = OpenAt(place, flags | O_NONBLOCK, mode);
  // Its owner may delete a file and change its permissions without being allowed to read it.
  if (!file.IsOpen() && errno == EACCES && flags == O_RDONLY) file = OpenAt(place, O_PATH);
  struct stat status;
  if (!file.IsOpen() || fstat(file.Get(), &status) != 0) return -errno;
  if (!S_ISREG(status.st_mode)) return -ENOENT;
  if (flags & O_CREAT) NoteTold(path, IdOf(file.Get(), status));  // its user gets it next, by its name
  if (!IsMeant(path, file.Get())) return -errno;
  *handle = HandleOf(file.Release());
  return 0;
}

int ServedFolder::Create(const std::string& path, mode_t mode, int64_t* handle) {
  const int error = Open(path, O_RDWR | O_CREAT | O_EXCL, mode, handle);
  const std::lock_guard lock(mutex_);
  if (error == 0) made_[path] = DescriptorOf(*handle);
  return error;
}

int ServedFolder::Close(int64_t handle) {
  {
    const std::lock_guard lock(mutex_);
    std::erase_if(made_, [&](const auto& made) { return made.second == DescriptorOf(handle); });
  }
  return Result(close(DescriptorOf(handle)));
}

Descriptor ServedFolder::TakeMade(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto made = made_.extract(path);
  return Descriptor(made.empty() ? -1 : fcntl(made.mapped(), F_DUPFD_CLOEXEC, 0));
}

// What is written is on the disk afterwards. A folder has no handle.
int ServedFolder::Sync(const std::string& path, int64_t handle) {
  if (handle != 0) return Result(fsync(DescriptorOf(handle)));
  const Descriptor file = files_.Open(path, O_RDONLY | O_NONBLOCK);
  return file.IsOpen() ? Result(fsync(file.Get())) : -errno;
}

int ServedFolder::Chmod(const std::string& path, mode_t mode) {
  const Descriptor file = OpenMeant(path, O_PATH);
  struct stat status;
  if (!file.IsOpen() || fstat(file.Get(), &status) != 0) return -errno;
  if (!IsShown(status)) return -ENOENT;
  return Result(chmod(("/proc/self/fd/" + std::to_string(file.Get())).c_str(), mode));
}

int ServedFolder::Rename(const std::string& from, const std::string& to, unsigned flags) {
  const Place old_place = FindIn(from);
  if (!old_place.folder.IsOpen()) return -errno;
  const Place place = FindIn(to);
  if (!place.folder.IsOpen()) return -errno;
  struct stat status;
  const bool exists = fstatat(place.folder.Get(), place.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
  // What is not shown must not be replaced unseen.
  if (to == hidden_ || (exists && !IsShown(status))) return -EEXIST;
  // What somebody has open gets such a name before it is replaced. It keeps its own until then, or it would have none when others
  // move the folder in between.
  if (!exists && IsHidden(to, kReplaced) && Link(old_place, place) == 0) return 0;
  const int result = Result(::Rename(old_place, place, flags));
  if (result == 0 && IsHidden(from, kReplaced)) Unlink(old_place);  // two names of one file both stay
  // What is to go is a file or an empty folder, but another one may just have taken its name.
  const bool is_other = result == 0 && IsHidden(to) && !files_.List(to).empty();
  if (is_other && ::Rename(place, old_place, RENAME_NOREPLACE) == 0) return -ENOTEMPTY;
  if (result == 0)
    for (const std::string& path : {from, to}) told_.Forget(path);
  return result;
}

int ServedFolder::GetAttr(const std::string& path, Event& event) {
  Descriptor file = TakeMade(path);
  if (!file.IsOpen()) file = files_.Open(path, O_PATH);
  struct stat status;
  if (!file.IsOpen() || fstat(file.Get(), &status) != 0) {
    const bool is_gone = errno == ENOTDIR;  // its folder's name is another file's by now
    return is_gone ? -ENOENT : -errno;
  }
  if (!IsShown(status)) return -ENOENT;
  shown_(&status);
  event.Int64(FUSE_GetAttr_Ino) = IdOf(file.Get(), status);
  event.Set(FUSE_GetAttr_Mode, is_for_everybody_ ? WithinAccessList(file, status.st_mode) : status.st_mode);
  event.Set(FUSE_GetAttr_Uid, status.st_uid);
  event.Set(FUSE_GetAttr_Gid, status.st_gid);
  event.Int64(FUSE_GetAttr_Size) = status.st_size;
  event.Int64(FUSE_GetAttr_ATime) = FileTime(status.st_atim);
  event.Int64(FUSE_GetAttr_MTime) = FileTime(status.st_mtim);
  event.Int64(FUSE_GetAttr_CTime) = FileTime(status.st_ctim);
  return 0;
}

int ServedFolder::ReadDir(const std::string& path, int64_t& filler_info) {
  Descriptor opened = OpenMeant(path, O_RDONLY | O_DIRECTORY);
  if (!opened.IsOpen()) return -errno;
  std::unique_ptr<DIR, int (*)(DIR*)> folder(fdopendir(opened.Release()), &closedir);
  if (folder == nullptr) return -errno;
  const std::string start = path == "/" ? path : path + "/";
  for (errno = 0; const dirent* entry = readdir(folder.get()); errno = 0) {
    struct stat status;
    if (start + entry->d_name == hidden_)
      continue;  // not even looked at: that would be a question to ourselves
    if (fstatat(dirfd(folder.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
      if (errno == ENOENT) continue;  // just gone
      // Who looks at it hears the disk's error. Left out, it would be deleted in backups.
      status = {};
      status.st_mode = entry->d_type == DT_UNKNOWN ? S_IFREG : DTTOIF(entry->d_type);
    }
    if (!IsShown(status)) continue;
    shown_(&status);
    int error = FillDir(filler_info, entry->d_name, status);
    if (error == TarnConnect_Error_NoText) {
      // Listed under a name that leads nowhere: whoever copies the folder hears that this one is missing.
      std::string name = entry->d_name;
      std::replace_if(
          name.begin(), name.end(), [](char c) { return c & 0x80; }, '?');
      error = FillDir(filler_info, name.c_str(), status);
    }
    if (error != 0) return error;
  }
  return -errno;
}

int ServedFolder::FillDir(int64_t& filler_info, const char* name, const struct stat& status) {
  int64_t inode = static_cast<int64_t>(status.st_ino), size = status.st_size;
  int64_t times[] = {FileTime(status.st_atim), FileTime(status.st_mtim), FileTime(status.st_ctim)};
  auto address = [](const auto* value) { return static_cast<int64_t>(reinterpret_cast<intptr_t>(value)); };
  int64_t values[FUSE_FillDir_Result + 1] = {};
  values[FUSE_FillDir_FillerInfo] = address(&filler_info);
  values[FUSE_FillDir_Name] = address(name);
  values[FUSE_FillDir_Ino] = address(&inode);
  values[FUSE_FillDir_Mode] = status.st_mode;
  values[FUSE_FillDir_Uid] = status.st_uid;
  values[FUSE_FillDir_Gid] = status.st_gid;
  values[FUSE_FillDir_LinkCount] = 1;
  values[FUSE_FillDir_Size] = address(&size);
  values[FUSE_FillDir_ATime] = address(&times[0]);
  values[FUSE_FillDir_MTime] = address(&times[1]);
  values[FUSE_FillDir_CTime] = address(&times[2]);
  int32_t lengths[FUSE_FillDir_Result + 1] = {};
  return TarnConnect_FUSE_Do(volume_, FUSE_Method_FillDir, FUSE_FillDir_Result, values, lengths, nullptr);
}

pid_t ServedFolder::AskWho(int32_t method) const {
  int64_t values[1] = {};
  int32_t lengths[1] = {};
  if (volume_ != nullptr) (void)TarnConnect_FUSE_Do(volume_, method, 0, values, lengths, nullptr);
  return static_cast<pid_t>(values[0]);
}

int ServedFolder::StatFS(Event& event) {
  struct statvfs size;
  if (fstatvfs(files_.Root(), &size) != 0) return -errno;
  event.Int64(FUSE_StatFS_BlockSize) = static_cast<int64_t>(size.f_frsize);
  event.Int64(FUSE_StatFS_TotalBlocks) = static_cast<int64_t>(size.f_blocks);
  event.Int64(FUSE_StatFS_FreeBlocks) = static_cast<int64_t>(size.f_bfree);
  event.Int64(FUSE_StatFS_AvailableBlocks) = static_cast<int64_t>(size.f_bavail);
  event.Int64(FUSE_StatFS_TotalFiles) = static_cast<int64_t>(size.f_files);
  event.Int64(FUSE_StatFS_FreeFiles) = static_cast<int64_t>(size.f_ffree);
  event.Set(FUSE_StatFS_MaxFilenameLength, static_cast<int64_t>(size.f_namemax));
  return 0;
}
