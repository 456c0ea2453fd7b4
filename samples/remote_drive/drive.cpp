#include "drive.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <optional>

#include "../shared/arriving_names.h"
#include "../shared/now.h"
#include "../shared/paths.h"
#include "databases.h"

namespace {

// Whether it uses the path's id in the cache, or makes what will have it.
bool NeedsId(int32_t event_id) {
  constexpr int32_t kAll[] = {FUSE_Event_Create, FUSE_Event_Read,  FUSE_Event_Write, FUSE_Event_Truncate,
                              FUSE_Event_FSync,  FUSE_Event_MkDir, FUSE_Event_UTime};
  return std::ranges::count(kAll, event_id) > 0;
}

// Whether the remote has to let a file be made or replaced for it.
bool NeedsFolder(int32_t event_id, const Event& event) {
  constexpr int32_t kAll[] = {FUSE_Event_Create, FUSE_Event_MkDir, FUSE_Event_Rename, FUSE_Event_Truncate};
  const bool writes = event_id == FUSE_Event_Open && (event.Int(FUSE_Open_Flags) & O_ACCMODE) != O_RDONLY;
  return writes || std::ranges::count(kAll, event_id) > 0;
}

// Of a file that is open; 0 for others. All of these have it at the same place.
int64_t HandleOf(int32_t event_id, const Event& event) {
  constexpr int32_t kAll[] = {FUSE_Event_Read, FUSE_Event_Write, FUSE_Event_Truncate, FUSE_Event_FSync,
                              FUSE_Event_Release};
  return std::ranges::count(kAll, event_id) > 0 ? event.Int64(FUSE_Release_FileHandle) : 0;
}

}  // namespace

RemoteDrive::RemoteDrive(Remote& remote, const std::string& place, const std::string& folder)
    : remote_(remote),
      names_(place + "/names"),
      files_(place, &OnCacheEvent, Address(this)),
      holders_(folder, remote, files_),
      misnamed_(remote, files_, news_, gate_, place),
      noted_readers_(place) {
  names_.SetShown([this](struct stat* status) { files_.times().Show(status); });
  remote_.SetKeptBack([this](const std::string& path) { return files_.OwnerThere(path).kept_back; });
}

// The cache's events

int32_t RemoteDrive::OnCacheEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                                  int32_t* lengths) {
  constexpr int kUntilWritten = 2;
  auto* drive = reinterpret_cast<RemoteDrive*>(static_cast<intptr_t>(user_data));
  Event event(count, values, lengths);
  if (event_id == TarnCache_Event_BeforeFlush &&
      drive->AwaitsMapped(event.Text(TarnCache_BeforeFlush_FileId)))
    return event.Set(TarnCache_BeforeFlush_Postpone, kUntilWritten), 0;
  drive->transfers_.OnCacheEvent(event_id, event);
  if (event_id == TarnCache_Event_WriteData) drive->ForgetChanging();  // the cache may drop what has arrived
  return 0;
}

// The volume's events

void RemoteDrive::SetVolume(void* volume) {
  names_.SetVolume(volume);
  const std::lock_guard lock(forgetting_);
  volume_ = volume;
}

void RemoteDrive::LeaveVolume() {
  comparison_.Stop();  // it asks the volume, too
  const std::lock_guard lock(forgetting_);
  volume_ = nullptr;
}

bool RemoteDrive::IsEnding() {
  const std::lock_guard lock(forgetting_);
  return volume_ == nullptr;
}

void RemoteDrive::OnVolumeEvent(int32_t event_id, Event event) {
  if (event_id == FUSE_Event_Destroy || event_id == FUSE_Event_Error) return;
  int result = Answer(event_id, event);
  // The cache makes room about once a second, unless it may need all for want of the remote.
  constexpr int kMostSeconds = 3;
  const bool needs_room = event_id == FUSE_Event_Create || event_id == FUSE_Event_Open ||
                          event_id == FUSE_Event_Write || event_id == FUSE_Event_Truncate;
  for (int i = 0; i < kMostSeconds && needs_room && result == -ENOSPC && remote_.IsThere(); ++i) {
    std::this_thread::sleep_for(std::chrono::seconds(1));
    result = Answer(event_id, event);
  }
  event.Answer(result);
}

