#include "remote.h"

#include <dirent.h>
#include <fcntl.h>

#include <cerrno>
#include <chrono>
#include <ctime>
#include <memory>
#include <thread>

#include "../shared/file_systems.h"
#include "../shared/hidden_names.h"
#include "../shared/now.h"
#include "../shared/paths.h"
#include "../shared/save_lock.h"
#include "databases.h"
#include "lasting_errors.h"

namespace {

constexpr char kOffline[] = ".offline";

bool IsNeededJournal(const Place& place, bool is_open, struct stat* status) {
  if (DatabaseOf(place.name).empty()) return false;
  const Descriptor file(place.With([](int folder, const char* name) {
    return openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  }));
  std::string start(kStartOfJournal, '\0');
  return pread(file.Get(), start.data(), start.size(), 0) == std::ssize(start) &&
         IsJournalInUse(start, is_open) && fstat(file.Get(), status) == 0;
}

// Not a journal that a crash has left. On a network nobody can tell, but that one rests.
bool IsJournalOfWriter(const Place& place) {
  constexpr time_t kLongest = 60;
  struct stat status;
  const bool is_in_use = IsNeededJournal(place, true, &status);
  if (!is_in_use || IsOnOwnDisk(place.folder.Get())) return is_in_use && HasWriter(place);
  return std::time(nullptr) < status.st_mtim.tv_sec + kLongest;
}

}  // namespace

int ListFolder(const Beneath& files, const std::string& folder, std::vector<FolderEntry>* entries) {
  Descriptor opened = files.Open(folder, O_RDONLY | O_DIRECTORY);
  if (!opened.IsOpen()) return errno;
  const std::unique_ptr<DIR, int (*)(DIR*)> list(fdopendir(opened.Release()), &closedir);
  if (list == nullptr) return errno;
  for (errno = 0; const dirent* found = readdir(list.get()); errno = 0) {
    FolderEntry entry{found->d_name, {}};
    if (entry.name == "." || entry.name == "..") continue;
    const int result = fstatat(dirfd(list.get()), found->d_name, &entry.status, AT_SYMLINK_NOFOLLOW);
    if (result != 0 && errno == ENOENT) continue;
    if (result != 0) entry.status = {};
    if (result != 0 || S_ISREG(entry.status.st_mode) || S_ISDIR(entry.status.st_mode))
      entries->push_back(std::move(entry));
  }
  return errno;
}

bool Remote::IsOffline() const {
  return faccessat(files_.Root(), kOffline, F_OK, 0) == 0;
}

bool Remote::IsThere() const {
  constexpr std::chrono::seconds kEnough{2};  // on a network each look takes as long as the call that follows
  if (!folder_.IsThere()) return false;
  const std::chrono::nanoseconds answered = answered_;
  const bool has_just_answered = answered.count() != 0 && Now() < answered + kEnough;
  return (has_just_answered && !IsOnOwnDisk(files_.Root())) || !IsOffline();
}

bool Remote::Answers() const {
  constexpr std::chrono::seconds kLongest{4};
  const std::chrono::nanoseconds answered = answered_;
  return answered.count() != 0 && Now() < answered + kLongest;
}

void Remote::Find() {
  folder_.Find();
  if (asking_.joinable()) return;
  const auto ask = [this] {
    answered_ = folder_.IsThere() && !IsOffline() ? Now() : std::chrono::nanoseconds(0);
  };
  ask();
  // Programs wait behind each look at a network.
  const std::chrono::milliseconds pause{IsOnOwnDisk(files_.Root()) ? 500 : 1500};
  asking_ = std::jthread([ask, pause](const std::stop_token& end) {
    while (!end.stop_requested()) {
      std::this_thread::sleep_for(pause);
      ask();
    }
  });
}

int Remote::Ask() const {
  std::this_thread::sleep_for(std::chrono::milliseconds(round_trip_));
  if (!IsThere()) return ENETDOWN;
  std::chrono::nanoseconds away{};
  answered_.compare_exchange_strong(away, Now());  // it has just come back
  return 0;
}

int Remote::List(const std::string& folder, std::vector<FolderEntry>* entries) const {
  const int error = Ask();
  return error != 0 ? error : ListShown(folder, entries);
}

