/*
 * Keeps open files under random hidden names once their own are gone or needed. FindHiddenPath()
 * picks a free name; Hide() then renames the file on the volume, whereas SetAside() changes the
 * name by which an open file is known when its old one leads to another. FindMoved() and
 * MoveAlong() go the other way and give an open file the name at which it has turned up. Hide()
 * and SetAside() take no turn on the file they are given, so their caller has to hold it.
 */
#include "platform/driver/volume/hidden_names.h"

#include <algorithm>
#include <array>

#include "platform/driver/volume/file_steps.h"
#include "platform/errors.h"
#include "platform/system/random.h"

namespace tarn::platform::driver {

namespace {

constexpr std::u16string_view kDeleted = u".tarn-deleted-", kReplaced = u".tarn-replaced-",
                              kDigits = u"0123456789abcdef";
// Used both to make names and to recognise them: another count would leave names already on a
// volume unrecognised.
constexpr size_t kDigitCount = 16;

}  // namespace

// Skips handles without a record, which can't carry a request. The list holds bare pointers, so
// the mutex covers the step to a shared one; that is null if the handle is just going away.
HandlePtr AnyHandle(OpenFile& file) {
  std::lock_guard lock(file.mutex);
  for (OpenHandle* handle : file.handles)
    if (handle->record != 0) return handle->weak_from_this().lock();
  return nullptr;
}

// Only the exact form counts: a known start and then 16 lower-case hex digits. With 15 digits, or
// an "A" among them, it is an ordinary name.
bool LooksHidden(std::u16string_view path) {
  const std::u16string_view name = NameOf(path);
  return std::ranges::any_of(std::array{kDeleted, kReplaced}, [&](std::u16string_view start) {
    return name.size() == start.size() + kDigitCount && name.starts_with(start) &&
           name.find_first_not_of(kDigits, start.size()) == name.npos;
  });
}

bool IsHidden(Volume& volume, std::u16string_view path) {
  return LooksHidden(path) && !volume.files.IsGiven(NameOf(path));
}

Task<Outcome<std::u16string>> FindHiddenPath(VolumePtr volume, std::u16string folder,
                                             std::u16string_view start) {
  Outcome<std::u16string> result;
  for (;;) {
    uint8_t random[kDigitCount];
    if (!RandomBytes(random, sizeof random)) co_return Outcome<std::u16string>(SystemError::kInternalError);
    std::u16string name(start);
    // 256 is a multiple of 16, so the digits are equally likely; a byte of 43 gives 43 % 16 = 11,
    // a "b".
    for (uint8_t byte : random) name += kDigits[byte % kDigits.size()];
    result.value = PathIn(folder, name);
    Outcome<NamedInformation> found = co_await LookUp(volume, result.value);
    // A name that is found is taken, and another is tried; kFileNotFound is the success here.
    if (found.error == 0) continue;
    if (found.error != SystemError::kFileNotFound) result.error = found.error;
    co_return result;
  }
}

static Task<Outcome<HandlePtr>> OpenHidden(VolumePtr volume, std::u16string path) {
  const std::shared_ptr<OpenFile> file = volume->files.FindOrAdd(path);
  const Turn::Hold alone = co_await file->turn.Alone();
  const Outcome<NamedInformation> found = co_await LookUp(volume, path);
  if (found.error != 0) co_return Outcome<HandlePtr>(found.error);
  co_return co_await OpenForMove(volume, file, found.value.information);
}

Task<Outcome<HandlePtr>> Hide(HandlePtr handle, std::u16string_view folder, Hidden why) {
  const VolumePtr& volume = handle->volume;
  OpenFile& file = *handle->file;
  const Outcome<std::u16string> path = co_await FindHiddenPath(
      volume, std::u16string(folder), why == Hidden::kReplaced ? kReplaced : kDeleted);
  Outcome<HandlePtr> hidden(path.error);
  if (hidden.error == 0) hidden.error = co_await SendRename(*handle, path.value);
  if (hidden.error != 0) co_return hidden;
  hidden.value = handle;
  // A file that is set aside no longer stands for what lies at the new path, so that is opened by
  // itself and takes over the deletion mark. The caller has to close this second handle too. If
  // the open fails, it gets the first one back.
  if (!file.is_set_aside) co_return hidden;
  const Outcome<HandlePtr> another = co_await OpenHidden(volume, path.value);
  if (another.error != 0) co_return hidden;
  another.value->file->is_deleted = file.is_deleted.exchange(false);
  co_return another;
}

// Tells the library first, and changes nothing here if that fails; without a usable handle no
// request is sent. Changes are counted at both names while file.path is still the old one.
static Task<int> RenameInEvents(VolumePtr volume, OpenFile& file, std::u16string path, bool is_set_aside,
                                uint16_t subtype = RenameRequest::kInEventsAlone) {
  std::u16string same_path = path;
  if (const HandlePtr handle = AnyHandle(file)) {
    Request request(RequestType::kRename, file.record, handle->record);
    request.Set(Field::kSubtype, subtype);
    request.SetName(path);
    if (int error = co_await volume->channel->Send(request)) co_return error;
    if (request.Get<uint32_t>(RenameRequest::kIsClosed) != 0) file.may_be_closed = true;
  }
  volume->CountChangeAt(file.path);
  volume->CountChangeAt(path);
  file.is_set_aside = is_set_aside;
  volume->files.Rename(file, std::move(path), std::move(same_path));
  co_return 0;
}

Task<int> SetAside(VolumePtr volume, OpenFile& file, bool is_after_rename) {
  const Outcome<std::u16string> hidden = co_await FindHiddenPath(volume, u"\\", kDeleted);
  if (hidden.error != 0) co_return hidden.error;
  const uint16_t subtype = is_after_rename ? RenameRequest::kIsAnother : RenameRequest::kInEventsAlone;
  co_return co_await RenameInEvents(volume, file, hidden.value, true, subtype);
}

Task<Outcome<bool>> SetAsideIfLost(VolumePtr volume, OpenFile& file) {
  Outcome<bool> result;
  if (!volume->ChangesBehind() || file.HandleCount() == 0) co_return result;
  const Outcome<NamedInformation> found = co_await LookUp(volume, file.path);
  // A failed look-up is no error here but goes into the verdict; what fails the call is
  // SetAside().
  result.value = file.IsAnother(found.error, found.value.information.id);
  if (result.value) result.error = co_await SetAside(volume, file);
  co_return result;
}

Task<std::shared_ptr<OpenFile>> FindMoved(VolumePtr volume, std::u16string path, FileInformation known) {
  if (!volume->ChangesBehind() || known.id == 0 || known.IsDirectory()) co_return nullptr;
  for (std::shared_ptr<OpenFile>& file : volume->files.AllOf(known.id)) {
    if (file->is_deleted) continue;  // the last close would delete the name
    const std::u16string old_path = volume->files.PathOf(*file);
    if (old_path == path) co_return std::move(file);  // it has come back
    // If the old name still leads to the file, the new path is a second name for it and nothing
    // has moved.
    const Outcome<NamedInformation> found = co_await LookUp(volume, old_path);
    if (file->IsAnother(found.error, found.value.information.id)) co_return std::move(file);
  }
  co_return nullptr;
}

Task<int> MoveAlong(VolumePtr volume, std::shared_ptr<OpenFile> file, std::u16string path, uint32_t changes) {
  // Nobody may be just opening the name.
  const std::shared_ptr<OpenFile> there = volume->files.FindOrAdd(path);
  const Turn::Hold its_turn = co_await there->turn.Alone();
  if (!volume->files.IsAt(*there, path) || there->HandleCount() > 0) co_return 0;
  // Only now: who moves that one along at the same time would wait for this turn.
  const Turn::Hold alone = co_await file->turn.Alone();
  // The count shows whether anything has happened at the path since the caller took it; if so, the
  // file keeps its name.
  if (file->HandleCount() > 0 && volume->ChangesAt(path) == changes)
    co_return co_await RenameInEvents(volume, *file, std::move(path), false);
  volume->files.Forget(*there);
  co_return 0;
}

Task<int> MoveHiddenOut(VolumePtr volume, std::u16string folder) {
  for (const std::shared_ptr<OpenFile>& file : volume->files.AllBelow(folder)) {
    if (!IsHidden(*volume, volume->files.PathOf(*file))) continue;
    Turn::Hold alone = co_await file->turn.Alone();
    HandlePtr handle = AnyHandle(*file);
    if (handle == nullptr) continue;
    const Outcome<bool> is_out = co_await SetAsideIfLost(volume, *file);
    if (is_out.error != 0) co_return is_out.error;
    if (is_out.value) continue;
    // Goes to the folder's parent. Hide() may return a second handle, which is closed here.
    const Outcome<HandlePtr> hidden = co_await Hide(handle, FolderOf(folder));
    if (hidden.error != 0) co_return hidden.error;
    if (hidden.value != handle) co_await Close(hidden.value);
  }
  co_return 0;
}

Task<int> RemoveLeftover(VolumePtr volume, std::u16string path) {
  const Outcome<HandlePtr> opened = co_await OpenHidden(volume, path);
  if (opened.error != 0) co_return opened.error;
  // The mark makes the last close delete it; OpenHidden() has given its turn back by then.
  opened.value->file->is_deleted = true;
  co_return co_await Close(opened.value);
}

}  // namespace tarn::platform::driver
