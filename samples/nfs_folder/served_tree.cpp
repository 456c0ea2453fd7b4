#include "served_tree.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <ctime>

namespace {

constexpr int64_t kTicksPerSecond = 10'000'000, kNanosecondsPerTick = 100;
constexpr int64_t kUnixEpoch = 116'444'736'000'000'000;       // in file times
constexpr mode_t kPrivateFile = 0600, kPrivateFolder = 0700;  // until the client says who else may

int Result(int64_t returned) {
  return returned < 0 ? errno : 0;
}

// Larger numbers than an errno's are NFS' already.
int StatusOf(int error) {
  constexpr int kFirstOwn = 10000, kDelay = 10008;  // the client asks again
  constexpr int kAlike[] = {0,      EPERM,   ENOENT, EIO,    ENXIO, EACCES, EEXIST, EXDEV,
                            ENODEV, ENOTDIR, EISDIR, EINVAL, EFBIG, ENOSPC, EROFS,  EMLINK};
  if (error >= kFirstOwn || std::ranges::find(kAlike, error) != std::end(kAlike)) return error;
  switch (error) {
    case ENAMETOOLONG:
      return NFS_Status_NameTooLong;
    case ENOTEMPTY:
      return NFS_Status_NotEmpty;
    case EDQUOT:
      return NFS_Status_QuotaExceeded;
    case ESTALE:
      return NFS_Status_Stale;
    case EOPNOTSUPP:
      return NFS_Status_NotSupported;
    case EWOULDBLOCK:
      return kDelay;
    default:
      return NFS_Status_InputOutput;
  }
}

int64_t FileTime(const statx_timestamp& time) {
  return kUnixEpoch + time.tv_sec * kTicksPerSecond + time.tv_nsec / kNanosecondsPerTick;
}

int Ask(int folder, const char* name, struct statx* status) {  // without a name, of the folder itself
  return statx(folder, name, AT_SYMLINK_NOFOLLOW | AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, status);
}

// Not every file system knows when a file was made. Any other time would say that it is another file now.
int64_t BirthTime(const struct statx& status) {
  return status.stx_mask & STATX_BTIME ? FileTime(status.stx_btime) : kUnixEpoch;
}

uint64_t DeviceOf(const struct statx& status) {
  return makedev(status.stx_dev_major, status.stx_dev_minor);
}

timespec SystemTime(int64_t file_time) {  // 1970 says that the time stays
  if (file_time == kUnixEpoch) return {0, UTIME_OMIT};
  const int64_t ticks = file_time - kUnixEpoch;
  const int64_t part = (ticks % kTicksPerSecond + kTicksPerSecond) % kTicksPerSecond;
  return {(ticks - part) / kTicksPerSecond, part * kNanosecondsPerTick};
}

// An owner that stays has no text. -2 for one that is no number.
int64_t OwnerId(const char* text) {
  if (*text == '\0') return -1;
  uint32_t id = 0;
  const char* end = text + std::strlen(text);
  auto [last, error] = std::from_chars(text, end, id);
  return error == std::errc() && last == end ? int64_t{id} : -2;
}

// Names are listed in the order of a hash, which is where a client goes on: so it misses none, though others come and
// go meanwhile.
int64_t CookieOf(const std::string& name) {
  constexpr uint64_t kFirst = 3;
  return static_cast<int64_t>(std::max(HashOf(name) >> 1, kFirst));
}

std::string FolderOf(const std::string& path) {
  return path.substr(0, std::max<size_t>(path.rfind('/'), 1));
}

// Calls the system for a name in its folder.
template <typename Call>
int At(const Place& place, Call call) {
  return Result(place.With(call));
}

}  // namespace

ServedTree::~ServedTree() {
  for (OpenFile* open : open_files_) delete open;  // that clients had open when the server ended
}

void ServedTree::Handle(int32_t event_id, Event event) {
  switch (event_id) {
    case NFS_Event_Disconnected:
      return EndLocks(event.Int(NFS_Disconnected_ConnectionId));
    case NFS_Event_Connected:
    case NFS_Event_ConnectionRequest:
    case NFS_Event_Error:
    case NFS_Event_Log:
      return;
    default:
      const int error = Answer(event_id, event);
      event.Answer(StatusOf(error != 0 ? error : KeepNames(event_id, event)));
  }
}

