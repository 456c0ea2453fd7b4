#include "platform/driver/kernel/call.h"

#include <cerrno>

#include "platform/driver/kernel/owners.h"
#include "platform/driver/kernel/spelling.h"
#include "platform/driver/tasks/programs.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn::platform::driver {

bool ActsFor(const KernelCall& call, uint32_t user, unsigned capability) {
  return call.user == 0 || call.user == user || HasPowerOver(user, call.originator.thread, capability);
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
  HideSeparators(&child->name, SeparatorsOf(media));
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

bool IsStillMeant(const KernelCall& call, const Child& child) {
  return !call.is_abandoned() && IsStillThere(*call.mount, child);
}

fuse_entry_param MakeEntry(const MountPtr& mount, const Child& child, uint64_t node,
                           const KernelInformation& information) {
  fuse_entry_param entry = {};
  entry.ino = node;
  entry.attr = StatusOf(*mount, *child.volume, node, information);
  const double seconds = SecondsKept(*child.volume, true);
  entry.entry_timeout = HasOneSpelling(child) ? seconds : 0;
  entry.attr_timeout = information.is_routed || IsTimeHeldBack(entry.attr, information) ? 0 : seconds;
  return entry;
}

uint64_t RememberNode(const MountPtr& mount, const Child& child, uint64_t folder,
                      const KernelInformation& information, const std::vector<std::u16string>* compared) {
  const Volume& volume = *child.volume;
  const bool tells_names = volume.media.Has(Feature::kFileIds) && !information.IsDirectory();
  const bool has_id = tells_names || (volume.ChangesBehind() && !information.IsDirectory());
  if (volume.ChangesBehind() && has_id) mount->nodes.Correct(folder, child.name, information.id);
  const bool has_other_names = tells_names && information.id != 0 && information.links > 1;
  const bool is_new =
      has_other_names && volume.ChangesBehind() && !mount->nodes.IsRemembered(folder, child.name);
  const uint64_t node =
      mount->nodes.Remember(folder, child.name, has_id || information.IsDirectory() ? information.id : 0,
                            has_other_names, ModeOf(information) & S_IFMT, information.id, compared);
  // The application may have told of a change by this name, when nobody knew whose it is.
  if (is_new && node != 0) {
    mount->nodes.SetOwner(node, {});
    for (const std::shared_ptr<OpenFile>& file : mount->nodes.FindFiles(node)) file->has_other_names = true;
  }
  return node;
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

// A file that was moved behind the volume while it is open: what is told of its new name is to reach the open one. Who is at it just now
// may be waiting for this look-up.
static Task<int> TakeMovedAlong(const MountPtr& mount, const Child& child, uint64_t folder,
                                const KernelInformation& information, uint32_t changes) {
  const std::shared_ptr<OpenFile> moved = co_await FindMoved(child.volume, child.path, information);
  if (moved == nullptr || child.volume->ChangesAt(child.path) != changes) co_return 0;
  mount->nodes.MoveAlong(*moved, folder, child.name);
  const std::shared_ptr<OpenFile> there = child.volume->files.Find(child.path);
  if (there == moved || moved->turn.IsTaken() || (there != nullptr && there->turn.IsTaken())) co_return 0;
  co_return co_await MoveAlong(child.volume, moved, child.path, changes);
}

Task<Outcome<FoundName>> FindName(const MountPtr& mount, uint64_t folder, const std::string& name) {
  for (;;) {
    Outcome<FoundName> result;
    auto& [child, changes, node, information] = result.value;
    result.error = FindAskedChild(mount, folder, name, &child);
    if (result.error == SystemError::kInvalidName) result.error = SystemError::kFileNotFound;
    if (result.error != 0) co_return result;
    changes = child.volume->ChangesAt(child.path);
    // Others change the file by its own name, which may differ in more than the case of letters.
    uint32_t own_changes = changes;
    if (std::u16string own_name; mount->nodes.FindSpelling(folder, child.name, &own_name))
      own_changes = child.volume->ChangesAt(PathIn(FolderOf(child.path), own_name));
    const uint64_t known = mount->nodes.FindNode(child.path);
    const uint32_t owner_changes = mount->nodes.OwnerChanges(known);
    Outcome<NamedInformation> found(SystemError::kFileNotFound);
    if (child.volume->gate.IsClosed()) co_await child.volume->gate.Pass(child.path);
    if (!IsHidden(*child.volume, child.path)) found = co_await LookUp(child.volume, child.path);
    result.error = found.error;
    const bool exists = found.error == 0;
    information = ToldToKernel(found.value);
    // Who has just replaced it through the volume is about to give the new file the old one's place. One that was linked is to
    // get the node that its other name may have by now.
    if (exists && child.volume->ChangesAt(child.path) != changes) continue;
    if (exists) {
      if (child.volume->name_case == Volume::NameCase::kUnknown)
        co_await LearnNameCase(child.volume, child.path, changes);
      if (information.IsDirectory())
        mount->nodes.LoseIfReplaced(known, child.path, information.id, child.volume->ChangesBehind());
      std::vector<std::u16string> compared;
      if (!IsKnownName(*mount, child, found.value))
        result.error = co_await FindKnownName(mount, &child, &found.value, changes, &compared);
      if (result.error != 0) co_return result;
      if (!child.other_name.empty()) changes = own_changes;
      if (child.volume->ChangesAt(child.path) != changes) continue;  // or that name wasn't known yet
      if (child.volume->ChangesBehind() && !information.IsDirectory())
        mount->nodes.Correct(folder, child.name, information.id);
      if (information.links <= 1 && !mount->nodes.IsRemembered(folder, child.name))
        co_await TakeMovedAlong(mount, child, folder, information, changes);
      node = RememberNode(mount, child, folder, information, &compared);
      if (node == 0) continue;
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

void TellMissing(const CallPtr& call, const FoundName& found) {
  const auto& [child, changes, node, information] = found;
  if (child.path.empty()) return;  // it can't be there
  call->mount->nodes.SetSpelling(child.folder, child.name, child.name);
  if (child.volume->keeps_missing_names) call->mount->RememberFree(child.path, changes);
  const double seconds = SecondsKept(*child.volume, false);
  if (seconds > 0 && child.volume->name_case == Volume::NameCase::kCounts) ReplyMissing(call, child, seconds);
}

OpenParameters ToOpen(std::u16string path, uint32_t access) {
  OpenParameters parameters;
  parameters.path = std::move(path);
  parameters.access = access;
  return parameters;
}

Task<Outcome<HandlePtr>> OpenChild(const CallPtr& call, uint64_t folder, const std::string& name,
                                   Child* child, ParametersFor parameters_for) {
  for (;;) {
    if (int error = FindChild(call->mount, folder, name, child)) co_return Outcome<HandlePtr>(error);
    OpenParameters parameters = parameters_for(*child);
    parameters.is_right = [&] { return IsStillMeant(*call, *child); };
    Outcome<HandlePtr> opened = co_await Open(child->volume, std::move(parameters));
    if (opened.error != kPathHasMoved || call->is_abandoned()) co_return opened;
  }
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

}  // namespace tarn::platform::driver
