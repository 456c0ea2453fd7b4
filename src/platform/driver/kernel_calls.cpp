/*
 * Turns the requests that libfuse's low-level interface delivers into coroutine tasks on a volume
 * and sends back their answers. The operation table hands a request and its arguments to Run,
 * which wraps the request in a shared KernelCall and starts a task. The task makes a path from a
 * node number and a name, awaits the volume's operations, then takes the request and replies. A
 * task that ends without replying leaves its error number to be translated into an errno. Nodes
 * handed to the kernel are counted in KernelNodes, and open files travel as KernelFile addresses
 * in the kernel's file handle until release.
 */
#include "platform/driver/kernel_calls.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <functional>

#include "platform/driver/file_steps.h"
#include "platform/driver/kernel_mount.h"
#include "platform/driver/pause.h"
#include "platform/errors.h"
#include "platform/paths.h"
#include "platform/text.h"

namespace tarn::platform::driver {

namespace {

using MountPtr = std::shared_ptr<KernelMount>;

// Zero stays zero, numbers from -1 to -4095 come back with their sign turned, and listed system
// errors give their errno. So -13 gives 13 and 1314 gives EPERM, while a number that is in neither
// group ends as EIO.
int ErrnoOf(int error) {
  constexpr struct {
    int error;
    int number;
  } kErrors[] = {
      {SystemError::kFileNotFound, ENOENT},
      {SystemError::kPathNotFound, ENOENT},
      {303, ENOENT},
      {SystemError::kAccessDenied, EACCES},
      {1314, EPERM},
      {SystemError::kWriteProtected, EROFS},
      {SystemError::kSharingViolation, EBUSY},
      {SystemError::kBusy, EBUSY},
      {SystemError::kLockViolation, EAGAIN},
      {39, ENOSPC},
      {SystemError::kDiskFull, ENOSPC},
      {SystemError::kFileExists, EEXIST},
      {SystemError::kAlreadyExists, EEXIST},
      {SystemError::kInvalidParameter, EINVAL},
      {SystemError::kInvalidName, EINVAL},
      {SystemError::kDirectoryNotEmpty, ENOTEMPTY},
      {SystemError::kInvalidFunction, EOPNOTSUPP},
      {SystemError::kNotSupported, EOPNOTSUPP},
      {SystemError::kNameTooLong, ENAMETOOLONG},
      {14, ENOMEM},
      {SystemError::kNotEnoughMemory, ENOMEM},
      {1005, ENODEV},
      {SystemError::kNotReady, ENODEV},
      {SystemError::kTimeout, ETIMEDOUT},
      {SystemError::kDirectoryNameInvalid, ENOTDIR},
  };
  if (error == 0) return 0;
  constexpr int kMostErrno = 4095;
  // 4095 is the largest errno that Linux can pass in a return value, so a lower number cannot be
  // one and goes on to the table.
  if (error < 0 && error >= -kMostErrno) return -error;  // an application's own, unmapped
  auto found = std::ranges::find(kErrors, error, [](const auto& row) { return row.error; });
  return found == std::end(kErrors) ? EIO : found->number;
}

// One request of the kernel. Its task answers through Take(), unless the driver has answered already; a task that ends
// without having answered gives its error number.
class KernelCall : public Call {
 public:
  // The context and the user data are read here, while the request is surely unanswered, because
  // libfuse frees a request along with its reply. shared_from_this() keeps the mount alive until
  // the last holder of the call lets go.
  explicit KernelCall(fuse_req_t request)
      : Call({static_cast<uint32_t>(fuse_req_ctx(request)->pid),
              static_cast<uint32_t>(fuse_req_ctx(request)->pid)}),
        mount(static_cast<KernelMount*>(fuse_req_userdata(request))->shared_from_this()),
        request_(request) {}

  // The exchange lets exactly one caller have the request, even when a task and an Abandon() on
  // another thread come together. The other gets null and must not reply, since a second reply
  // would use a freed request.
  fuse_req_t Take() { return request_.exchange(nullptr); }
  void Abandon(int error) override {
    if (fuse_req_t request = Take()) fuse_reply_err(request, ErrnoOf(error));
  }
  // An error of 0 sends plain success. Rename, unlink and release answer this way and so need no
  // Take() of their own. If the request is already taken, the number is dropped.
  bool Complete(const int* error) {
    Abandon(*error);
    return true;
  }

  const MountPtr mount;  // and with it the session, which the answer needs

