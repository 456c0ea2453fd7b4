#include "vault/copy/copy_folders.h"

#include <algorithm>

#include "vault/base/dates.h"
#include "vault/base/text.h"
#include "vault/copy/copy_place.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"

namespace tarn::vault {

namespace {

constexpr uint32_t kAnyFolders =
    CopyFlag::kTree | CopyFlag::kOneLevel | CopyFlag::kOnlyFolders | CopyFlag::kWithoutData;
constexpr uint32_t kAllLevels = kAnyFolders & ~uint32_t{CopyFlag::kOneLevel};
constexpr uint32_t kFixedAttributes = 0xF003F;  // what the engine says of an entry
constexpr uint32_t kPermissions = 0777;
constexpr size_t kLargestBuffer = 16 << 20;
constexpr size_t kLongestPath = 32767;

std::u16string WithoutSeparator(std::u16string_view folder) {
  while (!folder.empty() && (folder.back() == u'\\' || folder.back() == u'/')) folder.remove_suffix(1);
  return std::u16string(folder);
}

// Names come from containers and disks that anybody may have written. One with a colon would name a stream.
bool StaysInItsFolder(std::u16string_view name) {
  return !name.empty() && name != u"." && name != u".." &&
         name.find_first_of(std::u16string_view(u"\\/:\0", 4)) == name.npos;
}

EntryRights Allowed(const EntryRights& rights, const EntryRights& wanted) {
  return {(rights.attributes & kFixedAttributes) | (wanted.attributes & ~kFixedAttributes),
          (rights.mode & ~kPermissions) | (wanted.mode & kPermissions), wanted.owner, wanted.group};
}

class Copier {
 public:
  Copier(VaultHandle& handle, const FolderCopy& copy, uint32_t piece_step)
      : handle_(handle), copy_(copy), piece_step_(piece_step) {}

  [[nodiscard]] int Run(CopyPlace& from, std::u16string_view source, CopyPlace& to,
                        std::u16string_view target) {
    from_ = &from;
    to_ = &to;
    source_ = WithoutSeparator(source);
    target_ = WithoutSeparator(target);
    if (int error = Collect()) return error;
    if (!items_.empty())
      if (int error = to.CreateFolder(target_, {})) return error;
    VaultInfo info;
    if (int error = VaultGetInfo(handle_, &info)) return error;
    const size_t payload = info.page_size - kPageHeaderSize;
    buffer_.resize(kLargestBuffer / payload * payload);
    for (size_t next = 0; next < items_.size();)
      if (int error = CopyNext(&next)) return error;
    return 0;
  }

 private:
  bool Has(uint32_t flags) const { return (copy_.flags & flags) != 0; }

  // Every folder stands before what is in it.
  [[nodiscard]] int Collect() {
    std::vector<VaultCopyItem> waiting;  // the next one last
    if (int error = List({}, 1, &waiting)) return error;
    while (!waiting.empty()) {
      items_.push_back(std::move(waiting.back()));
      waiting.pop_back();
      const VaultCopyItem item = items_.back();
      if (!item.IsFolder() || !Has(kAllLevels)) continue;
      if (int error = List(item.name, item.depth + 1, &waiting)) return error;
    }
    return 0;
  }

  [[nodiscard]] int List(const std::u16string& folder, uint32_t depth, std::vector<VaultCopyItem>* waiting) {
    std::vector<VaultCopyItem> found;
    if (int error = from_->List(source_ + folder, &found)) return error;
    std::reverse(found.begin(), found.end());
    for (VaultCopyItem& item : found) {
      if (!(item.IsFolder() ? Has(kAnyFolders) : !Has(CopyFlag::kOnlyFolders) && Matches(item.name)))
        continue;
      if (!StaysInItsFolder(item.name)) return VaultError::kInvalidName;
      item.name = folder + u'\\' + item.name;
      item.depth = depth;
      // A damaged container's folders can be inside each other.
      if (item.name.size() > kLongestPath) return VaultError::kInvalidName;
      waiting->push_back(std::move(item));
    }
    return 0;
  }

  [[nodiscard]] int CopyNext(size_t* next) {
    const VaultCopyItem& item = items_[(*next)++];
    bool skip = false;
    if (int error = item.IsFolder() ? CopyFolder(item, &skip) : CopyFile(item)) return error;
    if (skip)
      while (*next < items_.size() && items_[*next].depth > item.depth) ++*next;
    bytes_ += item.size;
    if (bytes_ > 0 && !Tell(CopyStep::kCopied, item)) return VaultError::kInterrupted;
    return *next == items_.size() || items_[*next].IsFolder() ? EndFolders(*next) : 0;
  }