int RemoteDrive::AnswerHere(int32_t event_id, Event& event) {
  names_.Handle(event_id, event);
  return event.Answered();
}

int RemoteDrive::Answer(int32_t event_id, Event& event) {
  if (event_id == FUSE_Event_Init || event_id == FUSE_Event_Flush || event_id == FUSE_Event_FAllocate)
    return 0;
  if (event_id == FUSE_Event_StatFS) return AnswerHere(event_id, event);
  const std::string path = PathNow(event.Text(0), HandleOf(event_id, event));
  const std::string made = event_id == FUSE_Event_Rename ? event.Text(FUSE_Rename_NewPath) : path;
  const bool is_ours = KnownFolder::IsMark(made) || IsArrivingName(NameOf(made));
  if (event_id != FUSE_Event_GetAttr && is_ours) return -EPERM;
  if (NeedsFolder(event_id, event) && comparison_.IsReadOnly(made)) return -EACCES;
  if ((event_id == FUSE_Event_Rename || event_id == FUSE_Event_Unlink) && remote_.Answers())
    (void)misnamed_.End();  // the remote may just have come back
  if (NeedsId(event_id))
    if (int error = files_.EndLate(path)) return -error;
  switch (event_id) {
    case FUSE_Event_Create:
      return KeepBackupOf(path, Create(path, event));
    case FUSE_Event_Open: {
      const auto began = Now();
      comparison_.LookBeforeOpen(path);
      const SteadyPaths::Opening opening(files_.steady(), path);
      // The system also opens what is renamed or deleted, but only to read.
      const bool is_used = NeedsFolder(event_id, event) || comparison_.IsReadOnly(path);
      const int error =
          is_used && older_sizes_.SendBack(path, names_.Caller()) ? -ESTALE : AnswerHere(event_id, event);
      const int result = error != 0 ? error : Open(path, &opening, event.Int64(FUSE_Open_FileHandle), began);
      if (result == -ESTALE) NoteOpened(path, began);  // the system opens it once more
      return result;
    }
    case FUSE_Event_Release: {
      const int64_t handle = event.Int64(FUSE_Release_FileHandle);
      files_.versions().Close(handle);  // the next one may get it
      const SteadyPaths::Hold hold(files_.steady(), path);
      if (exchanged_.Close(ServedFolder::DescriptorOf(handle))) return AnswerHere(event_id, event);
      const int result = AnswerHere(event_id, event);  // its lock ends
      // The others have none. But SQLite deletes its journal as soon as that is closed.
      const bool is_awaited = former_names_.Has(path) && DatabaseOf(path).empty();
      if (is_awaited && files_.HasChanges(path) && !MayBecomePrivate(path)) files_.SendNow(path);
      files_.Close(path);
      readers_.Close(path);
      if (cut_files_.TakeClosed(path) && files_.IsOpen(path)) (void)files_.Save(path);
      return result;
    }
    case FUSE_Event_ReadDir: {
      const std::string folder = path == "/" ? path : path + "/";
      comparison_.Use(folder);
      const int error = comparison_.See(folder);
      return error != 0 ? -error : AnswerHere(event_id, event);
    }
    case FUSE_Event_GetAttr: {
      const int error = ShowStatus(path, event);
      if (error == -ENOENT) comparison_.Use(FolderOf(path));  // somebody may wait for it
      const bool may_come = error == -ENOENT && files_.IsUnseen(FolderOf(path));
      return may_come && comparison_.See(FolderOf(path)) == 0 ? ShowStatus(path, event) : error;
    }
    case FUSE_Event_Read:
      return ReadOpened(path, event);
    case FUSE_Event_Write: {
      const int result = Write(path, event);
      if (result > 0 && cut_files_.TakeWritten(path)) (void)files_.Save(path);  // else the cache tries again
      return result;
    }
    case FUSE_Event_Truncate:
      return Truncate(path, event);
    case FUSE_Event_FSync: {
      const int64_t handle = event.Int64(FUSE_FSync_FileHandle);
      if (handle == 0) return AnswerHere(event_id, event);  // a folder
      if (IsExchanged(path, handle)) return 0;
      if (int error = files_.Save(path)) return -error;
      LocalFiles::NoteWriting(ServedFolder::DescriptorOf(handle), false);
      return fdatasync(ServedFolder::DescriptorOf(handle)) == 0 ? 0 : -errno;  // it has its name then
    }
    case FUSE_Event_Unlink:
    case FUSE_Event_RmDir:
      return Remove(path, event_id, event);
    case FUSE_Event_Rename:
      return KeepBackupOf(made, -Rename(path, made, static_cast<unsigned>(event.Int(FUSE_Rename_Flags))));
    case FUSE_Event_UTime:
    case FUSE_Event_MkDir:
    case FUSE_Event_Chmod:
    case FUSE_Event_Chown:
      return SetAttributes(path, event_id, event);
    default:
      return AnswerHere(event_id, event);
  }
}

