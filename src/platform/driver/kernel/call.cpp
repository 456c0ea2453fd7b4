#include "platform/driver/kernel/call.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/driver/kernel/spelling.h"
#include "platform/driver/tasks/programs.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/text/text.h"

namespace tarn::platform::driver {

int ErrnoOf(int error) {
  constexpr int kNoRoomOnDisk = 39;  // applications know it beside kDiskFull
  constexpr struct {
    int error;
    int number;
  } kErrors[] = {
      {SystemError::kFileNotFound, ENOENT},
      {SystemError::kPathNotFound, ENOENT},
      {OpenError::kDeletePending, ENOENT},
      {SystemError::kAccessDenied, EACCES},
      {kNotPermitted, EPERM},
      {SystemError::kWriteProtected, EROFS},
      {SystemError::kSharingViolation, EBUSY},
      {SystemError::kBusy, EBUSY},
      {SystemError::kLockViolation, EAGAIN},
      {kNoRoomOnDisk, ENOSPC},
      {SystemError::kDiskFull, ENOSPC},
      {SystemError::kFileExists, EEXIST},
      {SystemError::kAlreadyExists, EEXIST},
      {SystemError::kInvalidParameter, EINVAL},
      {SystemError::kInvalidName, EINVAL},
      {SystemError::kDirectoryNotEmpty, ENOTEMPTY},
      {SystemError::kInvalidFunction, EOPNOTSUPP},
      {SystemError::kNotSupported, EOPNOTSUPP},
      {SystemError::kNameTooLong, ENAMETOOLONG},
      {SystemError::kOutOfMemory, ENOMEM},
      {SystemError::kNotEnoughMemory, ENOMEM},
      {OpenError::kDismounted, ENODEV},
      {SystemError::kNotReady, ENODEV},
      {SystemError::kTimeout, ETIMEDOUT},
      {SystemError::kDirectoryNameInvalid, ENOTDIR},
  };
  if (error == 0) return 0;
  if (error == kNeverOffered) return ENOSYS;
  // Of an application it means this one call. The kernel would take all later ones for done, fsync among them, and use
  // files that nobody has opened.
  if (error == -ENOSYS) return EOPNOTSUPP;
  constexpr int kMostErrno = 4095;
  if (error < 0 && error >= -kMostErrno) return -error;  // an application's own, unmapped
  auto found = std::ranges::find(kErrors, error, [](const auto& row) { return row.error; });
  return found == std::end(kErrors) ? EIO : found->number;
}

timespec ToTimespec(uint64_t time) {
  constexpr uint64_t kLatest = INT64_MAX;  // what applications count with
  auto ticks = static_cast<int64_t>(std::min(time, kLatest)) - static_cast<int64_t>(kUnixEpoch);
  constexpr auto kPerSecond = static_cast<int64_t>(kFileTimePerSecond);
  if (time == 0) return {};
  int64_t seconds = ticks / kPerSecond - (ticks % kPerSecond < 0);
  return {seconds, (ticks - seconds * kPerSecond) * 100};
}

uint64_t FromTimespec(const timespec& time) {
  constexpr auto kPerSecond = static_cast<int64_t>(kFileTimePerSecond),
                 kEpoch = static_cast<int64_t>(kUnixEpoch);
  constexpr int64_t kFirst = -kEpoch / kPerSecond, kLast = (INT64_MAX - kEpoch) / kPerSecond - 1;
  const int64_t ticks =
      kEpoch + std::clamp<int64_t>(time.tv_sec, kFirst, kLast) * kPerSecond + time.tv_nsec / 100;
  return static_cast<uint64_t>(std::max<int64_t>(ticks, 1));  // 0 would leave a file's time as it is
}

static bool HasTag(const FileInformation& information, uint32_t tag) {
  return (information.attributes & FileAttributeBit::kReparsePoint) && information.reparse_tag == tag;
}

mode_t ListedTypeOf(const FileInformation& information) {
  return HasTag(information, ReparseTag::kSpecialFile) ? 0 : ModeOf({information, {}, {}}) & S_IFMT;
}

mode_t ModeOf(const KernelInformation& information) {
  constexpr mode_t kEverything = 0755, kNoWriting = 0555;
  if (HasTag(information, ReparseTag::kSymbolicLink)) return S_IFLNK | 0777;
  const mode_t type = information.IsDirectory()  ? S_IFDIR
                      : information.special.type ? information.special.type
                                                 : S_IFREG;
  if (information.owner) return type | information.owner->mode;
  mode_t rights = (information.attributes & FileAttributeBit::kReadOnly) ? kNoWriting : kEverything;
  return type | rights;
}

// The application still counts the names of open files that were deleted.
static uint32_t CountNames(Volume& volume, const KernelInformation& information, bool is_hidden = false) {
  const uint32_t names = std::max(information.links, 1u);
  const uint32_t deleted =
      std::max(names > 1 ? volume.files.HiddenNamesOf(information.id) : 0, uint32_t{is_hidden});
  return names - std::min(names, deleted);
}

struct stat StatusOf(KernelMount& mount, Volume& volume, uint64_t node,
                     const KernelInformation& information) {
  constexpr uint64_t kOwnNumber = uint64_t{1} << 63, kBlock = 512;
  struct stat status = {};
  bool has_id = volume.media.Has(Feature::kFileIds) && information.id != 0;
  status.st_ino = has_id ? information.id : node | kOwnNumber;
  status.st_mode = ModeOf(information);
  status.st_nlink = CountNames(volume, information);
  status.st_uid = information.owner ? information.owner->user : mount.owner();
  status.st_gid = information.owner ? information.owner->group : mount.group();
  status.st_rdev = information.special.device;
  status.st_size = information.IsDirectory() ? 0 : static_cast<off_t>(information.size);
  status.st_blocks =
      static_cast<blkcnt_t>((std::max(information.size, information.allocation_size) + kBlock - 1) / kBlock);
  status.st_blksize = 4096;
  status.st_atim = ToTimespec(information.last_access_time);
  status.st_mtim = mount.told_times.Choose(node, ToTimespec(information.last_write_time));
  status.st_ctim =
      ToTimespec(information.change_time ? information.change_time : information.last_write_time);
  if (information.special.type != 0 || information.IsDirectory()) mount.nodes.KeepStatus(node, status);
  return status;
}

// Whether the kernel was told an older time than the file's.
static bool IsTimeHeldBack(const struct stat& status, const KernelInformation& information) {
  const timespec time = ToTimespec(information.last_write_time);
  return status.st_mtim.tv_sec != time.tv_sec || status.st_mtim.tv_nsec != time.tv_nsec;
}

double SecondsKept(const Volume& volume, bool exists) {
  if (volume.is_shared) return 0;
  if (exists ? !volume.keeps_names : !volume.keeps_missing_names) return 0;
  return volume.names_lifetime / 1000.0;
}

// The name as the program has it.
static int FindAskedChild(const MountPtr& mount, uint64_t folder, const std::string& name, Child* child) {
  *child = {};
  child->volume = mount->volume();
  child->folder = folder;
  child->renames = mount->nodes.renames();
  if (child->volume == nullptr) return SystemError::kNotReady;
  if (mount->has_ended()) return SystemError::kOperationAborted;
  if (name.size() > kMostNameBytes) return SystemError::kNameTooLong;
  if (WideFromHost(name.c_str(), &child->name) != 0) return SystemError::kInvalidName;
  const Media& media = child->volume->media;
  HideSeparators(&child->name, media.Has(Feature::kNamedStreams) ? u"\\:" : u"\\");
  if (media.longest_name > 0 && child->name.size() * 2 > media.longest_name) return SystemError::kNameTooLong;
  struct stat unused;  // of a folder that was deleted through another mount
  if (!mount->nodes.FindPath(folder, &child->path))
    return mount->nodes.FindStatus(folder, &unused) ? int{SystemError::kPathNotFound} : -ESTALE;
  child->path = PathIn(child->path, child->name);
  const bool is_short = media.longest_path == 0 || child->path.size() * 2 <= media.longest_path;
  return is_short ? 0 : int{SystemError::kNameTooLong};
}

int FindChild(const MountPtr& mount, uint64_t folder, const std::string& name, Child* child) {
  if (int error = FindAskedChild(mount, folder, name, child)) return error;
  std::u16string known_name;
  if (!mount->nodes.FindSpelling(folder, child->name, &known_name)) return 0;
  child->path = PathIn(FolderOf(child->path), known_name);
  child->other_name = std::exchange(child->name, std::move(known_name));
  return 0;
}

bool IsStillThere(KernelMount& mount, const Child& child) {
  std::u16string folder;
  return mount.nodes.renames() == child.renames ||
         (mount.nodes.FindPath(child.folder, &folder) && folder == FolderOf(child.path));
}

// What an open file was like while it still had its name: nobody tells of it any more.
static Outcome<KernelInformation> LastOf(OpenFile& file) {
  Outcome<KernelInformation> last;
  std::lock_guard lock(file.mutex);
  last.value = {file.last, file.last_owner, {}};
  last.value.size = file.size;
  last.value.is_last = true;
  return last;
}

// A node's open file, when its name leads to another one by now, or nowhere.
static std::shared_ptr<OpenFile> FindLost(KernelMount& mount, const Volume& volume, uint64_t node,
                                          const Outcome<KernelInformation>& found) {
  if (!volume.ChangesBehind()) return nullptr;
  for (std::shared_ptr<OpenFile>& file : mount.nodes.FindFiles(node)) {
    if (file->IsAnother(found.error, found.value.id)) return file;
    if (found.error == 0) file->Keep(found.value, found.value.owner);
  }
  return nullptr;
}

static Task<Outcome<KernelInformation>> InformOfLost(MountPtr mount, uint64_t node,
                                                     std::shared_ptr<OpenFile> file) {
  Outcome<KernelInformation> last = LastOf(*file);
  const HandlePtr handle = AnyHandle(*file);
  if (handle != nullptr && !AddKnownOwner(mount, *handle->volume, node, &last.value))
    last.error = co_await ReadOwner(mount, handle, &last.value);
  co_return last;
}

static Task<Outcome<KernelInformation>> InformWithOwner(MountPtr mount, VolumePtr volume, std::u16string path,
                                                        uint64_t node) {
  Outcome<KernelInformation> found = co_await Inform(volume, path);
  if (std::shared_ptr<OpenFile> lost = FindLost(*mount, *volume, node, found))
    co_return co_await InformOfLost(mount, node, std::move(lost));
  if (found.error == 0 && !AddKnownOwner(mount, *volume, node, &found.value))
    found.error = co_await FindOwner(mount, volume, path, &found.value);
  co_return found;
}

static bool MayUse(const KernelCall& call, const FileOwner& file, mode_t needed) {
  const mode_t of_owner = file.mode >> 6 & Right::kAll, of_group = file.mode >> 3 & Right::kAll;
  if (call.user == 0) return true;
  if (call.user == file.user) return !(needed & Right::kAll & ~of_owner);
  const bool group_may = !(needed & ~of_group), others_may = !(needed & ~(file.mode & Right::kAll));
  if (group_may == others_may) return group_may;
  const bool is_in_group = call.group == file.group || IsInGroup(call.originator.thread, file.group);
  return is_in_group ? group_may : others_may;
}

// The kernel has checked the program's rights to the file that was replaced, and its way there perhaps long ago. It gets the
// other one only if it could by its name. What has been replaced as well belongs to no node: its owner is asked for each time.
static Task<int> CheckSuccessor(CallPtr call, VolumePtr volume, std::u16string path) {
  KernelNodes& nodes = call->mount->nodes;
  for (mode_t needed = call->needed;; needed = Right::kSearch) {
    Outcome<KernelInformation> found;
    if (!AddKnownOwner(call->mount, *volume, nodes.FindNode(path), &found.value))
      found = co_await InformWithOwner(call->mount, volume, path, 0);
    if (found.error != 0) co_return found.error;
    if (!MayUse(*call, *found.value.owner, needed)) co_return SystemError::kAccessDenied;
    if (path == u"\\") co_return 0;
    path = std::u16string(FolderOf(path));
  }
}

static int FindKnownPath(const KernelCall& call, uint64_t node, VolumePtr* volume, NodePath* found) {
  KernelMount& mount = *call.mount;
  *volume = mount.volume();
  if (*volume == nullptr || mount.has_ended()) return SystemError::kNotReady;
  found->is_successor = false;
  if (!mount.nodes.FindPath(node, &found->path)) {
    const std::vector<std::shared_ptr<OpenFile>> open = mount.nodes.FindFiles(node, &found->is_successor);
    if (open.empty() && !mount.nodes.FindSuccessor(node, &found->path)) return -ESTALE;
    if (open.empty()) found->is_successor = true;
    if (!open.empty()) found->path = (*volume)->files.PathOf(*open.back());
  }
  found->changes = (*volume)->ChangesAt(found->path);
  return 0;
}

Task<int> FindPath(CallPtr call, uint64_t node, VolumePtr* volume, NodePath* found) {
  for (;;) {
    if (int error = FindKnownPath(*call, node, volume, found)) co_return error;
    if (!found->is_successor || !(*volume)->media.Has(Feature::kSecurity)) co_return 0;
    const bool is_open = call->needed == 0 && !call->mount->nodes.FindFiles(node).empty();
    const int error = is_open ? 0 : co_await CheckSuccessor(call, *volume, found->path);
    if (error != 0 && !call->was_sent_back) co_return -ESTALE;
    if (error == 0 || !IsOvertaken(*call, node, *found)) co_return error;
  }
}

static KernelInformation ToldToKernel(const NamedInformation& found) {
  KernelInformation information = {found.information, found.owner, SpecialFileOf(found.reparse_data)};
  if (S_ISLNK(ModeOf(information))) information.size = TargetOf(found.reparse_data).size();
  return information;
}

Task<Outcome<KernelInformation>> Inform(const VolumePtr& volume, const std::u16string& path) {
  Outcome<KernelInformation> result;
  if (volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  Outcome<NamedInformation> found = co_await LookUp(volume, path);
  // Who is moving it just now tells where it went before the gate opens.
  if (found.error == SystemError::kFileNotFound && volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  result.error = found.error;
  result.value = ToldToKernel(found.value);
  if (found.error == SystemError::kFileNotFound &&
      path == u"\\") {  // applications may not know their root as a file
    result.error = 0;
    result.value.attributes = FileAttributeBit::kDirectory;
  }
  co_return result;
}

Task<Outcome<KernelInformation>> InformOfFile(const HandlePtr& handle) {
  Volume& volume = *handle->volume;
  for (;;) {
    const std::u16string path = volume.files.PathOf(*handle->file);
    const uint32_t changes = volume.ChangesAt(path);
    Outcome<KernelInformation> found = co_await Inform(handle->volume, path);
    if (volume.ChangesBehind() && handle->file->IsAnother(found.error, found.value.id))
      found = LastOf(*handle->file);
    if (found.error == SystemError::kFileNotFound)
      co_await handle->file->turn.Together();  // it may be moving
    if (volume.files.PathOf(*handle->file) == path && volume.ChangesAt(path) == changes) co_return found;
  }
}

// While a real file serves the node's, programs read what that one holds.
static void AddRoutedSize(const MountPtr& mount, const Volume& volume, uint64_t node,
                          KernelInformation* information) {
  if (!volume.has_routed_files) return;
  for (const std::shared_ptr<OpenFile>& file : mount->nodes.FindFiles(node)) {
    std::lock_guard lock(file->mutex);
    for (const OpenHandle* handle : file->handles)
      if (handle->routed_file && GetFileSize(*handle->routed_file, &information->size) == 0)
        information->is_routed = true;
  }
}

fuse_entry_param MakeEntry(const MountPtr& mount, const Child& child, uint64_t node,
                           const KernelInformation& information) {
  fuse_entry_param entry = {};
  entry.ino = node;
  entry.attr = StatusOf(*mount, *child.volume, node, information);
  const double seconds = SecondsKept(*child.volume, true);
  entry.entry_timeout = child.other_name.empty() ? seconds : 0;
  entry.attr_timeout = information.is_routed || IsTimeHeldBack(entry.attr, information) ? 0 : seconds;
  return entry;
}

uint64_t RememberNode(const MountPtr& mount, const Child& child, uint64_t folder,
                      const KernelInformation& information) {
  const Volume& volume = *child.volume;
  const bool tells_names = volume.media.Has(Feature::kFileIds) && !information.IsDirectory();
  const bool has_id = tells_names || (volume.ChangesBehind() && !information.IsDirectory());
  if (volume.ChangesBehind() && has_id) mount->nodes.Correct(folder, child.name, information.id);
  return mount->nodes.Remember(folder, child.name, has_id ? information.id : 0,
                               tells_names && information.id != 0 && information.links > 1,
                               ModeOf(information) & S_IFMT);
}

void ReplyNode(const CallPtr& call, const Child& child, uint64_t node, const KernelInformation& information) {
  fuse_entry_param entry = MakeEntry(call->mount, child, node, information);
  fuse_req_t request = call->Take();
  if (request == nullptr || fuse_reply_entry(request, &entry) != 0) call->mount->nodes.Forget(node, 1);
}

static void ReplyMissing(const CallPtr& call, const Child& child, double seconds) {
  fuse_entry_param missing = {};
  missing.entry_timeout = seconds;
  const bool is_kept = missing.entry_timeout > 0 && call->mount->KeepMissing(child.folder, child.name);
  fuse_req_t request = is_kept ? call->Take() : nullptr;
  if (request != nullptr) fuse_reply_entry(request, &missing);
}

Task<Outcome<FoundName>> FindName(const MountPtr& mount, uint64_t folder, const std::string& name) {
  for (;;) {
    Outcome<FoundName> result;
    auto& [child, changes, node, information] = result.value;
    result.error = FindAskedChild(mount, folder, name, &child);
    if (result.error == SystemError::kInvalidName) result.error = SystemError::kFileNotFound;
    if (result.error != 0) co_return result;
    changes = child.volume->ChangesAt(child.path);
    const uint32_t owner_changes = mount->nodes.OwnerChanges(mount->nodes.FindNode(child.path));
    Outcome<NamedInformation> found(SystemError::kFileNotFound);
    if (child.volume->gate.IsClosed()) co_await child.volume->gate.Pass(child.path);
    if (!IsHidden(*child.volume, child.path)) found = co_await LookUp(child.volume, child.path);
    result.error = found.error;
    const bool exists = found.error == 0;
    information = ToldToKernel(found.value);
    // Who has just replaced it through the volume is about to give the new file the old one's place.
    if (exists && child.volume->ChangesBehind() && child.volume->ChangesAt(child.path) != changes) continue;
    if (exists) {
      if (!IsKnownName(*mount, child, found.value))
        result.error = co_await FindKnownName(mount, &child, &found.value);
      if (result.error != 0) co_return result;
      node = RememberNode(mount, child, folder, information);
      if (!AddKnownOwner(mount, *child.volume, node, &information))
        result.error =
            co_await FindOwner(mount, child.volume, child.path, &information, &found.value, changes);
      AddRoutedSize(mount, *child.volume, node, &information);
    }
    // A rename may have overtaken this. The answer would tell one file's size with the other's node, or miss both.
    Child now;
    if (!exists && FindChild(mount, folder, name, &now) != 0) co_return Outcome<FoundName>(-ESTALE);
    const bool is_overtaken = child.volume->ChangesAt(child.path) != changes || !IsStillThere(*mount, child);
    if (!is_overtaken && result.error == 0) KeepOwner(mount, node, information, owner_changes);
    if (!is_overtaken && (result.error == 0 || !exists)) co_return result;
    if (exists) mount->nodes.Forget(node, 1);
    if (!is_overtaken) co_return result;
  }
}

Task<int> TellMissing(CallPtr call, const FoundName& found) {
  const auto& [child, changes, node, information] = found;
  if (child.path.empty()) co_return 0;  // it can't be there
  call->mount->nodes.SetSpelling(child.folder, child.name, child.name);
  if (child.volume->keeps_missing_names) call->mount->RememberFree(child.path, changes);
  const double seconds = SecondsKept(*child.volume, false);
  if (seconds > 0 && co_await TellsCaseApart(call->mount, child.volume)) ReplyMissing(call, child, seconds);
  co_return 0;
}

bool IsOvertaken(const KernelCall& call, uint64_t node, const NodePath& path) {
  VolumePtr volume;
  NodePath now;
  return FindKnownPath(call, node, &volume, &now) != 0 || now != path;
}

// Whoever moves an open file has its turn.
static Task<int> AwaitMoves(MountPtr mount, uint64_t node) {
  for (const std::shared_ptr<OpenFile>& file : mount->nodes.FindFiles(node)) co_await file->turn.Together();
  co_return 0;
}

Task<Outcome<KernelInformation>> InformOfNode(CallPtr call, uint64_t node, NodePath* at) {
  const MountPtr& mount = call->mount;
  for (;;) {
    VolumePtr volume;
    if (int error = co_await FindPath(call, node, &volume, at)) co_return Outcome<KernelInformation>(error);
    const uint64_t keeper = at->is_successor ? 0 : node;
    const uint32_t owner_changes = mount->nodes.OwnerChanges(keeper);
    Outcome<KernelInformation> found = co_await InformWithOwner(mount, volume, at->path, keeper);
    AddRoutedSize(mount, *volume, node, &found.value);
    if (found.error == SystemError::kFileNotFound) {
      co_await AwaitMoves(mount, node);
      found.error = -ESTALE;
    }
    if (IsOvertaken(*call, node, *at)) continue;
    if (found.error == 0) KeepOwner(mount, keeper, found.value, owner_changes);
    co_return found;
  }
}

Task<int> ReplyStatus(CallPtr call, uint64_t node) {
  call->needed = 0;
  NodePath at;
  struct stat status;
  const Outcome<KernelInformation> found = co_await InformOfNode(call, node, &at);
  if (found.error != 0 && call->mount->nodes.FindStatus(node, &status)) {  // deleted
    status.st_nlink = 0;
    if (fuse_req_t request = call->Take()) fuse_reply_attr(request, &status, 0);
  }
  if (found.error == -ESTALE) call->mount->SendBack(call->originator.thread);
  if (found.error != 0) co_return found.error;
  VolumePtr volume = call->mount->volume();
  if (volume == nullptr) co_return SystemError::kNotReady;
  status = StatusOf(*call->mount, *volume, node, found.value);
  if (IsHidden(*volume, at.path)) status.st_nlink = CountNames(*volume, found.value, true);
  const bool may_change = at.is_successor || found.value.is_routed || IsTimeHeldBack(status, found.value);
  const double seconds = may_change ? 0 : SecondsKept(*volume, true);
  if (fuse_req_t request = call->Take()) fuse_reply_attr(request, &status, seconds);
  co_return 0;
}

OpenParameters ToOpen(std::u16string path, uint32_t access) {
  OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = access;
  return parameters;
}

Task<Outcome<HandlePtr>> OpenChild(const MountPtr& mount, uint64_t folder, const std::string& name,
                                   Child* child, ParametersFor parameters_for) {
  for (;;) {
    if (int error = FindChild(mount, folder, name, child)) co_return Outcome<HandlePtr>(error);
    OpenParameters parameters = parameters_for(*child);
    parameters.is_right = [&] { return IsStillThere(*mount, *child); };
    Outcome<HandlePtr> opened = co_await Open(child->volume, std::move(parameters));
    if (opened.error != kPathHasMoved) co_return opened;
  }
}

// A program's one look asks for its file several times, and for each folder on the way. An application that wants nothing kept
// would have to open them all each time.
static uint64_t OwnerTrustedFor(const Volume& volume, const KernelInformation& information) {
  constexpr uint32_t kOneLook = 20;
  return information.is_last ? UINT64_MAX : std::max(volume.TrustedFor(), kOneLook);
}

bool AddKnownOwner(const MountPtr& mount, const Volume& volume, uint64_t node,
                   KernelInformation* information) {
  if (!volume.media.Has(Feature::kSecurity) || information->owner) return true;
  information->owner = mount->nodes.FindOwner(node, OwnerTrustedFor(volume, *information));
  information->has_known_owner = information->owner.has_value();
  return information->has_known_owner;
}

void KeepOwner(const MountPtr& mount, uint64_t node, const KernelInformation& information, uint32_t changes) {
  if (information.owner && !information.has_known_owner)
    mount->nodes.LearnOwner(node, *information.owner, changes);
}

Task<int> FindOwner(const MountPtr& mount, const VolumePtr& volume, const std::u16string& path,
                    KernelInformation* information, NamedInformation* told, uint32_t changes) {
  Outcome<HandlePtr> opened = co_await OpenKnown(volume, path, Access::kRead, true, told, changes);
  if (opened.error != 0) co_return opened.error;
  const int error = co_await ReadOwner(mount, opened.value, information);
  co_await Close(opened.value);
  co_return error;
}

Task<int> ReadOwner(const MountPtr& mount, const HandlePtr& handle, KernelInformation* information,
                    bool has_turn) {
  constexpr uint32_t kRoom = 65536;
  Query query{RequestType::kGetSecurity};
  query.code = SecurityPart::kAll;
  query.answer_size = kRoom;
  Outcome<Answer> answer = co_await (has_turn ? AskInTurn : Ask)(handle, std::move(query));
  if (answer.error != 0) co_return answer.error;
  FileOwner owner = {ModeOf(*information) & 0777u, mount->owner(), mount->group()};
  const std::span<const uint8_t> descriptor = answer.value.bytes.span();
  if (int error = descriptor.empty() ? 0 : ReadFileOwner(descriptor, &owner)) co_return error;
  information->owner = owner;
  co_return 0;
}

FileOwner OwnerOfNew(const KernelCall& call, uint64_t folder, mode_t mode) {
  constexpr mode_t kPermissions = 07777;
  FileOwner owner = {mode & kPermissions, call.user, call.group};
  std::optional<FileOwner> above = call.mount->nodes.FindOwner(folder);
  if (above && (above->mode & S_ISGID)) {
    owner.group = above->group;
    if (S_ISDIR(mode)) owner.mode |= S_ISGID;
  }
  return owner;
}

Task<Outcome<HandlePtr>> OpenKnown(const VolumePtr& volume, const std::u16string& path, uint32_t access,
                                   bool is_question, NamedInformation* told, uint32_t changes) {
  OpenParameters parameters = ToOpen(path, access);
  parameters.is_question = is_question;
  if (told != nullptr) parameters.known.emplace(std::move(*told), changes);
  parameters.is_by_node = true;
  parameters.ignores_read_only = volume->media.Has(Feature::kSecurity);
  co_return co_await Open(volume, std::move(parameters));
}

// The kernel has let the program in to the node's own file. Somebody may have put another in its place since, behind the volume; also
// between the look at the name and the application's open.
static Task<bool> IsOwnFile(MountPtr mount, uint64_t node, HandlePtr opened) {
  OpenFile& file = *opened->file;
  if (file.id == 0 || file.IsDirectory()) co_return true;
  if (!mount->nodes.MayBe(node, file.id)) co_return false;
  if (file.HandleCount() > 1 || !opened->volume->ChangesUntold()) co_return true;
  const std::u16string path = opened->volume->files.PathOf(file);
  const Outcome<NamedInformation> found = co_await LookUp(opened->volume, path);
  co_return IsHidden(*opened->volume, path) || !file.IsAnother(found.error, found.value.information.id);
}

Task<Outcome<HandlePtr>> OpenNodeWith(CallPtr call, uint64_t node, NodePath* at, OpenFunction open) {
  KernelNodes& nodes = call->mount->nodes;
  for (bool has_doubted = false;;) {
    VolumePtr volume;
    if (int error = co_await FindPath(call, node, &volume, at)) co_return Outcome<HandlePtr>(error);
    Outcome<HandlePtr> opened = co_await open(volume, at->path);
    if (opened.error == 0 && !at->is_successor && volume->ChangesBehind() &&
        !co_await IsOwnFile(call->mount, node, opened.value)) {
      opened.value->file->is_doubtful = true;  // the next open looks which of the two is there
      co_await Close(opened.value);
      if (!std::exchange(has_doubted, true)) continue;
      nodes.Correct(nodes.FindNode(FolderOf(at->path)), NameOf(at->path), opened.value->file->id);
      if (!IsOvertaken(*call, node, *at)) co_return Outcome<HandlePtr>(-ESTALE);
      continue;
    }
    // From here on who opens the node gets the same file, whatever becomes of its name. What has taken that meanwhile must not
    // get there: it would stay as long as somebody has it open.
    const bool is_right = !IsOvertaken(*call, node, *at);
    if (is_right && (opened.error != 0 || nodes.AddFile(node, opened.value->file, at->is_successor))) {
      // The kernel looks the name up again, also when somebody has just made the file anew; an application's own answer stays.
      if (opened.error == SystemError::kFileNotFound) {
        const bool is_there = (co_await LookUp(volume, at->path)).error != SystemError::kFileNotFound;
        if (!is_there || IsOvertaken(*call, node, *at)) opened.error = -ESTALE;
      }
      if (opened.error == 0) opened.value->is_successor = at->is_successor;
      co_return opened;
    }
    if (opened.error == 0) co_await Close(opened.value);
  }
}

Task<Outcome<HandlePtr>> OpenNodeFor(CallPtr call, uint64_t node, uint32_t access) {
  NodePath at;
  co_return co_await OpenNodeWith(call, node, &at,
                                  [access](const VolumePtr& volume, const std::u16string& path) {
                                    return OpenKnown(volume, path, access, !(access & Access::kWriteData));
                                  });
}

std::string HostName(std::u16string_view name) {
  std::u16string own(name);
  ShowSeparators(&own);
  return HostText(own);
}

std::string HostText(std::u16string_view name) {
  std::string text(name.size() * 3, '\0');
  int length = WideCharToMultiByte(CodePage::kUtf8, name.data(), static_cast<int>(name.size()), text.data(),
                                   static_cast<int>(text.size()), ConvertOption::kReplaceInvalid);
  text.resize(static_cast<size_t>(std::max(length, 0)));
  return text;
}

}  // namespace tarn::platform::driver
