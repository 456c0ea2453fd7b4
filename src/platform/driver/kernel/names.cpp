// Names that programs delete and rename.
#include <linux/capability.h>

#include "platform/driver/kernel/spelling.h"
#include "platform/driver/kernel/tasks.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

static Task<int> CheckOwner(CallPtr call, HandlePtr handle) {
  KernelInformation known;
  if (int error = co_await ReadOwner(call->mount, handle, &known, true)) co_return error;
  co_return ActsFor(*call, known.owner->user, CAP_FOWNER) ? 0 : kNotPermitted;
}

// In a folder like /tmp only a file's owner may delete it. The kernel has checked that, but through another mounting point
// somebody else's file may have taken the name since.
static Task<Outcome<DeletionCheck>> CheckOwnerIn(CallPtr call, uint64_t folder) {
  Outcome<DeletionCheck> result;
  const VolumePtr volume = call->mount->volume();
  if (volume == nullptr || !volume->is_shared || !volume->media.Has(Feature::kSecurity) || call->user == 0)
    co_return result;
  NodePath at;
  const Outcome<KernelInformation> found = co_await InformOfNode(call, folder, &at);
  result.error = found.error;
  const std::optional<FileOwner>& owner = found.value.owner;
  if (found.error != 0 || !owner || !(owner->mode & S_ISVTX) || owner->user == call->user) co_return result;
  result.value = [call](HandlePtr handle) -> Task<int> { return CheckOwner(call, std::move(handle)); };
  co_return result;
}

Task<int> RemoveName(CallPtr call, uint64_t folder, std::string name, bool is_folder) {
  const Outcome<DeletionCheck> may_delete = co_await CheckOwnerIn(call, folder);
  if (may_delete.error != 0) co_return may_delete.error;
  for (;;) {
    Child child;
    if (int error = FindChild(call->mount, folder, name, &child)) co_return error;
    auto removed = [&] {
      if (!child.other_name.empty()) call->mount->ForgetStatus(call->mount->nodes.FindNode(child.path));
      call->mount->nodes.Remove(folder, child.name);
      call->Tell(ChangeAction::kRemoved, child.path);
    };
    auto is_right = [&] { return IsStillMeant(*call, child); };
    const int error =
        co_await Remove(child.volume, child.path, is_folder, removed, is_right, may_delete.value);
    if (error == 0) ForgetOtherNames(*call->mount, child);
    if (error != kPathHasMoved || call->is_abandoned()) co_return error;
  }
}

Task<int> RenameName(CallPtr call, uint64_t folder, std::string name, uint64_t new_folder,
                     std::string new_name, unsigned flags) {
  constexpr unsigned kNoReplace = 1;
  if (flags & ~kNoReplace) co_return SystemError::kInvalidParameter;
  const Outcome<DeletionCheck> may_move = co_await CheckOwnerIn(call, folder),
                               may_replace = co_await CheckOwnerIn(call, new_folder);
  for (int error : {may_move.error, may_replace.error})
    if (error != 0) co_return error;
  for (;;) {
    Child from, to;
    if (int error = FindChild(call->mount, new_folder, new_name, &to)) co_return error;
    const Outcome<HandlePtr> opened = co_await OpenChild(
        call, folder, name, &from, [](const Child& at) { return ToOpen(at.path, Access::kDelete); });
    if (opened.error != 0) co_return opened.error;
    auto moved = [&] {
      try {
        static_cast<void>(
            FindChild(call->mount, folder, name, &from));  // its folder may have another path by now
        call->mount->nodes.Rename(folder, from.name, new_folder, to.name);
      } catch (const std::bad_alloc&) {  // without names both are found by what is open, or looked up again
        call->mount->nodes.Lose(folder, from.name);
        call->mount->nodes.Remove(new_folder, to.name);
        call->mount->ForgetAll();
      }
      call->Tell(ChangeAction::kRenamed, from.path, to.path);
    };
    auto is_right = [&] {
      const OpenHandle& handle = *opened.value;
      return IsStillMeant(*call, to) && to.volume->files.IsAt(*handle.file, handle.opened_path);
    };
    int error = 0;
    if (may_move.value) {
      const Turn::Hold turn = co_await opened.value->file->turn.Together();
      error = co_await may_move.value(opened.value);
    }
    if (error == 0)
      error =
          co_await Rename(opened.value, to.path, !(flags & kNoReplace), moved, is_right, may_replace.value);
    // The application may have had another file there by then.
    if (error == 0 && to.volume->files.PathOf(*opened.value->file) != to.path)
      call->mount->Forget({ChangeAction::kModified, to.path, {}});
    co_await Close(opened.value);
    for (const Child& child : {from, to})
      if (error == 0) ForgetOtherNames(*call->mount, child);
    if (error != kPathHasMoved || call->is_abandoned()) co_return error;
  }
}

}  // namespace tarn::platform::driver