// Who copies a file or folder goes by what shows, also when its owner has shut somebody out of it just now.
int RemoteDrive::ShowStatus(const std::string& path, Event& event) {
  struct stat here, there;
  const bool is_known = remote_.IsQuick() && remote_.GetStatusOfListed(path, &there) == 0;
  if (int error = AnswerHere(FUSE_Event_GetAttr, event)) return error;
  // Who copies it with its permissions gives them to that group.
  const Owner owner = files_.OwnerThere(path);
  const bool is_set_here = event.Int(FUSE_GetAttr_Gid) != getegid();
  if (owner.number != 0 && owner.number != Owner::kNew && !is_set_here)
    event.Set(FUSE_GetAttr_Gid, owner.group);
  if (!remote_.IsQuick() || files_.Look(path, &here) != 0) return 0;
  const bool is_as_there = is_known && !files_.HasOwnPermissions(path, here);
  if (is_as_there && S_ISDIR(there.st_mode) && remote_.IsClosed(path))
    return event.Set(FUSE_GetAttr_Mode, S_IFDIR), 0;
  mode_t most = ALLPERMS;
  const auto is_there = [&](const std::string& folder) {
    return remote_.GetStatusOfListed(folder, &there) == 0;
  };
  if (files_.HasNewPermissions(path) && std::ranges::all_of(FoldersAbove(path), is_there))
    most = remote_.WithinDefaultList(path, here.st_mode);
  else if (is_as_there)
    most = there.st_mode | ~PermissionsNote::kOthers;
  event.Set(FUSE_GetAttr_Mode, event.Int(FUSE_GetAttr_Mode) & (most | S_IFMT));
  return 0;
}

int RemoteDrive::SetAttributes(const std::string& path, int32_t event_id, Event& event) {
  struct stat before, now = {};
  const bool is_there = files_.Look(path, &before) == 0, sets_mode = event_id == FUSE_Event_Chmod;
  if (event_id == FUSE_Event_UTime && is_there && S_ISREG(before.st_mode))
    if (int error = BeginChange(path, false)) return error;
  const bool is_as_there = !news_.Has(path) && !files_.HasChanges(path);
  if (sets_mode && is_as_there && remote_.IsOthers(path)) return -EPERM;
  if (sets_mode) older_texts_.SendBeforeChmod(path, static_cast<mode_t>(event.Int(FUSE_Chmod_Mode)));
  news_.NoteOwn(path);
  if (sets_mode) files_.NoteOwnPermissions(path);
  const int error = AnswerHere(event_id, event);
  if (event_id == FUSE_Event_UTime) files_.KeepTimeStep(files_.names().Open(path, O_PATH).Get());
  if (error != 0) return error;
  if (event_id == FUSE_Event_MkDir)
    files_.NoteOnlyHere(path);
  else if (files_.Look(path, &now) == 0 && S_ISDIR(now.st_mode))
    files_.NoteUntold(path, true);
  const std::string folder = path == "/" ? path : path + "/";
  if (sets_mode && (now.st_mode & S_IWUSR) != 0 && files_.IsReadOnly(folder))
    files_.NoteReadOnly(folder, false);
  news_.Note(path);
  // At once, for others there may do the same, or rename it: then nobody would know who came first, and whom this shuts out.
  if (sets_mode && is_there && ((before.st_mode ^ now.st_mode) & PermissionsNote::kOthers) != 0 &&
      remote_.Answers())
    delivery_.TellNews(path);
  return 0;
}

