#include "drive.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <ctime>

#include "moves.h"
#include "side_by_side.h"
#include "try_now.h"

namespace {

constexpr char kIncomplete[] = "incomplete";  // in the names of files whose rest nobody has any more
constexpr int kOnlyWhole = -1;                // of Tell: the file has to be sent

// What is deleted or replaced while a program has it open keeps such a name until it is closed.
constexpr char kDeleted[] = ".tarn-deleted-", kReplaced[] = ".tarn-replaced-";
bool IsHidden(const std::string& path, const char* start) {
  constexpr size_t kDigits = 16;
  const std::string name = path.substr(path.rfind('/') + 1);
  const size_t length = std::strlen(start);
  return name.starts_with(start) && name.size() == length + kDigits &&
         name.find_first_not_of("0123456789abcdef", length) == std::string::npos;
}
bool IsHidden(const std::string& path) {
  return IsHidden(path, kDeleted) || IsHidden(path, kReplaced);
}

// Whether it uses the path's id in the cache, or makes what will have it.
bool NeedsId(int32_t event_id) {
  constexpr int32_t kAll[] = {FUSE_Event_Create, FUSE_Event_Read,  FUSE_Event_Write, FUSE_Event_Truncate,
                              FUSE_Event_FSync,  FUSE_Event_MkDir, FUSE_Event_UTime};
  return std::ranges::count(kAll, event_id) > 0;
}

}  // namespace

RemoteDrive::RemoteDrive(Remote& remote, const std::string& place)
    : remote_(remote),
      names_(place + "/names"),
      files_(place, &OnCacheEvent, Address(this)),
      misnamed_(place + "/misnamed") {
  std::error_code ignored;
  std::filesystem::create_directory(misnamed_, ignored);  // while there is room: then links need hardly any
}

Failure RemoteDrive::Open() {
  remote_.Find();
  Failure failure = files_.Start(remote_.IsThere());
  if (failure.empty())
    failure = EndMoves(files_, remote_, [this](const std::string& from, const std::string& to) {
      return IsHidden(to) ? NoteMisnamed(from, to) : Failure();
    });
  std::vector<std::string> ids;
  if (failure.empty()) failure = files_.cache().ListFiles(0, &ids);
  if (!failure.empty()) return failure;
  const bool may_lack_names = files_.HasMachineStarted();
  bool has_all_names = true;
  for (const std::string& id : ids) {
    if (may_lack_names && files_.RestoreName(id) != 0) {
      std::perror(id.c_str());  // the next time, perhaps
      has_all_names = false;
      continue;
    }
    MendAfterKill(id);
    if (IsHidden(id)) left_.insert(id);
  }
  if (has_all_names) files_.NoteStart();
  for (const auto& [hidden, path] : ListMisnamed()) news_.Note(path);  // it would pass for deleted there
  if (EndMisnamed()) EndHidden();
  if (EndMisnamed()) comparison_.Start();
  comparison_.GoOn();
  return {};
}

// What was being deleted goes, and a file is as long as the bytes that the cache has saved of it.
void RemoteDrive::MendAfterKill(const std::string& id) {
  struct stat status;
  int64_t size = 0;
  if (id.starts_with(LocalFiles::kDiscarded) || files_.Lacks(id) || files_.WasFollowing(id)) {
    (void)files_.cache().Do(TarnCache_Method_DeleteFile, {Address(id)});
  } else if (files_.Look(id, &status) == 0 && files_.cache().GetSize(id, &size).empty() &&
             size != status.st_size) {
    status.st_size = size;
    if (files_.Show(id, status) != 0) std::perror(id.c_str());
  }
}

// What was deleted while open goes at last. What should have been replaced, but a kill or the remote's going came between, gets its
// name back: it may be the only version.
void RemoteDrive::EndHidden() {
  std::set<std::string> left;
  {
    const std::lock_guard lock(mutex_);
    left.swap(left_);
  }
  for (const std::string& path : left) {
    struct stat status;
    int error = files_.IsOpen(path) ? EAGAIN : files_.Look(path, &status);
    if (error == 0) {
      const std::string name = IsHidden(path, kReplaced) ? files_.ReplacedName(path) : "",
                        old = path.substr(0, path.rfind('/') + 1) + name;
      if (name.empty() || files_.Look(old, &status) == 0)
        error = -RemoveUndisturbed(path, [&] { return UnlinkHere(path); });
      else
        error = Rename(path, old, RENAME_NOREPLACE);
      if (error == 0) LetSystemForget();
    }
    const std::lock_guard lock(mutex_);
    if (error != 0 && error != ENOENT && error != EBUSY) left_.insert(path);
  }
}

