// Names are moved, deleted and linked.
#include <algorithm>
#include <iterator>
#include <thread>

#include "platform/driver/volume/file_steps.h"
#include "platform/driver/volume/hidden_names.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

// By the time that the application renames an open file another one may have its name, put there behind the volume: then that one has
// moved.
static Task<int> CheckMoved(VolumePtr volume, OpenFile& file) {
  if (file.id == 0) co_return 0;
  const Outcome<NamedInformation> found = co_await LookUp(volume, file.path);
  const uint64_t id = found.value.information.id;
  if (found.error == 0 && id == file.id) volume->ids_outlast_names = true;
  if (volume->ids_outlast_names && file.IsAnother(found.error, id))
    co_return co_await SetAside(volume, file, true);
  if (found.error == 0) volume->files.SetId(file, id);
  file.may_be_closed = found.error != 0;
  co_return found.error;
}

// The library may close what is open in a folder that moves, and open by name what is there by then. Who has a file open that was
// replaced behind the volume keeps it aside.
static Task<int> SetReplacedAside(VolumePtr volume, std::vector<OpenFile*>* below) {
  for (size_t i = below->size(); i > 0; --i) {
    OpenFile& file = *(*below)[i - 1];
    const Outcome<bool> is_aside = co_await SetAsideIfLost(volume, file);
    if (is_aside.error != 0) co_return is_aside.error;
    if (is_aside.value) below->erase(below->begin() + static_cast<ptrdiff_t>(i - 1));
  }
  co_return 0;
}

Task<int> SendRename(OpenHandle& handle, const std::u16string& path, std::vector<OpenFile*> below,
                     bool replace) {
  Volume& volume = *handle.volume;
  const std::u16string old_path = handle.file->path;
  if (int error = co_await SetReplacedAside(handle.volume, &below)) co_return error;
  std::erase_if(below, [&](const OpenFile* file) { return !IsAtOrBelow(file->path, old_path); });
  std::vector<uint64_t> records;
  for (const OpenFile* file : below)
    if (file->record != 0) records.push_back(file->record);
  // Once the library has renamed them, nothing may fail any more.
  struct Renamed {
    OpenFile* file;
    std::u16string path, same_path;
  };
  below.push_back(handle.file.get());
  std::vector<Renamed> renamed;
  for (OpenFile* file : below) {
    const std::u16string new_path = path + file->path.substr(old_path.size());
    renamed.push_back({file, new_path, new_path});
  }
  Request request(RequestType::kRename, handle.file->record, handle.record);
  if (!replace) request.Set(Field::kSubtype, uint16_t{RenameRequest::kToFreeName});
  request.SetName(path);
  request.SetMoreBuffer(records.data(), records.size() * sizeof(uint64_t));
  if (int error = co_await volume.channel->Send(request)) co_return error;
  volume.CountChangeAt(old_path);
  volume.CountChangeAt(path);
  if (handle.file->IsDirectory()) {
    volume.CountFolderMove();
    volume.ForgetSpellings(old_path);
  }
  for (Renamed& each : renamed)
    volume.files.Rename(*each.file, std::move(each.path), std::move(each.same_path));
  for (OpenFile* file : below) {
    const bool is_used = file != handle.file.get() || file->HandleCount() > 1;
    if (!volume.ids_outlast_names || (is_used && volume.ChangesBehind()))
      co_await CheckMoved(handle.volume, *file);
  }
  co_return 0;
}

