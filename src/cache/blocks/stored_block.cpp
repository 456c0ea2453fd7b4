#include "cache/blocks/stored_block.h"

#include <array>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/files/names.h"
#include "vault/base/page.h"
#include "vault/errors.h"

namespace tarn {
namespace {

constexpr uint16_t kFullnessTag = 0x8000, kChangedTag = 0x8001;
constexpr int64_t kEmpty = 0, kPartial = 1, kFull = 2;
constexpr int64_t kUnchanged = 0, kSomeChanged = 1, kAllChanged = 2;
constexpr std::u16string_view kAvailableStream = u"available", kChangedStream = u"changed";

constexpr char kOpenFailed[] = "Vault's open file failed: %s, IO error code: %d";
constexpr char kExistsFailed[] = "Vault's file exists failed: %s, IO error code: %d";
constexpr char kSeekFailed[] = "Vault's file seek failed: %s, IO error code: %d";
constexpr char kReadFailed[] = "Vault's file read failed: %s, IO error code: %d";
constexpr char kWriteFailed[] = "Vault's file write failed: %s, IO error code: %d";
constexpr char kDeleteFailed[] = "Vault's delete file failed: %s, IO error code: %d";
constexpr char kDeleteDataFailed[] = "Delete file failed: %s, IO error code: %d";

using TagValue = std::array<uint8_t, sizeof(int64_t)>;

TagValue TagOf(int64_t value) {
  TagValue bytes;
  StoreLittle(bytes.data(), value);
  return bytes;
}

bool IsMissing(int error) {
  return error == platform::SystemError::kFileNotFound || error == platform::SystemError::kPathNotFound;
}

}  // namespace

StoredBlock::StoredBlock(const BlockFolder& folder, std::u16string name)
    : folder_(folder), name_(std::move(name)), path_(folder.path + u'/' + name_) {}

int StoredBlock::Report(const char* line, int error) const {
  if (error != 0) CacheLog(LogLevel::kErrors, line, path_, error);
  return VaultToCacheError(error);
}

int StoredBlock::LoadTags(int64_t* fullness, int64_t* changed) const {
  static_assert(kChangedTag == kFullnessTag + 1);
  if (!folder_.vault.IsOpen()) return vault::VaultError::kVaultNotOpen;
  const int error = vault::VaultTagIterate(
      *folder_.vault.handle(), path_, kFullnessTag, kChangedTag, [&](uint16_t tag, vault::TagBytes value) {
        if (value.size() == sizeof(int64_t))
          *(tag == kFullnessTag ? fullness : changed) = LoadLittle<int64_t>(value.data());
        return 0;
      });
  return VaultToCacheError(error);
}

int StoredBlock::LoadMask(std::u16string_view stream, BitMask* mask, bool* exists) const {
  const std::u16string path = path_ + u':' + std::u16string(stream);
  if (int error = folder_.vault.FileExists(path, exists)) return Report(kExistsFailed, error);
  if (!*exists) return 0;
  std::unique_ptr<vault::VaultStream> bits;
  if (int error =
          folder_.vault.OpenFile(path, {.mode = vault::StorageMode::kOpenExisting, .writes = false}, &bits))
    return Report(kOpenFailed, error);
  const int64_t length = bits->GetLength();
  if (length < 0) return Report(kReadFailed, bits->GetLastErrorCode());
  std::vector<uint8_t> stored(static_cast<size_t>(std::min<int64_t>(length, folder_.block_size / 8 + 1)));
  int32_t read = 0;
  if (int error = bits->Read(stored.data(), static_cast<int32_t>(stored.size()), &read))
    return Report(kReadFailed, error);
  mask->Load(std::span(stored).first(static_cast<size_t>(read)));
  return 0;
}

int StoredBlock::Load(BlockMasks* masks) {
  int64_t fullness = kEmpty, changed = kUnchanged;
  if (int error = LoadTags(&fullness, &changed)) return error;
  CacheLog(LogLevel::kProgress, "\t\tfullness: %d", fullness);
  CacheLog(LogLevel::kProgress, "\t\tchanged: %d", changed);
  CacheLog(LogLevel::kProgress, "\tblock properties loaded");
  if (fullness < kEmpty || fullness > kFull) return CacheError::kCorrupted;

  BlockMasks loaded(folder_.block_size);
  if (fullness != kEmpty) {
    bool has_available = false, has_changed = false;
    if (int error = LoadMask(kAvailableStream, &loaded.available, &has_available)) return error;
    if (int error = LoadMask(kChangedStream, &loaded.changed, &has_changed)) return error;
    if (has_available && has_changed) {
      CacheLog(LogLevel::kProgress, "\tdata mask loaded/created");
    } else {
      // A part without masks has to be read again, but nobody has its changes.
      if (fullness == kPartial && changed != kUnchanged) return CacheError::kCorrupted;
      loaded = BlockMasks(folder_.block_size);
      loaded.available.SetRange(0, folder_.block_size, fullness == kFull);
      if (changed != kUnchanged) loaded.changed = loaded.available;
    }
    if (changed == kAllChanged) loaded.changed = loaded.available;
    if (!loaded.changed.IsSubsetOf(loaded.available)) return CacheError::kCorrupted;
  }
  const BlockMasks stored = loaded;
  if (!folder_.data_location.empty())
    if (int error = CompareWithData(&loaded)) return error;
  is_new_ = loaded.available.IsEmpty();
  may_be_unflushed_ = !loaded.changed.IsEmpty();
  left_.reset();
  if (loaded != stored) left_ = loaded;
  *masks = std::move(loaded);
  return 0;
}

// Others can delete or cut a file that lies beside the container. What the backend has is missing then. Where nobody else has it,
// the block can't be opened: what is stored behind the gap would make zeros of it.
int StoredBlock::CompareWithData(BlockMasks* masks) const {
  if (masks->available.IsEmpty()) return 0;
  platform::FileAttributeData file;
  const std::u16string name = folder_.data_location + path_;
  const int error = platform::GetFileAttributesEx(name.c_str(), &file);
  if (error != 0 && !IsMissing(error)) return Report(kOpenFailed, error);
  if (folder_.is_local) return file.size == 0 ? Report(kOpenFailed, vault::VaultError::kCorrupted) : 0;
  const auto length = static_cast<int32_t>(std::min<uint64_t>(file.size, folder_.block_size));
  if (masks->changed.CountSet(length, folder_.block_size - length) > 0)
    return Report(kOpenFailed, vault::VaultError::kCorrupted);
  masks->available.SetRange(length, folder_.block_size - length, false);
  return 0;
}

int StoredBlock::Save(const BlockMasks& masks, const vault::TreeWork& more) {
  if (int error = Open()) return error;
  if (data_file_ != nullptr) {
    int error = 0;
    if (folder_.is_local && data_file_->GetLength() == 0)
      error = data_file_->SetLength(1);  // or it counts as lost
    if (error == 0) error = data_file_->Flush();
    if (error != 0) return Report(kWriteFailed, error);
  }
  const bool is_full = masks.available.IsFull(), has_changes = !masks.changed.IsEmpty();
  const bool needs_masks = !is_full || (has_changes && !masks.changed.IsFull());
  const TagValue fullness = TagOf(is_full ? kFull : kPartial),
                 changed = TagOf(has_changes ? kSomeChanged : kUnchanged);
  std::vector<uint8_t> available_bits, changed_bits;
  if (needs_masks) available_bits = masks.available.Store(), changed_bits = masks.changed.Store();

  const vault::SavedTag tags[] = {{kFullnessTag, fullness}, {kChangedTag, changed}};
  const vault::SavedStream streams[] = {{kAvailableStream, available_bits, !needs_masks},
                                        {kChangedStream, changed_bits, !needs_masks}};
  if (int error = file_->Save(tags, streams, more)) return Report(kWriteFailed, error);
  was_written_ = false;
  left_.reset();
  CacheLog(LogLevel::kProgress, "block properties saved");
  return 0;
}

// What is written behind a gap would make it look whole after a crash.
int StoredBlock::SaveGaps() {
  return left_ ? Save(*left_, {}) : 0;
}

int StoredBlock::SaveAsChanged() {
  if (int error = SaveGaps()) return error;
  if (int error = Open()) return error;
  const TagValue changed = TagOf(kAllChanged);
  const vault::SavedTag tags[] = {{kChangedTag, changed}};
  return Report(kWriteFailed, file_->Save(tags, {}));
}

int StoredBlock::Open() {
  if (file_ != nullptr) return 0;
  std::unique_ptr<vault::VaultStream> file;
  if (int error = folder_.vault.OpenFile(path_, {}, &file)) return Report(kOpenFailed, error);
  if (!folder_.data_location.empty()) {
    constexpr int kTries = 10;
    std::unique_ptr<vault::BlockFileStream> data;
    int error = platform::SystemError::kPathNotFound;
    // Another block of the file, which went meanwhile, may have taken the empty folder with it, and a third one have made it
    // again.
    for (int i = 0; i < kTries && IsMissing(error); ++i) {
      data = std::make_unique<vault::BlockFileStream>(folder_.data_location, folder_.path, name_, true, true);
      error = data->GetLastErrorCode();
    }
    // Somebody has deleted it while it was at rest, and it was made again.
    if (error == 0 && !is_new_ && !folder_.is_local && data->GetLength() == 0)
      error = vault::VaultError::kCorrupted;
    if (error == 0 && is_new_) error = data->SetLength(0);
    if (error == 0 && may_be_unflushed_) error = data->Flush();
    if (error != 0) return Report(kOpenFailed, error);
    data_file_ = std::move(data);
  }
  is_new_ = may_be_unflushed_ = false;
  file_ = std::move(file);
  return 0;
}

int StoredBlock::Seek(int32_t offset) {
  if (int error = Open()) return error;
  int64_t position = 0;
  return Report(kSeekFailed, Data().Seek(offset, SeekOrigin::kBegin, &position));
}

int StoredBlock::Read(int32_t offset, std::span<uint8_t> buffer, int32_t* read) {
  const auto count = static_cast<int32_t>(buffer.size());
  if (int error = Open()) return error;
  if (data_file_ == nullptr) return Report(kReadFailed, file_->ReadAt(offset, buffer.data(), count, read));
  if (int error = Seek(offset)) return error;
  return Report(kReadFailed, data_file_->Read(buffer.data(), count, read));
}

// Of zeros behind the end the last one brings the others, which take no room.
void StoredBlock::SkipHole(int32_t* offset, std::span<const uint8_t>* bytes) {
  if (bytes->empty() || !vault::IsZero(bytes->data(), bytes->size())) return;
  const int64_t length = Data().GetLength();
  if (length < 0 || *offset < length) return;
  *offset += static_cast<int32_t>(bytes->size()) - 1;
  *bytes = bytes->last(1);
}

int StoredBlock::FindRoom(int32_t offset, std::span<const uint8_t> bytes) {
  if (folder_.data_location.empty() || bytes.empty()) return 0;
  if (int error = SaveGaps()) return error;
  if (int error = Open()) return error;
  SkipHole(&offset, &bytes);
  return Report(kWriteFailed, data_file_->FindRoom(offset, static_cast<int64_t>(bytes.size())));
}

int StoredBlock::Write(int32_t offset, std::span<const uint8_t> bytes) {
  if (int error = FindRoom(offset, bytes)) return error;
  if (int error = Open()) return error;
  SkipHole(&offset, &bytes);
  if (int error = Seek(offset)) return error;
  was_written_ = true;
  int32_t written = 0;
  return Report(kWriteFailed, Data().Write(bytes.data(), static_cast<int32_t>(bytes.size()), &written));
}

void StoredBlock::Close() {
  if (file_ == nullptr) return;
  data_file_.reset();
  file_.reset();
  CacheLog(LogLevel::kProgress, "\tstream closed");
}

int StoredBlock::Delete(vault::Safe safe) {
  Close();
  left_.reset();
  is_new_ = true;
  bool exists = false;
  if (int error = folder_.vault.FileExists(path_, &exists)) return Report(kExistsFailed, error);
  if (exists)
    if (int error = folder_.vault.DeleteFile(path_, safe)) return Report(kDeleteFailed, error);
  CacheLog(LogLevel::kProgress, "\tstorage file deleted %s", path_);
  if (folder_.data_location.empty()) return 0;

  const std::u16string folder = folder_.data_location + u'/' + folder_.path;
  const int error = platform::DeleteFile((folder + u'/' + name_).c_str());
  if (error != 0 && !IsMissing(error)) return Report(kDeleteDataFailed, error);
  CacheLog(LogLevel::kProgress, "\tstorage data file deleted %s", path_);
  (void)platform::RemoveDirectory(folder.c_str());  // stays while other blocks are in it
  return 0;
}

}  // namespace tarn
