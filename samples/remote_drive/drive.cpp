#include "drive.h"

#include <fcntl.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <set>

#include "side_by_side.h"

namespace {

constexpr int64_t kMiB = 1 << 20;
constexpr int64_t kHasChanges = 1, kIsOpen = 5;  // of GetFileStatus
constexpr char kDiscarded[] = "//";              // before ids of files that go: no path begins so
constexpr char kMovesTo[] = "//";                // between the paths of one that is being renamed

// What made it as quick as working beside the remote; the header's chapter "A drive on a remote" says why.
constexpr struct {
  int32_t property;
  int64_t value;
} kSettings[] = {
    {TarnCache_Property_ReadingCapabilities, TarnCache_Capability_Anywhere | TarnCache_Capability_AnyLength},
    {TarnCache_Property_WritingCapabilities,
     TarnCache_Capability_Anywhere | TarnCache_Capability_ExactLength | TarnCache_Capability_Fragments},
    {TarnCache_Property_ReadBlockSize, 4 * kMiB},
    {TarnCache_Property_WriteBlockSize, 4 * kMiB},
    {TarnCache_Property_SerializationMode, 4},
    {TarnCache_Property_CloseFlushDelay, 2},
};

int ErrnoOf(const Failure& failure) {
  constexpr long kOffline = 0x48000011, kDiskFull = 112, kVaultFull = -5;
  if (failure.empty()) return 0;
  const long code = static_cast<int32_t>(std::strtoul(failure.c_str(), nullptr, 16));
  return code == kOffline ? ENETDOWN : code == kDiskFull || code == kVaultFull ? ENOSPC : EIO;
}

// Of a file, or of a folder that has one `below`.
struct Move {
  std::string from, to, below;
  std::string Id() const {
    return kDiscarded + from + kMovesTo + to + (below.empty() ? below : kMovesTo + below);
  }
};
std::optional<Move> MoveOf(const std::string& id) {
  const size_t start = std::strlen(kDiscarded), middle = id.find(kMovesTo, start);
  if (!id.starts_with(kDiscarded) || middle == std::string::npos) return {};
  Move move{id.substr(start, middle - start), id.substr(middle + std::strlen(kMovesTo)), {}};
  if (const size_t end = move.to.find(kMovesTo); end != std::string::npos) {
    move.below = move.to.substr(end + std::strlen(kMovesTo));
    move.to.resize(end);
  }
  return move;
}
std::string PathOf(const std::string& id) {
  const std::optional<Move> move = MoveOf(id);
  return move ? move->from + move->below : id;
}

// Tells files apart that have the same name one after the other.
int64_t ContextOf(const struct stat& status) {
  return static_cast<int64_t>(status.st_ino);
}

}  // namespace

RemoteDrive::RemoteDrive(const Remote& remote, const std::string& place)
    : remote_(remote),
      place_(place),
      here_((place + "/names").c_str()),
      names_(place + "/names"),
      cache_(&OnCacheEvent, Address(this)) {}

Failure RemoteDrive::Open() {
  Failure failure;
  for (const auto& setting : kSettings)
    if (failure.empty()) failure = cache_.Set(setting.property, setting.value);
  if (failure.empty()) failure = cache_.Set(TarnCache_Property_Offline, !remote_.IsThere());
  if (failure.empty()) failure = cache_.Open(place_, "data");
  std::vector<std::string> ids;
  if (failure.empty()) failure = cache_.ListFiles(0, &ids);
  FollowMoves(ids);
  for (const std::string& id : ids)
    if (failure.empty()) failure = EndMove(id);
  ids.clear();
  if (failure.empty()) failure = cache_.ListFiles(0, &ids);
  if (!failure.empty()) return failure;
  for (const std::string& id : ids) MendAfterKill(id);
  if (remote_.IsThere())
    if (const int error = CompareAll(); error != 0 && error != ENETDOWN) return SystemFailure(error);

  SendWaiting();
  return {};
}