Failure RemoteDrive::NoteMisnamed(const std::string& path, const std::string& hidden) {
  const auto note = [&] {
    std::error_code error;
    std::filesystem::create_symlink(path, misnamed_ / std::filesystem::path(hidden).filename(), error);
    return error == std::errc::file_exists ? 0 : error.value();
  };
  if (note() == 0) return {};
  files_.GiveUpReserve();
  return SystemFailure(note());
}

std::map<std::string, std::string> RemoteDrive::ListMisnamed() const {
  std::map<std::string, std::string> paths;
  std::error_code error;
  for (std::filesystem::directory_iterator link(misnamed_, error), end; !error && link != end;
       link.increment(error)) {
    const std::string path = std::filesystem::read_symlink(*link, error);
    if (!error) paths[path.substr(0, path.rfind('/') + 1) + link->path().filename().string()] = path;
  }
  return paths;
}

// Gives files on the remote the names that they have here. False while it is away.
bool RemoteDrive::EndMisnamed() {
  if (!remote_.IsThere()) return false;
  for (const auto& [hidden, path] : ListMisnamed()) {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path, hidden});
    struct stat status;
    int error = remote_.GetStatus(path, &status);
    if (error == ENOENT) error = remote_.Rename(hidden, path, {});
    if (error == ENETDOWN) return false;
    if (error != 0 && error != ENOENT) continue;  // refused, perhaps not the next time
    for (const std::string& name : {path, hidden}) news_.NoteOwn(name);
    std::error_code ignored;
    std::filesystem::remove(misnamed_ / std::filesystem::path(hidden).filename(), ignored);
  }
  return true;
}

// Closing a file sends what has waited for long. To find such files in a large cache takes the better part of a minute, and
// some may get other names meanwhile.
void RemoteDrive::SendWaiting(const std::stop_token& end) {
  int renamed = 0;
  do {
    renamed = renamed_;
    std::vector<std::string> ids;
    (void)files_.cache().ListFiles(0, &ids);
    RunSideBySide(ids.size(), [&](size_t i) {
      if (end.stop_requested() || !files_.HasChanges(ids[i])) return;
      int64_t size = 0;
      if (files_.cache().GetSize(ids[i], &size).empty() && !files_.CanHold(size)) {
        const std::lock_guard lock(mutex_);
        too_large_.insert(ids[i]);
        return;
      }
      const NameGate::Pass pass(writing_, NameGate::kChange, {ids[i]});
      if (files_.Open(ids[i]) == 0) files_.Close(ids[i]);
    });
  } while (renamed != renamed_ && !end.stop_requested());
}

bool RemoteDrive::HasTooLarge() {
  const std::lock_guard lock(mutex_);
  return !too_large_.empty();
}

bool RemoteDrive::IsTooLarge(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return too_large_.contains(path);
}

// The cache only sends what it has as a whole, and would fill the disk with them again and again.
void RemoteDrive::SendTooLarge(const std::stop_token& end) {
  std::set<std::string> paths;
  {
    const std::lock_guard lock(mutex_);
    paths = too_large_;
  }
  for (const std::string& path : paths) {
    if (end.stop_requested() || SendInPieces(path, end) == EAGAIN) continue;
    const std::lock_guard lock(mutex_);
    too_large_.erase(path);
  }
}

// What isn't here comes from the remote and goes back there, and the cache drops it meanwhile, since the file is open. EAGAIN if it
// was changed, renamed, replaced or deleted before the end.
int RemoteDrive::SendInPieces(const std::string& path, const std::stop_token& end) {
  constexpr int64_t kPiece = 4 << 20, kRest = 5;  // seconds
  struct stat begun, there;
  if (int error = files_.Look(path, &begun)) return error;
  if (std::abs(std::time(nullptr) - begun.st_ctim.tv_sec) < kRest) return EAGAIN;
  const auto is_same = [&] {
    struct stat now;
    return IsHeld(path) && files_.Look(path, &now) == 0 && now.st_ino == begun.st_ino &&
           now.st_size == begun.st_size && now.st_ctim.tv_sec == begun.st_ctim.tv_sec &&
           now.st_ctim.tv_nsec == begun.st_ctim.tv_nsec;
  };
  std::string bytes(kPiece, '\0');
  int error = SettleSent(path);
  if (error == 0) error = Hold(path);
  for (int64_t at = 0; error == 0 && (at == 0 || at < begun.st_size);) {
    const int64_t count = std::min(kPiece, begun.st_size - at);
    error = ReadPiece(path, at, bytes.data(), count);
    if (end.stop_requested()) error = ECANCELED;
    if (error == ENOSPC) {  // the cache makes room about once a second
      std::this_thread::sleep_for(std::chrono::seconds(1));
      error = 0;
      continue;
    }
    const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
    if (error != ECANCELED && !is_same()) error = EAGAIN;
    if (error == 0) error = ChangeThere(path, [&] { return remote_.Send(path, at, bytes.data(), count); });
    at += kPiece;
  }
  const NameGate::Pass writing(writing_, NameGate::kChange, {path});
  if (error == 0) {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path});
    error = is_same() ? EndSending(path) : EAGAIN;
    if (error == 0) error = remote_.GetStatus(path, &there);
    if (error == 0) error = files_.Follow(path, there);
  }
  if (error != 0) remote_.GiveUp(path);
  LetGo(path);
  return error;
}