// Until it is open and noted it would pass for an empty file that the others should have, or for one that they have deleted.
int RemoteDrive::Create(const std::string& path, Event& event) {
  const NameGate::Pass pass(writing_, NameGate::kChange, {path});
  if (int error = AnswerHere(FUSE_Event_Create, event)) return error;
  const int error = Open(path, nullptr, event.Int64(FUSE_Create_FileHandle), Now());
  if (error == 0) news_.Note(path, News::kIsNew);
  if (error == 0) NoteBackupsOwner(path, path);
  if (error == 0) saved_elsewhere_.NoteMade(names_.Caller());
  if (error == 0 && former_names_.IsDeletedBy(path, names_.Caller()))
    saved_before_.NoteRemaker(names_.Caller());
  if (error == 0) files_.NoteMaker(path, names_.Caller());
  return error;
}

int RemoteDrive::Open(const std::string& path, const SteadyPaths::Opening* opening, int64_t handle,
                      std::chrono::nanoseconds began) {
  const bool is_new = opening == nullptr;
  const int descriptor = ServedFolder::DescriptorOf(handle), access = fcntl(descriptor, F_GETFL) & O_ACCMODE;
  const auto open_it = [&] {
    const SteadyPaths::Hold hold(files_.steady(), path);
    return HasName(path, handle) ? files_.Open(path) : ESTALE;  // others have just replaced it
  };
  const auto close_it = [&](int error) {
    const SteadyPaths::Hold hold(files_.steady(), path);
    if (!exchanged_.Close(descriptor)) files_.Close(path);
    return error;
  };
  const auto note = [&] {
    const SteadyPaths::Hold hold(files_.steady(), path);
    struct stat opened;
    const bool is_exchanged = opening != nullptr && opening->IsExchanged();
    if (is_exchanged || fstat(descriptor, &opened) != 0 || !HasName(path, handle)) return false;
    files_.versions().Open(handle, opened.st_ino, began);
    if (!is_new && access != O_WRONLY) NoteOpened(path, began);
    return true;
  };
  int error = open_it();
  if (error == 0 && !is_new && ReadSmall(path) == -ENOENT) {
    error = close_it(ENOENT);
    (void)comparison_.Look(path);
  }
  if (error == 0 && !is_new && files_.IsUnfinished(path)) LookForRest(path);
  if (error == 0 && !is_new && files_.IsInDoubt(path)) (void)comparison_.Look(path);
  if (error == 0 && !is_new) readers_.Open(path);  // an exchange may be waiting for Create
  if (error == 0 && !note()) error = close_it(ESTALE);
  if (error == 0 && !is_new) NoteOwner(path);
  if (error == 0) {
    if (is_new) files_.KeepTimeStep(descriptor);
    if (access != O_RDONLY) files_.NoteWriter(path);
    if (access != O_RDONLY) saved_before_.NoteWriter(path, names_.Caller());
    if (const std::string database = DatabaseOf(path); access != O_RDONLY && !database.empty())
      files_.NoteDatabaseOpen(path, holders_.HasOpen(names_.Caller(), database));
    const std::lock_guard lock(mutex_);
    changing_.erase(path);
    return 0;
  }
  names_.Close(handle);
  if (is_new) (void)UnlinkHere(path);
  return -error;
}

