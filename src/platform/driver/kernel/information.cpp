#include "platform/driver/kernel/information.h"

#include <algorithm>

#include "platform/driver/kernel/conversions.h"
#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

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
uint32_t CountNames(Volume& volume, const KernelInformation& information, bool is_hidden) {
  const uint32_t names = std::max(information.links, 1u);
  const uint32_t deleted =
      std::max(names > 1 ? volume.files.HiddenNamesOf(information.id) : 0, uint32_t{is_hidden});
  return names - std::min(names, deleted);
}

struct stat StatusOf(KernelMount& mount, Volume& volume, uint64_t node,
                     const KernelInformation& information) {
  constexpr uint64_t kBesideIds = uint64_t{1} << 63, kBlock = 512;
  struct stat status = {};
  const bool has_ids = volume.media.Has(Feature::kFileIds);
  const bool has_id = has_ids && information.id != 0 && !mount.nodes.SharesId(node);
  status.st_ino = has_id ? information.id : has_ids ? node | kBesideIds : node;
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

bool IsTimeHeldBack(const struct stat& status, const KernelInformation& information) {
  const timespec time = ToTimespec(information.last_write_time);
  return status.st_mtim.tv_sec != time.tv_sec || status.st_mtim.tv_nsec != time.tv_nsec;
}

double SecondsKept(const Volume& volume, bool exists) {
  if (volume.is_shared) return 0;
  if (exists ? !volume.keeps_names : !volume.keeps_missing_names) return 0;
  return volume.names_lifetime / 1000.0;
}

Outcome<KernelInformation> LastOf(OpenFile& file) {
  Outcome<KernelInformation> last;
  std::lock_guard lock(file.mutex);
  last.value = {file.last, file.last_owner, {}};
  last.value.size = file.size;
  last.value.is_last = true;
  return last;
}

bool HasGone(OpenFile& file, int error) {
  return error == SystemError::kFileNotFound && file.is_deleted && AnyHandle(file) == nullptr;
}

KernelInformation ToldToKernel(const NamedInformation& found) {
  KernelInformation information = {found.information, found.owner, SpecialFileOf(found.reparse_data)};
  if (S_ISLNK(ModeOf(information))) information.size = TargetOf(found.reparse_data).size();
  return information;
}

Task<Outcome<NamedInformation>> LookUpAtRest(const VolumePtr& volume, const std::u16string& path) {
  if (volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  Outcome<NamedInformation> found = co_await LookUp(volume, path);
  // Who is moving it just now tells where it went before the gate opens.
  if (found.error == SystemError::kFileNotFound && volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  co_return found;
}

Task<Outcome<KernelInformation>> Inform(const VolumePtr& volume, const std::u16string& path) {
  Outcome<KernelInformation> result;
  const Outcome<NamedInformation> found = co_await LookUpAtRest(volume, path);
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
    const bool is_another = volume.ChangesBehind() && handle->file->IsAnother(found.error, found.value.id);
    if (is_another || HasGone(*handle->file, found.error)) found = LastOf(*handle->file);
    if (found.error == SystemError::kFileNotFound)
      co_await handle->file->turn.Together();  // it may be moving
    if (volume.files.PathOf(*handle->file) == path && volume.ChangesAt(path) == changes) co_return found;
  }
}

void AddRoutedSize(const MountPtr& mount, const Volume& volume, uint64_t node,
                   KernelInformation* information) {
  if (!volume.has_routed_files) return;
  for (const std::shared_ptr<OpenFile>& file : mount->nodes.FindFiles(node)) {
    std::lock_guard lock(file->mutex);
    for (const OpenHandle* handle : file->handles)
      if (handle->routed_file && GetFileSize(*handle->routed_file, &information->size) == 0)
        information->is_routed = true;
  }
}

}  // namespace tarn::platform::driver