// What was renamed there when the drive was killed is renamed here, too: else both sides would get both names, and changes
// would be apart from the files that they belong to.
void RemoteDrive::FollowMoves(const std::vector<std::string>& ids) const {
  std::set<std::string> known;
  struct stat status;
  for (const std::string& id : ids) {
    const std::optional<Move> move = MoveOf(id);
    if (!move || !known.insert(move->from).second || Look(move->from, &status) != 0) continue;
    if (!remote_.Has(move->from) && remote_.Has(move->to) && here_.Rename(move->from, move->to) != 0)
      std::perror(move->from.c_str());
  }
}

// What was being deleted goes, and a file is as long as the bytes that the cache has saved of it.
void RemoteDrive::MendAfterKill(const std::string& id) {
  struct stat status;
  int64_t size = 0;
  if (Look(id, &status) != 0) {
    (void)cache_.Do(TarnCache_Method_DeleteFile, {Address(id)});
  } else if (cache_.GetSize(id, &size).empty() && size != status.st_size) {
    const Descriptor file = here_.Open(id, O_WRONLY);
    if (!file.IsOpen() || ftruncate(file.Get(), size) != 0) std::perror(id.c_str());
  }
}

// Closing a file sends what has waited for long.
void RemoteDrive::SendWaiting() {
  std::vector<std::string> ids;
  (void)cache_.ListFiles(kHasChanges, &ids);
  for (const std::string& id : ids)
    if (Open(id) == 0) (void)cache_.Do(TarnCache_Method_CloseFile, {Address(id)});
}

Failure RemoteDrive::Close() {
  KeepInTouch();
  return cache_.Close();
}

// The cache's events

int32_t RemoteDrive::OnCacheEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values,
                                  int32_t* lengths) {
  auto* drive = reinterpret_cast<RemoteDrive*>(static_cast<intptr_t>(user_data));
  const Event event(count, values, lengths);
  if (event_id == TarnCache_Event_ReadData) drive->OnRead(event);
  if (event_id == TarnCache_Event_WriteData) drive->OnWrite(event);
  if (event_id == TarnCache_Event_BeforeFlush) drive->OnFlush(event);
  return 0;
}

void RemoteDrive::OnRead(Event event) {
  const int64_t count = event.Int(TarnCache_ReadData_BytesToRead);
  if (count == 0) return;  // a series begins or ends
  const std::string path = PathOf(event.Text(TarnCache_ReadData_FileId));
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  const int64_t position = event.Int64(TarnCache_ReadData_Position);
  char* const buffer = event.Buffer(TarnCache_ReadData_Buffer);
  int64_t read = 0;
  const int error = event.Int(TarnCache_ReadData_FileSize) <= ReadAhead::kLargest
                        ? ahead_.Read(path, position, buffer, count, &read)
                        : remote_.Read(path, position, buffer, count, &read);
  event.Set(TarnCache_ReadData_BytesRead, read);
  if (error != 0) event.Answer(TarnCache_Result_Failed);
}

void RemoteDrive::OnWrite(Event event) {
  const std::string path = PathOf(event.Text(TarnCache_WriteData_FileId));
  const int64_t count = event.Int(TarnCache_WriteData_BytesToWrite);
  const NameGate::Pass pass(gate_, NameGate::kTransfer, {path});
  struct stat status;
  const bool is_it =
      Look(path, &status) == 0 && ContextOf(status) == event.Int(TarnCache_WriteData_FileContext);
  if (!is_it) {  // renamed, replaced or deleted since: if it still has a name, the cache sends it again with that
    event.Answer(TarnCache_Result_Failed);
    return;
  }
  {
    const std::lock_guard lock(mutex_);
    news_.erase(path);  // from here on the remote may have something of it
  }
  int error =
      remote_.Write(path, event.Int(TarnCache_WriteData_FileSize), event.Int64(TarnCache_WriteData_Position),
                    event.Buffer(TarnCache_WriteData_Buffer), count);
  if (error == 0) error = remote_.SetAttributes(path, status);
  ahead_.Forget();
  event.Set(TarnCache_WriteData_BytesWritten, error == 0 ? count : 0);
  if (error != 0) event.Answer(TarnCache_Result_Failed);
  const std::lock_guard lock(mutex_);
  if (error == 0)
    failed_writes_.erase(path);
  else
    ++failed_writes_[path].in_a_row;
}