// A kill may have left two versions, which have the same bytes where nothing was changed here.
int RemoteDrive::SettleSent(const std::string& path) {
  const NameGate::Pass pass(gate_, NameGate::kChange, {path});  // the cache may be sending its end
  struct stat there;
  const int error = remote_.GetStatus(path, &there);
  if (error != 0) return error == ENOENT ? 0 : error;
  const Version now = VersionOf(there);
  return files_.Known(path).Has(now) ? files_.Remember(path, {now, now}) : 0;
}

int RemoteDrive::ReadPiece(const std::string& path, int64_t position, char* buffer, int64_t count) {
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  if (!IsHeld(path)) return EAGAIN;
  if (count == 0) return 0;
  const int error = ErrnoOf(files_.cache().ReadFile(path, position, buffer, static_cast<int32_t>(count)));
  if (error != 0) (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});
  return error;
}

int RemoteDrive::Hold(const std::string& path) {
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  if (IsHeld(path)) return 0;  // memory ran out the last time
  const int error = files_.Open(path);
  const std::lock_guard lock(mutex_);
  if (error == 0) held_ = path;
  return error;
}

bool RemoteDrive::IsHeld(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return held_ == path;
}

// Whoever takes a name calls this before, with a pass of writing_: the file is closed by the name that it was opened by, and one that
// is open can't be deleted.
void RemoteDrive::LetGo(const std::string& path) {
  std::string held;
  {
    const std::lock_guard lock(mutex_);
    if (held_ == path || held_.starts_with(path + "/")) held.swap(held_);
  }
  if (!held.empty()) files_.Close(held);
}

Failure RemoteDrive::Close() {
  comparison_.Stop();
  (void)TryNow([this] { KeepInTouch(); });
  sending_ = {};
  Failure lost;
  for (const std::string& path : files_.SaveRest()) {
    std::fprintf(stderr, "%s: the last changes are lost\n", path.c_str());
    lost = SystemFailure(ENOSPC);
  }
  Failure failure = files_.cache().Close();
  return lost.empty() ? failure : lost;
}

// The cache's events

int32_t RemoteDrive::OnCacheEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                                  int32_t* lengths) {
  auto* drive = reinterpret_cast<RemoteDrive*>(static_cast<intptr_t>(user_data));
  const Event event(count, values, lengths);
  if (event_id == TarnCache_Event_ReadData) drive->OnRead(event);
  if (event_id == TarnCache_Event_WriteData) drive->OnWrite(event);
  if (event_id == TarnCache_Event_BeforeFlush) drive->OnFlush(event);
  if (event_id == TarnCache_Event_BeforePurge) drive->OnPurge(event);
  return 0;
}

void RemoteDrive::OnRead(Event event) {
  if (event.Int(TarnCache_ReadData_BytesToRead) == 0) return;  // a series begins or ends
  const std::string path = PathOf(event.Text(TarnCache_ReadData_FileId));
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  int64_t read = 0;
  const int error = Receive(path, event, &read);
  event.Set(TarnCache_ReadData_BytesRead, error == 0 ? read : 0);
  if (error == 0) return;
  // What is missing of it is zeros.
  if (error == ENOENT && IsBeside(path, kIncomplete) && files_.HasChanges(path))
    return event.Answer(TarnCache_Result_EndOfFile);
  event.Answer(TarnCache_Result_Failed);
  const std::lock_guard lock(mutex_);
  if (error == ENOENT || error == EBUSY) outdated_.insert(path);
}

int RemoteDrive::Receive(const std::string& path, Event& event, int64_t* read) {
  const int64_t position = event.Int64(TarnCache_ReadData_Position),
                count = event.Int(TarnCache_ReadData_BytesToRead);
  char* const buffer = event.Buffer(TarnCache_ReadData_Buffer);
  Version version;
  const int error = event.Int(TarnCache_ReadData_FileSize) <= ReadAhead::kLargest
                        ? ahead_.Read(path, position, buffer, count, read, &version)
                        : remote_.Read(path, position, buffer, count, read, &version);
  return error == 0 && version != files_.Known(path).sent ? EBUSY : error;
}