int Remote::ListShown(const std::string& folder, std::vector<FolderEntry>* entries) const {
  if (int error = ListFolder(files_, folder, entries)) return error;
  const Descriptor opened = files_.Open(folder, O_RDONLY | O_DIRECTORY);
  std::erase_if(*entries, [&](const FolderEntry& entry) {
    return (folder == "/" && KnownFolder::IsMark(folder + entry.name)) ||
           whole_files_.IsArriving(opened, entry.name) ||
           IsJournalOfWriter({OpenAgain(opened, O_PATH), entry.name});
  });
  for (FolderEntry& entry : *entries) LeaveAllowed(opened.Get(), entry.name.c_str(), &entry.status);
  return 0;
}

bool Remote::IsReadOnly(const std::string& folder) const {
  const Descriptor opened = files_.Open(folder, O_PATH | O_DIRECTORY);
  struct stat status;
  if (!opened.IsOpen() || fstat(opened.Get(), &status) != 0) return errno == EACCES;
  if (faccessat(opened.Get(), ".", W_OK | X_OK, 0) == 0) return false;
  return errno == EROFS || (errno == EACCES && status.st_uid != geteuid());
}

bool Remote::IsProtected(const std::string& folder) const {
  const Descriptor opened = files_.Open(folder, O_PATH | O_DIRECTORY);
  struct stat status;
  return opened.IsOpen() && fstat(opened.Get(), &status) == 0 && status.st_uid == geteuid() &&
         faccessat(opened.Get(), ".", W_OK | X_OK, 0) != 0 && errno == EACCES;
}

bool Remote::IsClosed(const std::string& folder) const {
  const Descriptor opened = files_.Open(folder, O_PATH | O_DIRECTORY);
  return opened.IsOpen() && faccessat(opened.Get(), ".", X_OK, 0) != 0 && errno == EACCES;
}

void Remote::LeaveAllowed(int folder, const char* name, struct stat* status) {
  constexpr mode_t kRead = S_IRUSR | S_IRGRP | S_IROTH, kWrite = S_IWUSR | S_IWGRP | S_IWOTH;
  if (!S_ISREG(status->st_mode) || status->st_uid == geteuid()) return;
  const auto is_refused = [=](int what) { return faccessat(folder, name, what, 0) != 0 && errno == EACCES; };
  if (!IsOwnersAlone(folder, *status) && !is_refused(W_OK)) return;
  status->st_mode &= ~kWrite;
  if (is_refused(R_OK)) status->st_mode &= ~kRead;  // who could open it would take it for empty
}

int Remote::GetStatus(const std::string& path, struct stat* status) const {
  const int error = Ask();
  return error != 0 ? error : GetShown(path, status);
}

int Remote::GetShown(const std::string& path, struct stat* status) const {
  const Place place = files_.Find(path);
  if (IsJournalOfWriter(place)) return ENOENT;
  return ErrorOf(place.With([=](int folder, const char* name) {
    const int result = GetStatusNow(folder, name, status);
    if (result == 0) LeaveAllowed(folder, name, status);
    return result;
  }));
}

bool Remote::IsJournalInUse(const std::string& path) const {
  return IsQuick() && IsJournalOfWriter(files_.Find(path));
}

bool Remote::NeedsJournal(const std::string& path) const {
  struct stat status;
  return IsQuick() && IsNeededJournal(files_.Find(path), false, &status);
}

bool Remote::MayGoOn(const std::string& path, const Version& version) const {
  constexpr std::chrono::seconds kLongest{60};
  const std::chrono::nanoseconds saved{version.time},
      now = std::chrono::system_clock::now().time_since_epoch();
  return now < saved + kLongest && HasWriter(files_.Find(path));
}

int Remote::Read(const std::string& path, int64_t position, char* buffer, int64_t count, int64_t* read,
                 Version* version, bool* may_go_on) const {
  if (int error = Ask()) return error;
  const uint64_t sent = sent_;
  const Descriptor file = files_.Open(path, O_RDONLY | O_NONBLOCK);
  struct stat before, after;
  if (!file.IsOpen() || fstat(file.Get(), &before) != 0) return errno;
  if (may_go_on != nullptr) *may_go_on = MayGoOn(path, VersionOf(before));
  for (*read = 0; *read < count;) {
    const ssize_t piece =
        pread(file.Get(), buffer + *read, static_cast<size_t>(count - *read), position + *read);
    if (piece < 0) return errno;
    if (piece == 0) break;
    *read += piece;
  }
  // What sshfs hears of a file while others are written it throws away, and goes on telling what it knew.
  const bool is_doubtful = sending_ != sent && !IsOnOwnDisk(files_.Root());
  const auto look = [&](int folder, const char* name) { return GetStatusByNewName(folder, name, &after); };
  if ((is_doubtful ? files_.Find(path).With(look) : GetStatusNow(file.Get(), &after)) != 0) return errno;
  *version = VersionOf(after);
  if (may_go_on != nullptr) *may_go_on = *may_go_on || MayGoOn(path, *version);
  const bool is_cut = *read < count && position + *read < after.st_size;
  return *version == VersionOf(before) && !is_cut ? 0 : EBUSY;  // somebody writes it at the moment
}

