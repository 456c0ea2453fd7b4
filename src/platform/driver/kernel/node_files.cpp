#include "platform/driver/kernel/node_files.h"

#include <cerrno>

#include "platform/driver/kernel/owners.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

// A node's open file, when its name leads to another one by now, or nowhere.
static std::shared_ptr<OpenFile> FindLost(KernelMount& mount, const Volume& volume, uint64_t node,
                                          const Outcome<KernelInformation>& found) {
  if (!volume.ChangesBehind() && !volume.has_routed_files) return nullptr;
  for (std::shared_ptr<OpenFile>& file : mount.nodes.FindFiles(node)) {
    if (HasGone(*file, found.error)) return file;
    if (!volume.ChangesBehind()) continue;
    const bool is_another = file->IsAnother(found.error, found.value.id);
    if (is_another && !file->IsDirectory()) return file;  // a folder's node goes on with the name
    if (!is_another && found.error == 0) file->Keep(found.value, found.value.owner);
  }
  return nullptr;
}

static Task<Outcome<KernelInformation>> InformOfLost(MountPtr mount, uint64_t node,
                                                     std::shared_ptr<OpenFile> file) {
  if (!file->turn.IsTakenAlone()) {  // who writes to it may be waiting for us, and tells its size himself
    const Turn::Hold turn = co_await file->turn.Together();
    co_await FindEnd(*file);
  }
  Outcome<KernelInformation> last = LastOf(*file);
  const VolumePtr volume = mount->volume();
  const HandlePtr handle = AnyHandle(*file);
  if (volume != nullptr && !AddKnownOwner(mount, *volume, node, &last.value) && handle != nullptr)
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

int FindPath(const KernelCall& call, uint64_t node, VolumePtr* volume, NodePath* found) {
  KernelMount& mount = *call.mount;
  *volume = mount.volume();
  if (*volume == nullptr || mount.has_ended()) return SystemError::kNotReady;
  found->is_name = mount.nodes.FindPath(node, &found->path);
  if (!found->is_name) {
    const std::vector<std::shared_ptr<OpenFile>> open = mount.nodes.FindFiles(node);
    if (open.empty()) return -ESTALE;
    found->path = (*volume)->files.PathOf(*open.back());
  }
  found->changes = (*volume)->ChangesAt(found->path);
  return 0;
}

bool IsOvertaken(const KernelCall& call, uint64_t node, const NodePath& path) {
  VolumePtr volume;
  NodePath now;
  return FindPath(call, node, &volume, &now) != 0 || now != path;
}

// Whoever moves an open file has its turn.
static Task<int> AwaitMoves(MountPtr mount, uint64_t node) {
  for (const std::shared_ptr<OpenFile>& file : mount->nodes.FindFiles(node)) co_await file->turn.Together();
  co_return 0;
}

// Another folder has come to a folder's name behind the volume.
static bool IsReplacedFolder(KernelMount& mount, const Volume& volume, uint64_t node,
                             const std::u16string& path, uint64_t id) {
  if (!mount.nodes.LoseIfReplaced(node, path, id, volume.ChangesBehind())) return false;
  // Or the kernel would go on by the old one's names, whatever the application tells of the new one's.
  mount.Forget({ChangeAction::kModified, path, {}});
  return true;
}

Task<Outcome<KernelInformation>> InformOfNode(CallPtr call, uint64_t node, NodePath* at) {
  const MountPtr& mount = call->mount;
  for (;;) {
    VolumePtr volume;
    if (int error = FindPath(*call, node, &volume, at)) co_return Outcome<KernelInformation>(error);
    const uint32_t owner_changes = mount->nodes.OwnerChanges(node);
    Outcome<KernelInformation> found = co_await InformWithOwner(mount, volume, at->path, node);
    AddRoutedSize(mount, *volume, node, &found.value);
    if (found.error == SystemError::kFileNotFound) {
      co_await AwaitMoves(mount, node);
      found.error = -ESTALE;
    }
    if (IsOvertaken(*call, node, *at)) continue;
    if (found.error == 0 && found.value.IsDirectory() &&
        IsReplacedFolder(*mount, *volume, node, at->path, found.value.id))
      co_return Outcome<KernelInformation>(-ESTALE);
    const bool is_another =
        found.error == 0 && volume->ChangesBehind() && !mount->nodes.MayBe(node, found.value.id);
    if ((found.error == -ESTALE || is_another) && mount->nodes.GiveUp(node, at->path)) continue;
    if (found.error == 0) KeepOwner(mount, node, found.value, owner_changes);
    if (!at->is_name && !IsHidden(*volume, at->path)) found.value.is_last = true;
    co_return found;
  }
}

// The kernel has let the program in to the node's own file. Somebody may have put another in its place since, behind the volume; also
// between the look at the name and the application's open.
static Task<bool> IsOwnFile(MountPtr mount, uint64_t node, HandlePtr opened) {
  OpenFile& file = *opened->file;
  if (file.id == 0 || mount->nodes.IsFolder(node)) co_return true;
  if (!mount->nodes.MayBe(node, file.id)) co_return false;
  if (file.is_confirmed) co_return true;
  const std::u16string path = opened->volume->files.PathOf(file);
  const Outcome<NamedInformation> found = co_await LookUp(opened->volume, path);
  file.is_confirmed =
      IsHidden(*opened->volume, path) || !file.IsAnother(found.error, found.value.information.id);
  co_return file.is_confirmed;
}

Task<Outcome<HandlePtr>> OpenNodeWith(CallPtr call, uint64_t node, OpenFunction open) {
  KernelNodes& nodes = call->mount->nodes;
  for (bool has_doubted = false;;) {
    VolumePtr volume;
    NodePath at;
    if (int error = FindPath(*call, node, &volume, &at)) co_return Outcome<HandlePtr>(error);
    Outcome<HandlePtr> opened = co_await open(volume, at.path);
    if (opened.error == 0 && volume->ChangesBehind() &&
        !co_await IsOwnFile(call->mount, node, opened.value)) {
      co_await Close(opened.value);
      if (!std::exchange(has_doubted, true) || IsOvertaken(*call, node, at)) continue;
      // Who comes by the name looks it up again; who has the old file in hand comes back to that.
      nodes.Correct(nodes.FindNode(FolderOf(at.path)), NameOf(at.path), opened.value->file->id);
      co_return Outcome<HandlePtr>(-ESTALE);
    }
    // From here on who opens the node gets the same file, whatever becomes of its name. What has taken that meanwhile must not
    // get there: it would stay as long as somebody has it open.
    if (!IsOvertaken(*call, node, at)) {
      if (opened.error == 0 &&
          (IsReplacedFolder(*call->mount, *volume, node, at.path, opened.value->file->id) ||
           !nodes.AddFile(node, opened.value->file))) {
        co_await Close(opened.value);
        co_return Outcome<HandlePtr>(-ESTALE);
      }
      // The kernel looks the name up again, also when somebody has just made the file anew; an application's own answer stays.
      if (opened.error == SystemError::kFileNotFound) {
        const bool is_there = (co_await LookUp(volume, at.path)).error != SystemError::kFileNotFound;
        const bool is_overtaken = IsOvertaken(*call, node, at);
        if (!is_there && !is_overtaken && nodes.GiveUp(node, at.path)) continue;
        if (!is_there || is_overtaken) opened.error = -ESTALE;
      }
      co_return opened;
    }
    if (opened.error == 0) co_await Close(opened.value);
  }
}

Task<Outcome<HandlePtr>> OpenNodeFor(CallPtr call, uint64_t node, uint32_t access) {
  co_return co_await OpenNodeWith(call, node, [access](const VolumePtr& volume, const std::u16string& path) {
    return OpenKnown(volume, path, access, !(access & Access::kWriteData));
  });
}

}  // namespace tarn::platform::driver