void RemoteDrive::OnWrite(Event event) {
  const std::string path = PathOf(event.Text(TarnCache_WriteData_FileId));
  const int64_t count = event.Int(TarnCache_WriteData_BytesToWrite);
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  const int error = Send(path, event);
  event.Set(TarnCache_WriteData_BytesWritten, error == 0 ? count : 0);
  if (error != 0) event.Answer(TarnCache_Result_Failed);
  const std::lock_guard lock(mutex_);
  if (error != 0) {
    Failures& failed = failed_writes_[path];
    failed.in_a_row = failed.waited_for + 1;
    failed.is_refused = true;
  } else {
    failed_writes_.erase(path);
  }
}

int RemoteDrive::Send(const std::string& path, Event& event) {
  struct stat status;
  // Renamed, replaced or deleted since: if it still has a name, the cache sends it again with that.
  if (files_.Look(path, &status) != 0 ||
      static_cast<int64_t>(status.st_ino) != event.Int(TarnCache_WriteData_FileContext))
    return ESTALE;
  if (IsTooLarge(path)) return EAGAIN;  // it is sent otherwise
  // It is being changed all the time, and goes when it rests.
  if (event.Int(TarnCache_WriteData_Flags) & TarnCache_Flag_Restarted) return EAGAIN;
  const int64_t position = event.Int64(TarnCache_WriteData_Position),
                count = event.Int(TarnCache_WriteData_BytesToWrite);
  if (count == 0) return news_.Note(path), 0;  // perhaps its size alone
  const char* const bytes = event.Buffer(TarnCache_WriteData_Buffer);
  if (int error = ChangeThere(path, [&] { return remote_.Send(path, position, bytes, count); })) return error;
  return position + count == event.Int(TarnCache_WriteData_FileSize) ? EndSending(path) : 0;
}

// After a kill nobody knows whether it has arrived: so both versions are known before.
int RemoteDrive::EndSending(const std::string& path) {
  News::Item news = news_.Take(path);  // goes along
  struct stat status;
  KnownVersions known = files_.Known(path);
  int error = files_.Look(path, &status);
  if (error == 0) error = remote_.Complete(path, status, &known);
  if (error == 0) error = RememberSent(path, known);
  if (error == 0) error = ChangeThere(path, [&] { return remote_.Replace(path, known); });
  // From here on the version before is one that somebody has put back.
  if (error == 0) (void)files_.Remember(path, {known.sent, known.sent});
  news_.NoteOwn(path);
  if (error != 0 && !news.empty()) KeepNews(std::move(news), error);
  ahead_.Forget();
  return error;
}

int RemoteDrive::RememberSent(const std::string& path, const KnownVersions& known) {
  const int error = files_.Remember(path, known);
  if (error != ENOSPC) return error;
  files_.GiveUpReserve();
  return files_.Remember(path, known);
}

// A remote that refuses a file isn't asked each second, nor a full disk. What the cache couldn't do for want of room it doesn't try
// again by itself.
void RemoteDrive::OnFlush(Event event) {
  constexpr int kLongest = 8;    // 256 seconds
  constexpr int kMostTimes = 3;  // then there is no room for it beside others that wait, too
  const char* path = event.Text(TarnCache_BeforeFlush_FileId);
  (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});
  const std::lock_guard lock(mutex_);
  if (too_large_.contains(path)) return event.Set(TarnCache_BeforeFlush_Postpone, 1 << kMostTimes);
  Failures& failed = failed_writes_[path];
  if (failed.waited_for == failed.in_a_row) {
    ++failed.in_a_row;  // until something arrives
    failed.is_refused = false;
  } else {
    failed.waited_for = failed.in_a_row;
    if (!failed.is_refused && remote_.IsThere()) {
      if (failed.in_a_row >= kMostTimes && files_.IsDiskFull()) too_large_.insert(path);
      files_.GiveUpReserve();
    }
    event.Set(TarnCache_BeforeFlush_Postpone, 1 << std::min(failed.in_a_row, kLongest));
  }
}

// The cache's copy may be all that knows what the remote has yet to hear.
void RemoteDrive::OnPurge(Event event) {
  constexpr int kAWhile = 60;
  const std::string id = event.Text(TarnCache_BeforePurge_FileId), path = PathOf(id);
  if (IsTooLarge(path) && files_.HasChanges(path)) return;  // these stay in any case
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  struct stat status;
  if (path == id && files_.Look(path, &status) != 0) return;  // deleted
  const bool may_go = path == id && comparison_.HasCompared(path) && !news_.Has(path) &&
                      !files_.HasChanges(path) && files_.Known(path).sent == VersionOf(status);
  if (!may_go) event.Set(TarnCache_BeforePurge_Postpone, kAWhile);
}

