// A file's status: owner, permissions, times and size, as programs see and change them.
#include <linux/capability.h>

#include <ctime>

#include "platform/driver/kernel/tasks.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

static void Reply(const CallPtr& call, Volume& volume, uint64_t node, const KernelInformation& found,
                  bool is_hidden) {
  struct stat status = StatusOf(*call->mount, volume, node, found);
  if (is_hidden) status.st_nlink = CountNames(volume, found, true);
  const bool may_change = found.is_routed || found.is_last || IsTimeHeldBack(status, found);
  const double seconds = may_change ? 0 : SecondsKept(volume, true);
  if (fuse_req_t request = call->Take()) fuse_reply_attr(request, &status, seconds);
}

Task<int> ReplyStatus(CallPtr call, uint64_t node) {
  NodePath at;
  struct stat status;
  const Outcome<KernelInformation> found = co_await InformOfNode(call, node, &at);
  if (found.error != 0 && call->mount->nodes.FindStatus(node, &status)) {  // deleted
    status.st_nlink = 0;
    if (fuse_req_t request = call->Take()) fuse_reply_attr(request, &status, 0);
  }
  if (found.error != 0) co_return found.error;
  VolumePtr volume = call->mount->volume();
  if (volume == nullptr) co_return SystemError::kNotReady;
  Reply(call, *volume, node, found.value, IsHidden(*volume, at.path));
  co_return 0;
}

static Task<int> ChangeAttributes(HandlePtr handle, struct stat asked, int what, FileInformation known) {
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
    attributes = known.attributes & ~uint32_t{FileAttributeBit::kReadOnly | FileAttributeBit::kNormal};
    if (!(asked.st_mode & S_IWUSR)) attributes |= FileAttributeBit::kReadOnly;
    if (attributes == 0) attributes = FileAttributeBit::kNormal;
    if (attributes == known.attributes) attributes = 0;
  }
  bool has_change = times.last_access != 0 || times.last_write != 0 || attributes != 0;
  if (!has_change) co_return 0;
  co_return co_await SetAttributes(handle, times, attributes);
}

// The kernel has one node for each file, and changes that in turn. It can't in several folders, and there it may take a program for
// an owner that it no longer is.
static bool IsLeftToKernel(const OpenHandle& handle) {
  return !handle.volume->is_shared;
}

// For who has the file's StatusTurn(): nobody else changes the owner until he does.
static Task<Outcome<KernelInformation>> InformOfOwner(CallPtr call, uint64_t node, HandlePtr handle) {
  Outcome<KernelInformation> known = co_await InformOfFile(handle);
  if (known.error != 0 || known.value.owner || !handle->volume->media.Has(Feature::kSecurity))
    co_return known;
  if (IsLeftToKernel(*handle) && AddKnownOwner(call->mount, *handle->volume, node, &known.value))
    co_return known;
  if (handle->record != 0)
    known.error = co_await ReadOwner(call->mount, handle, &known.value);
  else  // a real file serves it
    known.error = co_await FindOwner(call->mount, handle->volume, handle->volume->files.PathOf(*handle->file),
                                     &known.value);
  co_return known;
}

static mode_t WithoutSetIds(mode_t mode) {
  return mode & ~((mode & S_IXGRP) ? mode_t{S_ISUID | S_ISGID} : mode_t{S_ISUID});
}

// The kernel sends a mode with a new size or owner when it takes the bits by which a file runs with its owner's rights, and
// none when it knows of no such bits.
static mode_t NewMode(const KernelInformation& known, const struct stat& asked, int what) {
  constexpr mode_t kPermissions = 07777, kSetIds = S_ISUID | S_ISGID;
  const mode_t mode = known.owner->mode;
  const bool has_mode = what & FUSE_SET_ATTR_MODE;
  if (has_mode && (what & FUSE_SET_ATTR_SIZE)) return mode & (asked.st_mode | ~kSetIds);
  if (has_mode) return asked.st_mode & kPermissions;
  const bool has_owner = what & (FUSE_SET_ATTR_UID | FUSE_SET_ATTR_GID);
  if (!has_owner || known.IsDirectory()) return mode;
  return WithoutSetIds(mode);
}

