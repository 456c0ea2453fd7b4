// Names and files, as the kernel asks for them.
#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "platform/driver/kernel/spelling.h"
#include "platform/driver/kernel/tasks.h"
#include "platform/driver/tasks/pause.h"
#include "platform/driver/tasks/programs.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

// Whether the kernel keeps what a program reads and writes by it.
static bool IsKept(const OpenHandle& handle) {
  return !handle.is_direct;
}

// Who changes a file through a mapping puts whole pages back, over what others have written past the kernel's. So all who write to
// it do that in one way, as long as anybody does, also when the volume's is another by then.
static bool MustBeDirect(KernelMount& mount, uint64_t node, const OpenHandle& opened) {
  if (opened.routed_file) return true;
  const bool is_direct = opened.volume->cache_mode == 0 || opened.volume->is_shared;
  for (const std::shared_ptr<OpenFile>& file : mount.nodes.FindFiles(node)) {
    std::lock_guard lock(file->mutex);
    for (const OpenHandle* other : file->handles) {
      if (other == &opened || other->mount != &mount) continue;
      if (other->routed_file) return true;
      if (!opened.only_reads && !other->only_reads) return other->is_direct;
    }
  }
  return is_direct;
}

static void SetCaching(KernelMount& mount, uint64_t node, OpenHandle& handle, fuse_file_info* info) {
  handle.only_reads = (info->flags & O_ACCMODE) == O_RDONLY;
  info->direct_io = handle.is_direct = MustBeDirect(mount, node, handle);
  handle.mount = &mount;
  info->keep_cache = !info->direct_io;
  // The library does nothing then; and the kernel would ask a process that ends with a file of its own volume open.
  info->noflush = true;
}

// Behind the volume a file can change without a new modification time: within the step of a disk's clock, which takes up to two
// seconds, and through a mapping, until the system has written that to the disk. The kernel would keep what it got meanwhile.
static void NoteRead(KernelMount& mount, uint64_t node, const OpenHandle& handle) {
  constexpr FileTime kLongest = 35 * kFileTimePerSecond;
  if (!handle.volume->ChangesUntold() || !IsKept(handle)) return;
  const FileInformation known = handle.file->Last();
  if (GetSystemTimeAsFileTime() < std::max(known.last_write_time, known.change_time) + kLongest)
    mount.nodes.DoubtData(node);
}

// While others may be writing to it, the kernel could lose that with the old data.
static bool HasToReadAnew(KernelNodes& nodes, uint64_t node, const OpenHandle& opened) {
  OpenFile& file = *opened.file;
  if (file.HasOtherWriters(opened)) return false;
  if (!opened.volume->ChangesUntold()) return file.is_stale;  // the application may just have told
  const FileInformation known = file.Last();
  return nodes.IsDataDoubtful(node, known.last_write_time, known.change_time);
}

static OpenParameters ToCreate(const CallPtr& call, const Child& child, mode_t mode, const FileOwner& owner) {
  const bool is_folder = S_ISDIR(mode), keeps_owners = child.volume->media.Has(Feature::kSecurity);
  OpenParameters parameters = ToOpen(child.path, is_folder ? Access::kRead : Access::kReadWrite);
  parameters.disposition = CreateDisposition::kCreate;
  parameters.options = is_folder ? CreateOption::kDirectory : CreateOption::kNotDirectory;
  if (keeps_owners) parameters.security = Buffer(MakeSecurityDescriptor(owner));
  parameters.ignores_read_only = keeps_owners;
  bool is_read_only = !is_folder && !keeps_owners && !(mode & S_IWUSR);
  parameters.attributes = is_folder      ? FileAttributeBit::kDirectory
                          : is_read_only ? FileAttributeBit::kReadOnly
                                         : FileAttributeBit::kNormal;
  parameters.free_at = call->mount->FindFree(child.path);
  return parameters;
}

