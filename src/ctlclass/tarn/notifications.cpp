// TarnVolume: what the driver is told of changes behind its back, and what it tells of open files.
#include "tarnapi/notifications.h"

#include <utility>

#include "ctlclass/tarn/tarn_core.h"
#include "ctlclass/tarn/volume.h"
#include "platform/errors.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kActionMask = 0xFFF;
constexpr std::u16string_view kLineEnd = u"\r\n";

// Several paths for one notification.
class Batch {
 public:
  bool Fits(std::u16string_view path) const {
    constexpr size_t kMostBytes = 8416;
    size_t characters = paths_.size() + (count_ > 0 ? kLineEnd.size() : 0) + path.size() + 1;
    return characters * sizeof(char16_t) < kMostBytes;
  }
  void Add(std::u16string_view path) {
    if (count_++ > 0) paths_ += kLineEnd;
    paths_ += path;
  }
  bool IsFull() const { return count_ == 16; }
  bool IsEmpty() const { return count_ == 0; }
  std::u16string Take() {
    count_ = 0;
    return std::exchange(paths_, {});
  }

 private:
  std::u16string paths_;
  int count_ = 0;
};

}  // namespace

int TarnVolume::SendPath(uint32_t action, const std::u16string& path, bool synchronous) {
  return owner_.Run([&] {
    platform::SetLastError(0);
    bool sent = TarnStorageNameIoctl(storage_, action, path, synchronous);
    int error = platform::GetLastError();
    return sent && error != SystemError::kIoPending ? 0 : error;
  });
}

int TarnVolume::NotifyDirectoryChange(const std::u16string& name, uint32_t action,
                                      const std::u16string& new_name, bool synchronous, bool* sent) {
  *sent = false;
  if (!IsMounted()) return core_.RefuseInactive();
  bool is_rename = (action & kActionMask) == TarnChange::kRenamed;
  if (!name.starts_with(u'\\') || (is_rename && !new_name.starts_with(u'\\')))
    return SystemError::kInvalidParameter;
  bool has_mask = name.find_first_of(u"*?<>\"", name.rfind(u'\\')) != name.npos;
  if (has_mask && is_rename) return SystemError::kInvalidParameter;
  int result;
  if (has_mask)
    result = ExpandMask(name, action, synchronous);
  else
    result = SendPath(action, is_rename ? name + std::u16string(kLineEnd) + new_name : name, synchronous);
  platform::SetLastError(result);
  *sent = result == 0;
  return result == SystemError::kIoPending ? 0 : result;
}

int TarnVolume::ExpandMask(const std::u16string& name, uint32_t action, bool synchronous) {
  constexpr int kBadPathName = 161;
  size_t separator = name.rfind(u'\\');
  std::u16string directory = separator == 0 ? u"\\" : name.substr(0, separator);
  std::u16string prefix = separator == 0 ? directory : directory + u"\\";
  if (directory != u"\\")
    if (int error = core_.CheckDirectory(directory)) return error;

  Batch batch;
  bool found_any = false, was_queued = false;
  auto send = [&](const std::u16string& paths) {
    int result = SendPath(action, paths, synchronous);
    if (result == SystemError::kIoPending) was_queued = true;
    return result == SystemError::kIoPending ? 0 : result;
  };
  int error = core_.ForEachEntry(directory, name.substr(separator + 1), [&](const std::u16string& entry) {
    found_any = true;
    std::u16string path = prefix + entry;
    int result = 0;
    if (!batch.Fits(path) && !batch.IsEmpty()) result = send(batch.Take());
    if (result != 0) return result;
    if (!batch.Fits(path)) return send(path);  // longer than any batch
    batch.Add(path);
    return batch.IsFull() ? send(batch.Take()) : 0;
  });
  if (error == 0 && !batch.IsEmpty()) error = send(batch.Take());
  if (error != 0) return error;
  if (!found_any) return kBadPathName;
  return was_queued ? SystemError::kIoPending : 0;
}

int TarnVolume::NotifyFileRange(const std::u16string& name, int64_t first, int64_t second, bool synchronous) {
  if (!IsMounted()) return core_.RefuseInactive();
  if (!name.starts_with(u'\\') || first < 0 || second < 0) return SystemError::kInvalidParameter;
  return owner_.Run([&] {
    return TarnNotifyFileRange(storage_, static_cast<uint64_t>(first), static_cast<uint64_t>(second), name,
                               synchronous)
               ? 0
               : platform::GetLastError();
  });
}

int TarnVolume::CreateOpenedFilesSnapshot() {
  {
    std::lock_guard lock(snapshot_mutex_);
    platform::CloseDevice(std::exchange(snapshot_, platform::kNoDevice));
    open_files_.Replace({});
  }
  if (!IsMounted()) return core_.RefuseInactive();
  platform::DeviceHandle snapshot = platform::kNoDevice;
  if (!TarnCreateOpenedFilesSnapshot(storage_, &snapshot)) return platform::GetLastError();
  std::vector<TarnOpenedFile> files;
  TarnOpenedFile file;
  while (TarnGetNextOpenedFileInformation(snapshot, &file)) files.push_back(std::move(file));
  int error = platform::GetLastError();
  std::lock_guard lock(snapshot_mutex_);
  platform::CloseDevice(std::exchange(snapshot_, snapshot));
  open_files_.Replace(std::move(files));
  return error == SystemError::kEndOfFile ? 0 : error;
}

int TarnVolume::CloseOpenedFilesSnapshot() {
  std::lock_guard lock(snapshot_mutex_);
  if (snapshot_ == platform::kNoDevice) return SystemError::kInvalidHandle;
  platform::CloseDevice(std::exchange(snapshot_, platform::kNoDevice));
  open_files_.Replace({});
  return 0;
}

int TarnVolume::GetSnapshotSize(TarnSnapshotSize* size) {
  std::lock_guard lock(snapshot_mutex_);
  if (snapshot_ == platform::kNoDevice) return SystemError::kInvalidHandle;
  return TarnGetOpenedFileCount(snapshot_, size) ? 0 : platform::GetLastError();
}

}  // namespace tarn