int Remote::Send(const std::string& path, int64_t position, const char* bytes, int64_t count) {
  if (int error = Ask()) return error;
  if (position == 0 && !files_.Find(path).folder.IsOpen()) {
    const int error = ErrorOf(MakeFoldersTo(path));
    if (error != 0 && error != EEXIST) return error;
  }
  ++sending_;
  const int error = whole_files_.Send(path, position, bytes, count);
  ++sent_;
  return error;
}

int Remote::Complete(const std::string& path, const struct stat& status, KnownVersions* known,
                     bool keeps_permissions) {
  // Programs give a new file the permissions that they have seen, which may lack some of those there.
  struct stat shown;
  const bool is_as_shown = GetShown(path, &shown) == 0 && shown.st_mode == status.st_mode;
  return whole_files_.Complete(path, status, known, keeps_permissions || is_as_shown);
}

bool Remote::IsOutdone(const std::string& path, const KnownVersions& last) {
  struct stat there;
  if (last.checksum == 0 || GetShown(path, &there) != 0 || last.Has(VersionOf(there))) return false;
  const std::string sent = whole_files_.Sent(path);
  return IsDatabase(sent) && AddToChecksum(kFirstChecksum, sent.data(), sent.size()) == last.checksum;
}

// It may lie in a folder which only had that name for a moment.
mode_t Remote::WayTo(const std::string& path,
                     const std::function<void(const std::string& folder, const Owner& there)>& look) {
  if (Ask() != 0) return 0;
  struct stat there;
  for (const std::string& folder : FoldersAbove(path))
    if (files_.GetStatus(folder, &there) == 0) look(folder, WithList(folder, OwnerOf(there)));
  const mode_t open = files_.WayTo(path);
  return whole_files_.HasMoved(path) ? S_IXGRP | S_IXOTH : open;
}

// It goes on with its own for as long as it has that open. Its journal, or log, would come to lie beside ours.
bool Remote::IsDatabaseInUse(const std::string& path) const {
  if (!IsQuick()) return false;
  const Descriptor file = files_.Open(path, O_RDONLY | O_NONBLOCK);
  std::string start(kStartOfDatabase, '\0');
  return pread(file.Get(), start.data(), start.size(), 0) == std::ssize(start) &&
         start.starts_with(kMarkOfDatabase) && HasWriter(files_.Find(path));
}

// What a killed program has left beside a database belongs to that, and would be put back into the next one.
int Remote::SetJournalsAside(const std::string& path, const IsOutdated& is_outdated) {
  struct stat database, status;
  if (!IsQuick() || files_.GetStatus(path, &database) != 0) return 0;
  for (const std::string_view end : {kJournal, kLog}) {
    const Place journal = files_.Find(path + std::string(end));
    if (!IsNeededJournal(journal, false, &status) || HasWriter(journal)) continue;
    if (is_outdated(path + std::string(end), VersionOf(status)) && RemoveSeen(journal, status) == 0) continue;
    const int error = TakeNameBeside(path, "changed elsewhere " + TimeInName(database.st_mtim),
                                     [&](const std::string& name) {
                                       return RenameToFreeName(journal, files_.Find(name + std::string(end)));
                                     });
    if (error != 0 && error != ENOENT) return error;
  }
  return 0;
}

int Remote::Replace(const std::string& path, const KnownVersions& known, int64_t* changed,
                    const IsOutdated& is_outdated) {
  int error = Ask();
  if (error == 0 && IsDatabaseInUse(path)) error = EAGAIN;
  if (error == 0) error = SetJournalsAside(path, is_outdated);
  return error != 0 ? error : whole_files_.Replace(path, known, changed);
}