// False when the program has gone: the file is to be closed.
static bool ReplyCreated(const CallPtr& call, const HandlePtr& handle, const Child& child, uint64_t node,
                         const KernelInformation& information, fuse_file_info* info) {
  KernelMount& mount = *call->mount;
  static_cast<void>(mount.nodes.AddFile(node, handle->file));
  SetCaching(mount, node, *handle, info);
  fuse_entry_param entry = MakeEntry(call->mount, child, node, information);
  if (handle->routed_file) entry.attr_timeout = 0;
  KernelFile* file = mount.Keep(handle);
  info->fh = reinterpret_cast<uint64_t>(file);
  fuse_req_t request = call->Take();
  if (request != nullptr && fuse_reply_create(request, &entry, info) == 0) return true;
  mount.TakeBack(file);
  mount.nodes.Forget(node, 1);
  return false;
}

// The kernel took the name for free, and checked the folder's rights alone. It has to look at a file that has come meanwhile
// before the program may open that.
static Task<int> WhyNotCreated(Child child, int error) {
  if (error != SystemError::kFileExists && error != SystemError::kAlreadyExists) co_return error;
  const Outcome<NamedInformation> found = co_await LookUp(child.volume, child.path);
  co_return found.error != 0 ? error : -ESTALE;
}

Task<int> CreateName(CallPtr call, uint64_t folder, std::string name, mode_t mode, bool stays_open,
                     fuse_file_info info) {
  Child child;
  const FileOwner owner = OwnerOfNew(*call, folder, mode);
  const Outcome<HandlePtr> created = co_await OpenChild(
      call, folder, name, &child, [&](const Child& at) { return ToCreate(call, at, mode, owner); });
  if (created.error != 0) {
    const bool may_exist = stays_open && !(info.flags & O_EXCL);
    co_return may_exist ? co_await WhyNotCreated(child, created.error) : created.error;
  }
  call->mount->EndSentBack(call->originator.thread);
  call->Tell(ChangeAction::kAdded, child.path);
  Outcome<KernelInformation> found = co_await InformOfFile(created.value);
  if (child.volume->is_shared) {  // somebody may be putting his own in its place, through another folder
    co_await created.value->file->turn.Together();
    if (!child.volume->files.IsAt(*created.value->file, child.path)) found.error = -ESTALE;
  }
  if (found.error != 0) {
    co_await Close(created.value);
    co_return found.error;
  }
  created.value->volume->files.SetId(*created.value->file, found.value.id);
  created.value->file->Keep(found.value, found.value.owner);
  if (found.value.IsDirectory())
    call->mount->nodes.LoseIfReplaced(call->mount->nodes.FindNode(child.path), child.path, found.value.id,
                                      child.volume->ChangesBehind());
  if (child.volume->name_case == Volume::NameCase::kUnknown)
    co_await LearnNameCase(child.volume, child.path, child.volume->ChangesAt(child.path));
  const uint64_t node = RememberNode(call->mount, child, folder, found.value);
  if (child.volume->media.Has(Feature::kSecurity) && !found.value.owner) found.value.owner = owner;
  KeepOwner(call->mount, node, found.value, call->mount->nodes.OwnerChanges(node));
  if (stays_open && ReplyCreated(call, created.value, child, node, found.value, &info)) co_return 0;
  co_await Close(created.value);
  if (!stays_open) ReplyNode(call, child, node, found.value);
  co_return 0;
}

// A later open of the same file raises no event, so the first one asks for all that programs may want, and for less only where that isn't
// allowed: a file that is open only to read is opened anew for the next program that writes, and by then another one may have its name.
static Task<Outcome<HandlePtr>> OpenFor(const VolumePtr& volume, const std::u16string& path, int flags,
                                        bool is_folder) {
  if (!is_folder) {
    Outcome<HandlePtr> opened = co_await OpenKnown(volume, path, Access::kReadWrite);
    if (opened.error == 0 || opened.error == -ESTALE) co_return opened;
  }
  int mode = flags & O_ACCMODE;
  uint32_t access = mode == O_RDONLY   ? uint32_t{Access::kRead}
                    : mode == O_WRONLY ? uint32_t{Access::kWrite}
                                       : uint32_t{Access::kReadWrite};
  co_return co_await OpenKnown(volume, path, access);
}

