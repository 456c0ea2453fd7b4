// What folders hold.
#include <algorithm>

#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct DirectoryRequest {
  enum : uint32_t { kHandle = 8, kClass = 20, kFlags = 24, kBufferMode = 56, kAbandoned = 136 };
  static constexpr uint32_t kNamesAndIds = 37;
  static constexpr uint8_t kRestart = 1;
  static constexpr uint16_t kLibraryBuffer = 4;
  static constexpr uint32_t kRoom = 128 * 1024;  // more than the longest name takes
};

// One entry of class 37.
struct EntryRecord {
  enum : uint32_t {
    kNext = 0,
    kCreationTime = 8,
    kLastAccessTime = 16,
    kLastWriteTime = 24,
    kChangeTime = 32,
    kSize = 40,
    kAllocationSize = 48,
    kAttributes = 56,
    kNameBytes = 60,
    kEaSizeOrTag = 64,
    kShortNameBytes = 68,
    kShortName = 70,
    kId = 96,
    kName = 104,
    kMostShortNameBytes = 24,
  };
};

template <typename Value>
Value Load(std::span<const uint8_t> bytes, size_t offset) {
  Value value;
  std::memcpy(&value, &bytes[offset], sizeof value);
  return value;
}

std::u16string LoadText(std::span<const uint8_t> bytes, size_t offset, size_t count) {
  std::u16string text(count / 2, u'\0');
  if (!text.empty()) std::memcpy(text.data(), &bytes[offset], text.size() * 2);
  return text;
}

DirectoryEntry ReadEntry(std::span<const uint8_t> bytes, size_t name_bytes) {
  DirectoryEntry entry;
  FileInformation& information = entry.information;
  information.creation_time = Load<uint64_t>(bytes, EntryRecord::kCreationTime);
  information.last_access_time = Load<uint64_t>(bytes, EntryRecord::kLastAccessTime);
  information.last_write_time = Load<uint64_t>(bytes, EntryRecord::kLastWriteTime);
  information.change_time = Load<uint64_t>(bytes, EntryRecord::kChangeTime);
  information.size = Load<uint64_t>(bytes, EntryRecord::kSize);
  information.allocation_size = Load<uint64_t>(bytes, EntryRecord::kAllocationSize);
  information.id = Load<uint64_t>(bytes, EntryRecord::kId);
  information.attributes = Load<uint32_t>(bytes, EntryRecord::kAttributes);
  bool is_link = (information.attributes & FileAttributeBit::kReparsePoint) != 0;
  (is_link ? information.reparse_tag : information.ea_size) =
      Load<uint32_t>(bytes, EntryRecord::kEaSizeOrTag);
  size_t short_bytes =
      std::min<size_t>(bytes[EntryRecord::kShortNameBytes], EntryRecord::kMostShortNameBytes);
  entry.short_name = LoadText(bytes, EntryRecord::kShortName, short_bytes);
  entry.name = LoadText(bytes, EntryRecord::kName, name_bytes);
  return entry;
}

// False for a chain that leaves its bytes.
bool ReadEntries(std::span<const uint8_t> bytes, FolderContent* content) {
  while (!bytes.empty()) {
    if (bytes.size() < EntryRecord::kName) return false;
    auto name_bytes = Load<uint32_t>(bytes, EntryRecord::kNameBytes);
    if (name_bytes > bytes.size() - EntryRecord::kName) return false;
    DirectoryEntry entry = ReadEntry(bytes, name_bytes);
    if (IsHidden(entry.name))
      content->hidden_names.push_back(std::move(entry.name));
    else if (entry.name != u"." && entry.name != u"..")
      content->entries.push_back(std::move(entry));
    auto next = Load<uint32_t>(bytes, EntryRecord::kNext);
    if (next == 0) break;
    if (next > bytes.size()) return false;
    bytes = bytes.subspan(next);
  }
  return true;
}

}  // namespace

Task<Outcome<FolderContent>> ListFolder(HandlePtr handle, std::u16string mask, bool only_first,
                                        const std::atomic<uint8_t>* is_abandoned) {
  Outcome<FolderContent> result;
  Turn::Hold alone = co_await handle->listing.Alone();
  for (uint8_t flags = DirectoryRequest::kRestart; !only_first || result.value.entries.empty(); flags = 0) {
    Request request(RequestType::kDirectory);
    request.Set(Field::kVersion, Request::kVersion);
    request.Set(DirectoryRequest::kHandle, handle->record);
    request.Set(DirectoryRequest::kClass, DirectoryRequest::kNamesAndIds);
    request.Set(DirectoryRequest::kFlags, flags);
    request.Set(DirectoryRequest::kBufferMode, DirectoryRequest::kLibraryBuffer);
    request.Set(Field::kBytes, DirectoryRequest::kRoom);
    request.SetMoreBuffer(mask.data(), mask.size() * 2);
    request.SetPointer(DirectoryRequest::kAbandoned, is_abandoned);
    int error = co_await handle->volume->channel->Send(request);
    if (error == SystemError::kNoMoreFiles || error == SystemError::kFileNotFound) break;
    if (error == 0 && !ReadEntries({request.GetPointer(Field::kBuffer), request.Get<uint32_t>(Field::kBytes)},
                                   &result.value))
      error = SystemError::kInternalError;
    if (error != 0) {
      result.error = error;
      break;
    }
  }
  co_return result;
}

Task<Outcome<DirectoryEntries>> List(HandlePtr handle, std::u16string mask,
                                     const std::atomic<uint8_t>* is_abandoned) {
  if (int error = CheckHandle(*handle)) co_return Outcome<DirectoryEntries>(error);
  Turn::Hold hold = co_await handle->file->turn.Together();
  Outcome<FolderContent> content = co_await ListFolder(handle, std::move(mask), false, is_abandoned);
  Outcome<DirectoryEntries> result(content.error);
  result.value = std::move(content.value.entries);
  co_return result;
}

}  // namespace tarn::platform::driver