 private:
  // Null as soon as somebody has taken on the duty to reply.
  std::atomic<fuse_req_t> request_;
};
using CallPtr = std::shared_ptr<KernelCall>;

// The handle holds the address that CreateName or OpenNode stored in it. It is good until release
// takes the object back from the mount.
KernelFile& FileOf(const fuse_file_info* info) {
  return *reinterpret_cast<KernelFile*>(info->fh);
}

// Turns a count of 100 ns steps from the file time epoch into seconds and nanoseconds from 1970.
// The count is made signed first, so that dates before 1970 come out negative and do not wrap.
timespec ToTimespec(uint64_t time) {
  auto ticks = static_cast<int64_t>(time) - static_cast<int64_t>(kUnixEpoch);
  constexpr auto kPerSecond = static_cast<int64_t>(kFileTimePerSecond);
  // A time of zero gives the Unix epoch itself; converted like the others it would be a date
  // centuries earlier.
  if (time == 0) return {};
  // Rounds down, since division in C++ rounds towards zero but tv_nsec must not be negative. One
  // step before 1970 is ticks = -1: the quotient is 0, the remainder is negative, so seconds is -1
  // and the rest is 9,999,999 steps, or 999,999,900 ns.
  int64_t seconds = ticks / kPerSecond - (ticks % kPerSecond < 0);
  return {seconds, (ticks - seconds * kPerSecond) * 100};
}

// The inverse of ToTimespec, losing what is finer than 100 ns. A negative tv_sec wraps as an
// unsigned number, and adding the epoch wraps it back to the right value for dates after the file
// time epoch.
uint64_t FromTimespec(const timespec& time) {
  return kUnixEpoch + static_cast<uint64_t>(time.tv_sec) * kFileTimePerSecond +
         static_cast<uint64_t>(time.tv_nsec) / 100;
}

constexpr uint32_t kSymbolicLinkTag = 0xA000000C;

// Reparse points with another tag appear as the plain file or folder they are marked as. Of the
// rights, just the owner's write bit carries information: 0755 becomes 0555 for a read-only file,
// and CreateName and ChangeAttributes translate that bit the other way.
mode_t ModeOf(const FileInformation& information) {
  constexpr mode_t kEverything = 0755, kNoWriting = 0555;
  if ((information.attributes & FileAttributeBit::kReparsePoint) &&
      information.reparse_tag == kSymbolicLinkTag)
    return S_IFLNK | 0777;
  mode_t rights = (information.attributes & FileAttributeBit::kReadOnly) ? kNoWriting : kEverything;
  return (information.IsDirectory() ? S_IFDIR : S_IFREG) | rights;
}

struct stat StatusOf(const KernelMount& mount, const Volume& volume, uint64_t node,
                     const FileInformation& information) {
  // The top bit keeps numbers made from nodes apart from the volume's own ids, as long as those
  // stay below 2^63. Node 5 without an id shows as 0x8000000000000005.
  constexpr uint64_t kOwnNumber = uint64_t{1} << 63, kBlock = 512;
  struct stat status = {};
  bool has_id = volume.media.Has(Feature::kFileIds) && information.id != 0;
  status.st_ino = has_id ? information.id : node | kOwnNumber;
  status.st_mode = ModeOf(information);
  // A volume that reports no link count gives 0, which programs would take for a deleted file.
  status.st_nlink = std::max(information.links, 1u);
  status.st_uid = mount.owner();
  status.st_gid = mount.group();
  status.st_size = information.IsDirectory() ? 0 : static_cast<off_t>(information.size);
  // Blocks are of 512 bytes, rounded up, whatever st_blksize says. Taking the larger of both sizes
  // keeps a file without an allocation size from seeming empty: 1000 bytes give (1000 + 511) / 512
  // = 2 blocks.
  status.st_blocks =
      static_cast<blkcnt_t>((std::max(information.size, information.allocation_size) + kBlock - 1) / kBlock);
  status.st_blksize = 4096;
  status.st_atim = ToTimespec(information.last_access_time);
  status.st_mtim = ToTimespec(information.last_write_time);
  // Without a change time the last write is the nearest known moment.
  status.st_ctim =
      ToTimespec(information.change_time ? information.change_time : information.last_write_time);
  return status;
}

// The kernel trusts a name or a status for this long before it asks again; 0 makes it ask at once.
// The lifetime is in milliseconds, so 1500 gives 1.5 seconds.
double SecondsKept(const Volume& volume, bool exists) {
  if (exists ? !volume.keeps_names : !volume.keeps_missing_names) return 0;
  return volume.names_lifetime / 1000.0;
}

// A name of the kernel in the folder of a node.
int FindChild(const KernelMount& mount, const Volume& volume, KernelNodes& nodes, uint64_t folder,
              const char* name, std::u16string* wide, std::u16string* path) {
  if (mount.has_ended()) return SystemError::kOperationAborted;
  // Linux allows a backslash within a name, but in the volume's paths it separates folders. Let
  // through, one name could point into another folder.
  if (WideFromHost(name, wide) != 0 || wide->find(u'\\') != wide->npos) return SystemError::kInvalidName;
  // Where streams exist, a colon would pick a stream of a file and not a file of that name.
  if (volume.media.Has(Feature::kNamedStreams) && wide->find(u':') != wide->npos)
    return SystemError::kInvalidName;
  // The limit counts bytes and UTF-16 units take two, so a limit of 510 lets 255 units through. A
  // limit of 0 is not checked.
  if (volume.media.longest_name > 0 && wide->size() * 2 > volume.media.longest_name)
    return SystemError::kNameTooLong;
  // A folder that has lost its name has no path, so nothing can be looked up or created in it any
  // more.
  if (!nodes.FindPath(folder, path)) return SystemError::kFileNotFound;
  *path = PathIn(*path, *wide);
  return 0;
}

struct Child {
  VolumePtr volume;
  std::u16string name;
  std::u16string path;
};

int FindChild(const MountPtr& mount, uint64_t folder, const std::string& name, Child* child) {
  // The volume is fetched once and kept in the child, so the task goes on with the same one after
  // it has waited, whatever the mount returns by then.
  child->volume = mount->volume();
  if (child->volume == nullptr) return SystemError::kNotReady;
  return FindChild(*mount, *child->volume, mount->nodes, folder, name.c_str(), &child->name, &child->path);
}

// The path under which the library knows a node's file; that of a deleted one is hidden.
int FindPath(const MountPtr& mount, uint64_t node, VolumePtr* volume, std::u16string* path) {
  *volume = mount->volume();
  if (*volume == nullptr || mount->has_ended()) return SystemError::kNotReady;
  // The node tree comes first because it follows renames at once.
  if (mount->nodes.FindPath(node, path)) return 0;
  // A file removed while open has no name left, yet programs may still ask for its status or
  // change it through their descriptor. It is then found through the open file, for as long as
  // somebody holds that.
  std::shared_ptr<OpenFile> file = mount->nodes.FindFile(node);
  if (file == nullptr) return SystemError::kFileNotFound;
  *path = (*volume)->files.PathOf(*file);
  return 0;
}

// Gives the information of a path for status replies. While the volume's gate is closed, the
// lookup waits for it to let the path pass.
Task<Outcome<FileInformation>> Inform(VolumePtr volume, std::u16string path) {
  Outcome<FileInformation> result;
  if (volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  Outcome<NamedInformation> found = co_await LookUp(volume, path);
  result.error = found.error;
  result.value = found.value.information;
  // Without a status for its root the mount could not be entered, so this one path gets a bare
  // folder in place of the error. Other missing paths keep theirs.
  if (found.error == SystemError::kFileNotFound &&
      path == u"\\") {  // applications may not know their root as a file
    result.error = 0;
    result.value.attributes = FileAttributeBit::kDirectory;
  }
  co_return result;
}

// The generation stays 0, which is enough because KernelNodes counts its numbers upwards and does
// not hand one out twice.
fuse_entry_param MakeEntry(const MountPtr& mount, const Volume& volume, uint64_t node,
                           const FileInformation& information) {
  fuse_entry_param entry = {};
  entry.ino = node;
  entry.attr = StatusOf(*mount, volume, node, information);
  entry.attr_timeout = entry.entry_timeout = SecondsKept(volume, true);
  return entry;
}

// Replies with a name's node and status. The request is taken first, so that a call which is
// already answered adds no count that the kernel would not know to give back. Remember() must come
// before the reply, because the kernel may use the node immediately; if the reply fails, that one
// count is returned.
void ReplyEntry(const CallPtr& call, const Child& child, uint64_t folder,
                const FileInformation& information) {
  fuse_req_t request = call->Take();
  if (request == nullptr) return;
  uint64_t node = call->mount->nodes.Remember(folder, child.name);
  fuse_entry_param entry = MakeEntry(call->mount, *child.volume, node, information);
  if (fuse_reply_entry(request, &entry) != 0) call->mount->nodes.Forget(node, 1);
}

Task<int> LookUpName(CallPtr call, uint64_t folder, std::string name) {
  Child child;
  if (int error = FindChild(call->mount, folder, name, &child)) co_return error;
  Outcome<NamedInformation> found = co_await GetInformation(child.volume, child.path);
  // An entry with node number 0 tells the kernel that the name is missing and may be remembered as
  // such. With a lifetime of 0 the request is left alone, and the error below goes out as a plain
  // ENOENT.
  if (found.error == SystemError::kFileNotFound) {
    fuse_entry_param missing = {};
    missing.entry_timeout = SecondsKept(*child.volume, false);
    fuse_req_t request = missing.entry_timeout > 0 ? call->Take() : nullptr;
    if (request != nullptr) fuse_reply_entry(request, &missing);
  }
  // If the missing name was answered above, the call is empty by now and this error reaches
  // nobody.
  if (found.error != 0) co_return found.error;
  ReplyEntry(call, child, folder, found.value.information);
  co_return 0;
}

// Answers getattr, and also ends a setattr, whose reply has the same form.
Task<int> ReplyStatus(CallPtr call, uint64_t node) {
  VolumePtr volume;
  std::u16string path;
  if (int error = FindPath(call->mount, node, &volume, &path)) co_return error;
  Outcome<FileInformation> found = co_await Inform(volume, path);
  if (found.error != 0) co_return found.error;
  struct stat status = StatusOf(*call->mount, *volume, node, found.value);
  if (fuse_req_t request = call->Take()) fuse_reply_attr(request, &status, SecondsKept(*volume, true));
  co_return 0;
}

OpenParameters ToOpen(std::u16string path, uint32_t access) {
  OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = access;
  return parameters;
}

// Applies what the bits in what select. In times and attributes, 0 means that the value is left as
// it is.
Task<int> ChangeAttributes(HandlePtr handle, struct stat asked, int what, FileInformation known) {
  // The size goes first, so that a write time asked for in the same request is set after the file
  // was changed.
  if (what & FUSE_SET_ATTR_SIZE)
    if (int error = co_await SetSize(handle, static_cast<uint64_t>(asked.st_size))) co_return error;
  Times times;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  if (what & FUSE_SET_ATTR_ATIME)
    times.last_access = FromTimespec(what & FUSE_SET_ATTR_ATIME_NOW ? now : asked.st_atim);
  if (what & FUSE_SET_ATTR_MTIME)
    times.last_write = FromTimespec(what & FUSE_SET_ATTR_MTIME_NOW ? now : asked.st_mtim);
  uint32_t attributes = 0;
  if (what & FUSE_SET_ATTR_MODE) {
    // Starts from the known attributes, as the mode speaks for the read-only one alone. A file
    // that was just read-only and becomes writable comes to 0, which would mean no change, and so
    // gets kNormal. A normal file that stays writable also ends at kNormal, equals what is known
    // and goes back to 0.
    attributes = known.attributes & ~uint32_t{FileAttributeBit::kReadOnly | FileAttributeBit::kNormal};
    if (!(asked.st_mode & S_IWUSR)) attributes |= FileAttributeBit::kReadOnly;
    if (attributes == 0) attributes = FileAttributeBit::kNormal;
    if (attributes == known.attributes) attributes = 0;
  }
  bool has_change = times.last_access != 0 || times.last_write != 0 || attributes != 0;
  if (!has_change) co_return 0;
  co_return co_await SetAttributes(handle, times, attributes);
}

// Changes a node through the handle the kernel named, or through one opened for this request when
// there is none.
Task<int> SetStatus(CallPtr call, uint64_t node, struct stat asked, int what, HandlePtr handle) {
  VolumePtr volume;
  std::u16string path;
  if (int error = FindPath(call->mount, node, &volume, &path)) co_return error;
  // Files have a single owner and group, those of the mount. Setting these same values passes, as
  // tools that copy files often do so; others give 1314, which ErrnoOf turns into EPERM.
  bool changes_owner = ((what & FUSE_SET_ATTR_UID) && asked.st_uid != call->mount->owner()) ||
                       ((what & FUSE_SET_ATTR_GID) && asked.st_gid != call->mount->group());
  if (changes_owner) co_return 1314;
  Outcome<FileInformation> known = co_await Inform(volume, path);
  if (known.error != 0) co_return known.error;
  // The change goes through an open file.
  bool is_own = handle == nullptr;
  if (is_own) {
    // Write access is asked for just to change the size. Otherwise a file marked read-only could
    // not be opened to clear that mark.
    uint32_t access = (what & FUSE_SET_ATTR_SIZE) ? uint32_t{Access::kReadWrite} : uint32_t{Access::kRead};
    Outcome<HandlePtr> opened = co_await Open(volume, ToOpen(path, access));
    if (opened.error != 0) co_return opened.error;
    handle = opened.value;
  }
  int error = co_await ChangeAttributes(handle, asked, what, known.value);
  // Closes only what was opened here; a handle from the kernel belongs to its KernelFile. The
  // close happens after a failed change too, and the error of the change is the one reported.
  if (is_own) co_await Close(handle);
  if (error != 0) co_return error;
  // The status is read again, since the volume decides what it made of the values.
  co_return co_await ReplyStatus(call, node);
}

// Mode 0 sends reads and writes past the kernel's page cache. With another mode the pages stay
// valid from one open to the next.
void SetCaching(const Volume& volume, fuse_file_info* info) {
  info->direct_io = volume.cache_mode == 0;
  info->keep_cache = volume.cache_mode != 0;
}

// Serves mknod, mkdir and create. The first two want just the name, while create with stays_open
// also wants an open file in the same reply.
Task<int> CreateName(CallPtr call, uint64_t folder, std::string name, mode_t mode, bool stays_open,
                     fuse_file_info info) {
  Child child;
  if (int error = FindChild(call->mount, folder, name, &child)) co_return error;
  bool is_folder = S_ISDIR(mode);
  OpenParameters parameters = ToOpen(child.path, is_folder ? Access::kRead : Access::kReadWrite);
  // Only a create without O_EXCL may find the file there already. For the others an existing name
  // must be an error, so they use kCreate.
  bool may_exist = stays_open && !(info.flags & O_EXCL);
  parameters.disposition = may_exist ? CreateDisposition::kOpenIf : CreateDisposition::kCreate;
  parameters.options = is_folder ? CreateOption::kDirectory : CreateOption::kNotDirectory;
  bool is_read_only = !is_folder && !(mode & S_IWUSR);
  parameters.attributes = is_folder      ? FileAttributeBit::kDirectory
                          : is_read_only ? FileAttributeBit::kReadOnly
                                         : FileAttributeBit::kNormal;
  Outcome<HandlePtr> created = co_await Open(child.volume, std::move(parameters));
  if (created.error != 0) co_return created.error;
  // The entry in the reply needs a full status, which opening does not give.
  Outcome<FileInformation> found = co_await Inform(child.volume, child.path);
  // Nobody will release a handle that the kernel is not told of, so it is closed here, both for
  // mknod and mkdir and when the status could not be read.
  if (!stays_open || found.error != 0) {
    co_await Close(created.value);
    if (found.error == 0) ReplyEntry(call, child, folder, found.value);
    co_return found.error;
  }
  fuse_req_t request = call->Take();
  // The driver has answered in the meantime, so the kernel knows of no open file. The result of
  // the close reaches nobody.
  if (request == nullptr) co_return co_await Close(created.value);
  uint64_t node = call->mount->nodes.Remember(folder, child.name);
  // Lets FindPath reach the file after its name is removed.
  call->mount->nodes.SetFile(node, created.value->file);
  auto file = std::make_unique<KernelFile>();
  file->handle = created.value;
  info.fh = reinterpret_cast<uint64_t>(file.get());
  SetCaching(*child.volume, &info);
  fuse_entry_param entry = MakeEntry(call->mount, *child.volume, node, found.value);
  KernelFile* kept = file.release();
  // The mount must own the file before the reply goes out: the kernel may send a read or even the
  // release on another thread before fuse_reply_create returns, and release takes the file back
  // from the mount.
  call->mount->Keep(kept);
  if (fuse_reply_create(request, &entry, &info) == 0) co_return 0;
  // A failed reply means no release and no forget will follow, so the file, the count and the
  // handle are all given back here.
  call->mount->TakeBack(kept);
  call->mount->nodes.Forget(node, 1);
  co_return co_await Close(created.value);
}

// A later open of the same file raises no event, so the first one asks for all that programs may want.
Task<Outcome<HandlePtr>> OpenFor(VolumePtr volume, std::u16string path, int flags, bool is_folder) {
  // A file is first tried with read and write access. If that fails for whatever reason, as with a
  // read-only file opened for reading, a second attempt asks just for what the flags say, and its
  // error is the one reported.
  if (!is_folder) {
    Outcome<HandlePtr> opened = co_await Open(volume, ToOpen(path, Access::kReadWrite));
    if (opened.error == 0) co_return opened;
  }
  // The access mode is a small number and not a set of bits: O_RDONLY is 0, so it must be compared
  // and cannot be tested with &.
  int mode = flags & O_ACCMODE;
  uint32_t access = mode == O_RDONLY   ? uint32_t{Access::kRead}
                    : mode == O_WRONLY ? uint32_t{Access::kWrite}
                                       : uint32_t{Access::kReadWrite};
  co_return co_await Open(volume, ToOpen(path, access));
}

// Opens a file or folder that the kernel already has as a node. It ends like CreateName, but
// neither adds nor returns a count, because an open is not a lookup.
Task<int> OpenNode(CallPtr call, uint64_t node, fuse_file_info info, bool is_folder) {
  VolumePtr volume;
  std::u16string path;
  if (int error = FindPath(call->mount, node, &volume, &path)) co_return error;
  Outcome<HandlePtr> opened = co_await OpenFor(volume, path, info.flags, is_folder);
  if (opened.error != 0) co_return opened.error;
  fuse_req_t request = call->Take();
  // With the request gone, no release will come for this handle.
  if (request == nullptr) co_return co_await Close(opened.value);
  auto file = std::make_unique<KernelFile>();
  file->handle = opened.value;
  call->mount->nodes.SetFile(node, opened.value->file);
  info.fh = reinterpret_cast<uint64_t>(file.get());
  if (!is_folder) SetCaching(*volume, &info);
  KernelFile* kept = file.release();
  // As in CreateName, the kernel may use the file before the reply function returns.
  call->mount->Keep(kept);
  if (fuse_reply_open(request, &info) == 0) co_return 0;
  call->mount->TakeBack(kept);
  co_return co_await Close(opened.value);
}

Task<int> ReadFile(CallPtr call, HandlePtr handle, size_t size, off_t offset) {
  Outcome<Buffer> read = co_await Read(handle, static_cast<uint64_t>(offset), static_cast<uint32_t>(size));
  // Reading at the end of a file is no error on Linux. It is answered with the bytes that came,
  // and an empty reply tells the program that the file has ended.
  if (read.error != 0 && read.error != SystemError::kEndOfFile) co_return read.error;
  if (fuse_req_t request = call->Take())
    fuse_reply_buf(request, reinterpret_cast<const char*>(read.value.data()), read.value.size());
  co_return 0;
}

// The count in the reply is what the volume wrote, so a short write is passed on as such.
Task<int> WriteFile(CallPtr call, HandlePtr handle, Buffer data, off_t offset) {
  Outcome<uint32_t> written = co_await Write(handle, static_cast<uint64_t>(offset), std::move(data));
  if (written.error != 0) co_return written.error;
  if (fuse_req_t request = call->Take()) fuse_reply_write(request, written.value);
  co_return 0;
}

Task<int> ReadFolder(CallPtr call, KernelFile* file, size_t size, off_t offset) {
  // Offset 0 is a first read or a rewind and takes a new listing. Later parts go on in the same
  // one, so that offsets keep their meaning while the folder changes.
  if (offset == 0) {
    Outcome<std::vector<DirectoryEntry>> listed = co_await List(file->handle, u"*");
    if (listed.error != 0) co_return listed.error;
    file->entries = std::move(listed.value);
  }
  fuse_req_t request = call->Take();
  if (request == nullptr) co_return 0;
  Buffer buffer(size);
  size_t used = 0;
  constexpr size_t kDots = 2;
  // Offsets 0 and 1 are the two dots and entries[0] has offset 2. An entry carries the offset
  // after its own, here 3, and the kernel sends that back to go on behind it.
  for (auto i = static_cast<size_t>(offset); i < file->entries.size() + kDots; ++i) {
    struct stat status = {};
    status.st_ino = ~ino_t{0};  // not known before it is looked up
    status.st_mode = i < kDots ? S_IFDIR : ModeOf(file->entries[i - kDots].information);
    std::string name = i == 0 ? "." : i == 1 ? ".." : HostName(file->entries[i - kDots].name);
    char* place = reinterpret_cast<char*>(buffer.data()) + used;
    size_t needed =
        fuse_add_direntry(request, place, size - used, name.c_str(), &status, static_cast<off_t>(i + 1));
    // fuse_add_direntry returns the size an entry needs even if it does not fit, and then writes
    // nothing. The kernel asks again from the last one that fitted; an empty reply means the end.
    if (needed > size - used) break;
    used += needed;
  }
  fuse_reply_buf(request, reinterpret_cast<const char*>(buffer.data()), used);
  co_return 0;
}

// The task owns the file, which therefore lives until the close is done. Its result becomes the
// answer.
Task<int> ReleaseFile(CallPtr, std::unique_ptr<KernelFile> file) {
  co_return co_await Close(file->handle);
}

Task<int> RemoveName(CallPtr call, uint64_t folder, std::string name, bool is_folder) {
  Child child;
  if (int error = FindChild(call->mount, folder, name, &child)) co_return error;
  int error = co_await Remove(child.volume, child.path, is_folder);
  // The name goes only once the volume has removed the file. The node stays while the kernel
  // counts it.
  if (error == 0) call->mount->nodes.Remove(folder, child.name);
  co_return error;
}

// The kernel tells of a close only after the program went on. What it closed below a folder must not be in the way of
// the folder's rename.
Task<int> AwaitClosesBelow(VolumePtr volume, std::u16string folder) {
  // Waits at most 100 times 5 ms, half a second. After that the rename is tried all the same, and
  // its own result decides.
  constexpr int kAttempts = 100;
  for (int i = 0; i < kAttempts && volume->files.HasOpenBelow(folder); ++i)
    co_await Pause(std::chrono::milliseconds(5));
  co_return 0;
}

// Renames through a handle with delete access, held until the rename is done.
Task<int> RenameName(CallPtr call, uint64_t folder, std::string name, uint64_t new_folder,
                     std::string new_name, unsigned flags) {
  constexpr unsigned kNoReplace = 1;
  // Other modes, such as exchanging two names, are refused as invalid before anything is touched.
  if (flags & ~kNoReplace) co_return SystemError::kInvalidParameter;
  Child from, to;
  if (int error = FindChild(call->mount, folder, name, &from)) co_return error;
  if (int error = FindChild(call->mount, new_folder, new_name, &to)) co_return error;
  Outcome<HandlePtr> opened = co_await Open(from.volume, ToOpen(from.path, Access::kDelete));
  if (opened.error != 0) co_return opened.error;
  bool is_folder = opened.value->file->IsDirectory();
  if (is_folder) co_await AwaitClosesBelow(from.volume, from.path);
  int error = co_await Rename(opened.value, to.path, !(flags & kNoReplace));
  co_await Close(opened.value);
  // The nodes follow only after success. Names below a moved folder need no change, since they
  // refer to it by its number.
  if (error == 0) call->mount->nodes.Rename(folder, from.name, new_folder, to.name);
  if (is_folder && error == SystemError::kAccessDenied)
    error = SystemError::kBusy;  // something below it is open
  co_return error;
}

Task<int> LinkName(CallPtr call, uint64_t node, uint64_t new_folder, std::string new_name) {
  VolumePtr volume;
  std::u16string path;
  Child child;
  if (int error = FindPath(call->mount, node, &volume, &path)) co_return error;
  if (int error = FindChild(call->mount, new_folder, new_name, &child)) co_return error;
  // EPERM is what link() gives on a file system without hard links.
  if (!volume->media.Has(Feature::kCreateHardLink)) co_return 1314;
  Outcome<HandlePtr> opened = co_await Open(volume, ToOpen(path, Access::kRead));
  if (opened.error != 0) co_return opened.error;
  int error = co_await CreateLink(opened.value, child.path);
  co_await Close(opened.value);
  if (error != 0) co_return error;
  // A link is answered with an entry, so the new name is looked up like any other and gets a node
  // of its own. Where the volume has file ids, both names still show the same inode number.
  co_return co_await LookUpName(call, new_folder, new_name);
}

Task<int> SyncFile(CallPtr, HandlePtr handle) {
  co_return co_await Flush(handle);
}

// Sizes are counted in sectors and the remainder is dropped: 1,000,000 bytes in sectors of 512
// give 1953 blocks. The sector size must not be 0.
Task<int> ReplyVolumeSize(CallPtr call) {
  VolumePtr volume = call->mount->volume();
  if (volume == nullptr || call->mount->has_ended()) co_return SystemError::kNotReady;
  Outcome<ByteCount> size = co_await GetVolumeSize(volume);
  if (size.error != 0) co_return size.error;
  struct statvfs status = {};
  status.f_bsize = status.f_frsize = volume->sector_size;
  status.f_blocks = size.value.total / volume->sector_size;
  status.f_bfree = status.f_bavail = size.value.free / volume->sector_size;
  status.f_namemax = 255;
  if (fuse_req_t request = call->Take()) fuse_reply_statfs(request, &status);
  co_return 0;
}

// The arguments are taken by value, because libfuse's pointers are good only during the callback
// while the task may go on long after it. Names are therefore passed as strings and structures as
// copies.
template <typename Work, typename... Arguments>
void Run(fuse_req_t request, Work work, Arguments... arguments) {
  auto call = std::make_shared<KernelCall>(request);
  Start(work(call, std::move(arguments)...), call);
}

void Initialize(void*, fuse_conn_info* connection) {
  constexpr unsigned kLargestWrite = 1024 * 1024;
  connection->max_write = kLargestWrite;
  // Without atomic truncation the kernel truncates by a setattr of its own, which matters as
  // OpenNode does not look at O_TRUNC. Without the writeback cache, writes come here when they are
  // made. The lock bits are off because the table has no lock operations, so the kernel keeps
  // locks itself.
  connection->want &=
      ~unsigned{FUSE_CAP_WRITEBACK_CACHE | FUSE_CAP_ATOMIC_O_TRUNC | FUSE_CAP_SPLICE_READ |
                FUSE_CAP_SPLICE_WRITE | FUSE_CAP_SPLICE_MOVE | FUSE_CAP_POSIX_LOCKS | FUSE_CAP_FLOCK_LOCKS};
}

// The lambdas must capture nothing, or they would not convert to the function pointers of the
// table. They find their mount through the request's user data.
fuse_lowlevel_ops MakeOperations() {
  fuse_lowlevel_ops ops = {};
  ops.init = Initialize;
  ops.lookup = [](fuse_req_t r, fuse_ino_t folder, const char* name) {
    Run(r, LookUpName, folder, std::string(name));
  };
  // The kernel expects no answer to a forget; fuse_reply_none just frees the request. It needs no
  // task, as nothing is awaited.
  ops.forget = [](fuse_req_t r, fuse_ino_t node, uint64_t times) {
    static_cast<KernelMount*>(fuse_req_userdata(r))->nodes.Forget(node, times);
    fuse_reply_none(r);
  };
  ops.getattr = [](fuse_req_t r, fuse_ino_t node, fuse_file_info*) { Run(r, ReplyStatus, node); };
  // There is no file info when the change is made by path, and SetStatus then opens the file
  // itself.
  ops.setattr = [](fuse_req_t r, fuse_ino_t node, struct stat* asked, int what, fuse_file_info* info) {
    Run(r, SetStatus, node, *asked, what, info ? FileOf(info).handle : nullptr);
  };
  // Pipes, sockets and devices have no counterpart on the volume.
  ops.mknod = [](fuse_req_t r, fuse_ino_t folder, const char* name, mode_t mode, dev_t) {
    if (S_ISREG(mode))
      Run(r, CreateName, folder, std::string(name), mode, false, fuse_file_info{});
    else
      fuse_reply_err(r, EPERM);
  };
  // The type bit is added because CreateName tells a folder from a file by the mode.
  ops.mkdir = [](fuse_req_t r, fuse_ino_t folder, const char* name, mode_t mode) {
    Run(r, CreateName, folder, std::string(name), mode | S_IFDIR, false, fuse_file_info{});
  };
  ops.create = [](fuse_req_t r, fuse_ino_t folder, const char* name, mode_t mode, fuse_file_info* info) {
    Run(r, CreateName, folder, std::string(name), mode | S_IFREG, true, *info);
  };
  ops.unlink = [](fuse_req_t r, fuse_ino_t folder, const char* name) {
    Run(r, RemoveName, folder, std::string(name), false);
  };
  ops.rmdir = [](fuse_req_t r, fuse_ino_t folder, const char* name) {
    Run(r, RemoveName, folder, std::string(name), true);
  };
  ops.rename = [](fuse_req_t r, fuse_ino_t folder, const char* name, fuse_ino_t new_folder,
                  const char* new_name, unsigned flags) {
    Run(r, RenameName, folder, std::string(name), new_folder, std::string(new_name), flags);
  };
  ops.link = [](fuse_req_t r, fuse_ino_t node, fuse_ino_t folder, const char* name) {
    Run(r, LinkName, node, folder, std::string(name));
  };
  ops.symlink = [](fuse_req_t r, const char*, fuse_ino_t, const char*) { fuse_reply_err(r, EPERM); };
  ops.open = [](fuse_req_t r, fuse_ino_t node, fuse_file_info* info) {
    Run(r, OpenNode, node, *info, false);
  };
  ops.opendir = [](fuse_req_t r, fuse_ino_t node, fuse_file_info* info) {
    Run(r, OpenNode, node, *info, true);
  };
  ops.read = [](fuse_req_t r, fuse_ino_t, size_t size, off_t offset, fuse_file_info* info) {
    Run(r, ReadFile, FileOf(info).handle, size, offset);
  };
  ops.write = [](fuse_req_t r, fuse_ino_t, const char* data, size_t size, off_t offset,
                 fuse_file_info* info) {
    // The data pointer is good only during this callback, so the bytes go into a Buffer that is
    // handed to the task.
    Run(r, WriteFile, FileOf(info).handle, Buffer({reinterpret_cast<const uint8_t*>(data), size}), offset);
  };
  ops.readdir = [](fuse_req_t r, fuse_ino_t, size_t size, off_t offset, fuse_file_info* info) {
    Run(r, ReadFolder, &FileOf(info), size, offset);
  };
  // The file leaves the mount right here and passes to the task, so its address must not be used
  // after this.
  ops.release = ops.releasedir = [](fuse_req_t r, fuse_ino_t, fuse_file_info* info) {
    Run(r, ReleaseFile, static_cast<KernelMount*>(fuse_req_userdata(r))->TakeBack(&FileOf(info)));
  };
  // A flush comes with each close() of a descriptor, several times if it was duplicated. The file
  // itself is closed on release.
  ops.flush = [](fuse_req_t r, fuse_ino_t, fuse_file_info*) { fuse_reply_err(r, 0); };
  ops.fsync = ops.fsyncdir = [](fuse_req_t r, fuse_ino_t, int, fuse_file_info* info) {
    Run(r, SyncFile, FileOf(info).handle);
  };
  ops.statfs = [](fuse_req_t r, fuse_ino_t) { Run(r, ReplyVolumeSize); };
  return ops;
}

}  // namespace

std::string HostName(const std::u16string& name) {
  // Three bytes for each UTF-16 unit are enough: a single unit needs at most three, and a
  // surrogate pair needs four of its six. A lone surrogate is replaced by a character of three
  // bytes.
  std::string text(name.size() * 3, '\0');
  int length = WideCharToMultiByte(CodePage::kUtf8, name.data(), static_cast<int>(name.size()), text.data(),
                                   static_cast<int>(text.size()), ConvertOption::kReplaceInvalid);
  // Cuts the string to what was written. A failed conversion, or an empty name, gives an empty
  // string.
  text.resize(static_cast<size_t>(std::max(length, 0)));
  return text;
}

const fuse_lowlevel_ops& KernelOperations() {
  // Built at the first call; should several threads come at once, C++ makes the others wait for
  // it.
  static const fuse_lowlevel_ops operations = MakeOperations();
  return operations;
}

}  // namespace tarn::platform::driver