// Nothing else tells of that. The rest of a large one comes once its writer has ended.
void RemoteDrive::LookForRest(const std::string& path) {
  if (files_.HasChanges(path) || !remote_.Answers()) return;
  files_.NoteChecksum(path, true);
  const KnownVersions known = files_.Known(path);
  const bool is_finished = !remote_.MayGoOn(path, known.sent);
  const bool is_same = known.checksum != 0 ? remote_.HasKnownBytes(path, known) : !is_finished;
  if (!is_same) files_.NoteDoubt(path);
  if (is_same && is_finished) files_.NoteUnfinished(path, false);
}

// Whether others have put a new version in the file's place, which this handle doesn't have.
bool RemoteDrive::IsExchanged(const std::string& path, int64_t handle) {
  return exchanged_.IdOf(path, ServedFolder::DescriptorOf(handle)) != path;
}

// The system doesn't hear when the drive itself gives a folder another name, as SetAside does, while programs have something open there.
std::string RemoteDrive::PathNow(const std::string& path, int64_t handle) const {
  struct stat opened, here;
  if (handle == 0 || fstat(ServedFolder::DescriptorOf(handle), &opened) != 0 || opened.st_nlink == 0)
    return path;
  if (files_.Look(path, &here) == 0 && here.st_ino == opened.st_ino) return path;
  const std::string now = files_.names().PathOf(ServedFolder::DescriptorOf(handle));
  return now.empty() ? path : now;
}

// Whether what was opened by that path is still there.
bool RemoteDrive::HasName(const std::string& path, int64_t handle) {
  struct stat opened, here;
  return fstat(ServedFolder::DescriptorOf(handle), &opened) != 0 || files_.Look(path, &here) != 0 ||
         opened.st_ino == here.st_ino;
}

int RemoteDrive::UnlinkHere(const std::string& path) {
  const auto unlink = [](int folder, const char* name) { return unlinkat(folder, name, 0); };
  return files_.names().Find(path).With(unlink) == 0 ? 0 : -errno;
}

// A program reads up to the size that it is shown, which may no longer be that of the remote's file. So what isn't here of a small file
// comes before it is open: whoever reads or changes it needs that anyway.
int RemoteDrive::ReadSmall(const std::string& path) {
  struct stat status;
  char start;
  const bool is_small = files_.Look(path, &status) == 0 && status.st_size <= LocalFiles::kSmall;
  return is_small && remote_.Answers() ? Read(path, 0, &start, sizeof start) : 0;
}

// Others may replace it just then: what a program has opened and what they have saved mustn't be mixed.
int RemoteDrive::ReadOpened(const std::string& path, Event& event) {
  const int descriptor = ServedFolder::DescriptorOf(event.Int64(FUSE_Read_FileHandle));
  const int64_t offset = event.Int64(FUSE_Read_Offset);
  for (;;) {
    const std::string id = exchanged_.IdOf(path, descriptor);
    const bool is_start = offset == 0 && id == path;
    const bool is_newest = is_start && KeepsOthers(path) && comparison_.Look(path) == 0;
    const uint64_t versions = files_.versions().Count();
    char* const buffer = event.Buffer(FUSE_Read_Buffer);
    const int result = Read(id, offset, buffer, event.Int64(FUSE_Read_Size));
    {
      std::optional<SteadyPaths::Hold> hold;  // or what has just come would count as read
      if (is_start) hold.emplace(files_.steady(), path);
      if (exchanged_.IdOf(path, descriptor) != id) continue;
      if (is_start && result >= 0) saved_elsewhere_.NoteRead(path, names_.Caller());
    }
    if (is_newest) NoteKnown(path);
    if (result < 0 && id != path) return -ESTALE;  // nobody has the rest any more
    if (offset == 0 && result > 0 && IsDatabase({buffer, static_cast<size_t>(result)}))
      files_.versions().Read(event.Int64(FUSE_Read_FileHandle), versions);
    return result;
  }
}

