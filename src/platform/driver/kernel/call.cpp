#include "platform/driver/kernel/call.h"

#include <algorithm>
#include <cerrno>

#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"
#include "platform/files/paths.h"
#include "platform/text/text.h"

namespace tarn::platform::driver {

int ErrnoOf(int error) {
  constexpr struct {
    int error;
    int number;
  } kErrors[] = {
      {SystemError::kFileNotFound, ENOENT},
      {SystemError::kPathNotFound, ENOENT},
      {303, ENOENT},
      {SystemError::kAccessDenied, EACCES},
      {kNotPermitted, EPERM},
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
  if (error < 0 && error >= -kMostErrno) return -error;  // an application's own, unmapped
  auto found = std::ranges::find(kErrors, error, [](const auto& row) { return row.error; });
  return found == std::end(kErrors) ? EIO : found->number;
}

timespec ToTimespec(uint64_t time) {
  auto ticks = static_cast<int64_t>(time) - static_cast<int64_t>(kUnixEpoch);
  constexpr auto kPerSecond = static_cast<int64_t>(kFileTimePerSecond);
  if (time == 0) return {};
  int64_t seconds = ticks / kPerSecond - (ticks % kPerSecond < 0);
  return {seconds, (ticks - seconds * kPerSecond) * 100};
}

uint64_t FromTimespec(const timespec& time) {
  return kUnixEpoch + static_cast<uint64_t>(time.tv_sec) * kFileTimePerSecond +
         static_cast<uint64_t>(time.tv_nsec) / 100;
}

constexpr uint32_t kSymbolicLinkTag = 0xA000000C;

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
  constexpr uint64_t kOwnNumber = uint64_t{1} << 63, kBlock = 512;
  struct stat status = {};
  bool has_id = volume.media.Has(Feature::kFileIds) && information.id != 0;
  status.st_ino = has_id ? information.id : node | kOwnNumber;
  status.st_mode = ModeOf(information);
  status.st_nlink = std::max(information.links, 1u);
  status.st_uid = mount.owner();
  status.st_gid = mount.group();
  status.st_size = information.IsDirectory() ? 0 : static_cast<off_t>(information.size);
  status.st_blocks =
      static_cast<blkcnt_t>((std::max(information.size, information.allocation_size) + kBlock - 1) / kBlock);
  status.st_blksize = 4096;
  status.st_atim = ToTimespec(information.last_access_time);
  status.st_mtim = ToTimespec(information.last_write_time);
  status.st_ctim =
      ToTimespec(information.change_time ? information.change_time : information.last_write_time);
  return status;
}

double SecondsKept(const Volume& volume, bool exists) {
  if (exists ? !volume.keeps_names : !volume.keeps_missing_names) return 0;
  return volume.names_lifetime / 1000.0;
}

// A name of the kernel in the folder of a node.
int FindChild(const KernelMount& mount, const Volume& volume, KernelNodes& nodes, uint64_t folder,
              const char* name, std::u16string* wide, std::u16string* path) {
  if (mount.has_ended()) return SystemError::kOperationAborted;
  if (WideFromHost(name, wide) != 0 || wide->find(u'\\') != wide->npos) return SystemError::kInvalidName;
  if (volume.media.Has(Feature::kNamedStreams) && wide->find(u':') != wide->npos)
    return SystemError::kInvalidName;
  if (volume.media.longest_name > 0 && wide->size() * 2 > volume.media.longest_name)
    return SystemError::kNameTooLong;
  if (!nodes.FindPath(folder, path)) return SystemError::kFileNotFound;
  *path = PathIn(*path, *wide);
  return 0;
}

int FindChild(const MountPtr& mount, uint64_t folder, const std::string& name, Child* child) {
  child->volume = mount->volume();
  if (child->volume == nullptr) return SystemError::kNotReady;
  return FindChild(*mount, *child->volume, mount->nodes, folder, name.c_str(), &child->name, &child->path);
}

// The path under which the library knows a node's file; that of a deleted one is hidden.
int FindPath(const MountPtr& mount, uint64_t node, VolumePtr* volume, std::u16string* path) {
  *volume = mount->volume();
  if (*volume == nullptr || mount->has_ended()) return SystemError::kNotReady;
  if (mount->nodes.FindPath(node, path)) return 0;
  std::shared_ptr<OpenFile> file = mount->nodes.FindFile(node);
  if (file == nullptr) return SystemError::kFileNotFound;
  *path = (*volume)->files.PathOf(*file);
  return 0;
}

static FileInformation ToldToKernel(const NamedInformation& found) {
  FileInformation information = found.information;
  if (S_ISLNK(ModeOf(information))) information.size = TargetOf(found.reparse_data).size();
  return information;
}

Task<Outcome<FileInformation>> Inform(VolumePtr volume, std::u16string path) {
  Outcome<FileInformation> result;
  if (volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  Outcome<NamedInformation> found = co_await LookUp(volume, path);
  result.error = found.error;
  result.value = ToldToKernel(found.value);
  if (found.error == SystemError::kFileNotFound &&
      path == u"\\") {  // applications may not know their root as a file
    result.error = 0;
    result.value.attributes = FileAttributeBit::kDirectory;
  }
  co_return result;
}

fuse_entry_param MakeEntry(const MountPtr& mount, const Volume& volume, uint64_t node,
                           const FileInformation& information) {
  fuse_entry_param entry = {};
  entry.ino = node;
  entry.attr = StatusOf(*mount, volume, node, information);
  entry.attr_timeout = entry.entry_timeout = SecondsKept(volume, true);
  return entry;
}

uint64_t RememberNode(const MountPtr& mount, const Child& child, uint64_t folder,
                      const FileInformation& information) {
  bool has_id = child.volume->media.Has(Feature::kFileIds) && !information.IsDirectory();
  return mount->nodes.Remember(folder, child.name, has_id ? information.id : 0,
                               has_id && information.id != 0 && information.links > 1);
}

void ReplyEntry(const CallPtr& call, const Child& child, uint64_t folder,
                const FileInformation& information) {
  fuse_req_t request = call->Take();
  if (request == nullptr) return;
  uint64_t node = RememberNode(call->mount, child, folder, information);
  fuse_entry_param entry = MakeEntry(call->mount, *child.volume, node, information);
  if (fuse_reply_entry(request, &entry) != 0) call->mount->nodes.Forget(node, 1);
}

Task<int> LookUpName(CallPtr call, uint64_t folder, std::string name) {
  Child child;
  if (int error = FindChild(call->mount, folder, name, &child)) co_return error;
  Outcome<NamedInformation> found = co_await GetInformation(child.volume, child.path);
  if (found.error == SystemError::kFileNotFound) {
    fuse_entry_param missing = {};
    missing.entry_timeout = SecondsKept(*child.volume, false);
    fuse_req_t request = missing.entry_timeout > 0 ? call->Take() : nullptr;
    if (request != nullptr) fuse_reply_entry(request, &missing);
  }
  if (found.error != 0) co_return found.error;
  ReplyEntry(call, child, folder, ToldToKernel(found.value));
  co_return 0;
}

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

std::string HostName(const std::u16string& name) {
  std::string text(name.size() * 3, '\0');
  int length = WideCharToMultiByte(CodePage::kUtf8, name.data(), static_cast<int>(name.size()), text.data(),
                                   static_cast<int>(text.size()), ConvertOption::kReplaceInvalid);
  text.resize(static_cast<size_t>(std::max(length, 0)));
  return text;
}

}  // namespace tarn::platform::driver