// A remote that refuses a file isn't asked each second.
void RemoteDrive::OnFlush(Event event) {
  constexpr int kLongest = 8;  // 256 seconds
  const std::lock_guard lock(mutex_);
  const auto failed = failed_writes_.find(event.Text(TarnCache_BeforeFlush_FileId));
  if (failed == failed_writes_.end() || failed->second.waited_for == failed->second.in_a_row) return;
  failed->second.waited_for = failed->second.in_a_row;
  event.Set(TarnCache_BeforeFlush_Postpone, 1 << std::min(failed->second.in_a_row, kLongest));
}

// The volume's events

void RemoteDrive::OnVolumeEvent(int32_t event_id, Event event) {
  if (event_id == FUSE_Event_Destroy || event_id == FUSE_Event_Error) return;
  event.Answer(Answer(event_id, event));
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
  switch (event_id) {
    case FUSE_Event_Create:
    case FUSE_Event_Open: {
      if (int error = AnswerHere(event_id, event)) return error;
      const bool is_new = event_id == FUSE_Event_Create;
      const int error = Open(path);
      if (error != 0) {
        const int32_t handle = is_new ? int{FUSE_Create_FileHandle} : int{FUSE_Open_FileHandle};
        close(ServedFolder::DescriptorOf(event.Int64(handle)));
      }
      if (is_new && error == 0) NoteNews(path, true);
      if (is_new && error != 0)
        (void)here_.Find(path).With([](int folder, const char* name) { return unlinkat(folder, name, 0); });
      return error;
    }
    case FUSE_Event_Release:
      (void)cache_.Do(TarnCache_Method_CloseFile, {Address(path)});  // what fails now is tried again
      return AnswerHere(event_id, event);
    case FUSE_Event_Read:
      return Read(path, event);
    case FUSE_Event_Write:
      return Write(path, event);
    case FUSE_Event_Truncate:
      return Truncate(path, event);
    case FUSE_Event_FSync: {  // safe here at once; the remote gets it within half a minute
      constexpr int64_t kBegins = 1, kDelay = 30, kUnused = 0;
      if (event.Int64(FUSE_FSync_FileHandle) == 0) return 0;  // a folder
      return -ErrnoOf(cache_.Do(TarnCache_Method_FlushFile, {Address(path), kBegins, kDelay, kUnused}));
    }
    case FUSE_Event_Unlink:
    case FUSE_Event_RmDir:
      return Remove(path, event_id, event);
    case FUSE_Event_Rename:
      return Rename(path, event.Text(FUSE_Rename_NewPath), event);
    case FUSE_Event_MkDir:
    case FUSE_Event_Chmod:
    case FUSE_Event_Chown:
    case FUSE_Event_UTime: {
      const int error = AnswerHere(event_id, event);
      if (error == 0) NoteNews(path);
      return error;
    }
    default:
      return AnswerHere(event_id, event);
  }
}

// The cache may have dropped a file that the remote has, and then has to hear its size.
int RemoteDrive::Open(const std::string& path) {
  struct stat status;
  if (int error = Look(path, &status)) return -error;
  constexpr int64_t kAsItIs = -1, kNoPrefetch = 0;
  const int64_t size = cache_.HasFile(path) ? kAsItIs : status.st_size;
  return -ErrnoOf(cache_.Do(TarnCache_Method_OpenFile,
                            {Address(path), Address(&size), Address(&kNoPrefetch), ContextOf(status)}));
}

int RemoteDrive::Read(const std::string& path, Event& event) {
  int64_t size = 0;
  if (int error = ErrnoOf(cache_.GetSize(path, &size))) return -error;
  const int64_t offset = event.Int64(FUSE_Read_Offset);
  const auto count = static_cast<int32_t>(std::clamp<int64_t>(size - offset, 0, event.Int64(FUSE_Read_Size)));
  if (count == 0) return 0;
  const int error = ErrnoOf(cache_.ReadFile(path, offset, event.Buffer(FUSE_Read_Buffer), count));
  if (error == 0) return count;
  return remote_.IsThere() ? -error : -ENETDOWN;
}