// A client that syncs a folder asks the server for nothing: names have to outlive a power cut once it hears of them. New files get
// theirs with their data's Commit.
int ServedTree::KeepNames(int32_t event_id, const Event& event) {
  constexpr struct {
    int32_t event, path, other_path;
  } kChanging[] = {
      {NFS_Event_CreateLink, NFS_CreateLink_Path, NFS_CreateLink_Path},
      {NFS_Event_MkDir, NFS_MkDir_Path, NFS_MkDir_Path},
      {NFS_Event_Rename, NFS_Rename_NewPath, NFS_Rename_OldPath},
      {NFS_Event_RmDir, NFS_RmDir_Path, NFS_RmDir_Path},
      {NFS_Event_Unlink, NFS_Unlink_Path, NFS_Unlink_Path},
  };
  const auto changing = std::ranges::find(kChanging, event_id, [](const auto& row) { return row.event; });
  if (changing == std::end(kChanging)) return 0;
  std::string last;
  for (const int slot : {changing->path, changing->other_path}) {
    const std::string folder = FolderOf(event.Text(slot));
    const Descriptor opened(folder != last ? files_.Open(folder, O_RDONLY | O_DIRECTORY).Release() : -1);
    if (opened.IsOpen() && fsync(opened.Get()) != 0 && errno == EIO) return EIO;
    last = folder;
  }
  return 0;
}

int ServedTree::Answer(int32_t event_id, Event& event) {
  auto place = [&](int slot) { return FindIn(event.Text(slot)); };
  struct stat status;
  switch (event_id) {
    case NFS_Event_Access:
      return MayRun(event);
    case NFS_Event_Chmod:
      return ChangeMode(event);
    case NFS_Event_Chown:
      return ChangeOwner(event);
    case NFS_Event_Close:
      return Close(event);
    case NFS_Event_Commit:
      return WithFile(event, NFS_Commit_FileContext, O_RDONLY,
                      [](int file) { return Result(fdatasync(file)); });
    case NFS_Event_CreateLink:
      return CreateLink(event);
    case NFS_Event_GetAttr:
      return GetAttr(event);
    case NFS_Event_Lock:
      return Lock(event);
    case NFS_Event_Lookup: {
      const std::string path = event.Text(NFS_Lookup_Path);
      ForgetAsked(path);  // which may be another's now
      const int error = Result(files_.GetStatus(path, &status));
      missing_ = error == ENOENT ? path : "";
      return error;
    }
    case NFS_Event_MkDir:
      return At(place(NFS_MkDir_Path),
                [](int folder, const char* name) { return mkdirat(folder, name, kPrivateFolder); });
    case NFS_Event_Open:
      return Open(event);
    case NFS_Event_Read:
      return WithFile(event, NFS_Read_FileContext, O_RDONLY, [&](int file) { return Read(event, file); });
    case NFS_Event_ReadDir:
      return ReadDir(event);
    case NFS_Event_ReadLink:
      return ReadLink(event);
    case NFS_Event_Rename:
      return Rename(event);
    case NFS_Event_RmDir:
      return At(place(NFS_RmDir_Path),
                [](int folder, const char* name) { return unlinkat(folder, name, AT_REMOVEDIR); });
    case NFS_Event_Truncate:
      return WithFile(event, NFS_Truncate_FileContext, O_WRONLY,
                      [&](int file) { return Truncate(file, event.Int64(NFS_Truncate_Size)); });
    case NFS_Event_Unlink:
      return At(place(NFS_Unlink_Path),
                [](int folder, const char* name) { return unlinkat(folder, name, 0); });
    case NFS_Event_Unlock:
      return Unlock(event);
    case NFS_Event_UTime:
      return ChangeTimes(event);
    case NFS_Event_Write:
      return WithFile(event, NFS_Write_FileContext, O_WRONLY, [&](int file) { return Write(event, file); });
    default:
      return EOPNOTSUPP;
  }
}

