#include "local_files.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <thread>
#include <utility>

#include "../shared/hidden_names.h"

namespace {

constexpr int64_t kMiB = 1 << 20;
constexpr char kMachine[] = "/machine";
constexpr int32_t kKnownTag = 1, kReplacedTag = 2;
using FileName = std::array<char, 256>;

// What made it as quick as working beside the remote; the header's chapter "A drive on a remote" says why.
constexpr struct {
  int32_t property;
  int64_t value;
} kSettings[] = {
    {TarnCache_Property_ReadingCapabilities, TarnCache_Capability_Anywhere | TarnCache_Capability_AnyLength},
    {TarnCache_Property_WritingCapabilities,
     TarnCache_Capability_Sequential | TarnCache_Capability_ExactLength | TarnCache_Capability_ToTheEnd},
    {TarnCache_Property_ReadBlockSize, 4 * kMiB},
    {TarnCache_Property_WriteBlockSize, 4 * kMiB},
    {TarnCache_Property_SerializationMode, 4},
    {TarnCache_Property_CloseFlushDelay, 2},
};

}  // namespace

int ErrnoOf(const Failure& failure) {
  constexpr long kOffline = 0x48000011, kDiskFull = 112, kVaultFull = -5;
  if (failure.empty()) return 0;
  const long code = static_cast<int32_t>(std::strtoul(failure.c_str(), nullptr, 16));
  return code == kOffline ? ENETDOWN : code == kDiskFull || code == kVaultFull ? ENOSPC : EIO;
}

LocalFiles::LocalFiles(const std::string& place, TarnConnect_EventCallback callback, int64_t user_data)
    : NotedFiles(place), disk_(place), cache_(callback, user_data) {}

Failure LocalFiles::Start(bool is_remote_there) {
  Failure failure;
  for (const auto& setting : kSettings)
    if (failure.empty()) failure = cache_.Set(setting.property, setting.value);
  const int64_t limit = disk_.SizeLimit(), for_one_file = limit * kMiB / 2;
  if (failure.empty()) failure = cache_.Set(TarnCache_Property_StorageSizeLimit, limit);
  if (failure.empty()) failure = cache_.Set(TarnCache_Property_FileDataSizeLimit, Address(&for_one_file));
  if (failure.empty()) failure = cache_.Set(TarnCache_Property_Offline, !is_remote_there);
  StartNotes();
  return failure.empty() ? cache_.Open(place_, CacheDisk::kContainer) : failure;
}

bool LocalFiles::MayHave(const std::string& id) {
  int64_t answer = 0;
  return !cache_.Do(TarnCache_Method_FileExists, {Address(id)}, &answer).empty() || answer != 0;
}

// What the cache can't say now counts as true, too.
bool LocalFiles::Is(Status status, const std::string& path) {
  int64_t answer = 0;
  if (EndLate(path) != 0) return true;
  return MayHave(path) &&
         (!cache_.Do(TarnCache_Method_GetFileStatus, {Address(path), status}, &answer).empty() ||
          answer != 0);
}

// The cache may have dropped a file that the remote has, and then has to hear its size. By its context files can be told apart
// that have the same name one after the other.
int LocalFiles::Open(const std::string& path, bool fetches_all) {
  constexpr int64_t kAsItIs = -1, kNothing = 0, kAll = -1;
  const int64_t prefetch = fetches_all ? kAll : kNothing;
  const auto open = [&](const std::string& id, const struct stat& status, int64_t size) {
    return ErrnoOf(cache_.Do(TarnCache_Method_OpenFile, {Address(id), Address(&size), Address(&prefetch),
                                                         static_cast<int64_t>(status.st_ino)}));
  };
  for (;;) {
    (void)EndLate(path);
    const std::string id = IdOf(path);
    struct stat status;
    {
      const std::lock_guard lock(opening_);
      if (int error = Look(path, &status)) return error;
      if (S_ISDIR(status.st_mode)) return EISDIR;  // whose size the next file of that name would have
      if (id == path && !cache_.HasFile(id)) {
        NoteWhole(path, false);
        return open(id, status, status.st_size);
      }
    }
    const int error = open(id, status, kAsItIs);
    if (error == 0 || cache_.HasFile(id)) return error;
  }
}

