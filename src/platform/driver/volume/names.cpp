// Folders: listing, moving, deleting and linking names.
#include <algorithm>

#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct DirectoryRequest {
  enum : uint32_t { kHandle = 8, kClass = 20, kFlags = 24, kBufferMode = 56 };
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
bool ReadEntries(std::span<const uint8_t> bytes, DirectoryEntries* entries) {
  while (!bytes.empty()) {
    if (bytes.size() < EntryRecord::kName) return false;
    auto name_bytes = Load<uint32_t>(bytes, EntryRecord::kNameBytes);
    if (name_bytes > bytes.size() - EntryRecord::kName) return false;
    DirectoryEntry entry = ReadEntry(bytes, name_bytes);
    if (entry.name != u"." && entry.name != u"..") entries->push_back(std::move(entry));
    auto next = Load<uint32_t>(bytes, EntryRecord::kNext);
    if (next == 0) break;
    if (next > bytes.size()) return false;
    bytes = bytes.subspan(next);
  }
  return true;
}

Task<Outcome<DirectoryEntries>> ListEntries(HandlePtr handle, std::u16string mask, bool only_first) {
  Outcome<DirectoryEntries> result;
  Turn::Hold alone = co_await handle->listing.Alone();
  for (uint8_t flags = DirectoryRequest::kRestart; !only_first || result.value.empty(); flags = 0) {
    Request request(RequestType::kDirectory);
    request.Set(Field::kVersion, Request::kVersion);
    request.Set(DirectoryRequest::kHandle, handle->record);
    request.Set(DirectoryRequest::kClass, DirectoryRequest::kNamesAndIds);
    request.Set(DirectoryRequest::kFlags, flags);
    request.Set(DirectoryRequest::kBufferMode, DirectoryRequest::kLibraryBuffer);
    request.Set(Field::kBytes, DirectoryRequest::kRoom);
    request.SetMoreBuffer(mask.data(), mask.size() * 2);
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
  std::erase_if(result.value, [&](const DirectoryEntry& entry) {
    return handle->volume->IsHidden(PathIn(handle->file->path, entry.name));
  });
  co_return result;
}

Task<int> SendRename(OpenHandle& handle, std::u16string path) {
  Volume& volume = *handle.volume;
  Request request(RequestType::kRename, handle.file->record, handle.record);
  request.SetName(path);
  if (int error = co_await volume.channel->Send(request)) co_return error;
  volume.CountChangeAt(handle.file->path);
  volume.CountChangeAt(path);
  if (handle.file->IsDirectory()) {
    volume.CountFolderMove();
    volume.ForgetSpellings(handle.file->path);
  }
  volume.files.Rename(*handle.file, std::move(path));
  co_return 0;
}

// The turn at a path itself, whether there is a file or not: opens that are under way are over, others wait.
struct Place {
  std::shared_ptr<OpenFile> file;
  Turn::Hold alone;
};

Task<Place> TakePlace(VolumePtr volume, std::u16string path) {
  Place place;
  do {
    place.alone.Release();
    place.file = volume->files.FindOrAdd(path);
    place.alone = co_await place.file->turn.Alone();
  } while (!volume->files.IsAt(*place.file, path));
  co_return place;
}

// Moves what is in the way to a hidden name, so that it can come back when the rename fails.
Task<Outcome<HandlePtr>> MoveAway(VolumePtr volume, Place* place, FileInformation known) {
  Outcome<HandlePtr> target = co_await OpenForMove(volume, place->file, known);
  if (target.error != 0) co_return target;
  target.error = co_await CheckDeletion(target.value);
  if (target.error == 0) target.error = co_await SendRename(*target.value, volume->NewHiddenName());
  place->alone.Release();
  if (target.error != 0) co_await Close(target.value);
  co_return target;
}

Task<int> MoveBack(HandlePtr target, std::u16string path) {
  Turn::Hold alone = co_await target->file->turn.Alone();
  std::u16string hidden = target->file->path;
  int error = co_await SendRename(*target, path);
  if (error == 0) target->volume->ForgetHidden(hidden);
  co_return error;
}

}  // namespace

Task<Outcome<DirectoryEntries>> List(HandlePtr handle, std::u16string mask) {
  if (int error = CheckHandle(*handle)) co_return Outcome<DirectoryEntries>(error);
  Turn::Hold hold = co_await handle->file->turn.Together();
  co_return co_await ListEntries(handle, std::move(mask), false);
}