int RemoteDrive::Write(const std::string& path, Event& event) {
  const int64_t offset = event.Int64(FUSE_Write_Offset);
  const auto count = static_cast<int32_t>(event.Int64(FUSE_Write_Size));
  if (int error = ErrnoOf(cache_.WriteFile(path, offset, event.Buffer(FUSE_Write_Buffer), count)))
    return -error;
  const int error = ShowSize(path, event.Int64(FUSE_Write_FileHandle));
  return error != 0 ? error : count;
}

int RemoteDrive::Truncate(const std::string& path, Event& event) {
  constexpr int64_t kZeros = 0;
  const int64_t size = event.Int64(FUSE_Truncate_Size);
  if (int error = ErrnoOf(cache_.Do(TarnCache_Method_SetFileSize, {Address(path), Address(&size), kZeros})))
    return -error;
  NoteNews(path);
  return ShowSize(path, event.Int64(FUSE_Truncate_FileHandle));
}

// The cache's counts, in whichever order several calls end.
int RemoteDrive::ShowSize(const std::string& path, int64_t handle) {
  const std::lock_guard lock(mutex_);
  int64_t size = 0;
  if (int error = ErrnoOf(cache_.GetSize(path, &size))) return -error;
  return ftruncate(ServedFolder::DescriptorOf(handle), size) == 0 ? 0 : -errno;
}

// The cache waits for a running WriteData before it lets a file go, so no name may be held meanwhile.
int RemoteDrive::Remove(const std::string& path, int32_t event_id, Event& event) {
  {
    const NameGate::Pass pass(gate_, NameGate::kChange, {path});
    if (!IsUnknownThere(path))
      if (int error = remote_.Remove(path)) return -error;
    ahead_.Forget();
    if (int error = AnswerHere(event_id, event)) return error;
    const std::lock_guard lock(mutex_);
    news_.erase(path);
    failed_writes_.erase(path);
  }
  if (cache_.HasFile(path)) (void)cache_.Do(TarnCache_Method_DeleteFile, {Address(path)});
  return 0;
}

// The names there, those here and those in the cache can't change at once. Meanwhile ids say both, for the start after a kill.
int RemoteDrive::Rename(const std::string& from, const std::string& to, Event& event) {
  {
    const NameGate::Pass pass(gate_, NameGate::kChange, {from, to});
    struct stat status;
    const bool replaces = Look(to, &status) == 0 && !IsUnknownThere(to);
    const bool is_folder = Look(from, &status) == 0 && S_ISDIR(status.st_mode);
    std::vector<std::string> ids;
    if (!is_folder && cache_.HasFile(from)) ids.push_back(from);
    if (is_folder)
      if (int error = ErrnoOf(cache_.ListFiles(0, &ids))) return -error;
    std::erase_if(ids, [&](const std::string& id) { return id != from && !id.starts_with(from + "/"); });
    std::atomic<int> error{0};
    RunSideBySide(ids.size(), [&](size_t i) {
      const std::string moving = Move{from, to, ids[i].substr(from.size())}.Id();
      const Failure failure = cache_.Do(TarnCache_Method_ChangeFileId, {Address(ids[i]), Address(moving)});
      if (failure.empty())
        ids[i] = moving;
      else
        error = -ErrnoOf(failure);
    });
    if (error == 0 && !IsUnknownThere(from))  // else its bytes will replace the other's there
      error = -remote_.Rename(from, to);
    ahead_.Forget();
    if (error == 0) error = AnswerHere(FUSE_Event_Rename, event);
    if (error == 0) Discard(to);
    RunSideBySide(ids.size(), [&](size_t i) {
      if (const int left = -ErrnoOf(EndMove(ids[i])); error == 0) error = left;
    });
    if (error != 0) return error;
    MoveNews(from, to, replaces);
  }
  const std::string replaced = kDiscarded + to;
  if (cache_.HasFile(replaced)) (void)cache_.Do(TarnCache_Method_DeleteFile, {Address(replaced)});
  return 0;
}