// Open files

// Its name may have been given to another one since the server asked for it.
bool ServedTree::IsMeant(const std::string& path, const Descriptor& file) {
  const auto asked = std::ranges::find(asked_, path, &Asked::path);
  if (asked == asked_.end()) return true;
  struct statx status;
  disks_.Look();
  return Ask(file.Get(), "", &status) == 0 && IdOf(file.Get(), "", status) == asked->id;
}

void ServedTree::NoteAsked(const std::string& path, int error, int64_t id) {
  constexpr size_t kMost = 16;  // more than come before any change
  ForgetAsked(path);
  if (error == 0 || error == ENOENT) asked_.push_front({path, error == 0 ? id : 0});
  if (asked_.size() > kMost) asked_.pop_back();
}

void ServedTree::ForgetAsked(const std::string& path) {
  std::erase_if(asked_, [&](const Asked& asked) { return asked.path == path; });
}

// What a client deletes or saves in a folder must not happen in a new version of it.
Place ServedTree::FindIn(const std::string& path) {
  Place place = files_.Find(path);
  if (!place.folder.IsOpen() || IsMeant(FolderOf(path), place.folder)) return place;
  place.folder = Descriptor();
  errno = ESTALE;
  return place;
}

int ServedTree::Rename(const Event& event) {
  const Place from = FindIn(event.Text(NFS_Rename_OldPath));
  if (!from.folder.IsOpen()) return errno;
  const int error = At(FindIn(event.Text(NFS_Rename_NewPath)), [&](int folder, const char* name) {
    return renameat(from.folder.Get(), from.name.c_str(), folder, name);
  });
  asked_.clear();  // paths below it are others' now
  return error;
}

// What the server found to be a file may have become a pipe, and another program may have a lease on it: neither holds up all
// clients. Opening a device would do something.
int ServedTree::OpenAtOnce(const std::string& path, const Descriptor& file, int flags, Descriptor* opened) {
  struct stat status;
  if (!file.IsOpen() || fstat(file.Get(), &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return S_ISDIR(status.st_mode) ? EISDIR : EINVAL;
  if (!IsMeant(path, file)) return ESTALE;
  *opened = OpenAgain(file, flags | O_NONBLOCK);
  return opened->IsOpen() ? 0 : errno;
}

template <typename Use>
int ServedTree::WithFile(const Event& event, int context, int flags, Use use) {
  constexpr int kPath = 1;  // in every event that has a context
  if (auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(context)))) {
    const int error = flags != O_RDONLY ? MakeWritable(*open) : 0;
    return error != 0 ? error : use(open->file.Get());
  }
  Descriptor file;
  const std::string path = event.Text(kPath);
  const int error = OpenAtOnce(path, files_.Open(path, O_PATH), flags, &file);
  return error != 0 ? error : use(file.Get());
}

// Made is only what the server knows to be new: it sets the permissions of that one. If somebody has made it since, the client may
// insist on a new file, as with a lock file. For all others, and where one is gone that was there, the server asks again.
int ServedTree::OpenOrMake(const std::string& path, bool writes, bool makes, Descriptor* file) {
  const Place place = FindIn(path);
  const auto open = [&](int flags) {
    return Descriptor(place.With([=](int folder, const char* name) {
      return openat(folder, name, flags | O_NOFOLLOW | O_CLOEXEC, kPrivateFile);
    }));
  };
  if (!makes || path != missing_) {
    const int error = OpenAtOnce(path, open(O_PATH), writes ? O_RDWR : O_RDONLY, file);
    return error == ENOENT && makes ? EEXIST : error;
  }
  *file = open(O_RDWR | O_CREAT | O_EXCL);
  return file->IsOpen() ? 0 : errno;
}

// Not before somebody writes: programs that are open for that can't be run, and who watches the folder takes them for changed.
int ServedTree::MakeWritable(OpenFile& open) {
  if ((fcntl(open.file.Get(), F_GETFL) & O_ACCMODE) == O_RDWR) return 0;
  Descriptor file = OpenAgain(open.file, O_RDWR | O_NONBLOCK);  // its name may be another's
  if (!file.IsOpen()) return errno;
  open.file = std::move(file);
  return 0;
}

