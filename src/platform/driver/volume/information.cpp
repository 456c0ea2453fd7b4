// Look-ups by name, and the changes of sizes, times and attributes.
#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

struct InfoRequest {
  enum : uint32_t {
    kFlags = 8,
    kInformation = 80,
    kNameMode = 88,
    kNameBytes = 92,
    kNameBuffer = 96,
    kShortNameMode = 104,
    kShortNameBytes = 108,
    kShortNameBuffer = 112,
    kReparseBytes = 124,
    kReparseBuffer = 128,
    kOwner = 136,
  };
  static constexpr uint32_t kNoEaSize = 0x8;
  static constexpr uint16_t kLibraryBuffer = 4;
  static constexpr uint16_t kShortNameRoom = 26;
  static constexpr uint32_t kReparseRoom = 16384;
};

std::u16string TextAt(const uint8_t* bytes, size_t count) {
  std::u16string text(count / 2, u'\0');
  if (bytes != nullptr && count > 0) std::memcpy(text.data(), bytes, text.size() * 2);
  return text;
}

}  // namespace

// The whole path as the application spells it. It need not tell names; then they are as they were asked for, and so is the
// root, whatever it calls that. False when nobody has looked the folder up yet.
static bool FindSpelling(Volume& volume, const std::u16string& path, const std::u16string& name,
                         std::u16string* spelled) {
  std::u16string folder;
  const bool is_told = !name.empty() && path != u"\\";
  if (is_told && !volume.FindSpelling(FolderOf(path), &folder)) return false;
  *spelled = is_told ? PathIn(folder, name) : path;
  return true;
}

static Task<std::u16string> SpellInFolder(const VolumePtr& volume, std::u16string folder,
                                          const std::u16string& name) {
  Outcome<NamedInformation> parent = co_await LookUp(volume, folder);
  co_return PathIn(parent.error == 0 ? parent.value.path : folder, name);
}

Task<Outcome<NamedInformation>> GetInformation(VolumePtr volume, std::u16string path) {
  if (volume->gate.IsClosed()) co_await volume->gate.Pass(path);
  if (IsHidden(*volume, path)) co_return Outcome<NamedInformation>(SystemError::kFileNotFound);
  co_return co_await LookUp(volume, path);
}

Task<Outcome<NamedInformation>> LookUp(const VolumePtr& volume, const std::u16string& path) {
  Outcome<NamedInformation> result;
  const Media& media = volume->media;
  Request request(RequestType::kInfo);
  request.Set(Field::kVersion, Request::kVersion);
  request.Set(InfoRequest::kFlags, media.HasMore(MoreFeature::kEas) ? 0 : InfoRequest::kNoEaSize);
  request.SetName(path);
  request.SetPointer(InfoRequest::kInformation, &result.value.information);
  request.Set(InfoRequest::kNameMode, InfoRequest::kLibraryBuffer);
  request.Set(InfoRequest::kNameBytes, static_cast<uint16_t>(media.longest_name));
  if (media.Has(Feature::kShortNames)) {
    request.Set(InfoRequest::kShortNameMode, InfoRequest::kLibraryBuffer);
    request.Set(InfoRequest::kShortNameBytes, InfoRequest::kShortNameRoom);
  }
  if (media.Has(Feature::kReparsePoints)) request.Set(InfoRequest::kReparseBytes, InfoRequest::kReparseRoom);
  uint32_t owner[4] = {};  // whether it is told, the permission bits, the user, the group
  if (media.Has(Feature::kSecurity)) request.SetPointer(InfoRequest::kOwner, owner);
  result.error = co_await volume->channel->Send(request);
  if (result.error == SystemError::kMoreData) result.error = 0;  // only the reparse data was cut
  if (result.error != 0) co_return result;

  std::u16string name =
      TextAt(request.GetPointer(InfoRequest::kNameBuffer), request.Get<uint16_t>(InfoRequest::kNameBytes));
  if (media.Has(Feature::kShortNames))
    result.value.short_name = TextAt(request.GetPointer(InfoRequest::kShortNameBuffer),
                                     request.Get<uint16_t>(InfoRequest::kShortNameBytes));
  if (auto bytes = request.Get<uint32_t>(InfoRequest::kReparseBytes);
      bytes > 0 && media.Has(Feature::kReparsePoints))
    result.value.reparse_data = Buffer(std::span(request.GetPointer(InfoRequest::kReparseBuffer), bytes));
  if (owner[0] != 0) result.value.owner = {owner[1], owner[2], owner[3]};
  result.value.is_spelled = !name.empty();
  if (!FindSpelling(*volume, path, name, &result.value.path))
    result.value.path = co_await SpellInFolder(volume, std::u16string(FolderOf(path)), name);
  if (result.value.path != path) volume->NoteOtherSpelling();
  if (result.value.information.IsDirectory()) volume->LearnSpelling(path, result.value.path);
  co_return result;
}