int Remote::SetAttributes(const std::string& path, const struct stat& status, bool keeps_permissions,
                          int64_t* changed) const {
  struct stat there, wanted = status;
  if (files_.GetStatusNow(path, &there) != 0) return errno;
  // A private file may have the new folder's name.
  if (S_ISDIR(there.st_mode) != S_ISDIR(status.st_mode)) return 0;
  const bool is_known = changed != nullptr && !MayBeOther(there, *changed);
  if (keeps_permissions) wanted.st_mode = there.st_mode;
  if (int error = files_.SetAttributes(path, wanted)) return error;
  if (is_known && files_.GetStatusNow(path, &there) == 0) *changed = ChangeTimeOf(there);
  return 0;
}

// Nobody else may be in it before its permissions are told.
int Remote::MakeFoldersTo(const std::string& path) const {
  return files_.MakeFoldersTo(path, [this](const std::string& folder) {
    struct stat here, made = {};
    const Place place = files_.Find(folder);
    const bool gives_group = fstat(place.folder.Get(), &made) == 0 && (made.st_mode & S_ISGID) != 0;
    if (!gives_group) made.st_gid = getegid();
    const bool is_here = names_.GetStatus(folder, &here) == 0;
    const mode_t shown = is_here ? here.st_mode & ALLPERMS & ForGroupOf(made, here) : 0;
    return S_IRWXU | (kept_back_ != nullptr ? shown & ~kept_back_(folder) : shown);
  });
}

int Remote::MakeFolder(const std::string& path, Owner* owner) const {
  if (int error = Ask()) return error;
  struct stat there;
  const auto make = [&] {
    const int error = ErrorOf(MakeFoldersTo(path + "/"));
    if (error == 0 && owner != nullptr && files_.GetStatus(path, &there) == 0) *owner = OwnerOf(there);
    return error;
  };
  int error = make();
  if (error != EEXIST || files_.GetStatus(path, &there) != 0) return error;
  if (S_ISDIR(there.st_mode) || S_ISREG(there.st_mode)) return 0;
  error = SetAsideUnlessKnown(files_.Find(path), {});  // nobody sees a link here, and that its name is taken
  return error != 0 ? error : make();
}

bool Remote::HasAny(const std::string& folder) const {
  std::vector<FolderEntry> entries;
  (void)ListShown(folder, &entries);  // what a kill left in it goes
  return !files_.List(folder).empty();
}

int Remote::Remove(const std::string& path, const KnownVersions& known) {
  constexpr int kMostTimes = 5;
  int error = EAGAIN;
  for (int i = 0; error == EAGAIN && i < kMostTimes; ++i) error = LookAndRemove(path, known);
  return error == ENOENT ? 0 : error == EAGAIN ? EBUSY : error;
}

int Remote::LookAndRemove(const std::string& path, const KnownVersions& known) {
  if (int error = Ask()) return error;
  struct stat status;
  if (files_.GetStatusNow(path, &status) != 0) return errno;
  const Place place = files_.Find(path);
  if (!place.folder.IsOpen()) return errno;
  const auto remove = [&](int flags) {
    return ErrorOf(place.With([=](int folder, const char* name) { return unlinkat(folder, name, flags); }));
  };
  if (S_ISDIR(status.st_mode)) return HasAny(path) ? ENOTEMPTY : remove(AT_REMOVEDIR);
  if (IsHidden(path) && status.st_nlink > 1) return remove(0);  // Link
  if (!IsKnown(status, known)) {
    if (known.name.empty() && !HasBytesOf(place, known)) return EBUSY;
    if (!known.name.empty())
      if (int error = SetAsideUnlessKnown(place, known)) return error;
  }
  return RemoveSeen(place, status);
}

