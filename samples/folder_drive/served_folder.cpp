#include "served_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>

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
int DescriptorOf(int64_t handle) {
  return static_cast<int>(handle - 1);
}

bool IsShown(const struct stat& status) {
  return S_ISREG(status.st_mode) || S_ISDIR(status.st_mode);
}

int Open(const std::string& path, int flags, mode_t mode, int64_t* handle) {
  int descriptor = open(path.c_str(), flags | O_NOFOLLOW | O_CLOEXEC, mode);
  // Its owner may delete a file and change its permissions without being allowed to read it.
  if (descriptor < 0 && errno == EACCES && flags == O_RDONLY)
    descriptor = open(path.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC);
  if (descriptor >= 0) *handle = HandleOf(descriptor);
  return descriptor < 0 ? -errno : 0;
}

// What is written is on the disk afterwards. A folder has no handle.
int Sync(const std::string& path, int64_t handle) {
  if (handle != 0) return Result(fsync(DescriptorOf(handle)));
  if (int error = Open(path, O_RDONLY, 0, &handle)) return error;
  int result = Result(fsync(DescriptorOf(handle)));
  close(DescriptorOf(handle));
  return result;
}

mode_t PermissionsOf(int64_t mode) {
  return static_cast<mode_t>(mode) & ALLPERMS;
}

// Asked before a deletion, which needs the right to change the folder, not the file.
int MayDelete(const std::string& path) {
  return Result(access(path.substr(0, path.rfind('/') + 1).c_str(), W_OK));
}

int Allocate(int64_t handle, int64_t mode, int64_t offset, int64_t length) {
  int result = Result(fallocate(DescriptorOf(handle), static_cast<int>(mode), offset, length));
  return result == -EOPNOTSUPP ? 0 : result;  // only a wish
}

// What is not shown must not be replaced unseen.
int Rename(const std::string& from, const std::string& to) {
  struct stat status;
  if (lstat(to.c_str(), &status) == 0 && !IsShown(status)) return -EEXIST;
  return Result(rename(from.c_str(), to.c_str()));
}

int SetTimes(const std::string& path, int64_t access_time, int64_t modification_time) {
  timespec times[] = {SystemTime(access_time), SystemTime(modification_time)};
  return Result(utimensat(AT_FDCWD, path.c_str(), times, AT_SYMLINK_NOFOLLOW));
}

}  // namespace

void ServedFolder::Handle(int32_t event_id, Event event) {
  if (event_id == FUSE_Event_Destroy || event_id == FUSE_Event_Error) return;
  event.Answer(Answer(event_id, event));
}