namespace {

// The turn at a path itself, whether there is a file or not: opens that are under way are over, others wait.
struct Place {
  std::shared_ptr<OpenFile> file;
  Turn::Hold alone;
};

Task<int> TakePlace(const VolumePtr& volume, const std::u16string& path, Place* place) {
  do {
    place->alone.Release();
    place->file = volume->files.FindOrAdd(path);
    place->alone = co_await place->file->turn.Alone();
  } while (!volume->files.IsAt(*place->file, path));
  co_return 0;
}

// Whether the application lets go what is in the way, which nobody has open. It is closed again afterwards: then one
// rename replaces it, and a process that is killed leaves the old file or the new one. What has just gone is in nobody's way.
Task<int> AskToReplace(VolumePtr volume, Place* place, FileInformation known, DeletionCheck may_replace) {
  std::u16string path = place->file->path;
  Outcome<HandlePtr> target = co_await OpenForMove(volume, place->file, known);
  if (target.error == SystemError::kFileNotFound) co_return 0;
  if (target.error != 0) co_return target.error;
  int error = may_replace ? co_await may_replace(target.value) : 0;
  if (error == 0) error = co_await CheckDeletion(target.value);
  place->alone.Release();
  co_await Close(target.value);
  const int failure = co_await TakePlace(volume, path, place);
  co_return error != 0 ? error : failure;
}

// Moves what is in the way to a hidden name, so that it can come back when the rename fails.
Task<Outcome<HandlePtr>> MoveAway(VolumePtr volume, Place* place, FileInformation known,
                                  DeletionCheck may_replace) {
  Outcome<HandlePtr> target = co_await OpenForMove(volume, place->file, known);
  if (target.error != 0) co_return target;
  if (may_replace) target.error = co_await may_replace(target.value);
  if (target.error == 0) target.error = co_await CheckDeletion(target.value);
  Outcome<HandlePtr> hidden(target.error);
  if (target.error == 0) hidden = co_await Hide(target.value, FolderOf(place->file->path), Hidden::kReplaced);
  place->alone.Release();
  if (hidden.value != target.value) co_await Close(target.value);
  co_return hidden;
}

// Who has it open keeps what has just gone from there.
Task<int> SetAsideAt(const VolumePtr& volume, const std::u16string& path, Place* place) {
  if (int error = co_await TakePlace(volume, path, place)) co_return error;
  co_return place->file->HandleCount() > 0 ? co_await SetAside(volume, *place->file) : 0;
}

// With a folder moves what is open in it, and nobody is just opening anything there or where it goes. Who takes the turns of
// several files begins with the folder, as here.
Task<int> Move(const HandlePtr& handle, const std::u16string& path, bool replace) {
  Turn::Hold alone = co_await handle->file->turn.Alone();
  if (int error = CheckHandle(*handle)) co_return error;
  std::vector<Place> inside;
  std::vector<OpenFile*> below;
  if (handle->file->IsDirectory()) {
    std::vector<std::shared_ptr<OpenFile>> files = handle->volume->files.AllBelow(handle->file->path);
    std::ranges::move(handle->volume->files.AllBelow(path), std::back_inserter(files));
    for (const std::shared_ptr<OpenFile>& file : files) {
      Turn::Hold its_turn = co_await file->turn.Alone();
      inside.push_back({file, std::move(its_turn)});
      below.push_back(file.get());
    }
  }
  co_return co_await SendRename(*handle, path, std::move(below), replace);
}

// What was there before must not stay hidden because memory is short for a moment. When another file has come to its name behind the
// volume, that one has replaced it.
Task<int> MoveBack(const HandlePtr& target, const std::u16string& path) {
  constexpr int kMostTries = 100;
  Turn::Hold alone = co_await target->file->turn.Alone();
  const Outcome<NamedInformation> found = co_await LookUp(target->volume, path);
  target->file->is_deleted =
      found.error == 0 && target->file->IsAnother(found.error, found.value.information.id);
  if (target->file->is_deleted) co_return 0;
  int error = co_await SendRename(*target, path);
  for (int i = 0; i < kMostTries && IsLackOfMemory(error); ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    error = co_await SendRename(*target, path);
  }
  co_return error;
}

// An application may leave a file its old name when the new one looks hidden: another one takes that at once, if the driver has
// given it. When a program has, the old one goes.
Task<int> EndOldName(const HandlePtr& handle, std::u16string old_path) {
  const Outcome<NamedInformation> found = co_await LookUp(handle->volume, old_path);
  const uint64_t id = handle->file->id;
  if (found.error != 0 || id == 0 || found.value.information.id != id) co_return 0;
  co_return co_await RemoveLeftover(handle->volume, std::move(old_path));
}

}  // namespace