// The volume's events

void RemoteDrive::SetVolume(void* volume) {
  names_.SetVolume(volume);
  const std::lock_guard lock(forgetting_);
  volume_ = volume;
}

void RemoteDrive::LeaveVolume() {
  const std::lock_guard lock(forgetting_);
  volume_ = nullptr;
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
  const std::string path = event.Text(0);
  const std::string made = event_id == FUSE_Event_Rename ? event.Text(FUSE_Rename_NewPath) : path;
  const bool is_ours = KnownFolder::IsMark(made) || IsArrivingName(made.substr(made.rfind('/') + 1));
  if (event_id != FUSE_Event_GetAttr && is_ours) return -EPERM;
  if (event_id == FUSE_Event_Rename || event_id == FUSE_Event_Unlink)
    (void)EndMisnamed();  // the remote may just have come back
  if (NeedsId(event_id))
    if (int error = files_.EndLate(path)) return -error;
  switch (event_id) {
    case FUSE_Event_Create:
      news_.NoteOwn(path);
      if (int error = AnswerHere(event_id, event)) return error;
      news_.Note(path, News::kIsNew);  // at once, or it may pass for deleted there while the cache is busy
      return Open(path, true, event.Int64(FUSE_Create_FileHandle));
    case FUSE_Event_Open:
      if (int error = AnswerHere(event_id, event)) return error;
      return Open(path, false, event.Int64(FUSE_Open_FileHandle));
    case FUSE_Event_Release:
      files_.Close(path);
      return AnswerHere(event_id, event);
    case FUSE_Event_Read:
      return Read(path, event);
    case FUSE_Event_Write:
      return Write(path, event);
    case FUSE_Event_Truncate:
      return Truncate(path, event);
    case FUSE_Event_FSync: {
      const int64_t handle = event.Int64(FUSE_FSync_FileHandle);
      if (handle == 0) return AnswerHere(event_id, event);  // a folder
      if (int error = files_.Save(path)) return -error;
      return fdatasync(ServedFolder::DescriptorOf(handle)) == 0 ? 0 : -errno;  // it has its name then
    }
    case FUSE_Event_Unlink:
    case FUSE_Event_RmDir:
      return Remove(path, event_id, event);
    case FUSE_Event_Rename:
      return -Rename(path, event.Text(FUSE_Rename_NewPath));
    case FUSE_Event_UTime: {
      struct stat status;
      const bool is_file = files_.Look(path, &status) == 0 && S_ISREG(status.st_mode);
      if (int error = is_file ? BeginChange(path, false) : 0) return error;
      [[fallthrough]];
    }
    case FUSE_Event_MkDir:
    case FUSE_Event_Chmod:
    case FUSE_Event_Chown: {
      news_.NoteOwn(path);
      const int error = AnswerHere(event_id, event);
      struct stat status;
      if (error == 0 && files_.Look(path, &status) == 0 && S_ISDIR(status.st_mode))
        files_.NoteUntold(path, true);
      if (error == 0) news_.Note(path);
      return error;
    }
    default:
      return AnswerHere(event_id, event);
  }
}

int RemoteDrive::Open(const std::string& path, bool is_new, int64_t handle) {
  const int error = files_.Open(path);
  if (error == 0) {
    const std::lock_guard lock(mutex_);
    changing_.erase(path);
    return 0;
  }
  close(ServedFolder::DescriptorOf(handle));
  if (is_new) {
    (void)UnlinkHere(path);
    (void)news_.Take(path);
  }
  return -error;
}

int RemoteDrive::UnlinkHere(const std::string& path) {
  const auto unlink = [](int folder, const char* name) { return unlinkat(folder, name, 0); };
  return files_.names().Find(path).With(unlink) == 0 ? 0 : -errno;
}