int ServedTree::Open(Event& event) {
  constexpr int64_t kWrite = 2, kCreate = 1;
  auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(NFS_Open_FileContext)));
  const bool writes = (event.Int(NFS_Open_ShareAccess) & kWrite) != 0;
  if (open == nullptr) {
    Descriptor file;
    const bool makes = event.Int(NFS_Open_OpenType) == kCreate;
    if (int error = OpenOrMake(event.Text(NFS_Open_Path), writes, makes, &file)) return error;
    open = *open_files_.insert(new OpenFile).first;
    open->file = std::move(file);
  } else if (writes) {
    if (!OpenAgain(open->file, O_RDWR | O_NONBLOCK).IsOpen()) return errno;  // it has become read-only
    if (int error = MakeWritable(*open)) return error;
  }
  ++open->opens;
  event.Set(NFS_Open_FileContext, reinterpret_cast<intptr_t>(open));
  return 0;
}

int ServedTree::Close(Event& event) {
  auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(NFS_Close_FileContext)));
  if (open == nullptr || --open->opens > 0) return 0;
  event.Set(NFS_Close_FileContext, 0);
  open_files_.erase(open);
  delete open;
  return 0;
}

int ServedTree::Read(Event& event, int file) {
  const int64_t size = event.Int(NFS_Read_Count);
  int64_t done = 0;
  while (done < size) {
    ssize_t count = pread(file, event.Buffer(NFS_Read_Buffer) + done, static_cast<size_t>(size - done),
                          event.Int64(NFS_Read_Offset) + done);
    if (count < 0) return errno;
    if (count == 0) break;
    done += count;
  }
  struct stat status;
  if (fstat(file, &status) != 0) return errno;
  event.Set(NFS_Read_Count, done);
  event.Set(NFS_Read_Eof, event.Int64(NFS_Read_Offset) + done >= status.st_size);
  return 0;
}

int ServedTree::Write(Event& event, int file) {
  ssize_t count = pwrite(file, event.Buffer(NFS_Write_Buffer),
                         static_cast<size_t>(event.Int(NFS_Write_Count)), event.Int64(NFS_Write_Offset));
  if (count < 0) return errno;
  event.Set(NFS_Write_Count, count);
  return event.Int(NFS_Write_Stable) ? Result(fdatasync(file)) : 0;
}

// As with names, a client's sync asks for nothing where only the size has changed.
int ServedTree::Truncate(int file, int64_t size) {
  struct stat before;
  if (fstat(file, &before) != 0 || ftruncate(file, size) != 0) return errno;
  return before.st_size != size ? Result(fdatasync(file)) : 0;
}

// Attributes

// The answer begins as all that was asked for. Whether a file is a program doesn't depend on who asks.
int ServedTree::MayRun(Event& event) {
  constexpr int64_t kRun = 32;
  constexpr mode_t kByAnybody = S_IXUSR | S_IXGRP | S_IXOTH;
  struct stat status;
  const bool is_known = files_.GetStatus(event.Text(NFS_Access_Path), &status) == 0;
  if (is_known && S_ISREG(status.st_mode) && (status.st_mode & kByAnybody) == 0)
    event.Set(NFS_Access_Access, event.Int(NFS_Access_Access) & ~kRun);
  return 0;
}

template <typename Use>
int ServedTree::Change(const Event& event, Use use) {
  constexpr int kPath = 1, kContext = 2;  // in each of these events
  if (const auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(kContext))))
    return Result(use(open->file.Get()));
  const std::string path = event.Text(kPath);
  const Descriptor file = files_.Open(path, O_PATH);
  if (!file.IsOpen()) return errno;
  return IsMeant(path, file) ? Result(use(file.Get())) : ESTALE;
}