int LocalFiles::Close(const std::string& path) {
  const std::string id = IdOf(path);
  const Failure failure = cache_.Do(TarnCache_Method_CloseFile, {Address(id)});   // is tried again
  if (!failure.empty() && id != path && !cache_.HasFile(id)) return Close(path);  // its id has just followed
  return ErrnoOf(failure);
}

void LocalFiles::NoteWriter(const std::string& path) {
  const std::lock_guard lock(mutex_);
  written_.insert(path);
}

bool LocalFiles::HasWriter(const std::string& path) {
  const bool is_open = IsOpen(path);
  const std::lock_guard lock(mutex_);
  if (!is_open) written_.erase(path);
  return written_.contains(path);
}

bool LocalFiles::HasWriterBelow(const std::string& folder) {
  std::vector<std::string> below;
  {
    const std::lock_guard lock(mutex_);
    std::ranges::copy_if(written_, std::back_inserter(below),
                         [&](const std::string& path) { return path.starts_with(folder + "/"); });
  }
  return std::ranges::any_of(below, [&](const std::string& path) { return HasWriter(path); });
}

void LocalFiles::NoteWriting(int descriptor, bool is_writing) {
  flock(descriptor, is_writing ? LOCK_SH : LOCK_UN);  // also ends with the descriptor
}

LocalFiles::Finished::Finished(LocalFiles& files, const std::vector<std::string>& paths)
    : files_(files), paths_(paths) {
  const std::lock_guard lock(files_.mutex_);
  files_.finished_.insert(this);
}

LocalFiles::Finished::~Finished() {
  const std::lock_guard lock(files_.mutex_);
  files_.finished_.erase(this);
}