  // After the last item all folders are complete.
  [[nodiscard]] int EndFolders(size_t next) {
    const uint32_t depth = next < items_.size() ? items_[next].depth : 0;
    for (; !folders_.empty() && folders_.back().depth >= depth; folders_.pop_back())
      if (int error = CallAfter(folders_.back())) return error;
    return 0;
  }

  [[nodiscard]] int CopyFolder(const VaultCopyItem& item, bool* skip) {
    CopyTargetState there;
    VaultCopyItem copied = item;
    if (int error = to_->Look(target_ + item.name, &there)) return error;
    if (int error = CallBefore(&copied, there.exists, skip)) return error;
    if (*skip) return 0;
    folders_.push_back(copied);
    return to_->CreateFolder(target_ + item.name, copied.rights);
  }

  [[nodiscard]] int CopyFile(const VaultCopyItem& item) {
    CopyTargetState there;
    VaultCopyItem copied = item;
    if (int error = to_->Look(target_ + item.name, &there)) return error;
    if (there.is_folder) return VaultError::kNameExists;
    bool skip = there.exists && !IsReplaced(item, there);
    if (int error = CallBefore(&copied, there.exists, &skip)) return error;
    if (skip) return 0;
    if (int error = CopyData(copied, there.exists)) return error;
    return CallAfter(copied);
  }

  bool IsReplaced(const VaultCopyItem& item, const CopyTargetState& there) const {
    if (Has(CopyFlag::kUpdate)) return item.modified >= there.modified;
    return Has(CopyFlag::kReplace);
  }

  [[nodiscard]] int CopyData(const VaultCopyItem& item, bool replace) {
    std::unique_ptr<CopySource> source;
    std::unique_ptr<CopyTarget> target;
    uint64_t size = 0;
    if (int error = from_->Open(source_ + item.name, &source)) return error;
    if (int error = to_->Create(target_ + item.name, item.rights, replace, &target)) return error;
    if (!Has(CopyFlag::kWithoutData))
      if (int error = source->GetSize(&size)) return error;
    uint64_t done = 0;
    bool goes_on = true;
    while (done < size && goes_on) {
      const size_t length = static_cast<size_t>(std::min<uint64_t>(buffer_.size(), size - done));
      if (int error = source->Read(done, buffer_.data(), length)) return error;
      if (int error = target->Write(done, buffer_.data(), length)) return error;
      done += length;
      goes_on = Tell(piece_step_, item);
    }
    if (done == size || !replace)
      if (int error = target->Finish()) return error;
    return goes_on ? 0 : int{VaultError::kInterrupted};
  }

  [[nodiscard]] int CallBefore(VaultCopyItem* item, bool exists, bool* skip) {
    if (!Has(CopyFlag::kCallHooks) || !copy_.hooks.before) return 0;
    EntryRights rights = item->rights;
    const int error = copy_.hooks.before(source_ + item->name, target_ + item->name, &rights, exists, skip);
    item->rights = Allowed(item->rights, rights);
    return error;
  }

  [[nodiscard]] int CallAfter(const VaultCopyItem& item) {
    if (!Has(CopyFlag::kCallHooks) || !copy_.hooks.after) return 0;
    return copy_.hooks.after(source_ + item.name, target_ + item.name, item.rights);
  }

  // False when the application wants to stop.
  bool Tell(uint32_t step, const VaultCopyItem& item) const {
    bool cancel = false;
    if (copy_.progress) copy_.progress(step, source_ + item.name, &cancel);
    return !cancel;
  }

  bool Matches(std::u16string_view name) const {
    return VaultMatchMask(name, copy_.mask, handle_.entries->settings.name_case != NameCase::kIgnored);
  }

  VaultHandle& handle_;
  const FolderCopy& copy_;
  const uint32_t piece_step_;
  CopyPlace* from_ = nullptr;
  CopyPlace* to_ = nullptr;
  std::u16string source_;
  std::u16string target_;
  std::vector<VaultCopyItem> items_;
  std::vector<VaultCopyItem> folders_;  // copied, but perhaps not all that is in them
  std::vector<uint8_t> buffer_;
  uint64_t bytes_ = 0;
};

}  // namespace

int VaultImportFolder(VaultHandle& handle, std::u16string_view disk_folder, std::u16string_view folder,
                      const FolderCopy& copy) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  return Copier(handle, copy, CopyStep::kCopied)
      .Run(*DiskPlace(), disk_folder, *ContainerPlace(handle, copy), folder);
}

int VaultExportFolder(VaultHandle& handle, std::u16string_view folder, std::u16string_view disk_folder,
                      const FolderCopy& copy) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  return Copier(handle, copy, CopyStep::kExporting)
      .Run(*ContainerPlace(handle, copy), folder, *DiskPlace(), disk_folder);
}

}  // namespace tarn::vault