// When others have changed the file since, it is read as it is now.
int RemoteDrive::Read(const std::string& path, Event& event) {
  constexpr int kMostVersions = 5;
  const int64_t offset = event.Int64(FUSE_Read_Offset);
  for (int i = 0;; ++i) {
    int64_t size = 0;
    if (int error = ErrnoOf(files_.cache().GetSize(path, &size))) return -error;
    const auto count =
        static_cast<int32_t>(std::clamp<int64_t>(size - offset, 0, event.Int64(FUSE_Read_Size)));
    if (count == 0) return 0;
    const int error = ErrnoOf(files_.cache().ReadFile(path, offset, event.Buffer(FUSE_Read_Buffer), count));
    if (error == 0) return count;
    (void)files_.cache().Do(TarnCache_Method_ResetErrors, {Address(path)});  // there may be room by then
    if (!remote_.IsThere()) return -ENETDOWN;
    (void)files_.cache().Set(TarnCache_Property_Offline, 0);  // it may just have come back
    const bool has_changes = files_.HasChanges(path);
    if (i == kMostVersions || (has_changes && i > 0)) return -error;
    if (has_changes) continue;
    bool is_outdated = false;
    {
      const std::lock_guard lock(mutex_);
      is_outdated = outdated_.erase(path) > 0;
    }
    if (const int read = is_outdated ? -EBUSY : ReadThere(path, event, count); read != -EBUSY) return read;
    if (comparison_.Look(path) != 0) return -error;
  }
}

// What the cache can't keep, for want of room. EBUSY for another version.
int RemoteDrive::ReadThere(const std::string& path, Event& event, int32_t count) {
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  int64_t read = 0;
  Version version;
  const int error = remote_.Read(path, event.Int64(FUSE_Read_Offset), event.Buffer(FUSE_Read_Buffer), count,
                                 &read, &version);
  if (error != 0) return -error;
  return version == files_.Known(path).sent ? static_cast<int>(read) : -EBUSY;
}

int RemoteDrive::Write(const std::string& path, Event& event) {
  if (int error = BeginChange(path, true)) return error;
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  const int64_t offset = event.Int64(FUSE_Write_Offset);
  const auto count = static_cast<int32_t>(event.Int64(FUSE_Write_Size));
  if (int error = ErrnoOf(files_.cache().WriteFile(path, offset, event.Buffer(FUSE_Write_Buffer), count)))
    return -error;
  const int error = ShowSize(path, event.Int64(FUSE_Write_FileHandle));
  return error != 0 ? error : count;
}

int RemoteDrive::Truncate(const std::string& path, Event& event) {
  constexpr int64_t kZeros = 0;
  const int64_t size = event.Int64(FUSE_Truncate_Size);
  if (int error = BeginChange(path, size > 0)) return error;
  const NameGate::Pass pass(writing_, NameGate::kTransfer, {path});
  if (int error =
          ErrnoOf(files_.cache().Do(TarnCache_Method_SetFileSize, {Address(path), Address(&size), kZeros})))
    return -error;
  news_.Note(path);
  return ShowSize(path, event.Int64(FUSE_Truncate_FileHandle));
}

// Once for each file that is opened.
int RemoteDrive::BeginChange(const std::string& path, bool needs_rest) {
  {
    const std::lock_guard lock(mutex_);
    if (changing_.contains(path)) return 0;
  }
  const NameGate::Pass pass(writing_, NameGate::kChange, {path});
  if (!news_.IsNew(path))
    if (int error = files_.BeginChange(path, needs_rest)) return -error;
  const std::lock_guard lock(mutex_);
  changing_.insert(path);
  return 0;
}

// The cache's counts, in whichever order several calls end.
int RemoteDrive::ShowSize(const std::string& path, int64_t handle) {
  const std::lock_guard lock(mutex_);
  int64_t size = 0;
  if (int error = ErrnoOf(files_.cache().GetSize(path, &size))) return -error;
  return ftruncate(ServedFolder::DescriptorOf(handle), size) == 0 ? 0 : -errno;
}

// The cache waits for a running WriteData before it lets a file go, so no name may be held meanwhile.
int RemoteDrive::Remove(const std::string& path, int32_t event_id, Event& event) {
  const int error = RemoveUndisturbed(path, [&] { return AnswerHere(event_id, event); });
  if (error == -EBUSY)
    (void)comparison_.Look(path);  // somebody has changed it: whoever deletes that should see it
  return error;
}

int RemoteDrive::RemoveUndisturbed(const std::string& path, const std::function<int()>& remove_here) {
  const NameGate::Pass writing(writing_, NameGate::kChange, {path});
  LetGo(path);
  int error = 0;
  {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path});
    if (!news_.IsNew(path))
      error = -ChangeThere(path, [&] { return remote_.Remove(path, files_.Known(path)); });
    ahead_.Forget();
    if (error == 0) error = remove_here();
    if (error == 0) {
      (void)news_.Take(path);
      const std::lock_guard lock(mutex_);
      failed_writes_.erase(path);
    }
  }
  if (error == 0) files_.Delete(path);
  return error;
}