bool LocalFiles::IsBeingWritten(const std::string& path) const {
  const Descriptor file = names().Open(path, O_RDONLY);
  return flock(file.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;  // not each disk can
}

bool LocalFiles::IsHalfWritten(const std::string& path) {
  constexpr int64_t kRest = 20;  // seconds; a little later the cache sends it
  {
    const std::lock_guard lock(mutex_);
    if (std::ranges::any_of(finished_,
                            [&](const Finished* all) { return std::ranges::count(all->paths_, path) > 0; }))
      return false;
  }
  struct stat status;
  return IsBeingWritten(path) && Look(path, &status) == 0 &&
         std::abs(std::time(nullptr) - status.st_mtim.tv_sec) < kRest;
}

int LocalFiles::Save(const std::string& path) {
  constexpr int64_t kBegins = 1, kDelay = 30, kUnused = 0;
  return ErrnoOf(cache_.Do(TarnCache_Method_FlushFile, {Address(path), kBegins, kDelay, kUnused}));
}

int LocalFiles::SendNow(const std::string& path) {
  constexpr int64_t kBegins = 1, kNoDelay = 0, kUnused = 0;
  const auto send = [&] {
    return ErrnoOf(cache_.Do(TarnCache_Method_FlushFile, {Address(path), kBegins, kNoDelay, kUnused}));
  };
  const SteadyPaths::Hold hold(steady_, path);
  if (int error = Open(path)) return error;
  const int error = send();
  Close(path);
  if (error == 0 && IsOpen(path)) (void)send();  // closing it for one of several puts that off
  return error;
}

std::vector<std::string> LocalFiles::ListChanged() {
  std::vector<std::string> paths;
  (void)cache_.ListFiles(kChanged, &paths);
  const std::lock_guard lock(late_mutex_);
  for (const LateId& late : late_) paths.push_back(late.path);
  return paths;
}

int LocalFiles::SendAnew(const std::string& path) {
  const SteadyPaths::Hold hold(steady_, path);
  if (int error = Open(path)) return error;
  constexpr int64_t kStart = 0, kOneByte = 1, kNotYet = 0;
  const int error =
      ErrnoOf(cache_.Do(TarnCache_Method_TouchFile, {Address(path), Address(&kStart), kOneByte, kNotYet}));
  Close(path);
  return error;
}

// Versions

KnownVersions LocalFiles::Known(const std::string& path) {
  KnownVersions known;
  struct stat status;
  const std::string id = IdOf(path);
  if (!cache_.GetTag(id, kKnownTag, &known, KnownVersions::kVersionsSize) && Look(path, &status) == 0)
    known.there = known.sent = VersionOf(status);
  // Nobody else changes what has a hidden name, but the file may have another one, too.
  if (cache_.HasFile(id) && !IsHidden(path)) known.changed = ChangeTime(path);
  known.checksum = Checksum(path);
  return known;
}

// Fails while the cache closes: what the remote then took would later pass for somebody else's.
int LocalFiles::Remember(const std::string& path, const KnownVersions& known) {
  if (!MayHave(path)) return 0;  // its own size and time will do
  return ErrnoOf(cache_.SetTag(path, kKnownTag, &known, KnownVersions::kVersionsSize));
}

// From here on the version before is one that somebody has put back.
void LocalFiles::NoteDelivered(const std::string& path, const KnownVersions& known) {
  (void)Remember(path, {known.sent, known.sent});
  NoteOwner(path, known.owner);
  NoteUnfinished(path, false);
  NoteTakenAlong(path, "");
  if (known.sent.size > kSmall) NoteWhole(path, true);
  if (known.checksum != 0) SetChecksum(path, 0);
}

void LocalFiles::NoteChecksum(const std::string& path, bool is_remote_there) {
  const int64_t most = is_remote_there ? kSmall : kMostForChecksum;
  struct stat status;
  const bool is_wanted = Checksum(path) == 0 && cache_.HasFile(path) && Look(path, &status) == 0 &&
                         S_ISREG(status.st_mode) && status.st_size <= most;
  const SteadyPaths::Hold hold(steady_, path);
  if (!is_wanted || Open(path) != 0) return;
  std::string bytes(1 << 20, '\0');
  int64_t sum = kFirstChecksum, at = 0;
  while (at < status.st_size) {
    const int64_t count = std::min<int64_t>(std::ssize(bytes), status.st_size - at);
    if (!cache_.ReadFile(path, at, bytes.data(), static_cast<int32_t>(count)).empty()) break;
    sum = AddToChecksum(sum, bytes.data(), static_cast<size_t>(count));
    at += count;
  }
  (void)cache_.Do(TarnCache_Method_ResetErrors, {Address(path)});
  Close(path);
  if (at == status.st_size) SetChecksum(path, sum);
}

int LocalFiles::BeginChange(const std::string& path, bool needs_rest, bool is_remote_there) {
  KnownVersions known;
  struct stat status;
  if (int error = Look(path, &status)) return error;
  // While the remote is away nothing is fetched, and several may wait side by side.
  const int64_t size = status.st_size;
  if (needs_rest && !(is_remote_there ? CanHold(path, size) : disk_.HasRoomFor(size))) return ENOSPC;
  if (HasChanges(path)) return 0;  // or the remote has never seen it
  BelieveDoubt(path);
  NoteChecksum(path, is_remote_there);
  if (int error = Open(path, needs_rest)) return error;
  const Version now = VersionOf(status);
  const int error =
      cache_.GetTag(path, kKnownTag, &known, KnownVersions::kVersionsSize) ? 0 : Remember(path, {now, now});
  Close(path);
  return error;
}

// Two that don't fit together would fill the disk, and neither could be sent. Small ones needn't be counted.
bool LocalFiles::CanHold(const std::string& path, int64_t size) {
  constexpr std::chrono::seconds kUntilChanged{2};
  if (size < kLarge) return disk_.HasRoomFor(size);
  const std::lock_guard lock(large_mutex_);
  const auto now = std::chrono::steady_clock::now();
  std::erase_if(large_, [&](const auto& other) {
    return other.first == path || (now > other.second + kUntilChanged && !HasChanges(other.first));
  });
  int64_t all = size;
  for (const auto& [other, since] : large_)
    if (struct stat status; Look(other, &status) == 0) all += status.st_size;
  if (!disk_.HasRoomFor(all)) return false;
  large_[path] = now;
  return true;
}

KnownVersions LocalFiles::KnownToReplace(const std::string& path) {
  constexpr int64_t kLongAgo = 1;
  KnownVersions known = Known(path);
  if (IsUnfinished(path)) known.changed = kLongAgo;  // only its bytes tell whether there is more by now
  if (std::string name = TakenAlong(path); !name.empty()) {
    known = {};
    known.name = std::move(name);
  }
  return known;
}

bool LocalFiles::LacksSome(const std::string& path) {
  struct stat status;
  return Look(path, &status) == 0 && S_ISREG(status.st_mode) && status.st_size > kSmall &&
         (!cache_.HasFile(path) || !IsWhole(path)) && !HasChanges(path);
}

void LocalFiles::NoteArrived(const std::string& path, int64_t position, int64_t count) {
  struct stat status;
  if (Look(path, &status) != 0 || status.st_size <= kSmall || IsWhole(path)) return;
  int64_t end = position + count;
  bool is_whole = false;
  {
    const std::lock_guard lock(arriving_);
    std::map<int64_t, int64_t>& pieces = arrived_[status.st_ino];
    auto next = pieces.upper_bound(position);
    if (next != pieces.begin() && std::prev(next)->second >= position) position = (--next)->first;
    while (next != pieces.end() && next->first <= end) {  // those that it touches
      end = std::max(end, next->second);
      next = pieces.erase(next);
    }
    pieces[position] = end;
    is_whole = position == 0 && end >= status.st_size;
  }
  if (is_whole) NoteWhole(path, true);
}

void LocalFiles::NoteWhole(const std::string& path, bool is_whole) {
  struct stat status;
  if (Look(path, &status) != 0) return;
  if (IsWhole(path) != is_whole) SetWhole(path, is_whole);
  const std::lock_guard lock(arriving_);
  arrived_.erase(status.st_ino);
}

bool LocalFiles::HasAll(const std::string& path) {
  int64_t size = 0;
  if (Open(path) != 0) return false;
  bool has_all = cache_.GetSize(path, &size).empty();
  std::vector<char> piece(std::min(size, kMiB));
  for (int64_t position = 0; has_all && position < size; position += kMiB) {
    const auto count = static_cast<int32_t>(std::min(size - position, kMiB));
    has_all = cache_.ReadFile(path, position, piece.data(), count).empty();
  }
  if (!has_all) (void)cache_.Do(TarnCache_Method_ResetErrors, {Address(path)});
  Close(path);
  return has_all;
}

int LocalFiles::NoteReplaced(const std::string& path, const std::string& name) {
  const std::string id = IdOf(path);
  if (!cache_.HasFile(id)) return 0;  // a folder
  FileName bytes = {};
  name.copy(bytes.data(), bytes.size() - 1);
  return ErrnoOf(cache_.SetTag(id, kReplacedTag, bytes.data(), bytes.size()));
}

std::string LocalFiles::ReplacedName(const std::string& path) {
  FileName bytes = {};
  return cache_.GetTag(IdOf(path), kReplacedTag, bytes.data(), bytes.size()) ? bytes.data() : "";
}

// What comes from the remote

int LocalFiles::Add(const std::string& path, const struct stat& there) {
  if (int error = EndLate(path)) return error;
  const auto add_file = [&](int folder, const char* name) { return MakeFile(folder, name, there); };
  const int error = S_ISDIR(there.st_mode)  // its files are added, too
                        ? AddFolder(path, (there.st_mode & ALLPERMS) | S_IRWXU)
                        : ErrorOf(names().Find(path).With(add_file));
  if (error != 0) return error;
  NoteThere(path, there, 0);
  return 0;
}

int LocalFiles::MakeFile(int folder, const char* name, const struct stat& there) {
  const Descriptor file(openat(folder, name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  const timespec times[] = {there.st_atim, there.st_mtim};
  struct stat own;
  const bool is_made = file.IsOpen() && ftruncate(file.Get(), there.st_size) == 0 &&
                       fstat(file.Get(), &own) == 0 && fchmod(file.Get(), PermissionsFor(own, there)) == 0 &&
                       futimens(file.Get(), times) == 0;
  return is_made ? 0 : -1;
}

int LocalFiles::Replace(const std::string& path, const struct stat& there, std::string* former) {
  const std::string made = place_ + "/exchanged", id = NewDiscardedId(path);
  unlink(made.c_str());  // since a kill
  struct stat before;
  if (Look(path, &before) != 0 || MakeFile(AT_FDCWD, made.c_str(), there) != 0) return errno;
  if (int error = ErrnoOf(ChangeId(path, id))) return error;
  const int result = names().Find(path).With(
      [&](int folder, const char* name) { return renameat(AT_FDCWD, made.c_str(), folder, name); });
  if (result != 0) {
    const int error = errno;
    return (void)ChangeId(id, path), error;
  }
  NoteThere(path, there, before.st_mode);
  *former = id;
  return 0;
}

int LocalFiles::Follow(const std::string& path, const struct stat& there, const std::function<void()>& tell) {
  EndDoubt(path);
  NoteWhole(path, false);
  if (!cache_.HasFile(path)) {
    const int error = ShowThere(path, there);
    return tell(), error;
  }
  // Until all of it is saved: after a kill a size that is saved already would count as cut here, and the remote's file be cut.
  int error = Remember(path, {});
  if (error == 0) error = SetSize(path, 0);  // also drops what is just arriving
  if (error == 0) error = SetSize(path, there.st_size);
  if (error == 0) error = ShowThere(path, there);
  tell();
  if (error == 0) error = Save(path);
  return error != 0 ? error : Remember(path, {VersionOf(there), VersionOf(there)});
}

bool LocalFiles::WasFollowing(const std::string& path) {
  int64_t size = 0;
  return cache_.GetSize(path, &size).empty() && size == 0 && Known(path).sent == Version();
}

static std::string StartOfMachine() {
  std::ifstream id("/proc/sys/kernel/random/boot_id");
  return {std::istreambuf_iterator<char>(id), {}};
}

bool LocalFiles::HasMachineStarted() const {
  std::ifstream noted(place_ + kMachine);
  return std::string(std::istreambuf_iterator<char>(noted), {}) != StartOfMachine();
}

void LocalFiles::NoteStart() const {
  std::ofstream(place_ + kMachine) << StartOfMachine();
}

int LocalFiles::RestoreName(const std::string& id) {
  constexpr mode_t kPrivate = 0600;  // nobody knows who might read it
  if (id.starts_with(kDiscarded) || !Lacks(id) || !HasChanges(id)) return 0;
  return names().MakeFile(id, kPrivate).IsOpen() ? 0 : errno;
}

int LocalFiles::SetSize(const std::string& path, int64_t size) {
  constexpr int64_t kKeepTail = 1;  // the remote has what is new
  return ErrnoOf(cache_.Do(TarnCache_Method_SetFileSize, {Address(path), Address(&size), kKeepTail}));
}

int LocalFiles::Show(const std::string& path, const struct stat& status) {
  struct stat writable = status;
  writable.st_mode |= S_IWUSR;
  if (int error = names().SetAttributes(path, writable)) return error;
  const Descriptor file = names().Open(path, O_WRONLY);
  if (!file.IsOpen() || ftruncate(file.Get(), status.st_size) != 0) return errno;
  return names().SetAttributes(path, status);
}

int LocalFiles::ShowThere(const std::string& path, const struct stat& there) {
  struct stat before;
  if (int error = Look(path, &before)) return error;
  const int error = Show(path, there);
  if (error == 0) NoteThere(path, there, before.st_mode);
  return error;
}

int LocalFiles::ShowPermissions(const std::string& folder, const struct stat& there) {
  struct stat status;
  if (int error = Look(folder, &status)) return error;
  const mode_t before = std::exchange(status.st_mode, there.st_mode | S_IRWXU);
  const int error = names().SetAttributes(folder, status);
  if (error == 0) NoteThere(folder, there, before);
  return error;
}

void LocalFiles::NoteThere(const std::string& path, const struct stat& there, mode_t before) {
  struct stat here;
  NoteChangeTime(path, ChangeTimeOf(there));
  NoteOwner(path, OwnerOf(there));
  if (Look(path, &here) == 0) NotePermissions(path, Permissions(path).Next(here.st_mode, before));
}

// Its folder may need a block for the new name.
int LocalFiles::Rename(const std::string& from, const std::string& to, unsigned flags) {
  const auto rename = [&] { return names().Rename(from, to, flags) == 0 ? 0 : errno; };
  const int error = rename();
  if (error != ENOSPC) return error;
  GiveUpReserve();
  return rename();
}

void LocalFiles::GiveUpReserve() {
  if (disk_.IsFull() && !disk_.GiveUpReserve())
    (void)cache_.Do(TarnCache_Method_StartCleanup, {0});  // what the remote has can be read again
}

std::vector<std::string> LocalFiles::SaveRest() {
  constexpr int kMostTimes = 5;  // what goes from the cache needs a moment
  std::vector<std::string> unsaved;
  if (!disk_.IsFull()) return unsaved;
  unsaved = ListChanged();
  for (int i = 0; i < kMostTimes && !unsaved.empty(); ++i) {
    if (i > 0) {
      GiveUpReserve();
      std::this_thread::sleep_for(std::chrono::seconds(i > 1));
    }
    std::erase_if(unsaved, [&](const std::string& path) {
      struct stat status;
      (void)cache_.Do(TarnCache_Method_ResetErrors, {Address(IdOf(path))});  // of sending it
      return Look(path, &status) != 0 || (Open(path) == 0 && Close(path) == 0);
    });
  }
  return unsaved;
}

// What is discarded

int LocalFiles::Forget(const std::string& path) {
  struct stat status;
  if (int error = Look(path, &status)) return error;
  if (!S_ISDIR(status.st_mode)) {
    Discard(path);
  } else {
    std::vector<std::string> ids;
    if (int error = ErrnoOf(cache_.ListFiles(0, &ids))) return error;
    for (const std::string& id : ids)
      if (id.starts_with(path + "/")) Discard(id);
  }
  std::error_code error;
  std::filesystem::remove_all(place_ + "/names" + path, error);
  return error.value();
}

void LocalFiles::Delete(const std::string& path) {
  for (const std::string& id : {IdOf(path), path})  // the latter also if the id has just followed
    if (cache_.HasFile(id)) (void)cache_.Do(TarnCache_Method_DeleteFile, {Address(id)});
}

std::string LocalFiles::NewDiscardedId(const std::string& path) {
  static std::atomic<int> count{0};
  std::string discarded;
  do discarded = kDiscarded + std::to_string(++count) + path;
  while (cache_.HasFile(discarded));  // since before a kill
  return discarded;
}

void LocalFiles::Discard(const std::string& path) {
  if (!cache_.HasFile(path)) return;
  const std::string discarded = NewDiscardedId(path);
  if (!cache_.Do(TarnCache_Method_ChangeFileId, {Address(path), Address(discarded)}).empty()) return;
  const std::lock_guard lock(mutex_);
  discarded_.push_back(discarded);
}

void LocalFiles::DeleteDiscarded() {
  std::vector<std::string> ids;
  {
    const std::lock_guard lock(mutex_);
    ids.swap(discarded_);
  }
  for (const std::string& id : ids) (void)cache_.Do(TarnCache_Method_DeleteFile, {Address(id)});
}

// Ids that can't follow their names yet

Failure LocalFiles::ChangeId(const std::string& id, const std::string& new_id) {
  Failure failure = cache_.Do(TarnCache_Method_ChangeFileId, {Address(id), Address(new_id)});
  return failure.empty() || !MayHave(id) ? Failure() : failure;
}

void LocalFiles::NoteLate(LateId late) {
  const std::lock_guard lock(late_mutex_);
  late_.push_back(std::move(late));
  has_late_ = true;
}

std::optional<LocalFiles::LateId> LocalFiles::TakeLate(const std::string& path, const std::string& old_path) {
  const std::lock_guard lock(late_mutex_);
  const auto found = std::ranges::find_if(
      late_, [&](const LateId& late) { return late.path == path && late.old_path == old_path; });
  if (found == late_.end()) return {};
  LateId late = *found;
  late_.erase(found);
  return late;
}

int LocalFiles::EndLate(const std::string& path) {
  if (!has_late_) return 0;
  const auto is_at_or_below = [&, below = path + "/"](const std::string& name) {
    return name == path || name.starts_with(below);
  };
  const std::lock_guard lock(late_mutex_);
  bool has_room = true;  // where one finds none the others needn't try
  std::erase_if(late_, [&](const LateId& late) {
    if (!has_room || (!is_at_or_below(late.path) && !is_at_or_below(late.old_path))) return false;
    if (cache_.HasFile(late.id)) Discard(late.path);  // what was replaced
    has_room = ChangeId(late.id, late.path).empty();
    return has_room;
  });
  has_late_ = !late_.empty();
  return has_room ? 0 : ENOSPC;
}

std::string LocalFiles::IdOf(const std::string& path) {
  if (!has_late_) return path;
  const std::lock_guard lock(late_mutex_);
  const auto late = std::ranges::find(late_, path, &LateId::path);
  return late != late_.end() ? late->id : path;
}