int ServedTree::ChangeMode(const Event& event) {
  constexpr mode_t kUnseen =
      S_ISGID | S_ISVTX;  // clients see only the permissions; a team's folder stays one
  const auto mode = static_cast<mode_t>(event.Int(NFS_Chmod_Mode));
  return Change(event, [=](int file) {
    struct stat status;
    if (fstat(file, &status) != 0) return -1;
    if (S_ISLNK(status.st_mode)) return 0;
    const mode_t kept = S_ISDIR(status.st_mode) ? status.st_mode & kUnseen : 0;
    return chmod(("/proc/self/fd/" + std::to_string(file)).c_str(), mode | kept);
  });
}

int ServedTree::ChangeOwner(const Event& event) {
  const int64_t uid = OwnerId(event.Text(NFS_Chown_User)), gid = OwnerId(event.Text(NFS_Chown_Group));
  if (uid == -2 || gid == -2) return EINVAL;
  return Change(event, [=](int file) {
    return fchownat(file, "", static_cast<uid_t>(uid), static_cast<gid_t>(gid), AT_EMPTY_PATH);
  });
}

// Who may write a file may say that it was used now, though only its owner may name another time.
int ServedTree::ChangeTimes(const Event& event) {
  const timespec times[] = {SystemTime(event.Int64(NFS_UTime_ATime)),
                            SystemTime(event.Int64(NFS_UTime_MTime))};
  const bool is_now = std::ranges::all_of(times, [now = std::time(nullptr)](const timespec& time) {
    return time.tv_nsec == UTIME_OMIT || std::abs(now - time.tv_sec) <= 1;
  });
  return Change(event, [&](int file) {
    const int result = utimensat(file, "", times, AT_EMPTY_PATH);
    return result != 0 && errno == EPERM && is_now ? utimensat(file, "", nullptr, AT_EMPTY_PATH) : result;
  });
}

int ServedTree::GetAttr(Event& event) {
  disks_.Look();
  struct statx status;
  const auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(NFS_GetAttr_FileContext)));
  // An open file may have lost its name, to another one or altogether.
  auto ask = [&](int folder, const char* name) {
    const int result = Ask(folder, name, &status);
    if (result != 0) return result;
    event.Int64(NFS_GetAttr_FileId) = IdOf(folder, name, status);
    disks_.CheckBirthTime(folder, name, &status);
    if (S_ISDIR(status.stx_mode)) disks_.Keep(folder, name, DeviceOf(status));
    return 0;
  };
  const std::string path = event.Text(NFS_GetAttr_Path);
  const int error = open ? Result(ask(open->file.Get(), "")) : At(files_.Find(path), ask);
  if (open == nullptr) NoteAsked(path, error, event.Int64(NFS_GetAttr_FileId));
  if (error != 0) return error;
  event.Set(NFS_GetAttr_Mode, status.stx_mode);
  event.Set(NFS_GetAttr_LinkCount, static_cast<int64_t>(status.stx_nlink));
  event.Int64(NFS_GetAttr_Size) = status.stx_size;
  event.Int64(NFS_GetAttr_ATime) = FileTime(status.stx_atime);
  event.Int64(NFS_GetAttr_MTime) = FileTime(status.stx_mtime);
  event.Int64(NFS_GetAttr_CTime) = BirthTime(status);
  auto set_text = [&](int slot, uint32_t id) {
    std::string text = std::to_string(id);
    TarnConnect_EvtStr(event.Buffer(slot), TarnConnect_EvtStr_SetByCopy, text.data(), TarnConnect_Narrow);
  };
  set_text(NFS_GetAttr_User, status.stx_uid);
  set_text(NFS_GetAttr_Group, status.stx_gid);
  return 0;
}

int64_t ServedTree::IdOf(int folder, const char* name, const struct statx& status) {
  return static_cast<int64_t>(status.stx_ino ^ disks_.NumberOf(folder, name, DeviceOf(status)));
}

// Folders