Task<int> Refresh(OpenFile& file, Volume& volume) {
  if (!file.is_stale.exchange(false) && !file.has_other_names && !file.is_set_aside) co_return 0;
  const VolumePtr kept = volume.shared_from_this();
  Outcome<NamedInformation> found(SystemError::kFileNotFound);
  if (!file.is_set_aside) found = co_await LookUp(kept, file.path);
  if (volume.ChangesBehind() && file.IsAnother(found.error, found.value.information.id)) {
    file.is_stale = true;
    co_return co_await FindEnd(file);
  }
  if (found.error != 0) {
    file.is_stale = true;
    co_return found.error;
  }
  file.size = found.value.information.size;
  co_return 0;
}

Task<int> SetAttributes(HandlePtr handle, Times times, uint32_t attributes) {
  struct Basic {
    Times times;
    uint32_t attributes;
    uint32_t unused;
  };
  constexpr uint32_t kOrigin = 24, kAskedForByUser = 6;
  Turn::Hold hold = co_await handle->file->turn.Together();
  if (int error = CheckHandle(*handle)) co_return error;
  Basic basic = {times, attributes, 0};
  Request request(RequestType::kAttributes, handle->file->record, handle->record);
  request.Set(kOrigin, kAskedForByUser);
  request.SetPointer(Field::kBuffer, &basic);
  co_return co_await handle->volume->channel->Send(request);
}

Task<int> SendSize(OpenHandle& handle, uint64_t size, uint64_t allocation_size) {
  constexpr uint32_t kEndOfFile = 24, kAllocation = 32;
  Request request(RequestType::kSize, handle.file->record, handle.record);
  request.Set(kEndOfFile, size);
  request.Set(kAllocation, allocation_size);
  int error = co_await handle.volume->channel->Send(request);
  if (error == 0 && size != kUnchanged) handle.file->size = size;
  handle.file->has_new_size = true;
  co_return error;
}

Task<int> SetSize(HandlePtr handle, uint64_t size) {
  if (handle->routed_file) co_return SetEndOfFile(*handle->routed_file, size);
  Turn::Hold alone = co_await handle->file->turn.Alone();
  if (int error = CheckHandle(*handle)) co_return error;
  co_return co_await SendSize(*handle, size, kUnchanged);
}

Task<int> SetValidLength(HandlePtr handle, uint64_t length) {
  constexpr uint32_t kLength = 24;
  if (!handle->volume->media.Has(Feature::kValidLength)) co_return SystemError::kNotSupported;
  Turn::Hold hold = co_await handle->file->turn.Together();
  if (int error = CheckHandle(*handle)) co_return error;
  Request request(RequestType::kValidLength, handle->file->record, handle->record);
  request.Set(kLength, length);
  co_return co_await handle->volume->channel->Send(request);
}

}  // namespace tarn::platform::driver