// When others have changed the file since, it is read as it is now.
int RemoteDrive::Read(const std::string& path, int64_t offset, char* buffer, int64_t most) {
  constexpr int kMostVersions = 5;
  for (int i = 0;; ++i) {
    int64_t size = 0;
    if (int error = ErrnoOf(files_.cache().GetSize(path, &size))) return -error;
    const auto count = static_cast<int32_t>(std::clamp<int64_t>(size - offset, 0, most));
    if (count == 0) return 0;
    const int error = ErrnoOf(files_.cache().ReadFile(path, offset, buffer, count));
    if (error == 0) return count;
    (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});  // there may be room by then
    if (!remote_.IsThere()) return -ENETDOWN;
    (void)files_.cache().Set(TarnCache_Property_Offline, 0);  // it may just have come back
    const bool has_changes = files_.HasChanges(path);
    if (i == kMostVersions || (has_changes && i > 0)) return -error;
    if (has_changes) continue;
    if (const int read = ReadThere(path, offset, buffer, count); read != -EBUSY) return read;
    (void)transfers_.ForgetOutdated(path);
    if (comparison_.Look(path) != 0) return -error;
  }
}

// What the cache can't keep, for want of room. EBUSY for another version.
int RemoteDrive::ReadThere(const std::string& path, int64_t offset, char* buffer, int32_t count) {
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  int64_t read = 0;
  Version version;
  const int error = remote_.Read(path, offset, buffer, count, &read, &version);
  if (error != 0) return -error;
  return version == files_.Known(path).sent ? static_cast<int>(read) : -EBUSY;
}

int RemoteDrive::Write(const std::string& path, Event& event) {
  constexpr int kMostVersions = 5;
  LocalFiles::NoteWriting(ServedFolder::DescriptorOf(event.Int64(FUSE_Write_FileHandle)));
  int64_t offset = event.Int64(FUSE_Write_Offset);
  if (int error = BeginChange(path, true)) return error;
  for (int i = 0; i < kMostVersions && TakeNewer(path, &offset); ++i)
    if (int error = BeginChange(path, true)) return error;
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  if (IsExchanged(path, event.Int64(FUSE_Write_FileHandle))) return -ESTALE;
  KeepUnknown(path, event.Int64(FUSE_Write_FileHandle), offset);
  const auto count = static_cast<int32_t>(event.Int64(FUSE_Write_Size));
  if (int error = ErrnoOf(files_.cache().WriteFile(path, offset, event.Buffer(FUSE_Write_Buffer), count)))
    return -error;
  const int error = ShowSize(path, event.Int64(FUSE_Write_FileHandle));
  return error != 0 ? error : count;
}

// What is missing here may be of a version that the remote no longer has. As long as nothing is changed here, that doesn't matter; who
// adds something to the file adds it to the new one.
bool RemoteDrive::TakeNewer(const std::string& path, int64_t* offset) {
  struct stat older, newer;
  // What the system writes was changed through a mapping, perhaps by who has just ended that: it would be lost.
  if (names_.Caller() == SavedElsewhere::kSystem) return false;
  const bool is_older = transfers_.Outdated().contains(path) && !files_.HasChanges(path) &&
                        files_.Look(path, &older) == 0 && transfers_.ForgetOutdated(path) &&
                        comparison_.Look(path) == 0 && files_.Look(path, &newer) == 0;
  if (is_older && *offset == older.st_size) *offset = newer.st_size;
  return is_older;
}