// What a thread finds by the name that was sent back is its file from then on. Replaced once more before the thread comes to open
// it, it would get the next one by this one's node: the kernel can't map that, and lets two programs lock it at once. An application may
// also say so each time.
static Task<HandlePtr> HoldFound(CallPtr call, uint64_t folder, const std::string& name,
                                 Outcome<FoundName>* found) {
  constexpr int kMostTimes = 10;
  for (int i = 0; i < kMostTimes && found->error == 0 && !found->value.information.IsDirectory(); ++i) {
    const Outcome<HandlePtr> held = co_await OpenNodeWith(
        call, found->value.node, [](const VolumePtr& volume, const std::u16string& path) {
          return OpenFor(volume, path, O_RDONLY, false);
        });
    if (held.error == 0) held.value->is_kept = true;
    if (held.error != -ESTALE) co_return held.value;
    call->mount->nodes.Forget(found->value.node, 1);
    *found = co_await FindName(call->mount, folder, name);
  }
  co_return nullptr;
}

static Task<int> LetGoOnceOpen(CallPtr call, HandlePtr held) {
  constexpr int kMostPauses = 100;  // some only look
  const uint32_t thread = call->originator.thread;
  for (int i = 0; i < kMostPauses && call->mount->WasSentBack(thread) && !call->mount->has_ended(); ++i)
    co_await Pause(std::chrono::milliseconds(10));
  call->mount->EndSentBack(thread);
  co_return co_await Close(held);
}

Task<int> LookUpName(CallPtr call, uint64_t folder, std::string name) {
  const MountPtr& mount = call->mount;
  const uint32_t thread = call->originator.thread;
  mount->readers.LookUp(thread, folder);
  Outcome<FoundName> found = co_await FindName(mount, folder, name);
  HandlePtr held;
  if (mount->WasSentBack(thread)) held = co_await HoldFound(call, folder, name, &found);
  if (found.error == 0) ReplyNode(call, found.value.child, found.value.node, found.value.information);
  if (held != nullptr) co_return co_await LetGoOnceOpen(call, held);
  if (found.error == SystemError::kFileNotFound) TellMissing(call, found.value);
  co_return found.error;
}

// What a program opens that is still in a deleted folder.
static HandlePtr OpenNothing(const VolumePtr& volume) {
  auto handle = std::make_shared<OpenHandle>();
  handle->volume = volume;
  handle->file = std::make_shared<OpenFile>(u"");
  return handle;
}

static Task<Outcome<HandlePtr>> OpenForProgram(CallPtr call, uint64_t node, int flags, bool is_folder) {
  const MountPtr& mount = call->mount;
  Outcome<HandlePtr> opened =
      co_await OpenNodeWith(call, node, [&](const VolumePtr& volume, const std::u16string& path) {
        return OpenFor(volume, path, flags, is_folder);
      });
  struct stat unused;
  if (opened.error == -ESTALE && is_folder && mount->nodes.FindStatus(node, &unused)) {
    opened.error = 0;
    opened.value = OpenNothing(mount->volume());
  }
  mount->EndSentBack(call->originator.thread);
  co_return opened;
}

Task<int> OpenNode(CallPtr call, uint64_t node, fuse_file_info info, bool is_folder) {
  const Outcome<HandlePtr> opened = co_await OpenForProgram(call, node, info.flags, is_folder);
  if (opened.error != 0) co_return opened.error;
  auto reading = is_folder ? std::make_shared<FolderReading>() : nullptr;
  if (!is_folder) SetCaching(*call->mount, node, *opened.value, &info);
  KernelFile* file = call->mount->Keep(opened.value);
  // From here on nothing needs memory, or it would stay open.
  file->reading = std::move(reading);
  info.fh = reinterpret_cast<uint64_t>(file);
  if (info.keep_cache) info.keep_cache = !HasToReadAnew(call->mount->nodes, node, *opened.value);
  // Applications may not know a size before somebody reads, as in /proc; the kernel's cache would end at it.
  const bool may_have_more =
      opened.value->file->size == 0 && opened.value->volume->media.Has(Feature::kReadPastEnd);
  if (!is_folder && opened.value->only_reads && may_have_more) info.direct_io = true;
  // Programs read up to the size that the kernel has.
  const bool is_told_of = !opened.value->volume->ChangesUntold() && opened.value->file->is_stale;
  if (opened.value->routed_file || is_told_of || call->mount->IsForgetting()) call->mount->ForgetStatus(node);
  fuse_req_t request = call->Take();
  if (request != nullptr && fuse_reply_open(request, &info) == 0) co_return 0;
  call->mount->TakeBack(file);
  co_return co_await Close(opened.value);
}