// 0 or an errno.
int RemoteDrive::Rename(const std::string& from, const std::string& to, unsigned flags) {
  const bool is_being_replaced = IsHidden(to, kReplaced);
  if (is_being_replaced)
    if (int error = files_.NoteReplaced(from, from.substr(from.rfind('/') + 1))) return error;
  const int error = RenameUndisturbed(from, to, flags);
  std::string replaced;
  {
    const std::lock_guard lock(mutex_);
    if (error != 0 && IsHidden(from, kReplaced)) left_.insert(from);  // it should have got its name back
    if (auto found = replaced_.extract(to); !found.empty() && error == 0) replaced = found.mapped();
    if (error == 0 && is_being_replaced) replaced_[from] = to;
  }
  if (!replaced.empty()) (void)files_.NoteReplaced(replaced, "");
  return error;
}

int RemoteDrive::RenameUndisturbed(const std::string& from, const std::string& to, unsigned flags) {
  {
    const NameGate::Pass writing(writing_, NameGate::kChange, {from, to});
    for (const std::string& path : {from, to}) LetGo(path);
    const NameGate::Pass pass(gate_, NameGate::kChange, {from, to});
    bool is_there = !news_.IsNew(from);
    if (is_there && !remote_.IsThere()) return ENETDOWN;  // before anything moves: to go back takes room, too
    // What couldn't be replaced gets its name back, also without room.
    const auto late = IsHidden(from, kReplaced) ? files_.TakeLate(from, to) : std::nullopt;
    for (const std::string& path : {from, to})
      if (int error = late ? 0 : files_.EndLate(path)) return error;
    struct stat status;
    const bool is_taken = files_.Look(to, &status) == 0, replaces = is_taken && !news_.IsNew(to);
    if (is_taken && (flags & RENAME_NOREPLACE)) return EEXIST;
    const KnownVersions replaced = replaces ? files_.Known(to) : KnownVersions(), moved = files_.Known(from);
    Move move(files_, from, to);
    int error = 0;
    const auto rename = [&] {
      error = move.Begin();
      if (error == 0 && is_there) {
        // Somebody's newer version isn't deleted along with the one that is known here.
        const auto rename_there = [&] {
          return remote_.Rename(from, to, replaced, IsHidden(to) ? &moved : nullptr);
        };
        error = ChangeThere(from, [&] { return ChangeThere(to, rename_there); });
        is_there = error != ENOENT;
        if (!is_there) error = 0;
      }
      // Then its bytes will replace the other's there.
      if (error == 0 && !is_there && replaces && move.Id() != nullptr)
        error = files_.Remember(*move.Id(), replaced);
      ahead_.Forget();
      if (error == 0 && files_.names().Rename(from, to, flags) != 0) error = errno;
    };
    if (!TryNow(rename)) error = ENOMEM;
    move.End(error == 0);
    if (late) files_.NoteLate(error == 0 ? LocalFiles::LateId{late->id, to, from} : *late);
    if (error != 0) return error;
    news_.Move(from, to, replaces);
    ++renamed_;
    const std::lock_guard lock(mutex_);
    changing_.clear();  // they are looked at once more
    if (too_large_.erase(from) > 0) too_large_.insert(to);
  }
  files_.DeleteDiscarded();
  return 0;
}

// What the remote has to hear

void RemoteDrive::KeepInTouch() {
  constexpr std::chrono::seconds kLongest{2};  // the program may be asked to end meanwhile
  remote_.Find();
  const bool is_there = EndMisnamed();
  (void)files_.cache().Set(TarnCache_Property_Offline, !is_there);
  const auto send = [this, is_back = !was_there_](const std::stop_token& end) {
    (void)TryNow([&] {
      if (is_back) SendWaiting(end);
      SendTooLarge(end);
    });
    is_sending_ = false;
  };
  was_there_ = was_there_ && is_there;
  if (is_there && !is_sending_ && (!was_there_ || HasTooLarge())) {
    is_sending_ = true;
    was_there_ = TryNow([&] { sending_ = std::jthread(send); });
    if (!was_there_) is_sending_ = false;
  }
  if (is_there) LookAtOutdated();
  if (is_there) EndHidden();
  (void)files_.EndLate("");
  files_.KeepReserve();
  const std::vector<std::string> paths = news_.Paths();
  const auto end = std::chrono::steady_clock::now() + kLongest;
  RunSideBySide(paths.size(), [&](size_t i) {
    if (is_there && remote_.IsThere() && std::chrono::steady_clock::now() < end) TellNews(paths[i]);
  });
}