int ServedTree::ListNames(const std::string& path, const Descriptor& folder) {
  struct stat status;
  if (!folder.IsOpen() || fstat(folder.Get(), &status) != 0) return errno;
  if (!IsMeant(path, folder)) return ESTALE;
  const bool is_known = listing_.path == path && listing_.changed.tv_sec == status.st_mtim.tv_sec &&
                        listing_.changed.tv_nsec == status.st_mtim.tv_nsec;
  if (is_known) return 0;
  std::unique_ptr<DIR, int (*)(DIR*)> entries(fdopendir(dup(folder.Get())), &closedir);
  if (entries == nullptr) return errno;
  listing_ = {path, status.st_mtim, {}};
  for (errno = 0; const dirent* entry = readdir(entries.get()); errno = 0) {
    const std::string name = entry->d_name;
    if (name != "." && name != "..") listing_.names.push_back({CookieOf(name), name, DTTOIF(entry->d_type)});
  }
  if (const int error = errno; error != 0) {
    // Of the disk: who takes this for all of the folder deletes the rest elsewhere.
    listing_ = {};
    return error;
  }
  std::sort(listing_.names.begin(), listing_.names.end());
  return 0;
}

int ServedTree::ReadDir(Event& event) {
  constexpr int kPageIsFull = 500, kReplyIsFull = 501;
  const std::string path = event.Text(NFS_ReadDir_Path);
  const int64_t cookie = event.Int64(NFS_ReadDir_Cookie);
  if (cookie == 0) listing_ = {};
  const Descriptor folder = files_.Open(path, O_RDONLY | O_DIRECTORY);
  if (int error = ListNames(path, folder)) return error;
  disks_.Look();
  auto next = std::upper_bound(listing_.names.begin(), listing_.names.end(), cookie,
                               [](int64_t after, const auto& entry) { return after < entry.cookie; });
  for (; next != listing_.names.end(); ++next) {
    const char* const name = next->name.c_str();
    struct statx status = {};
    const bool is_known = Ask(folder.Get(), name, &status) == 0;
    if (!is_known && errno == ENOENT) continue;  // just gone
    // Who opens it hears the disk's error. Left out, it would be deleted in backups; and so would a folder that is taken for a file.
    if (!is_known && next->type == 0) return EIO;
    if (!is_known) status.stx_mode = static_cast<uint16_t>(next->type);
    const int64_t id = is_known ? IdOf(folder.Get(), name, status) : 0;
    if (is_known) disks_.CheckBirthTime(folder.Get(), name, &status);
    const int result = AddEntry(event.Int(NFS_ReadDir_ConnectionId), next->name, next->cookie, id, status);
    if (result == kPageIsFull || result == kReplyIsFull) break;
    const bool is_left_out = result == TarnConnect_Error_NoText;  // clients couldn't use it
    if (result != 0 && !is_left_out) return EIO;
  }
  return 0;
}

int ServedTree::AddEntry(int64_t connection, const std::string& name, int64_t cookie, int64_t id,
                         const struct statx& status) {
  auto address = [](const auto* value) { return static_cast<int64_t>(reinterpret_cast<intptr_t>(value)); };
  const int64_t size = status.stx_size, access_time = FileTime(status.stx_atime),
                modification_time = FileTime(status.stx_mtime), birth_time = BirthTime(status);
  const std::string user = std::to_string(status.stx_uid), group = std::to_string(status.stx_gid);
  int64_t values[] = {connection,
                      address(name.c_str()),
                      address(&id),
                      address(&cookie),
                      status.stx_mode,
                      address(user.c_str()),
                      address(group.c_str()),
                      static_cast<int64_t>(status.stx_nlink),
                      address(&size),
                      address(&access_time),
                      address(&modification_time),
                      address(&birth_time),
                      0};
  constexpr int kCount = NFS_AddDirEntry_Result;
  int32_t lengths[kCount + 1] = {};
  int error = TarnConnect_NFS_Do(server_, NFS_Method_AddDirEntry, kCount, values, lengths, nullptr);
  return error ? error : static_cast<int>(values[NFS_AddDirEntry_Result]);
}

// Links

int ServedTree::ReadLink(Event& event) {
  char target[PATH_MAX];
  int64_t length = 0;
  if (int error = At(files_.Find(event.Text(NFS_ReadLink_Path)), [&](int folder, const char* name) {
        return length = readlinkat(folder, name, target, sizeof target);
      }))
    return error;
  const int64_t offset = std::min(event.Int64(NFS_ReadLink_Offset), length);
  const int64_t count = std::min(event.Int(NFS_ReadLink_Count), length - offset);
  std::copy_n(target + offset, count, event.Buffer(NFS_ReadLink_Buffer));
  event.Set(NFS_ReadLink_Count, count);
  event.Set(NFS_ReadLink_Eof, offset + count == length);
  return 0;
}

