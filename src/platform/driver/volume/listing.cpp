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
  static constexpr uint32_t kRoom = 66 * 1024;  // more than the longest name takes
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

std::u16string_view TextAt(std::span<const uint8_t> bytes, size_t offset, size_t count) {
  return {reinterpret_cast<const char16_t*>(&bytes[offset]), count / sizeof(char16_t)};
}

ListedEntry ReadEntry(std::span<const uint8_t> bytes, size_t name_bytes) {
  ListedEntry entry;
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
  entry.short_name = TextAt(bytes, EntryRecord::kShortName, short_bytes);
  entry.name = TextAt(bytes, EntryRecord::kName, name_bytes);
  return entry;
}

// What one answer of the library leads to.
struct Shown {
  bool is_over = false;  // nobody wants more
  std::vector<std::u16string> hidden_names;
};

// False for a chain that leaves its bytes.
bool ShowEntries(Volume& volume, std::span<const uint8_t> bytes,
                 const std::function<bool(const ListedEntry&)>& take, Shown* shown) {
  while (!bytes.empty() && !shown->is_over) {
    if (bytes.size() < EntryRecord::kName) return false;
    auto name_bytes = Load<uint32_t>(bytes, EntryRecord::kNameBytes);
    if (name_bytes > bytes.size() - EntryRecord::kName) return false;
    ListedEntry entry = ReadEntry(bytes, name_bytes);
    if (IsHidden(volume, entry.name))
      shown->hidden_names.emplace_back(entry.name);
    else if (entry.name != u"." && entry.name != u"..")
      shown->is_over = !take(entry);
    auto next = Load<uint32_t>(bytes, EntryRecord::kNext);
    if (next == 0) break;
    if (next > bytes.size()) return false;
    bytes = bytes.subspan(next);
  }
  return true;
}

}  // namespace

Task<Outcome<std::vector<std::u16string>>> ListFolder(HandlePtr handle, std::u16string mask,
                                                      std::function<bool(const ListedEntry&)> take,
                                                      std::atomic<uint8_t>* is_abandoned) {
  Outcome<std::vector<std::u16string>> result;
  Shown shown;
  Turn::Hold alone = co_await handle->listing.Alone();
  std::atomic<uint8_t> own{0};
  if (is_abandoned == nullptr) is_abandoned = &own;
  const Volume::Listing listing(*handle->volume, *is_abandoned);
  for (uint8_t flags = DirectoryRequest::kRestart; !shown.is_over && result.error == 0; flags = 0) {
    Request request(RequestType::kDirectory);
    request.Set(Field::kVersion, Request::kVersion);
    request.Set(DirectoryRequest::kHandle, handle->record);
    request.Set(DirectoryRequest::kClass, DirectoryRequest::kNamesAndIds);
    request.Set(DirectoryRequest::kFlags, flags);
    request.Set(DirectoryRequest::kBufferMode, DirectoryRequest::kLibraryBuffer);
    request.Set(Field::kBytes, DirectoryRequest::kRoom);
    request.SetMoreBuffer(mask.data(), mask.size() * 2);
    request.SetPointer(DirectoryRequest::kAbandoned, is_abandoned);
    result.error = co_await handle->volume->channel->Send(request);
    if (result.error != 0) break;
    std::span answer(request.GetPointer(Field::kBuffer), request.Get<uint32_t>(Field::kBytes));
    if (!ShowEntries(*handle->volume, answer, take, &shown)) result.error = SystemError::kInternalError;
  }
  if (result.error == SystemError::kNoMoreFiles || result.error == SystemError::kFileNotFound)
    result.error = 0;  // that was all
  result.value = std::move(shown.hidden_names);
  co_return result;
}

Task<Outcome<DirectoryEntries>> List(HandlePtr handle, std::u16string mask) {
  Turn::Hold hold = co_await handle->file->turn.Together();
  if (int error = CheckHandle(*handle)) co_return Outcome<DirectoryEntries>(error);
  Outcome<DirectoryEntries> result;
  auto keep = [&](const ListedEntry& entry) {
    result.value.push_back({std::u16string(entry.name), std::u16string(entry.short_name), entry.information});
    return true;
  };
  result.error = (co_await ListFolder(handle, std::move(mask), keep)).error;
  co_return result;
}

}  // namespace tarn::platform::driver