// The application gets the whole descriptor, and told which of its parts changed.
static Task<int> ChangeOwner(CallPtr call, uint64_t node, HandlePtr handle, struct stat asked, int what,
                             KernelInformation known) {
  FileOwner owner = *known.owner;
  Query query{RequestType::kSetSecurity};
  if (what & FUSE_SET_ATTR_UID) {
    query.code |= SecurityPart::kOwner;
    owner.user = asked.st_uid;
  }
  if (what & FUSE_SET_ATTR_GID) {
    query.code |= SecurityPart::kGroup;
    owner.group = asked.st_gid;
  }
  owner.mode = NewMode(known, asked, what);
  if ((what & FUSE_SET_ATTR_MODE) || owner.mode != known.owner->mode) query.code |= SecurityPart::kDacl;
  if (what == 0)  // chown() to the same ones, which the change time shows
    query.code = SecurityPart::kOwner | SecurityPart::kGroup;
  if (query.code == 0) co_return 0;
  query.input = Buffer(MakeSecurityDescriptor(owner));
  Outcome<Answer> answer = co_await Ask(handle, std::move(query));
  if (answer.error == 0) call->mount->nodes.SetOwner(node, owner);
  co_return answer.error;
}

// Whom the kernel lets change no more than who may write to the file.
static bool IsWriting(int what) {
  constexpr int kTouched =
      FUSE_SET_ATTR_ATIME | FUSE_SET_ATTR_ATIME_NOW | FUSE_SET_ATTR_MTIME | FUSE_SET_ATTR_MTIME_NOW;
  return (what & ~FUSE_SET_ATTR_MODE) == FUSE_SET_ATTR_SIZE || what == kTouched;
}

// The kernel asks for that in the name of who allocates room in a file, also when somebody else has done it meanwhile.
static bool OnlyTakesSetIds(const FileOwner& owner, const struct stat& asked, int what) {
  constexpr mode_t kPermissions = 07777;
  return what == 0 ||
         (what == FUSE_SET_ATTR_MODE && (asked.st_mode & kPermissions) == WithoutSetIds(owner.mode));
}

static Task<int> ChangeStatus(CallPtr call, uint64_t node, HandlePtr handle, struct stat asked, int what) {
  const std::shared_ptr<Turn> turn = handle->volume->StatusTurn(*handle->file);
  Turn::Hold alone = co_await turn->Alone();
  const Outcome<KernelInformation> known = co_await InformOfOwner(call, node, handle);
  if (known.error != 0) co_return known.error;
  if (call->is_abandoned()) co_return SystemError::kTimeout;  // others may have written to it since
  if (const std::optional<FileOwner>& owner = known.value.owner) {
    const unsigned power = what & (FUSE_SET_ATTR_UID | FUSE_SET_ATTR_GID) ? CAP_CHOWN : CAP_FOWNER;
    const bool may_do_it = IsLeftToKernel(*handle) || IsWriting(what) ||
                           OnlyTakesSetIds(*owner, asked, what) || ActsFor(*call, owner->user, power);
    if (!may_do_it) co_return -ESTALE;  // it looks again
    if (int error = co_await ChangeOwner(call, node, handle, asked, what, known.value)) co_return error;
    what &= ~FUSE_SET_ATTR_MODE;
    alone.Release();
  }
  co_return co_await ChangeAttributes(handle, asked, what, known.value);
}

bool MayHaveSetIds(const KernelCall& call, uint64_t node, const OpenHandle& handle) {
  if (call.user == 0 || !handle.volume->media.Has(Feature::kSecurity)) return false;
  const std::optional<FileOwner> last = call.mount->nodes.FindOwner(node);
  return !last || last->mode != WithoutSetIds(last->mode);
}

Task<int> TakeSetIds(CallPtr call, uint64_t node, HandlePtr handle) {
  const std::shared_ptr<Turn> turn = handle->volume->StatusTurn(*handle->file);
  const Turn::Hold alone = co_await turn->Alone();
  const uint32_t changes = call->mount->nodes.OwnerChanges(node);
  const Outcome<KernelInformation> known = co_await InformOfOwner(call, node, handle);
  if (known.error == SystemError::kFileNotFound) co_return 0;  // nobody can run it any more
  if (known.error != 0) co_return known.error;
  KeepOwner(call->mount, node, known.value, changes);
  struct stat asked = {};
  asked.st_mode = WithoutSetIds(known.value.owner->mode);
  if (asked.st_mode == known.value.owner->mode) co_return 0;
  if (int error = co_await ChangeOwner(call, node, handle, asked, FUSE_SET_ATTR_MODE, known.value))
    co_return error;
  call->mount->ForgetStatus(node);
  call->Tell(ChangeAction::kDataChanged, *handle);
  co_return 0;
}