Task<int> Rename(HandlePtr handle, std::u16string path, bool replace, std::function<void()> moved,
                 PathCheck is_right, DeletionCheck may_replace) {
  if (int error = CheckHandle(*handle)) co_return error;
  VolumePtr volume = handle->volume;
  std::u16string old_path = volume->files.PathOf(*handle->file);
  if (old_path == path) co_return is_right && !is_right() ? int{kPathHasMoved} : 0;
  NameGate::Closing closing = co_await volume->gate.Close(old_path, path);
  if (volume->files.PathOf(*handle->file) != old_path || (is_right && !is_right())) co_return kPathHasMoved;
  // For look-ups under way, also of what is about to be opened in a folder.
  for (const std::u16string& name : {old_path, path}) volume->CountChangeAt(name);
  if (handle->file->IsDirectory()) {
    if (IsAtOrBelow(path, old_path)) co_return SystemError::kInvalidParameter;
    volume->CountFolderMove();
  }

  Place place;
  if (int error = co_await TakePlace(volume, path, &place)) co_return error;
  Outcome<NamedInformation> found = co_await LookUp(volume, path);
  if (volume->ChangesBehind() && place.file->HandleCount() > 0 &&
      place.file->IsAnother(found.error, found.value.information.id)) {
    if (int error = co_await SetAside(volume, *place.file)) co_return error;
    place.alone.Release();
    if (int error = co_await TakePlace(volume, path, &place)) co_return error;
  }
  volume->files.Give(NameOf(path));  // from here on it is taken back whatever fails
  bool is_itself = found.error == 0 && found.value.path == old_path;  // only the case changes
  bool is_there = found.error == 0 && !is_itself;
  // The kernel refuses that, unless the file has come through another mount since it looked.
  const bool is_folder_for_file =
      is_there && handle->file->IsDirectory() && !found.value.information.IsDirectory();
  bool is_used = is_there && !is_folder_for_file && place.file->HandleCount() > 0;
  int error = found.error == SystemError::kFileNotFound ? 0 : found.error;
  if (is_folder_for_file) error = SystemError::kDirectoryNameInvalid;
  if (is_there && !replace) error = SystemError::kAlreadyExists;
  if (error == 0 && is_there && !is_used) {
    error = co_await AskToReplace(volume, &place, found.value.information, may_replace);
    is_used = place.file->HandleCount() > 0;  // by who came just before it was closed
  }
  if (error == 0 && !is_used) {
    error = co_await Move(handle, path, replace);
    is_used = is_there && error == SystemError::kAlreadyExists;  // the application doesn't replace
  }
  HandlePtr target;
  if (is_used && replace) {
    const Volume::Replacing under_way(*volume);
    Outcome<HandlePtr> hidden = co_await MoveAway(volume, &place, found.value.information, may_replace);
    if (hidden.error == SystemError::kFileNotFound) hidden.error = co_await SetAsideAt(volume, path, &place);
    if (hidden.error != 0) {
      volume->files.TakeBack(NameOf(path));
      co_return hidden.error;
    }
    target = hidden.value;
    error = co_await TakePlace(volume, path, &place);
    if (error == 0) error = co_await Move(handle, path, replace);
  }
  volume->files.TakeBack(NameOf(error == 0 ? old_path : path));
  if (error != 0 && place.file->HandleCount() == 0) volume->files.Forget(*place.file);
  place.alone.Release();
  if (target != nullptr && error == 0) target->file->is_deleted = true;
  if (target != nullptr && error != 0) co_await MoveBack(target, path);
  if (error == 0 && LooksHidden(path)) co_await EndOldName(handle, old_path);
  if (error == 0 && moved) {
    moved();
    // Who asked until now whom the new file belongs to, may have heard of the old one.
    volume->CountChangeAt(path);
  }
  if (target != nullptr) co_await Close(target);
  co_return error;
}

Task<int> CheckDeletion(HandlePtr handle) {
  constexpr uint32_t kIsBeingDeleted = 24;
  bool is_folder = handle->file->IsDirectory();
  if (is_folder) {
    if (int error = co_await MoveHiddenOut(handle->volume, handle->file->path)) co_return error;
    // The application may not care to say whether a folder is empty.
    bool is_empty = true;
    Outcome<std::vector<std::u16string>> hidden_names =
        co_await ListFolder(handle, u"*", [&](const ListedEntry&) { return is_empty = false; });
    if (hidden_names.error != 0) co_return hidden_names.error;
    if (!is_empty) co_return SystemError::kDirectoryNotEmpty;
    for (const std::u16string& name : hidden_names.value)
      co_await RemoveLeftover(handle->volume, PathIn(handle->file->path, name));
  }
  Request request(is_folder ? RequestType::kEmptyDirectory : RequestType::kDeleteCheck, handle->file->record,
                  handle->record);
  if (is_folder) request.Set(kIsBeingDeleted, uint64_t{1});
  co_return co_await handle->volume->channel->Send(request);
}