int Remote::Rename(const std::string& from, const std::string& to, const KnownVersions& replaced,
                   const std::function<int(const struct stat& there)>& may_go, int64_t* changed) {
  if (int error = Ask()) return error;
  // Others may rename the folder meanwhile, and make another one.
  const Place source = files_.Find(from);
  struct stat status;
  if (source.With([&](int folder, const char* name) { return GetStatusNow(folder, name, &status); }) != 0)
    return errno;
  const bool is_known = changed != nullptr && !MayBeOther(status, *changed),
             is_folder = S_ISDIR(status.st_mode);
  if (int refused = may_go != nullptr ? may_go(status) : 0) return refused;
  if (is_folder && IsHidden(to) && HasAny(from)) return ENOTEMPTY;  // it is being deleted
  const bool stays = FolderOf(from) == FolderOf(to);
  Place target = stays ? Place{OpenAgain(source.folder, O_PATH), NameOf(to)} : files_.Find(to);
  if (!target.folder.IsOpen() && errno == ENOENT) {  // perhaps it goes to a new folder
    MakeFoldersTo(to);
    target = files_.Find(to);
  }
  if (!target.folder.IsOpen()) return errno;
  const int folder = source.folder.Get(), new_folder = target.folder.Get();
  const int error = is_folder
                        ? ErrorOf(renameat(folder, source.name.c_str(), new_folder, target.name.c_str()))
                        : RenameKnown(folder, source.name, target, replaced);
  struct stat now;
  if (error != 0 || GetStatusNow(new_folder, target.name.c_str(), &now) != 0) return error;
  // Somebody may have saved it, or something in it, after that look.
  if (is_folder && IsHidden(to) && HasAny(to))
    return renameat2(new_folder, target.name.c_str(), folder, source.name.c_str(), RENAME_NOREPLACE) == 0
               ? ENOTEMPTY
               : 0;
  const bool is_other = !is_folder && VersionOf(now) != VersionOf(status);
  if (const int refused = is_other && may_go != nullptr ? may_go(now) : 0)
    return RenameKnown(new_folder, target.name, source, {}) == 0 ? refused : 0;
  if (is_known && !is_other) *changed = ChangeTimeOf(now);
  return 0;
}

void Remote::EndRename(const std::string& from, const std::string& to) const {
  struct stat old, now;
  const bool has_both = IsQuick() && files_.GetStatusNow(from, &old) == 0 &&
                        files_.GetStatusNow(to, &now) == 0 && S_ISREG(old.st_mode);
  if (has_both && old.st_ino == now.st_ino && old.st_dev == now.st_dev)
    (void)RemoveSeen(files_.Find(from), old);
}

int Remote::Link(const std::string& path, const std::string& other) const {
  if (int error = Ask()) return error;
  return ErrorOf(files_.Link(path, other));
}

int Remote::KeepBeside(const std::string& path, const KnownVersions& known, const std::string& other,
                       std::string* shared) const {
  struct stat status;
  if (int error = GetStatus(path, &status)) return error;
  if (!IsKnown(status, known)) return EBUSY;
  const std::string why = "changed elsewhere " + TimeInName(status.st_mtim);
  const int error = TakeNameBeside(other, why, [&](const std::string& name) {
    *shared = name;
    return ErrorOf(files_.Link(path, name));
  });
  if (!IsLasting(error)) return error;
  shared->clear();
  const int renamed = TakeNameBeside(other, why, [&](const std::string& name) {
    return RenameToFreeName(files_.Find(path), files_.Find(name));
  });
  return renamed == 0 ? ENOENT : renamed;
}

int Remote::MakeOwn(const std::string& path) {
  struct stat status;
  if (int error = GetStatus(path, &status)) return error;
  std::string bytes(static_cast<size_t>(status.st_size), '\0');
  int64_t read = 0;
  Version version;
  if (int error = Read(path, 0, bytes.data(), status.st_size, &read, &version)) return error;
  if (version != VersionOf(status)) return EBUSY;  // somebody has just saved it: it is his
  KnownVersions known{version, version};
  int error = Send(path, 0, bytes.data(), read);
  if (error == 0) error = Complete(path, status, &known, true);
  return error != 0 ? error
                    : Replace(path, known, nullptr, [](const std::string&, const Version&) { return false; });
}

Owner Remote::WithList(const std::string& path, const Owner& owner, Version* version) const {
  if (owner.number == 0 || !IsQuick()) return owner;
  const Descriptor file = files_.Open(path, O_PATH);
  const Owner now = OwnerOf(file);
  struct stat there;
  if (now.number != owner.number || fstat(file.Get(), &there) != 0) return owner;
  if (version != nullptr) *version = VersionOf(there);
  return now;
}

bool Remote::IsKept(const std::string& path) const {
  if (!Answers()) return false;
  const Place place = files_.Find(path);
  struct stat status;
  return place.With([&](int folder, const char* name) {
    return fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW);
  }) == 0 &&
         IsOwnersAlone(place.folder.Get(), status);
}

bool Remote::IsOthers(const std::string& path) const {
  if (geteuid() == 0 || !Answers()) return false;
  const Descriptor file = files_.Open(path, O_PATH);
  struct stat status;
  if (fstat(file.Get(), &status) != 0 || status.st_uid == geteuid()) return false;
  const std::string opened = "/proc/self/fd/" + std::to_string(file.Get());
  return chmod(opened.c_str(), status.st_mode) != 0 && errno == EPERM;  // some networks show other owners
}