int ServedFolder::Answer(int32_t event_id, Event& event) {
  if (event_id == FUSE_Event_Init) return 0;
  const std::string path = PathOf(event, 0);
  switch (event_id) {
    case FUSE_Event_Access:
      return MayDelete(path);
    case FUSE_Event_Chmod:
      return Result(chmod(path.c_str(), PermissionsOf(event.Int(FUSE_Chmod_Mode))));
    case FUSE_Event_Chown:
      return Result(lchown(path.c_str(), static_cast<uid_t>(event.Int(FUSE_Chown_Uid)),
                           static_cast<gid_t>(event.Int(FUSE_Chown_Gid))));
    case FUSE_Event_Create:
      return Open(path, O_RDWR | O_CREAT | O_EXCL, PermissionsOf(event.Int(FUSE_Create_Mode)),
                  &event.Int64(FUSE_Create_FileHandle));
    case FUSE_Event_FAllocate:
      return Allocate(event.Int64(FUSE_FAllocate_FileHandle), event.Int(FUSE_FAllocate_Mode),
                      event.Int64(FUSE_FAllocate_Offset), event.Int64(FUSE_FAllocate_Length));
    case FUSE_Event_Flush:  // some file systems tell only now that a write failed
      return Result(close(dup(DescriptorOf(event.Int64(FUSE_Flush_FileHandle)))));
    case FUSE_Event_FSync:
      return Sync(path, event.Int64(FUSE_FSync_FileHandle));
    case FUSE_Event_GetAttr:
      return GetAttr(path, event);
    case FUSE_Event_MkDir:
      return Result(mkdir(path.c_str(), PermissionsOf(event.Int(FUSE_MkDir_Mode))));
    case FUSE_Event_Open:
      return Open(path, static_cast<int>(event.Int(FUSE_Open_Flags) & O_ACCMODE), 0,
                  &event.Int64(FUSE_Open_FileHandle));
    case FUSE_Event_Read:
      return Result(pread(DescriptorOf(event.Int64(FUSE_Read_FileHandle)), event.Buffer(FUSE_Read_Buffer),
                          event.Int64(FUSE_Read_Size), event.Int64(FUSE_Read_Offset)));
    case FUSE_Event_ReadDir:
      return ReadDir(path, event.Int64(FUSE_ReadDir_FillerInfo));
    case FUSE_Event_Release:
      return Result(close(DescriptorOf(event.Int64(FUSE_Release_FileHandle))));
    case FUSE_Event_Rename:
      return Rename(path, PathOf(event, 1));
    case FUSE_Event_RmDir:
      return Result(rmdir(path.c_str()));
    case FUSE_Event_StatFS:
      return StatFS(event);
    case FUSE_Event_Truncate:
      return Result(
          ftruncate(DescriptorOf(event.Int64(FUSE_Truncate_FileHandle)), event.Int64(FUSE_Truncate_Size)));
    case FUSE_Event_Unlink:
      return Result(unlink(path.c_str()));
    case FUSE_Event_UTime:
      return SetTimes(path, event.Int64(FUSE_UTime_ATime), event.Int64(FUSE_UTime_MTime));
    case FUSE_Event_Write:
      return Result(pwrite(DescriptorOf(event.Int64(FUSE_Write_FileHandle)), event.Buffer(FUSE_Write_Buffer),
                           event.Int64(FUSE_Write_Size), event.Int64(FUSE_Write_Offset)));
    default:
      return -ENOSYS;
  }
}

int ServedFolder::GetAttr(const std::string& path, Event& event) {
  struct stat status;
  if (lstat(path.c_str(), &status) != 0) return -errno;
  if (!IsShown(status)) return -ENOENT;
  event.Int64(FUSE_GetAttr_Ino) = static_cast<int64_t>(status.st_ino);
  event.Set(FUSE_GetAttr_Mode, status.st_mode);
  event.Set(FUSE_GetAttr_Uid, status.st_uid);
  event.Set(FUSE_GetAttr_Gid, status.st_gid);
  event.Int64(FUSE_GetAttr_Size) = status.st_size;
  event.Int64(FUSE_GetAttr_ATime) = FileTime(status.st_atim);
  event.Int64(FUSE_GetAttr_MTime) = FileTime(status.st_mtim);
  event.Int64(FUSE_GetAttr_CTime) = FileTime(status.st_ctim);
  return 0;
}

int ServedFolder::ReadDir(const std::string& path, int64_t& filler_info) {
  std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.c_str()), &closedir);
  if (folder == nullptr) return -errno;
  for (errno = 0; const dirent* entry = readdir(folder.get()); errno = 0) {
    struct stat status;
    if (fstatat(dirfd(folder.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0)
      continue;  // just gone
    if (!IsShown(status)) continue;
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

int ServedFolder::StatFS(Event& event) {
  struct statvfs size;
  if (statvfs(root_.c_str(), &size) != 0) return -errno;
  event.Int64(FUSE_StatFS_BlockSize) = static_cast<int64_t>(size.f_frsize);
  event.Int64(FUSE_StatFS_TotalBlocks) = static_cast<int64_t>(size.f_blocks);
  event.Int64(FUSE_StatFS_FreeBlocks) = static_cast<int64_t>(size.f_bfree);
  event.Int64(FUSE_StatFS_AvailableBlocks) = static_cast<int64_t>(size.f_bavail);
  event.Int64(FUSE_StatFS_TotalFiles) = static_cast<int64_t>(size.f_files);
  event.Int64(FUSE_StatFS_FreeFiles) = static_cast<int64_t>(size.f_ffree);
  event.Set(FUSE_StatFS_MaxFilenameLength, static_cast<int64_t>(size.f_namemax));
  return 0;
}
