#include "vault/copy/copy_place.h"
#include "vault/data/stream_handle.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/paths/files.h"
#include "vault/paths/find.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kWanted = FindFlag::kAttributes | FindFlag::kSizes | FindFlag::kTimes;

class ContainerSource : public CopySource {
 public:
  explicit ContainerSource(StreamOwner stream) : stream_(std::move(stream)) {}
  int GetSize(uint64_t* size) override { return VaultStreamGetSize(*stream_, size); }
  int Read(uint64_t offset, void* buffer, size_t length) override {
    size_t count = 0;
    const int error = VaultStreamReadAt(*stream_, offset, buffer, length, &count);
    return error == 0 && count != length ? int{VaultError::kSeekBeyondEnd} : error;
  }

 private:
  const StreamOwner stream_;
};

class ContainerTarget : public CopyTarget {
 public:
  ContainerTarget(VaultHandle& handle, std::u16string path) : handle_(handle), path_(std::move(path)) {}
  ~ContainerTarget() override {
    if (written_path_.empty()) return;
    stream_.reset();
    (void)VaultDeleteFile(handle_, written_path_);
  }

  [[nodiscard]] int Begin(const FileRequest& request, bool replace) {
    std::u16string free = path_;
    int error = VaultOpenFileByPath(handle_, free, request, &stream_);
    for (char16_t digit = u'0'; replace && error == VaultError::kNameExists && digit <= u'9'; ++digit) {
      free = path_ + u".new" + digit;
      error = VaultOpenFileByPath(handle_, free, request, &stream_);
    }
    if (error == 0) written_path_ = free;
    return error;
  }
  int Write(uint64_t offset, const void* data, size_t length) override {
    size_t count = 0;
    return VaultStreamWriteAt(*stream_, offset, data, length, &count);
  }
  int Finish() override {
    if (int error = VaultStreamClose(std::move(stream_))) return error;
    if (written_path_ != path_)
      if (int error = VaultMoveFile(handle_, written_path_, path_, true, false)) return error;
    written_path_.clear();
    return 0;
  }

 private:
  VaultHandle& handle_;
  const std::u16string path_;
  std::u16string written_path_;  // empty when there is nothing to delete
  StreamOwner stream_;
};

class Container : public CopyPlace {
 public:
  Container(VaultHandle& handle, const FolderCopy& copy) : handle_(handle), copy_(copy) {}

  int List(const std::u16string& folder, std::vector<VaultCopyItem>* items) override {
    VaultFindState found;
    int error = VaultFindAll(handle_, folder.empty() ? u"\\" : folder, kWanted, &found);
    for (; error == 0; error = VaultFindNext(handle_, &found)) {
      VaultSearchData& data = found.data;
      const std::u16string name = data.name;
      if ((data.attributes & EntryAttribute::kSymbolicLink) != 0 &&
          !LeadsToFile(folder + u'\\' + name, &data))
        continue;
      if ((data.attributes & (EntryAttribute::kFile | EntryAttribute::kDirectory)) == 0) continue;
      // Each entry has a page, unless a damaged container's folders are inside each other.
      if (++listed_ > VaultBitmapCounts(*handle_.mount->bitmap).total) return VaultError::kCorrupted;
      items->push_back({.name = name,
                        .rights = {data.attributes, data.mode, data.owner, data.group},
                        .modified = data.modified,
                        .size = data.size});
    }
    return error == VaultError::kNoMoreFiles ? 0 : error;
  }

  int Look(const std::u16string& path, CopyTargetState* state) override {
    VaultSearchData data;
    *state = {};
    const int error = VaultGetEntryInfo(handle_, path, kWanted, false, &data);
    if (error == VaultError::kFileNotFound || error == VaultError::kPathNotFound) return 0;
    if (error == 0) *state = {true, (data.attributes & EntryAttribute::kDirectory) != 0, data.modified};
    return error;
  }

  int CreateFolder(const std::u16string& path, const EntryRights& rights) override {
    return path.empty() ? 0 : VaultCreateDirectories(handle_, path, rights);
  }

  int Open(const std::u16string& path, std::unique_ptr<CopySource>* source) override {
    StreamOwner stream;
    if (int error = VaultOpenFileEx(handle_, path, {}, copy_.password, &stream)) return error;
    *source = std::make_unique<ContainerSource>(std::move(stream));
    return 0;
  }

  int Create(const std::u16string& path, const EntryRights& rights, bool replace,
             std::unique_ptr<CopyTarget>* target) override {
    const FileRequest request{.entry = rights,
                              .encryption = copy_.encryption,
                              .password = copy_.password,
                              .compression = copy_.compression,
                              .made_at_flush = true};
    auto file = std::make_unique<ContainerTarget>(handle_, path);
    if (int error = file->Begin(request, replace)) return error;
    *target = std::move(file);
    return 0;
  }

 private:
  bool LeadsToFile(const std::u16string& link, VaultSearchData* data) {
    return VaultGetEntryInfo(handle_, link, kWanted, true, data) == 0 &&
           (data->attributes & EntryAttribute::kFile) != 0;
  }

  VaultHandle& handle_;
  const FolderCopy& copy_;
  uint32_t listed_ = 0;
};

}  // namespace

std::unique_ptr<CopyPlace> ContainerPlace(VaultHandle& handle, const FolderCopy& copy) {
  return std::make_unique<Container>(handle, copy);
}

}  // namespace tarn::vault