void RemoteDrive::TellNews(const std::string& path) {
  struct stat status;
  const bool is_folder = files_.Look(path, &status) == 0 && S_ISDIR(status.st_mode);
  int error = 0;
  {
    // A file's size must not arrive beside its bytes.
    const NameGate::Pass pass(gate_, is_folder ? NameGate::kTransfer : NameGate::kChange, {path});
    if (files_.IsOpen(path) || files_.HasChanges(path)) return;  // the bytes will bring it along
    News::Item news = news_.Take(path);
    if (news.empty()) return;                                                   // they have
    if (!TryNow([&] { error = Tell(path, news.mapped()); })) error = ENETDOWN;  // the next time
    if (error != 0 && error != kOnlyWhole) KeepNews(std::move(news), error);
    news_.NoteOwn(path);
    ahead_.Forget();
  }
  if (error != kOnlyWhole) return;
  const NameGate::Pass pass(writing_, NameGate::kChange, {path});
  if (files_.SendAnew(path) != 0) news_.Note(path);
}

// A folder may have become unwritable since, or writable just now, of which the remote has yet to hear: what was done in it counts.
// So the remote's lets that in, and has its permissions again when they are told, also after a kill.
int RemoteDrive::ChangeThere(const std::string& path, const std::function<int()>& change) {
  constexpr int kMostTimes = 3;  // it may hear of them just then
  int error = change();
  for (int i = 0; error == EACCES && i < kMostTimes; ++i) {
    std::string folder = path;
    struct stat here, there;
    int looked = ENOENT;
    while (looked == ENOENT && folder.rfind('/') > 0) {
      folder.resize(folder.rfind('/'));
      looked = remote_.GetStatus(folder, &there);
    }
    const bool is_by_us = looked == 0 && files_.Look(folder, &here) == 0 &&
                          ((here.st_mode & S_IWUSR) == 0 || news_.Has(folder));
    if (!is_by_us) return error;
    files_.NoteUntold(folder, true);
    there.st_mode |= S_IWUSR;
    if (remote_.SetAttributes(folder, there) != 0) return error;
    news_.Note(folder);
    error = change();
  }
  return error;
}

// What fails on its way may have left the file there.
void RemoteDrive::KeepNews(News::Item news, int error) {
  if (error != ENETDOWN) news.mapped() = News::kChanged;
  news_.PutBack(std::move(news));
}

int RemoteDrive::Tell(const std::string& path, News::Kind kind) {
  struct stat status, there;
  if (files_.Look(path, &status) != 0) return 0;
  if (S_ISDIR(status.st_mode)) {
    int error = ChangeThere(path, [&] { return remote_.MakeFolder(path); });
    if (error == 0) error = remote_.SetAttributes(path, status);
    if (error == 0 && !news_.Has(path)) files_.NoteUntold(path, false);
    return error;
  }
  const KnownVersions known = files_.Known(path);
  Version now;
  if (kind != News::kIsNew) {
    const int error = remote_.GetStatus(path, &there);
    if (error != 0 && error != ENOENT) return error;
    if (error == 0) now = VersionOf(there);
  }
  // What counts as sent may not have arrived, and of an empty file nobody can tell.
  const bool is_deleted = kind != News::kIsNew && now == Version() && status.st_size > 0;
  const bool is_known = known.Has(now) && !is_deleted;
  if (status.st_size != known.sent.size || (is_known && status.st_size != now.size)) {
    if (status.st_size > 0) return kOnlyWhole;
    const int error = ChangeThere(path, [&] { return remote_.Send(path, 0, nullptr, 0); });
    return error != 0 ? error : EndSending(path);
  }
  if (!is_known) return 0;  // it will go or show here instead
  if (int error = files_.Remember(path, {now, VersionOf(status)})) return error;
  return remote_.SetAttributes(path, status);
}

// What others have replaced or deleted there, when this side needs more of it than is here. With changes it can't be had whole
// any more, and mustn't pass for that.
void RemoteDrive::LookAtOutdated() {
  std::set<std::string> paths;
  {
    const std::lock_guard lock(mutex_);
    paths = outdated_;
  }
  for (const std::string& path : paths) {
    if (files_.IsOpen(path)) continue;
    struct stat there;
    const int error = remote_.GetStatus(path, &there);
    if (error != 0 && error != ENOENT) return;
    const bool is_lost = error == ENOENT || VersionOf(there) != files_.Known(path).sent;
    if (is_lost && files_.HasChanges(path) && SetAside(path, kIncomplete) != 0) continue;
    (void)comparison_.Look(path);
    const std::lock_guard lock(mutex_);
    outdated_.erase(path);
  }
}

// The remote has another file of that name, or none.
int RemoteDrive::SetAside(const std::string& path, const std::string& why) {
  (void)news_.Take(path);
  news_.Note(path, News::kIsNew);
  const int error =
      TakeNameBeside(path, why + " " + TimeInName({std::time(nullptr), 0}),
                     [&](const std::string& name) { return Rename(path, name, RENAME_NOREPLACE); });
  LetSystemForget();
  return error;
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