Failure RemoteDrive::EndMove(const std::string& id) {
  const std::optional<Move> move = MoveOf(id);
  if (!move) return {};
  const std::string from = move->from + move->below, to = move->to + move->below;
  struct stat status;
  const bool is_done = Look(from, &status) != 0;
  if (is_done) Discard(to);
  return cache_.Do(TarnCache_Method_ChangeFileId, {Address(id), Address(is_done ? to : from)});
}

// Whoever deletes it may have to wait, and then holds no name.
void RemoteDrive::Discard(const std::string& path) {
  const std::string discarded = kDiscarded + path;
  if (cache_.HasFile(path))
    (void)cache_.Do(TarnCache_Method_ChangeFileId, {Address(path), Address(discarded)});
}

// What the remote has to hear

void RemoteDrive::NoteNews(const std::string& path, bool is_new) {
  const std::lock_guard lock(mutex_);
  news_.try_emplace(path, is_new);
}

bool RemoteDrive::IsUnknownThere(const std::string& path) {
  const std::lock_guard lock(mutex_);
  const auto found = news_.find(path);
  return found != news_.end() && found->second;
}

void RemoteDrive::MoveNews(const std::string& from, const std::string& to, bool replaces) {
  const std::lock_guard lock(mutex_);
  news_.erase(to);
  for (auto at = news_.lower_bound(from); at != news_.end() && at->first.starts_with(from);) {
    const std::string rest = at->first.substr(from.size());
    const bool is_moved = rest.empty() || rest.starts_with('/');
    if (is_moved) news_[to + rest] = at->second && !replaces;
    at = is_moved ? news_.erase(at) : std::next(at);
  }
}

int RemoteDrive::Tell(const std::string& path) const {
  struct stat status;
  if (Look(path, &status) != 0) return 0;
  const int error =
      S_ISDIR(status.st_mode) ? remote_.MakeFolder(path) : remote_.Write(path, status.st_size, 0, nullptr, 0);
  return error != 0 ? error : remote_.SetAttributes(path, status);
}

void RemoteDrive::KeepInTouch() {
  constexpr std::chrono::seconds kLongest{2};  // the program may be asked to end meanwhile
  const bool is_there = remote_.IsThere();
  (void)cache_.Set(TarnCache_Property_Offline, !is_there);
  if (is_there && !was_there_) SendWaiting();
  was_there_ = is_there;
  std::vector<std::string> paths;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [path, is_new] : news_) paths.push_back(path);
  }
  const auto end = std::chrono::steady_clock::now() + kLongest;
  RunSideBySide(paths.size(), [&](size_t i) {
    if (remote_.IsThere() && std::chrono::steady_clock::now() < end) TellNews(paths[i]);
  });
}

void RemoteDrive::TellNews(const std::string& path) {
  struct stat status;
  const bool is_folder = Look(path, &status) == 0 && S_ISDIR(status.st_mode);
  // A file's size must not arrive beside its bytes.
  const NameGate::Pass pass(gate_, is_folder ? NameGate::kTransfer : NameGate::kChange, {path});
  if (Is(kIsOpen, path) || Is(kHasChanges, path)) return;  // the bytes will bring it along
  bool is_new = false;
  {
    const std::lock_guard lock(mutex_);
    const auto news = news_.extract(path);
    if (news.empty()) return;  // they have
    is_new = news.mapped();
  }
  const int error = Tell(path);
  ahead_.Forget();
  // One that fails on its way may have left the file there.
  if (error != 0) NoteNews(path, is_new && error == ENETDOWN);
}

// What is here

bool RemoteDrive::Is(int64_t status, const std::string& path) {
  int64_t answer = 0;
  return cache_.HasFile(path) &&
         cache_.Do(TarnCache_Method_GetFileStatus, {Address(path), status}, &answer).empty() && answer != 0;
}

int RemoteDrive::Look(const std::string& path, struct stat* status) const {
  return here_.GetStatus(path, status) == 0 ? 0 : errno;
}