Task<int> Rename(HandlePtr handle, std::u16string path, bool replace) {
  if (int error = CheckHandle(*handle)) co_return error;
  VolumePtr volume = handle->volume;
  std::u16string old_path = volume->files.PathOf(*handle->file);
  if (old_path == path) co_return 0;
  NameGate::Closing closing = co_await volume->gate.Close(old_path, path);
  if (volume->files.PathOf(*handle->file) != old_path)
    co_return SystemError::kFileNotFound;  // moved meanwhile
  if (handle->file->IsDirectory() && volume->files.HasOpenBelow(old_path))
    co_return SystemError::kAccessDenied;

  HandlePtr target;
  Place place = co_await TakePlace(volume, path);
  Outcome<NamedInformation> found = co_await LookUp(volume, path);
  bool is_itself = found.error == 0 && found.value.path == old_path;  // only the case changes
  int error = found.error == SystemError::kFileNotFound || is_itself ? 0 : found.error;
  if (found.error == 0 && !is_itself) {
    if (!replace) {
      if (place.file->HandleCount() == 0) volume->files.Forget(*place.file);
      co_return SystemError::kAlreadyExists;
    }
    Outcome<HandlePtr> moved = co_await MoveAway(volume, &place, found.value.information);
    if (moved.error != 0) co_return moved.error;
    target = moved.value;
    place = co_await TakePlace(volume, path);
  }
  if (error == 0) {
    Turn::Hold alone = co_await handle->file->turn.Alone();
    error = co_await SendRename(*handle, path);
  }
  if (error != 0) volume->files.Forget(*place.file);
  place.alone.Release();
  if (target == nullptr) co_return error;
  if (error == 0)
    target->file->is_deleted = true;
  else
    co_await MoveBack(target, path);
  co_await Close(target);
  co_return error;
}

Task<int> CheckDeletion(HandlePtr handle) {
  constexpr uint32_t kIsBeingDeleted = 24;
  bool is_folder = handle->file->IsDirectory();
  if (is_folder) {
    // The application may not care to say whether a folder is empty.
    Outcome<DirectoryEntries> entries = co_await ListEntries(handle, u"*", true);
    if (entries.error != 0) co_return entries.error;
    if (!entries.value.empty()) co_return SystemError::kDirectoryNotEmpty;
  }
  Request request(is_folder ? RequestType::kEmptyDirectory : RequestType::kDeleteCheck, handle->file->record,
                  handle->record);
  if (is_folder) request.Set(kIsBeingDeleted, uint64_t{1});
  co_return co_await handle->volume->channel->Send(request);
}

Task<int> Delete(HandlePtr handle) {
  if (int error = CheckHandle(*handle)) co_return error;
  Turn::Hold hold = co_await handle->file->turn.Together();
  int error = co_await CheckDeletion(handle);
  if (error == 0) handle->file->is_deleted = true;
  co_return error;
}

Task<int> Remove(VolumePtr volume, std::u16string path, bool is_folder) {
  OpenParameters parameters;
  parameters.path = path;
  parameters.access = Access::kDelete;
  parameters.options = is_folder ? CreateOption::kDirectory : CreateOption::kNotDirectory;
  Outcome<HandlePtr> opened = co_await Open(volume, std::move(parameters));
  if (opened.error != 0) co_return opened.error;
  HandlePtr handle = opened.value;
  int error = co_await Delete(handle);
  bool is_used = handle->file->HandleCount() > 1;
  if (error == 0 && is_used) {
    Turn::Hold alone = co_await handle->file->turn.Alone();
    error = co_await SendRename(*handle, volume->NewHiddenName());
    if (error != 0) handle->file->is_deleted = false;
  }
  co_await Close(handle);
  if (error != 0 || is_used) co_return error;
  // A close reports no failure.
  Outcome<NamedInformation> left = co_await LookUp(volume, path);
  co_return left.error == SystemError::kFileNotFound ? 0 : int{SystemError::kAccessDenied};
}

Task<int> CreateLink(HandlePtr handle, std::u16string path) {
  if (int error = CheckHandle(*handle)) co_return error;
  if (!handle->volume->media.Has(Feature::kCreateHardLink)) co_return SystemError::kNotSupported;
  Turn::Hold hold = co_await handle->file->turn.Together();
  Request request(RequestType::kLink, handle->file->record, handle->record);
  request.SetName(path);
  int error = co_await handle->volume->channel->Send(request);
  if (error == 0) {
    handle->file->has_other_names = true;
    handle->volume->CountChangeAt(path);
  }
  co_return error;
}

}  // namespace tarn::platform::driver