int ServedTree::CreateLink(Event& event) {
  const Place place = FindIn(event.Text(NFS_CreateLink_Path));
  const std::string target(event.Buffer(NFS_CreateLink_Target), event.Length(NFS_CreateLink_Target));
  if (!event.Int(NFS_CreateLink_HardLink))
    return At(place, [&](int folder, const char* name) { return symlinkat(target.c_str(), folder, name); });
  return At(files_.Find(target), [&](int from, const char* name) {
    return place.With([=](int to, const char* new_name) { return linkat(from, name, to, new_name, 0); });
  });
}

// Locks are the system's, so that programs of this machine respect them too. Each connection has its own descriptor,
// with which they end.

namespace {

struct flock RangeOf(const Event& event, int offset, int length, short type) {
  constexpr int64_t kToTheEnd = -1;
  struct flock range = {};
  range.l_type = type;
  range.l_whence = SEEK_SET;
  range.l_start = event.Int64(offset);
  range.l_len = event.Int64(length) == kToTheEnd ? 0 : event.Int64(length);
  return range;
}

}  // namespace

int ServedTree::Lock(Event& event) {
  constexpr int64_t kWriteLock = 2, kWaitingWriteLock = 4;
  auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(NFS_Lock_FileContext)));
  const int64_t type = event.Int(NFS_Lock_LockType), connection = event.Int(NFS_Lock_ConnectionId);
  if (event.Int64(NFS_Lock_Length) == 0) return EINVAL;
  const bool is_test = event.Int(NFS_Lock_Test) != 0;  // which may come for a file that is not open
  if (open == nullptr && !is_test) return NFS_Status_Invalid;
  Descriptor asked;
  if (open == nullptr)
    if (int error = OpenAtOnce(event.Text(NFS_Lock_Path), files_.Open(event.Text(NFS_Lock_Path), O_PATH),
                               O_RDONLY, &asked))
      return error;
  Descriptor& own = open ? open->locks[connection] : asked;
  if (!own.IsOpen()) own = OpenAgain(open->file, O_RDWR);  // it may lock to write later
  if (!own.IsOpen()) own = OpenAgain(open->file, O_RDONLY);
  if (!own.IsOpen()) return errno;
  const bool is_write = type == kWriteLock || type == kWaitingWriteLock;
  struct flock range = RangeOf(event, NFS_Lock_Offset, NFS_Lock_Length, is_write ? F_WRLCK : F_RDLCK);
  struct flock other = range;
  if (fcntl(own.Get(), F_OFD_GETLK, &other) != 0) return errno;
  if (other.l_type == F_UNLCK) {
    if (is_test) return 0;
    if (fcntl(own.Get(), F_OFD_SETLK, &range) == 0) return 0;
    if (errno == EBADF) return EACCES;  // it has become read-only
    if (errno != EAGAIN && errno != EACCES) return errno;
  }
  event.Int64(NFS_Lock_Offset) = other.l_start;
  event.Int64(NFS_Lock_Length) = other.l_len == 0 ? -1 : other.l_len;
  return NFS_Status_LockDenied;
}

int ServedTree::Unlock(Event& event) {
  auto* open = reinterpret_cast<OpenFile*>(static_cast<intptr_t>(event.Int(NFS_Unlock_FileContext)));
  if (event.Int64(NFS_Unlock_Length) == 0) return EINVAL;
  if (open == nullptr) return 0;
  auto own = open->locks.find(event.Int(NFS_Unlock_ConnectionId));
  if (own == open->locks.end()) return 0;
  struct flock range = RangeOf(event, NFS_Unlock_Offset, NFS_Unlock_Length, F_UNLCK);
  return Result(fcntl(own->second.Get(), F_OFD_SETLK, &range));
}

void ServedTree::EndLocks(int64_t connection) {
  for (OpenFile* open : open_files_) open->locks.erase(connection);
}