Task<int> Delete(HandlePtr handle) {
  Turn::Hold hold = co_await handle->file->turn.Together();
  int error = CheckHandle(*handle);
  if (error == 0) error = co_await CheckDeletion(handle);
  if (error == 0) handle->file->is_deleted = true;
  co_return error;
}

static OpenParameters ToRemove(const std::u16string& path, bool is_folder, PathCheck is_right) {
  OpenParameters parameters;
  parameters.path = path;
  parameters.is_right = std::move(is_right);
  parameters.access = Access::kDelete;
  parameters.options = is_folder ? CreateOption::kDirectory : CreateOption::kNotDirectory;
  return parameters;
}

Task<int> Remove(VolumePtr volume, std::u16string path, bool is_folder, std::function<void()> removed,
                 PathCheck is_right, DeletionCheck may_delete) {
  Outcome<HandlePtr> opened = co_await Open(volume, ToRemove(path, is_folder, std::move(is_right)));
  if (opened.error != 0) co_return opened.error;
  HandlePtr handle = opened.value;
  path = handle->opened_path;  // as the application spells it
  // Two who delete or move it through two mounts do so one after the other: the second finds nothing.
  NameGate::Closing closing;
  if (volume->is_shared || handle->file->HandleCount() > 1) closing = co_await volume->gate.Close(path, path);
  const bool is_there = volume->files.PathOf(*handle->file) == path;
  int error = is_there ? 0 : kPathHasMoved;
  if (error == 0 && may_delete) {
    const Turn::Hold turn = co_await handle->file->turn.Together();
    error = co_await may_delete(handle);
  }
  if (error == 0) error = co_await Delete(handle);
  bool is_used = handle->file->HandleCount() > 1;
  Outcome<HandlePtr> hidden;
  if (error == 0 && is_used) {
    Turn::Hold alone = co_await handle->file->turn.Alone();
    hidden = co_await Hide(handle, FolderOf(handle->file->path));
    error = hidden.error;
    if (error != 0) handle->file->is_deleted = false;
    if (error == 0) removed();
  }
  co_await Close(handle);
  closing = {};
  if (hidden.value != nullptr && hidden.value != handle) co_await Close(hidden.value);
  if (error == 0 && is_used) volume->files.TakeBack(NameOf(path));
  const bool may_be_gone = error == SystemError::kDirectoryNotEmpty && volume->ChangesBehind();
  if (may_be_gone && (co_await LookUp(volume, path)).error == SystemError::kFileNotFound)
    error = SystemError::kFileNotFound;
  if (error != 0 || is_used) co_return error;
  // An application may delete it and complain nevertheless, or do neither.
  Outcome<NamedInformation> left = co_await LookUp(volume, volume->files.PathOf(*handle->file));
  const int complaint = handle->file->delete_error;
  // Whoever did so behind the volume has deleted it: programs ask by that who has a lock file.
  if (complaint == SystemError::kFileNotFound && volume->ChangesBehind()) co_return complaint;
  const uint64_t id = handle->file->id, new_id = left.value.information.id;
  // Somebody may just have made the name anew, through another mount, or behind the volume, where ids come again at once.
  const bool has_new_id = id != 0 && new_id != 0 && new_id != id;
  const bool is_another = left.error == 0 && complaint == 0 && (has_new_id || volume->ChangesUntold());
  if (left.error != SystemError::kFileNotFound && !is_another) {
    const int failure = complaint != 0 ? complaint : left.error;
    co_return failure != 0 ? failure : int{SystemError::kAccessDenied};
  }
  volume->files.TakeBack(NameOf(path));
  removed();
  co_return 0;
}

Task<int> CreateLink(HandlePtr handle, std::u16string path, PathCheck is_right) {
  if (!handle->volume->media.Has(Feature::kCreateHardLink)) co_return SystemError::kNotSupported;
  const NameGate::Closing closing = co_await handle->volume->gate.Close(path, path);
  if (is_right && !is_right()) co_return kPathHasMoved;
  Turn::Hold hold = co_await handle->file->turn.Together();
  if (int error = CheckHandle(*handle)) co_return error;
  Request request(RequestType::kLink, handle->file->record, handle->record);
  request.SetName(path);
  int error = co_await handle->volume->channel->Send(request);
  if (error == 0) {
    handle->file->has_other_names = true;
    // Who is just looking up the old name may have heard of that one alone.
    for (const std::u16string* name : {&path, &handle->file->path}) handle->volume->CountChangeAt(*name);
  }
  co_return error;
}

}  // namespace tarn::platform::driver