static Task<Outcome<Buffer>> ReadInOrder(CallPtr call, uint64_t node, HandlePtr handle, uint64_t position,
                                         uint32_t size) {
  int pauses = 1000;  // an application that looks at the file while it writes that would wait for itself
  Outcome<Buffer> read;
  const uint32_t thread = call->originator.thread;
  PageOrder::Call reading(call->mount->page_order, PageOrder::Kind::kRead,
                          {node, position, position + size, thread});
  do {
    for (; !reading.MayBegin() && pauses > 0; --pauses) {
      if (handle->volume->channel->IsInTurn(thread, handle->file->turn)) pauses = 1;
      co_await Pause(std::chrono::milliseconds(1));
    }
    if (pauses == 0) reading.BeginAnyway();
    read = co_await Read(handle, position, size);
  } while (reading.IsOvertaken());
  co_return read;
}

// The kernel holds the pages that it reads, and no further write gets there. With O_DIRECT it has none: others could write all the
// time, and the read would never end.
Task<int> ReadFile(CallPtr call, uint64_t node, HandlePtr handle, uint32_t size, uint64_t position,
                   int flags) {
  const bool has_pages = IsKept(*handle) && !(flags & O_DIRECT);
  NoteRead(*call->mount, node, *handle);
  Outcome<Buffer> read;
  if (has_pages)
    read = co_await ReadInOrder(call, node, handle, position, size);
  else
    read = co_await Read(handle, position, size);
  if (read.error != 0 && read.error != SystemError::kEndOfFile) co_return read.error;
  if (fuse_req_t request = call->Take())
    fuse_reply_buf(request, reinterpret_cast<const char*>(read.value.data()), read.value.size());
  co_return 0;
}

// A program that waited too long for a write may write anew. The old one goes on in the application, and must not end on top.
static Task<int> AwaitEarlier(KernelMount::Writing* writing, std::chrono::milliseconds time_limit) {
  const auto end = std::chrono::steady_clock::now() + time_limit;
  while (writing->IsBehindAnother()) {
    if (std::chrono::steady_clock::now() >= end) co_return SystemError::kTimeout;
    co_await Pause(std::chrono::milliseconds(1));
  }
  co_return 0;
}

// With O_DIRECT the kernel sends a long write in pieces, side by side, and each of them goes to the end.
static Task<int> AwaitPiecesBefore(HandlePtr handle, uint64_t position) {
  constexpr int kMostPauses = 1000;  // the file may have become shorter behind the kernel
  for (int i = 0; i < kMostPauses && handle->file->size < position; ++i)
    co_await Pause(std::chrono::milliseconds(1));
  co_return 0;
}