int RemoteDrive::Truncate(const std::string& path, Event& event) {
  constexpr int64_t kZeros = 0;
  const int64_t size = event.Int64(FUSE_Truncate_Size);
  LocalFiles::NoteWriting(ServedFolder::DescriptorOf(event.Int64(FUSE_Truncate_FileHandle)));
  if (int error = BeginChange(path, size > 0)) return error;
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  if (IsExchanged(path, event.Int64(FUSE_Truncate_FileHandle))) return -ESTALE;
  KeepUnknown(path, event.Int64(FUSE_Truncate_FileHandle), size);
  if (size == 0) KeepJustSaved(path, files_.versions().Began(event.Int64(FUSE_Truncate_FileHandle)));
  if (size == 0) saved_elsewhere_.NoteMade(names_.Caller());
  if (int error =
          ErrnoOf(files_.cache().Do(TarnCache_Method_SetFileSize, {Address(path), Address(&size), kZeros})))
    return -error;
  news_.Note(path);
  cut_files_.Note(path, event.Int64(FUSE_Truncate_FileHandle) == 0);
  return ShowSize(path, event.Int64(FUSE_Truncate_FileHandle));
}

// Once for each time that the file is sent: others would get zeros, or half of it.
bool RemoteDrive::AwaitsMapped(const std::string& path) {
  const auto is_asked = [&](bool is_new) {
    const std::lock_guard lock(mutex_);
    return is_new ? mapped_.insert(path).second : mapped_.erase(path) > 0;
  };
  if (is_asked(false) || !files_.IsBeingWritten(path) || !holders_.MayChangeMapping(path)) return false;
  (void)is_asked(true);
  LetSystemForget();
  return true;
}

void RemoteDrive::ForgetChanging() {
  const std::lock_guard lock(mutex_);
  changing_.clear();
}

// Once for each file that is opened, and again when some of it may be missing since.
int RemoteDrive::BeginChange(const std::string& path, bool needs_rest) {
  {
    const std::lock_guard lock(mutex_);
    if (changing_.contains(path)) return 0;
  }
  const NameGate::Pass pass(writing_, NameGate::kChange, {path});
  NoteOwner(path);
  // A killed program may leave that to be put back as it is now.
  if (needs_rest && !files_.HasChanges(path) && IsOpenDatabase(files_, path))
    files_.NoteChecksum(path, false);
  if (!news_.IsNew(path))
    if (int error = files_.BeginChange(path, needs_rest, remote_.Answers())) return -error;
  struct stat status;
  const bool is_large = files_.Look(path, &status) == 0 && status.st_size >= LocalFiles::kLarge;
  const std::lock_guard lock(mutex_);
  if (is_large) changing_.clear();  // the others may no longer have room beside it
  changing_.insert(path);
  return 0;
}

// With its access control list, which nobody can tell any more once others have deleted or replaced the file. Whom they let read another
// text in it doesn't count for this one.
void RemoteDrive::NoteOwner(const std::string& path) {
  Version now;
  const Owner there = remote_.WithList(path, files_.OwnerThere(path), &now);
  if (files_.Known(path).Has(now)) files_.NoteOwner(path, there);
}

// The cache's counts, in whichever order several calls end.
int RemoteDrive::ShowSize(const std::string& path, int64_t handle) {
  const std::lock_guard lock(mutex_);
  int64_t size = 0;
  if (int error = ErrnoOf(files_.cache().GetSize(path, &size))) return -error;
  const int descriptor = ServedFolder::DescriptorOf(handle);
  if (ftruncate(descriptor, size) != 0) return -errno;
  files_.KeepTimeStep(descriptor);
  return 0;
}

// A shorter lifetime makes the system forget all names, attributes and bytes that it has.
void RemoteDrive::LetSystemForget() {
  const std::lock_guard lock(forgetting_);
  if (volume_ == nullptr) return;
  for (const char* setting : {"UnusedMetadataLifetime=4999", kSettings[0]}) {
    int64_t values[2] = {Address(setting)};
    int32_t lengths[2] = {};
    (void)TarnConnect_FUSE_Do(volume_, FUSE_Method_Config, 1, values, lengths, nullptr);
  }
}