Task<int> SetStatus(CallPtr call, uint64_t node, struct stat asked, int what, HandlePtr handle) {
  VolumePtr volume = call->mount->volume();
  if (volume == nullptr || call->mount->has_ended()) co_return SystemError::kNotReady;
  bool changes_owner = ((what & FUSE_SET_ATTR_UID) && asked.st_uid != call->mount->owner()) ||
                       ((what & FUSE_SET_ATTR_GID) && asked.st_gid != call->mount->group());
  if (changes_owner && !volume->media.Has(Feature::kSecurity)) co_return kNotPermitted;
  // The change goes through an open file.
  const bool is_own = handle == nullptr;
  if (is_own) {
    uint32_t access = (what & FUSE_SET_ATTR_SIZE) ? uint32_t{Access::kReadWrite} : uint32_t{Access::kRead};
    Outcome<HandlePtr> opened = co_await OpenNodeFor(call, node, access);
    if (opened.error != 0) co_return opened.error;
    handle = opened.value;
  }
  const int error = co_await ChangeStatus(call, node, handle, asked, what);
  if (is_own) co_await Close(handle);
  if (error != 0) co_return error;
  call->Tell(ChangeAction::kDataChanged, *handle);
  call->mount->told_times.TellNext(node, what & FUSE_SET_ATTR_SIZE);
  const int answered = co_await ReplyStatus(call, node);
  if (answered != -ESTALE) co_return answered;
  // Replaced just now. The kernel would come again, and do the same to the new file.
  KernelInformation last = LastOf(*handle->file).value;
  AddKnownOwner(call->mount, *volume, node, &last);
  Reply(call, *volume, node, last, true);
  co_return 0;
}

// A descriptor gives away what chown() and chmod() do, and the kernel has checked no more than the right to write.
static int MayDescribe(const KernelCall& call, const FileOwner& owner, const FileOwner& wanted) {
  constexpr uint32_t kSetGroup = S_ISGID;
  if (call.user == 0) return 0;
  if (call.user != owner.user || wanted.user != owner.user) return kNotPermitted;
  const bool is_own_group = wanted.group == call.group;
  const bool keeps_group = wanted.group == owner.group && !(wanted.mode & ~owner.mode & kSetGroup);
  return is_own_group || keeps_group ? 0 : kNotPermitted;
}

static Task<int> ChangeDescriptor(CallPtr call, uint64_t node, HandlePtr handle, Buffer descriptor) {
  const std::shared_ptr<Turn> turn = handle->volume->StatusTurn(*handle->file);
  const Turn::Hold alone = co_await turn->Alone();
  const Outcome<KernelInformation> known = co_await InformOfOwner(call, node, handle);
  if (known.error != 0) co_return known.error;
  if (!known.value.owner) co_return SystemError::kNotSupported;
  FileOwner wanted = {ModeOf(known.value) & 0777u, call->mount->owner(), call->mount->group()};
  if (ReadFileOwner(descriptor.span(), &wanted) != 0) co_return SystemError::kInvalidParameter;
  if (int error = MayDescribe(*call, *known.value.owner, wanted)) co_return error;
  Query query{RequestType::kSetSecurity};
  query.code = SecurityPart::kAll;
  query.input = std::move(descriptor);
  const Outcome<Answer> answer = co_await Ask(handle, std::move(query));
  call->mount->nodes.SetOwner(node, {});
  co_return answer.error;
}

Task<int> SetDescriptor(CallPtr call, uint64_t node, Buffer descriptor) {
  const Outcome<HandlePtr> opened = co_await OpenNodeFor(call, node, Access::kRead);
  if (opened.error != 0) co_return opened.error;
  const HandlePtr& handle = opened.value;
  const int error = co_await ChangeDescriptor(call, node, handle, std::move(descriptor));
  call->mount->ForgetStatus(node);
  call->Tell(ChangeAction::kDataChanged, *handle);
  co_await Close(handle);
  co_return error;
}

}  // namespace tarn::platform::driver
