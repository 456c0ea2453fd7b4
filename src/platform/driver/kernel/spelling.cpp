#include "platform/driver/kernel/spelling.h"

#include "platform/driver/volume/file_steps.h"
#include "platform/text/ascii.h"
#include "platform/text/letter_case.h"

namespace tarn::platform::driver {

namespace {

// An application need not tell a file's name with the rest, and may tell the one that it was asked for. Its folder shows whether
// it has both.
Task<bool> AreBothListed(const VolumePtr& volume, const std::u16string& path, const std::u16string& other) {
  const Outcome<HandlePtr> folder = co_await OpenKnown(volume, std::u16string(FolderOf(path)), Access::kRead);
  if (folder.error != 0) co_return true;
  int count = 0;
  const int error = (co_await ListFolder(folder.value, u"*", [&](const ListedEntry& entry) {
                      count += entry.name == NameOf(path) || entry.name == NameOf(other);
                      return count < 2;
                    })).error;
  co_await Close(folder.value);
  co_return error != 0 || count == 2;
}

// Whether the file that was found is the one at a path which differs in case alone. Where it was before, its folder isn't read
// again, but another file may have come with that very name.
Task<bool> IsAlsoAt(const VolumePtr& volume, const std::u16string& path, const NamedInformation& found,
                    bool was_before) {
  const Outcome<NamedInformation> other = co_await LookUp(volume, path);
  if (other.error != 0 || other.value.information.id != found.information.id ||
      other.value.information.IsDirectory() != found.information.IsDirectory())
    co_return false;
  // Without ids only this tells: but some applications have no other than the last change's.
  const bool is_as_old = other.value.information.creation_time == found.information.creation_time;
  if (was_before && (found.information.id != 0 || is_as_old)) co_return true;
  if (found.is_spelled && NameOf(other.value.path) == NameOf(found.path)) co_return true;
  co_return !co_await AreBothListed(volume, path, found.path);
}

}  // namespace

bool IsKnownName(KernelMount& mount, const Child& child, const NamedInformation& found) {
  return NameOf(found.path) == child.name && !mount.nodes.HasOtherNames(child.folder, child.name);
}

Task<int> FindKnownName(MountPtr mount, Child* child, const NamedInformation* found, uint32_t changes,
                        std::vector<std::u16string>* compared) {
  const std::u16string asked = child->name;
  std::u16string own(found->is_spelled ? NameOf(found->path) : asked);
  for (const std::u16string& other : mount->nodes.FindInOtherCase(child->folder, own)) {
    const std::u16string path = PathIn(FolderOf(child->path), other);
    std::u16string before;
    const bool was_before = mount->nodes.FindSpelling(child->folder, asked, &before) && before == other;
    if (co_await IsAlsoAt(child->volume, path, *found, was_before)) {
      child->volume->NoteOtherSpelling();
      own = other;
      break;
    }
    if (child->volume->ChangesAt(path) != changes) {  // another version has come between the two answers
      compared->clear();
      co_return 0;
    }
    compared->push_back(other);
  }
  mount->nodes.SetSpelling(child->folder, asked, own);
  if (own == asked) co_return 0;
  child->path = PathIn(FolderOf(child->path), own);
  child->other_name = std::exchange(child->name, std::move(own));
  co_return 0;
}

static std::u16string InOtherCase(std::u16string_view path) {
  std::u16string name(NameOf(path));
  for (char16_t& unit : name) unit = SwapCaseAscii(unit);
  return PathIn(FolderOf(path), name);
}

Task<int> LearnNameCase(VolumePtr volume, std::u16string path, uint32_t changes) {
  using NameCase = Volume::NameCase;
  const std::u16string other = InOtherCase(path);
  NameCase known = NameCase::kUnknown;
  // Others take it for ignored until there is an answer.
  if (other == path || !volume->name_case.compare_exchange_strong(known, NameCase::kIgnored)) co_return 0;
  const Outcome<NamedInformation> found = co_await LookUp(volume, other);
  if (found.error == 0 && co_await IsAlsoAt(volume, path, found.value, false)) co_return 0;
  const bool is_answer = found.error == 0 || found.error == SystemError::kFileNotFound;
  const bool is_still_there = volume->ChangesAt(path) == changes;
  volume->name_case = is_answer && is_still_there ? NameCase::kCounts : NameCase::kUnknown;
  co_return 0;
}

bool HasOneSpelling(const Child& child) {
  using NameCase = Volume::NameCase;
  const NameCase name_case = child.volume->name_case;
  if (!child.other_name.empty() || name_case == NameCase::kIgnored) return false;
  return name_case == NameCase::kCounts || ToLowerCase(child.name) == ToUpperCase(child.name);
}

void ForgetOtherNames(KernelMount& mount, const Child& child) {
  if (child.other_name.empty()) return;
  mount.Forget({ChangeAction::kRemoved, child.path, {}});
  mount.Forget({ChangeAction::kRemoved, PathIn(FolderOf(child.path), child.other_name), {}});
}

}  // namespace tarn::platform::driver
