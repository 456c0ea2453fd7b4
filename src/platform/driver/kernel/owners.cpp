#include "platform/driver/kernel/owners.h"

#include <algorithm>

#include "platform/driver/volume/file_steps.h"

namespace tarn::platform::driver {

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
  OpenFile& file = *opened.value->file;
  // The application may have learned it just now: see SendOpen(). What programs have had open for longer has an older one.
  const bool has_newer_size = file.is_stale && file.IsOpenInPassing();
  if (has_newer_size && S_ISREG(ModeOf(*information))) information->size = file.size;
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

}  // namespace tarn::platform::driver