static Task<int> Write(CallPtr call, uint64_t node, HandlePtr handle, Buffer data, uint64_t position,
                       int flags, bool is_page) {
  KernelMount::Writing writing(*call->mount,
                               {node, position, position + data.size(), call->originator.thread}, is_page);
  const std::chrono::milliseconds time_limit = handle->volume->media.time_limit;
  if (!is_page && time_limit.count() > 0 && writing.IsBehindAnother())
    if (int error = co_await AwaitEarlier(&writing, time_limit)) co_return error;
  const bool appends = flags & O_APPEND;
  const uint64_t expected_end = position + data.size();
  if (appends && (flags & O_DIRECT)) co_await AwaitPiecesBefore(handle, position);
  if (appends) position = kAtEnd;  // the kernel's own may be another
  const bool is_left_to_kernel = IsKept(*handle) && !handle->volume->is_shared;
  if (!is_page && !is_left_to_kernel && MayHaveSetIds(*call, node, *handle))
    if (int error = co_await TakeSetIds(call, node, handle)) co_return error;
  if (handle->volume->ChangesUntold()) call->mount->nodes.DoubtData(node);
  if (is_page) handle->file->has_mapping = true;
  uint32_t count = 0;
  for (;;) {
    const Outcome<uint32_t> written = co_await WriteBytes(handle, position, data.span().subspan(count));
    count += written.value;
    const bool is_whole = count == data.size();
    // A program goes on with the rest, and hears then why it didn't go; for a mapped file's pages nobody does.
    if (written.error != 0 && (is_page || count == 0)) co_return written.error;
    if (is_whole || !is_page) break;
    if (written.value == 0) co_return SystemError::kIoDevice;
    position += written.value;
  }
  if (handle->volume->is_shared) call->Tell(ChangeAction::kWritten, *handle);
  const bool is_overtaken = !is_page && writing.IsOvertaken();
  // Where the kernel keeps nothing it asks anyway, and would miss the answer beside such a notice.
  const bool is_elsewhere =
      appends && IsKept(*handle) && !handle->volume->ChangesUntold() && handle->file->size != expected_end;
  if (is_overtaken || is_elsewhere) call->mount->ForgetData(node, is_overtaken);
  if (!is_page && IsKept(*handle) && count < data.size())
    call->mount->ForgetData(node, true, expected_end - data.size() + count, data.size() - count);
  if (is_overtaken) writing.EndReads();
  // The kernel itself asks for that only where it keeps something; with O_DIRECT it does for write(), but not for asynchronous ones.
  const bool is_direct = handle->is_direct || (flags & O_DIRECT);
  if (is_direct && (flags & O_DSYNC))
    if (int error = co_await Flush(handle)) co_return error;
  if (fuse_req_t request = call->Take()) fuse_reply_write(request, count);
  co_return 0;
}

// Newer kernels keep the bytes that were refused, and everybody would go on reading them. The rest of the file stays: what programs
// change there through mappings would be lost on a full disk.
Task<int> WriteFile(CallPtr call, uint64_t node, HandlePtr handle, Buffer data, uint64_t position, int flags,
                    bool is_page) {
  if (is_page) call->originator = {};  // newer kernels name who closes the file, whoever has changed it
  const size_t size = data.size();
  const int error = co_await Write(call, node, handle, std::move(data), position, flags, is_page);
  if (error != 0 && !is_page && IsKept(*handle)) call->mount->ForgetData(node, true, position, size);
  co_return error;
}

// Nor has what a killed program was about to write always come here. But a full disk would take what is changed through a mapping.
Task<int> ReleaseFile(CallPtr call, HandlePtr handle) {
  const bool may_write = !handle->only_reads && IsKept(*handle) && !handle->file->has_mapping;
  if (may_write && handle->file->HasOtherWriters(*handle) && IsDying(handle->originator.thread))
    call->mount->ForgetData(handle->file->node, false);
  co_return co_await Close(std::move(handle));
}

Task<int> SyncFile(CallPtr, HandlePtr handle) {
  co_return co_await Flush(handle);
}

Task<int> ReplyVolumeSize(CallPtr call) {
  VolumePtr volume = call->mount->volume();
  if (volume == nullptr || call->mount->has_ended()) co_return SystemError::kNotReady;
  Outcome<ByteCount> size = co_await GetVolumeSize(volume);
  if (size.error != 0) co_return size.error;
  const Media& media = volume->media;
  struct statvfs status = {};
  status.f_bsize = status.f_frsize = media.cluster_size > 0 ? media.cluster_size : volume->sector_size;
  status.f_blocks = size.value.total / status.f_frsize;
  status.f_bfree = status.f_bavail = size.value.free / status.f_frsize;
  status.f_namemax =
      media.longest_name > 0 ? std::min<size_t>(media.longest_name / 2, kMostNameBytes) : kMostNameBytes;
  if (fuse_req_t request = call->Take()) fuse_reply_statfs(request, &status);
  co_return 0;
}

}  // namespace tarn::platform::driver
